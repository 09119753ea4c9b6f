/*
 * Decides from annotations whether a part is shown and can be picked. Add is called once a step,
 * from the part upwards, and IsShown and IsPickable are asked afterwards; the order matters,
 * because each step is judged by the mode, lists and flags that earlier ones left. _Classify
 * settles the mode, collects annotations through _AddAnnotations and lets _CheckFilter strike out
 * those that a filter asks for. Once the first level is left, only a filter whose annotation is
 * missing can still hide the part.
 */
#include <Arbor/KelAnnotationState.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelRurAnnotation.h>
#include <Arbor/RurSGFeatures.h>

#include <algorithm>

namespace {

void AddOnce(std::vector<const KelRurAnnotation*>& annotations, const KelRurAnnotation* annotation) {
    if (std::ranges::find(annotations, annotation) == annotations.end()) {
        annotations.push_back(annotation);
    }
}

}  // namespace

bool KelAnnotationState::IsUncut(const KelRurAnnotationValue& value) {
    constexpr uint32_t kUncut = 0x1000;
    constexpr uint32_t kUncutValue = 0x2000;
    return value.IsPropertyOverloaded(kUncut) && value.GetPropertyValue(kUncutValue) != 0 &&
           value.GetInheritance(kUncut) <= 1;
}

bool KelAnnotationState::Add(const KelRep* rep, const RurSGAnnotationValueFeature* value,
                             const RurSGAnnotationFilterFeature* filter) {
    // Relies on the order of Mode: the two modes that end the walk come last. A step that can't be
    // classified answers true.
    return !_Classify(rep, value, filter) || m_Mode < eHiddenByValue;
}

bool KelAnnotationState::IsShown(uint32_t showSpace) const {
    const bool isInMode1 = showSpace == 1;
    const bool isHidden = (m_Attributes & vGfxAttrib::eHidden) != 0;
    switch (m_Mode) {
        case eNotAnnotated:
        case eByAttributes:
            // Space 1 shows parts without eHidden, the other spaces those with it.
            return isHidden != isInMode1;
        case eShown:
        case eShownByParents:
            return isInMode1 || isHidden;
        case eInOtherModesOnly:
            return !isInMode1;
        default:
            return false;
    }
}

bool KelAnnotationState::IsPickable() const {
    return m_Keep && IsShown(1);
}

bool KelAnnotationState::_Classify(const KelRep* rep, const RurSGAnnotationValueFeature* value,
                                   const RurSGAnnotationFilterFeature* filter) {
    if (value != nullptr && m_Mode == eNotAnnotated) {
        m_Mode = eByAttributes;
    }
    if ((m_Attributes & vGfxAttrib::eNotPickable) != 0 ||
        (value != nullptr && (value->m_Value.m_Flags & 2) != 0)) {
        m_Keep = false;
    }

    if (m_IsFirstLevel) {
        if (rep == nullptr) {
            return false;
        }
        // A part that waits for its parents to show it has found no mode 3 annotation by now, so
        // it drops out of space 1.
        const auto leaveFirstLevel = [this] {
            m_IsFirstLevel = false;
            if (m_Mode == eShownByParents) {
                m_Mode = eInOtherModesOnly;
            }
        };
        const bool isOff = value != nullptr && (value->m_Value.m_Flags & 1) != 0;
        if (value == nullptr) {
            if (rep->IsAnnotationParent()) {
                leaveFirstLevel();
            }
        } else if (isOff && m_Mode != eShownByParents) {
            // Bit 0 of the flags hides the part at once, unless eShownByParents was set further
            // down; then the step only adds its annotations below.
            m_Mode = eHiddenByValue;
            return true;
        } else if (!isOff) {
            bool isShown = false;
            bool isShownByParents = false;
            if (!_AddAnnotations(*value, isShown, isShownByParents)) {
                return false;
            }
            // Runs after the step's own annotations were added, so they can satisfy a filter of
            // the same step. It also has to run before the mode is set below, which would
            // overwrite eFilteredOut.
            _CheckFilter(filter);
            if (isShown) {
                m_IsFirstLevel = false;
            }
            if (m_Mode == eFilteredOut) {
                return true;
            }
            if (isShown) {
                m_Mode = eShown;
            } else if (isShownByParents) {
                m_Mode = eShownByParents;
            } else if (rep->IsAnnotationParent()) {
                leaveFirstLevel();
            }
            return true;
        }
    }

    // Here the filter comes first: annotations of this step count only for filters further up.
    // Modes 3 and 4 no longer matter.
    _CheckFilter(filter);
    bool ignored = false;
    return m_Mode == eFilteredOut || value == nullptr || _AddAnnotations(*value, ignored, ignored);
}

bool KelAnnotationState::_AddAnnotations(const RurSGAnnotationValueFeature& value, bool& isShown,
                                         bool& isShownByParents) {
    for (const KelRurAnnotation* const annotation : value.m_Annotations) {
        // Annotations before the gap stay in the lists.
        if (annotation == nullptr) {
            return false;
        }
        switch (annotation->GetMode()) {
            case 1:
                AddOnce(m_Mode1, annotation);
                break;
            case 2:
                if (m_Keep) {
                    AddOnce(m_Mode2, annotation);
                }
                break;
            case 3:
                isShown = true;
                break;
            case 4:
                isShownByParents = true;
                break;
            default:
                break;
        }
    }
    return true;
}

void KelAnnotationState::_CheckFilter(const RurSGAnnotationFilterFeature* filter) {
    if (filter == nullptr) {
        return;
    }
    if (m_Mode == eNotAnnotated) {
        m_Mode = eByAttributes;
    }
    for (const KelRurAnnotation* const annotation : filter->m_Annotations) {
        const int mode = annotation != nullptr ? annotation->GetMode() : 0;
        // A match is used up: a second filter that asks for the same annotation needs it to be
        // added again in between.
        if (mode == 1 && std::erase(m_Mode1, annotation) == 0) {
            m_Mode = eFilteredOut;
            return;
        }
        // A missing mode 2 annotation costs only the picking, and for good, so later ones needn't
        // be collected.
        if (mode == 2 && m_Keep && std::erase(m_Mode2, annotation) == 0) {
            m_Keep = false;
        }
    }
}
