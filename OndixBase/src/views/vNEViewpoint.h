#pragma once
#include <Bedrock/KelBaseUnknown.h>
#include <Bedrock/KelCallbacks.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>

#include "views/vNEViewpointDesc.h"

class KelSupport;
class KelViewpoint;
class vNEAppearance;
class vNEViewpointRenderData;
class vTextureResource;
struct vDirectStats;

/// What the engine keeps to render one viewpoint of the host on one support: cameras, pass system, scene,
/// lights, environment. Owned by the support's viewport, which has every viewpoint refreshed, then drawn,
/// then ended in each frame. Main thread.
class vNEViewpoint final : public KelBaseUnknown, public KelEventSubscriber {
public:
    /// With one reference for the caller. Null without a host viewpoint.
    static vNEViewpoint* Create(KelSupport& support, KelViewpoint* viewpoint, const vNEViewpointDesc& desc);
    ~vNEViewpoint() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // A frame

    /// Brings everything into step with the support. The target is the texture that is attached to the
    /// window, or null.
    void Refresh(KelSupport& support, uint32_t renderBuffer, vTextureResource* target, uint32_t frameIndex);
    /// Records the frame's request. What it borrows from this viewpoint must stay until EndRenderRequest.
    void Draw(KelSupport& support, uint32_t device);
    /// To be called once the request has run.
    void EndRenderRequest(KelSupport& support);
    /// Draws to this buffer from now on.
    void SetRenderBuffer(uint32_t renderBuffer);
    /// Forgets the culled frames that wait to be drawn.
    void RefreshVolatileOnly();

    // The life of the engine and of the host's viewpoint

    void ReleaseGPUResources();
    void RestoreGPUResources();
    /// Lets go of the host's viewpoint and all that was made for it; from then on every call does nothing.
    /// Runs by itself when the host destroys its viewpoint.
    void _Clean();

    // What has changed

    void InvalidateScene();
    void InvalidateAmbiance();
    void InvalidatePassSystemOfKind(vNEPassSystemFactory::EType kind);
    void SetGlobalClippingPlanesActivation(bool isActive);
    void SetSpritesUpToDate();
    /// Has the host's scene culled anew.
    void InvalidateVolatile();
    /// From now on only culled frames that wait to be drawn count as work to do.
    void SetVolatileQueuedFramesOnly();

    bool IsForViewpoint(const KelViewpoint* viewpoint) const;
    bool IsPassSystemDirty() const;
    bool NeedsVolatileCull() const;
    bool HasQueuedVolatileFrames() const;
    /// The pass system was made anew while culled frames waited for the old one.
    bool IsVolatileBusyAfterGeneration() const;
    void GetStats(vDirectStats& stats) const;
    void GetMemoryUsage(uint64_t sizes[6]) const;

    /// The display settings of the last refresh.
    const vNEAppearance& GetCurrentAppearance() const;
    /// Null after _Clean.
    vNEViewpointRenderData* GetRenderData() const;
};
