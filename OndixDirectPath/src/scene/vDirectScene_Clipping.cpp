/*
 * Carries the clipping objects of the host's observer over into the render data. Planes are
 * written to the observer by SetClippingPlanes and read back by CollectClippingPlanes, with
 * m_HaveClippingPlanesChanged linking the two. Each kind is optional: if the observer has no
 * container for it, the method leaves its target as it was.
 */
#include <Arbor/RurSGOccurrenceObserver.h>

#include <utility>

#include "environment/vNEClippingVolumeCache.h"
#include "scene/vDirectClippingVisitor.h"
#include "scene/vDirectScene.h"
#include "viewdata/vNEViewpointRenderData.h"

const std::vector<uint32_t>* vDirectScene::SetClippingPlanes(uint32_t count, const float* points,
                                                             const float* normals) {
    RurSGClippingPlanes* const planes = m_SGObs->GetClippingPlanes();
    if (planes == nullptr) {
        return nullptr;
    }
    // A plane that only moves keeps its id, so that nothing else would tell of it.
    std::vector<float> values(points, points + size_t{count} * 3);
    // All points come before all normals: two planes give 12 floats, 6 of each. Comparing whole
    // lists also catches a new count or order.
    values.insert(values.end(), normals, normals + size_t{count} * 3);
    if (values != m_ClippingPlanes) {
        m_ClippingPlanes = std::move(values);
        m_HaveClippingPlanesChanged = true;
    }
    // The collection is filled anew on each call, so a count of 0 empties it.
    planes->ClearClippingPlanes(m_ClippingCollection);
    for (uint32_t i = 0; i < count; ++i) {
        planes->AddClippingPlane(m_ClippingCollection, points + size_t{i} * 3, normals + size_t{i} * 3);
    }
    return planes->GetCollectionIdentifiers(m_ClippingCollection);
}

void vDirectScene::CollectClippingPlanes(vNEViewpointRenderData& renderData) {
    const RurSGClippingPlanes* const planes = m_SGObs->GetClippingPlanes();
    if (planes != nullptr && (_IsRefreshNeeded() || m_HaveClippingPlanesChanged)) {
        // Reset only when planes are really collected; a change reported earlier waits until then.
        m_HaveClippingPlanesChanged = false;
        renderData.m_ClipAndProbes.ClearPlanes();
        vDirectClippingVisitor visitor(renderData);
        planes->VisitPlanes(visitor);
    }
}

void vDirectScene::CollectClippingSpheres(vNEViewpointRenderData& renderData) {
    const RurSGClippingSpheres* const spheres = m_SGObs->GetClippingSpheres();
    // Spheres have no change flag here, so only a refresh brings them over.
    if (spheres != nullptr && _IsRefreshNeeded()) {
        renderData.m_ClipAndProbes.ClearSpheres();
        vDirectClippingVisitor visitor(renderData);
        spheres->VisitSpheres(visitor);
    }
}

void vDirectScene::PurgeClippingVolumes(vNEClippingVolumeCache& cache) {
    if (RurSGClippingVolumes* const volumes = m_SGObs->GetClippingVolumes()) {
        // The cache has to drop the volumes before the list of released ids is reset, as the reset
        // forgets which ones they were.
        cache.Purge(volumes->GetReleasedClipVolIDs());
        volumes->ResetReleasedClipVolIDs();
    }
}

void vDirectScene::CollectClippingVolumes(vNEClipMatrixSet& matrices) {
    if (const RurSGClippingVolumes* const volumes = m_SGObs->GetClippingVolumes()) {
        volumes->IterateOnMatrices(
            [&](uint32_t id, const Kel4x4Matrix& matrix) { matrices.AddKelMatrix(id, matrix); });
    }
}

void vDirectScene::CollectClippingCurves(vNEViewpointRenderData& renderData) {
    RurSGClippingCurves* const curves = m_SGObs->GetClippingCurves();
    // The change mark lives in the host's container, not in the scene, and is taken back once the
    // curves are read.
    if (curves != nullptr && (_IsRefreshNeeded() || curves->m_HasChanged != 0)) {
        // Both lists are emptied together, since the visitor fills the render data from scratch.
        renderData.m_ClipAndProbes.m_ClipCurves.clear();
        renderData.m_ClipAndProbes.m_ClipCurveData.clear();
        vDirectClippingVisitor visitor(renderData);
        curves->VisitCurves(visitor);
        curves->m_HasChanged = 0;
    }
}
