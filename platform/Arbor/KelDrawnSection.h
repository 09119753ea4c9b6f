#pragma once
#include <Arbor/KelDrawnLook.h>
#include <Arbor/RurSGFeatures.h>

#include <cstdint>

// The bits of KelSupportSettings::m_ClippingPlaneMode.
enum KelClippingPlaneMode : uint32_t {
    // What m_ClippingPlanes cut open is capped, each rep by itself: a solid with a rep for each face has its
    // hollows filled.
    eKelClippingCaps = 1u << 0,
    eKelClippingSparesUncut = 1u << 6,  // parts whose annotations say that they stay uncut do
};

// Which draws of a part a section cuts, and whether what it cuts open is capped: in the retained scene and in
// the host's own drawing alike. The other shapes that clip parts go by the same rules.
struct KelDrawnSection {
    // The support's own one, by its KelClippingPlaneMode.
    static KelDrawnSection OfSupport(uint32_t mode);
    // Of the shapes in a collection.
    static KelDrawnSection Of(const RurSGFilterFeature::Collection& collection);

    // isUncut: as KelDrawnPart::m_IsUncut
    bool Cuts(KelDrawnKind kind, bool isUncut) const {
        return (m_Kinds & GetKindBit(kind)) != 0 && !(isUncut && m_SparesUncut);
    }

    uint16_t m_Kinds = 0;  // GetKindBit of each
    bool m_SparesUncut = false;
    bool m_IsCapped = false;  // planes of a collection: as their filter says
};
