#pragma once
#include <cstdint>
#include <vector>

class KelRep;
class KelRurAnnotation;
class KelRurAnnotationValue;
struct RurSGAnnotationFilterFeature;
struct RurSGAnnotationValueFeature;

// Whether annotations show or hide a part: by what is said at the part itself, then at each one above it.
class KelAnnotationState {
public:
    // attributes: the part's, as vGfxAttrib::m_Attributes
    explicit KelAnnotationState(uint32_t attributes) : m_Attributes(attributes) {}

    // Whether the sections that allow it leave the value's part whole.
    static bool IsUncut(const KelRurAnnotationValue& value);

    // One step up; all three may be null. False: what is said further up doesn't count.
    bool Add(const KelRep* rep, const RurSGAnnotationValueFeature* value,
             const RurSGAnnotationFilterFeature* filter);

    // Else the attributes alone decide.
    bool IsAnnotated() const { return m_Mode != eNotAnnotated; }
    // showSpace: as KelViewpoint::IsShowSpace
    bool IsShown(uint32_t showSpace) const;
    // Not what belongs to the space that isn't shown.
    bool IsPickable() const;

private:
    using Annotations = std::vector<const KelRurAnnotation*>;
    // Who decides, and how.
    enum Mode {
        eNotAnnotated,
        eByAttributes,
        eShown,
        eShownByParents,
        eInOtherModesOnly,
        eHiddenByValue,
        eFilteredOut,  // a filter asks for an annotation that is missing
    };

    // False when the step can't be classified.
    bool _Classify(const KelRep* rep, const RurSGAnnotationValueFeature* value,
                   const RurSGAnnotationFilterFeature* filter);
    // False for a list with gaps.
    bool _AddAnnotations(const RurSGAnnotationValueFeature& value, bool& isShown, bool& isShownByParents);
    void _CheckFilter(const RurSGAnnotationFilterFeature* filter);

    const uint32_t m_Attributes;
    Annotations m_Mode1;
    Annotations m_Mode2;
    Mode m_Mode = eNotAnnotated;
    bool m_IsFirstLevel = true;
    bool m_Keep = true;
};
