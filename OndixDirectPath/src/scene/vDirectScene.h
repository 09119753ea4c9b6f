#pragma once
#include <OndixKernel/vDirectStats.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

class KelSupport;
class KelViewpoint;
class RurSGCullingServicesHandler;
class RurSGUniqueOccurrenceIDHandler;
class vNEAppearance;
class vNEClippingVolumeCache;
class vNEMaterialCache;
class vNEViewpoint;
class vNEViewpointRenderData;
class vVolCS;

// The retained copy of the host's scene for one viewpoint, which owns it and drives it in every frame. Main
// thread. Observes nothing, so that it has no nodes: all questions about the scene are answered with no.
class vDirectScene {
public:
    struct vReleaser {
        void operator()(vDirectScene* scene) const { scene->Release(); }
    };
    // Flags of DirtifyNodes.
    enum EDirty : uint8_t { eWorldScale = 1, eAppearance = 2 };
    // Why the host's own drawing shows the scene in place of this one.
    enum EReason : uint32_t { eRenderingStyle, eGlobalClipping, e2DMode, eClippingBox };

    // Null when the direct mode is 0. The handler may be null.
    static vDirectScene* Create(vNEViewpoint&, const uint32_t* directMode, KelViewpoint&, vNEMaterialCache&,
                                RurSGCullingServicesHandler*, bool /*drawOrder*/) {
        return *directMode != 0 ? new vDirectScene : nullptr;
    }
    // The end of the scene.
    virtual void Release() { delete this; }

    void RegisterCullingSystems(vVolCS&) {}
    void UnregisterCullingSystems(vVolCS&) {}

    // Settings
    void SetGlobalClipping(bool) {}
    void SetDrawOrder(bool) {}
    void SetPostProcessUpdate(bool) {}
    void SetStatsActivation(int32_t /*debugObserverMode*/) {}
    void EnableOcclusion() {}
    void DisableOcclusion() {}
    void SuspendObservation(EReason reason, bool on) {
        m_SuspensionReasons = (m_SuspensionReasons & ~(1u << reason)) | uint32_t{on} << reason;
    }
    bool IsObservationSuspended() const { return m_SuspensionReasons != 0; }
    // Null ends the use of unique ids.
    void SetUniqueOccurrenceIDManager(RurSGUniqueOccurrenceIDHandler*) {}
    void PushUniqueOccurrenceIDs() {}
    // RefreshScene comes only after this frame was culled.
    void SetRefreshDeferred(bool) {}

    // What has changed
    void DirtifyNodes(uint8_t /*flags*/) {}
    void DirtifyMaterials() {}
    void DirtifyMaterialLighting() {}
    void InvalidateRayTracing() {}

    // The scene
    bool AreThereDecals() const { return false; }
    bool IsRequiringZMap() const { return false; }
    // Whether anything is filtered, then whether the three render properties occur. False, and nothing
    // written, when the scene can't tell.
    bool GetRenderFlags(std::array<bool, 4>&) const { return false; }
    // Gives the ids of the planes, null when there are none. Three floats a point and a normal.
    const std::vector<uint32_t>* SetClippingPlanes(uint32_t, const float*, const float*) { return nullptr; }
    void GetStats(vDirectStats& stats, bool /*detailed*/) const { stats = {}; }
    void GetMemoryUsage(uint64_t (&sizes)[6]) const { std::fill_n(sizes, 6, 0); }

    // The steps of a frame, in this order
    void RefreshCompilableReps(const vNEAppearance&, int32_t) {}
    void CollectClippingPlanes(vNEViewpointRenderData&) {}
    void CollectClippingSpheres(vNEViewpointRenderData&) {}
    void PurgeClippingVolumes(vNEClippingVolumeCache&) {}
    void CollectClippingVolumes(vNEViewpointRenderData&) {}
    void CollectClippingCurves(vNEViewpointRenderData&) {}
    void RefreshScene(const vNEAppearance&, vNEViewpointRenderData&) {}
    void NextVisibilityFrame() {}

protected:
    virtual ~vDirectScene() = default;

private:
    uint32_t m_SuspensionReasons = 0;
};
