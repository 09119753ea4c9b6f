/*
 * Works out from the annotations of an occurrence and its parents whether the node is shown, and
 * writes the result to its flags. One state travels up the parents: it gathers annotations of
 * modes 1 and 2, which the filters it meets look for and use up. Modes 3 and 4 and the value's
 * flags decide on the first level, which may span several occurrences.
 */
#include <Arbor/KelRurAnnotation.h>
#include <Arbor/RurSGOccurrenceNode.h>

#include <algorithm>

#include "scene/vDirectNode.h"

namespace {

using Annotations = std::vector<const KelRurAnnotation*>;

void AddOnce(Annotations& annotations, const KelRurAnnotation* annotation) {
    // Several levels can carry the same annotation; it is recognised by its address and listed
    // once.
    if (std::ranges::find(annotations, annotation) == annotations.end()) {
        annotations.push_back(annotation);
    }
}

}  // namespace

void vDirectNode::_UpdateAnnotationFlags(const RurSGOccurrenceNode* occurrence) {
    vAnnotationState state;
    for (; occurrence != nullptr; occurrence = occurrence->GetParent()) {
        // The result only guards this exit: after false the walk goes on to the parent with what
        // the state holds so far.
        if (_ClassifyAnnotations(occurrence, state) && state.m_Mode >= eHiddenByValue) {
            break;
        }
    }
    const bool isHidden = (m_AttributesA & vGfxAttrib::eHidden) != 0;
    SetFlag(eAnnotated, state.m_Mode != eNotAnnotated);
    switch (state.m_Mode) {
        // The two hidden bits keep their old values here, so readers must test eAnnotated first,
        // as ComputeVisibility does.
        case eNotAnnotated:
            break;
        case eByAttributes:
            SetFlag(eHiddenInMode1, isHidden);
            SetFlag(eHiddenInOtherModes, !isHidden);
            break;
        case eShown:
        case eShownByParents:
            SetFlag(eHiddenInMode1, false);
            SetFlag(eHiddenInOtherModes, !isHidden);
            break;
        case eInOtherModesOnly:
            SetFlag(eHiddenInMode1, true);
            SetFlag(eHiddenInOtherModes, false);
            break;
        default:
            SetFlag(eHiddenInMode1 | eHiddenInOtherModes, true);
    }
    // Must come last, as it reads two flags written above. After eShown, for example,
    // eHiddenInMode1 is clear, so a kept node is pickable even if its attributes hide it.
    SetFlag(eNotPickable, !state.m_Keep || (HasFlag(eAnnotated) ? HasFlag(eHiddenInMode1) : isHidden));
}

bool vDirectNode::_ClassifyAnnotations(const RurSGOccurrenceNode* level, vAnnotationState& state) const {
    if (level == nullptr) {
        return false;
    }
    const auto* const value = level->GetFeature<RurSGAnnotationValueFeature>();
    if (value != nullptr && state.m_Mode == eNotAnnotated) {
        state.m_Mode = eByAttributes;
    }
    // Nothing sets m_Keep to true again during the walk; from here on annotations of mode 2 are
    // neither gathered nor checked.
    if ((m_AttributesA & vGfxAttrib::eNotPickable) != 0 ||
        (value != nullptr && (value->m_Value.m_Flags & 2) != 0)) {
        state.m_Keep = false;
    }

    if (state.m_IsFirstLevel) {
        const KelRep* const rep = level->GetSGNode();
        if (rep == nullptr) {
            return false;
        }
        // Ends the first level at an annotation parent. A node still waiting for its parents to
        // show it is then left to the other modes only.
        const auto leaveFirstLevel = [&state] {
            state.m_IsFirstLevel = false;
            if (state.m_Mode == eShownByParents) {
                state.m_Mode = eInOtherModesOnly;
            }
        };
        const bool isOff = value != nullptr && (value->m_Value.m_Flags & 1) != 0;
        if (value == nullptr) {
            if (rep->IsAnnotationParent()) {
                leaveFirstLevel();
            }
        } else if (isOff && state.m_Mode != eShownByParents) {
            state.m_Mode = eHiddenByValue;
            return true;
        } else if (!isOff) {
            bool isShown = false;
            bool isShownByParents = false;
            if (!_AddAnnotations(*value, state, isShown, isShownByParents)) {
                return false;
            }
            // Checked after the level's own annotations were added, so these can satisfy a filter
            // on the same level.
            _CheckAnnotationFilter(*level, state);
            if (isShown) {
                state.m_IsFirstLevel = false;
            }
            // Must be tested before the modes below are set, or eShown would overwrite the
            // filter's verdict.
            if (state.m_Mode == eFilteredOut) {
                return true;
            }
            if (isShown) {
                state.m_Mode = eShown;
            } else if (isShownByParents) {
                state.m_Mode = eShownByParents;
            } else if (rep->IsAnnotationParent()) {
                leaveFirstLevel();
            }
            return true;
        }
    }

    // Here the filter comes first and sees only what was gathered before this level. Modes 3 and 4
    // no longer matter, hence the ignored results.
    _CheckAnnotationFilter(*level, state);
    bool ignored = false;
    return state.m_Mode == eFilteredOut || value == nullptr ||
           _AddAnnotations(*value, state, ignored, ignored);
}

bool vDirectNode::_AddAnnotations(const RurSGAnnotationValueFeature& value, vAnnotationState& state,
                                  bool& isShown, bool& isShownByParents) {
    for (const KelRurAnnotation* const annotation : value.m_Annotations) {
        if (annotation == nullptr) {
            return false;
        }
        switch (annotation->GetMode()) {
            case 1:
                AddOnce(state.m_Mode1, annotation);
                break;
            case 2:
                if (state.m_Keep) {
                    AddOnce(state.m_Mode2, annotation);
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

void vDirectNode::_CheckAnnotationFilter(const RurSGOccurrenceNode& level, vAnnotationState& state) {
    const auto* const filter = level.GetFeature<RurSGAnnotationFilterFeature>();
    if (filter == nullptr) {
        return;
    }
    if (state.m_Mode == eNotAnnotated) {
        state.m_Mode = eByAttributes;
    }
    for (const KelRurAnnotation* const annotation : filter->m_Annotations) {
        const int mode = annotation != nullptr ? annotation->GetMode() : 0;
        // Erasing uses the annotation up. If m_Mode1 holds only A, a filter naming A passes and
        // empties the list; the next filter naming A erases 0 entries and filters the node out,
        // unless a level has added A again.
        if (mode == 1 && std::erase(state.m_Mode1, annotation) == 0) {
            state.m_Mode = eFilteredOut;
            return;
        }
        if (mode == 2 && state.m_Keep && std::erase(state.m_Mode2, annotation) == 0) {
            state.m_Keep = false;
        }
    }
}
