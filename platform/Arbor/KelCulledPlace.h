#pragma once
#include <Arbor/KelAnnotationState.h>
#include <Arbor/KelCulledSections.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelRep.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <array>
#include <memory>
#include <optional>
#include <vector>

class KelDecalProjector;
class KelGraphicMaterial;
struct KelOwnDrawing;
struct RurSGSceneFeatures;

// Where a culling render met a rep: the rep with those that hold it, up to the top. Entries of display lists
// keep it, as they are drawn later.
class KelCulledPlace {
public:
    // A picture that is projected on the rep.
    struct Decal {
        // A copy: the host may end its own before the frame is drawn.
        std::shared_ptr<KelDecalProjector> m_Projector;
        KelReference<KelGraphicMaterial> m_Material;
        Kel4x4Matrix m_Matrix;             // of the rep that the projector stands with, in the scaled world
        std::array<float, 4> m_Transform;  // as KelDrawRender::PushDecal takes it
    };
    // As KelDrawRender::SetLightingProperties takes it.
    struct Lighting {
        int m_Channel;
        uint32_t m_Bits;
    };
    // What the host says of the rep there.
    struct State {
        // Those of all reps on the way down. A linked one moves with a scaled world, but keeps its own size.
        Kel4x4Matrix m_Matrix;
        RurSGAttributesFeature m_Look;     // the attributes that count here
        KelAnnotationState m_Annotations;  // what annotations say of a part with them
        uint32_t m_RenderingStyle;         // 0: none
        // Of the rep, or of the nearest one above it that has one; null without any.
        std::shared_ptr<const RurSGMaterialFeature> m_Material;
        std::shared_ptr<const RurSGAnnotationValueFeature> m_Annotation;
        std::shared_ptr<const KelCulledSections::List> m_Sections;  // what cuts it
        std::vector<Kel4x4Matrix> m_Instances;                      // empty for an ordinary rep
        std::shared_ptr<const KelOwnDrawing> m_Drawing;  // of a mesh that was drawn before, else null
        std::vector<Decal> m_Decals;                     // the uppermost first
        std::optional<Lighting> m_Lighting;              // none: the ordinary one
    };

    KelCulledPlace(const KelRep& rep, std::shared_ptr<const KelCulledPlace> above, bool showsHidden)
        : m_Rep(&rep), m_Above(std::move(above)), m_ShowsHidden(showsHidden) {}

    // To be applied behind the world scale: takes it back around the place to which a rep is linked.
    static Kel4x4Matrix GetUnscaled(const RurSGMatrixFeature& linked, const Kel4x4Matrix& worldScale);

    const KelRep& GetRep() const { return *m_Rep; }
    // Where the way down to the rep begins.
    const KelRep& GetTop() const;
    // Whether hidden reps are drawn, too, as in a highlight.
    bool ShowsHidden() const { return m_ShowsHidden; }

    // Asks the host, once the frame is culled: what it changes before the frame is drawn belongs to the next
    // one. Main thread. sections: those of the frame
    void Keep(const Kel4x4Matrix& worldScale, KelCulledSections& sections) const;
    // False for places that the host has culled itself. It may draw them for many frames.
    bool IsKept() const { return m_Kept != nullptr; }
    // What was kept, else what the host says now. support: that the picture is for; may be null
    std::shared_ptr<const State> GetState(const Kel4x4Matrix& worldScale = {},
                                          const KelSupport* support = nullptr) const;

private:
    std::shared_ptr<const State> _FindState(const Kel4x4Matrix& worldScale,
                                            KelCulledSections& sections) const;
    template <class Feature>
    const Feature* _FindFeature() const;
    Kel4x4Matrix _FindMatrix(const Kel4x4Matrix& worldScale) const;
    std::vector<Decal> _FindDecals(const RurSGMaterialFeature* material,
                                   const Kel4x4Matrix& worldScale) const;
    std::vector<Kel4x4Matrix> _FindPlaces(const KelRep& rep, const Kel4x4Matrix& worldScale) const;
    RurSGAttributesFeature _FindLook() const;
    std::optional<Lighting> _FindLighting() const;
    KelAnnotationState _FindAnnotations(uint32_t attributes) const;

    const KelReference<const KelRep> m_Rep;
    const std::shared_ptr<const KelCulledPlace> m_Above;
    const bool m_ShowsHidden;
    mutable std::shared_ptr<const State> m_Kept;
};
