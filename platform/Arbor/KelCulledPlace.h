#pragma once
#include <Arbor/KelAnnotationState.h>
#include <Arbor/KelCulledSections.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelRep.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <memory>
#include <optional>
#include <vector>

class vDrawInformation;
struct KelOwnDrawing;

// Where a culling render met a rep: the rep with those that hold it, up to the top. Entries of display lists
// keep it, as they are drawn later. What it answers is the host's to change, so only the main thread asks.
class KelCulledPlace {
public:
    KelCulledPlace(const KelRep& rep, std::shared_ptr<const KelCulledPlace> above, bool showsHidden)
        : m_Rep(&rep), m_Above(std::move(above)), m_ShowsHidden(showsHidden) {}

    const KelRep& GetRep() const { return *m_Rep; }
    // Where the way down to the rep begins.
    const KelRep& GetTop() const;
    // The matrices of all reps on the way down. A linked one moves with a scaled world, but keeps its own
    // size.
    Kel4x4Matrix GetMatrix(const Kel4x4Matrix& worldScale) const;
    // What the getters of the place, the look and the sections say stays from now on, whatever becomes of the
    // reps before they are drawn. sections: those of the frame
    void Keep(const Kel4x4Matrix& worldScale, KelCulledSections& sections) const;
    // The feature of the rep, or of the nearest one above it that has one; null without any.
    template <class Feature>
    const Feature* FindFeature() const {
        for (const KelCulledPlace* place = this; place != nullptr; place = place->m_Above.get()) {
            const RurSGOccurrenceHook* const hook = place->m_Rep->GetObserverHook();
            if (const auto* const feature = hook != nullptr ? hook->Get<Feature>() : nullptr) {
                return feature;
            }
        }
        return nullptr;
    }
    // The attributes that count here.
    RurSGAttributesFeature GetLook() const;
    // As FindFeature gives it.
    const RurSGMaterialFeature* GetMaterial() const {
        return m_Kept ? m_Kept->m_Material.get() : FindFeature<RurSGMaterialFeature>();
    }
    const RurSGAnnotationValueFeature* GetAnnotation() const {
        return m_Kept ? m_Kept->m_Annotation.get() : FindFeature<RurSGAnnotationValueFeature>();
    }
    // What annotations say here of a part with the attributes of GetLook.
    KelAnnotationState GetAnnotations(uint32_t attributes) const;
    // What cuts the place, in a picture of the support, which may be null.
    std::shared_ptr<const KelCulledSections::List> GetSections(const KelSupport* support) const;
    // What is drawn of the rep when it is a mesh that was drawn before, else null.
    vDrawInformation* GetDrawing() const;
    // The matrices of the rep's instances; empty for an ordinary one.
    const std::vector<Kel4x4Matrix>& GetInstances() const {
        return m_Kept ? m_Kept->m_Instances : m_Rep->GetInstances().m_Matrices;
    }
    // Whether hidden reps are drawn, too, as in a highlight.
    bool ShowsHidden() const { return m_ShowsHidden; }

private:
    struct Kept {
        Kel4x4Matrix m_Matrix;
        RurSGAttributesFeature m_Look;
        KelAnnotationState m_Annotations;
        std::shared_ptr<const RurSGMaterialFeature> m_Material;
        std::shared_ptr<const RurSGAnnotationValueFeature> m_Annotation;
        std::shared_ptr<const KelCulledSections::List> m_Sections;
        std::vector<Kel4x4Matrix> m_Instances;
        std::shared_ptr<const KelOwnDrawing> m_Drawing;
    };

    std::shared_ptr<const RurSGMaterialFeature> _CopyMaterial() const;
    std::shared_ptr<const KelCulledSections::List> _FindSections(KelCulledSections& sections) const;

    const KelReference<const KelRep> m_Rep;
    const std::shared_ptr<const KelCulledPlace> m_Above;
    const bool m_ShowsHidden;
    mutable std::optional<Kept> m_Kept;
};
