#pragma once
#include <Arbor/KelDecalTree.h>
#include <Arbor/KelRep.h>
#include <Arbor/RurSGClipping.h>

#include <list>

// What the host says about a whole scene, next to the features of its reps: what they are clipped with, and
// the pictures that are projected on them. Kept with the root rep, for every observer of it:
//
//     RurSGSceneFeatures& scene = RurSGOccurrenceHook::Of(*root).EditScene();
//     const uint32_t planes = scene.m_ClippingPlanes.CreateCollection(nullptr);
//     scene.m_ClippingPlanes.AddClippingPlane(planes, point, normal);
//     RurSGOccurrenceHook::Of(*part).Edit<RurSGFilterFeature>().m_Planes.m_Id = planes;
struct RurSGSceneFeatures {
    struct Decal {
        KelDecalItem m_Item;  // its material feature and its matrices are the observers' to fill
        // The projector stands where this rep does, and so in each of its places and instances.
        vCycleBreakerWeakRefPointer m_Rep;
    };

    // Whoever is to show it names the item in its material feature: m_MappingValue is the item's address.
    // Parts whose items have the same m_DecalId show each other's pictures, where the projectors reach them.
    // So one part shows several. Removed ones are seen until the next EditScene.
    KelDecalItem& AddDecal(const KelDecalItem& item, const KelRep& rep) {
        Decal& decal = m_Decals.emplace_back(Decal{item, {}});
        decal.m_Rep.Set(&rep);
        return decal.m_Item;
    }

    RurSGClippingPlanes m_ClippingPlanes;
    RurSGClippingSpheres m_ClippingSpheres;
    RurSGClippingVolumes m_ClippingVolumes;
    RurSGClippingCurves m_ClippingCurves;
    std::list<Decal> m_Decals;
    // Whether reps that draw themselves use such filters, which needs passes that are left out otherwise.
    bool m_HasDrawnSections = false;
    bool m_HasDrawnVolumes = false;
    bool m_HasDrawnCurves = false;
};
