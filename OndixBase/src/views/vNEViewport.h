#pragma once
#include <Arbor/KelReference.h>
#include <Windows/Windows.h>

#include <cstdint>
#include <vector>

#include "views/vNEViewpoint.h"

class Kel2DViewpoint;
class KelSupport;
struct vCaptureDescription;

// Draws the viewpoints of one window or off-screen support, which owns it: keeps a vNEViewpoint for each of
// the host's, runs them through every frame and holds the buffers that they draw to. Main thread.
class vNEViewport {
public:
    // What the host may choose. All of them have the viewpoints created anew.
    enum EOption : uint32_t { eViewpointFlag = 1, eMainForceMode = 2, eOtherForceMode = 3 };
    // How viewpoints are forced to be drawn, as the render engine's settings have it. In any other mode they
    // aren't drawn at all.
    enum EForceMode : uint32_t { eHostCulling = 1, eDirectScene = 2, eDirectSceneOnly = 3 };
    struct vForceModes {
        uint32_t m_Main = 0;  // of the main 3D viewpoint
        uint32_t m_Other = 0;
    };

    // With fixed modes the scene is always drawn by the host's culling, whatever the engine's settings say.
    explicit vNEViewport(bool hasFixedModes);
    ~vNEViewport();
    vNEViewport(const vNEViewport&) = delete;
    vNEViewport& operator=(const vNEViewport&) = delete;

    void SetOption(uint32_t option, uint32_t value);
    // All bits set for an unknown option.
    uint32_t GetOption(uint32_t option) const;
    const vForceModes& GetForceModes() const { return m_ForceModes; }
    void SetForceModes(const vForceModes& modes) { m_ForceModes = modes; }
    void SetLazyDirectScenes() { m_HasLazyDirectScenes = true; }
    void DisableDeferredDraw() { m_HasDeferredDraw = false; }

    // A frame: the caller executes what was recorded between the two.

    // Refreshes the viewpoints, uploads what the host changed and records one request for each viewpoint.
    // The target is the texture that is attached to the window, or null.
    void PrepareRenderRequest(KelSupport& support, uint32_t device, vTextureResource* target,
                              uint32_t frameIndex);
    void EndRenderRequest(KelSupport& support);
    // Reads what the last frame left in the current render buffer. Also executes what is recorded.
    void Capture(uint32_t device, vCaptureDescription& capture) const;

    // What the next frame has to do

    // The host's own drawing is culled anew.
    void RequestRefresh();
    bool IsRefreshRequested() const { return m_Refresh != ERefresh::eNone; }
    // From now on the host's own drawing is culled and drawn in the same frame.
    void RequestUpload();
    bool IsUploadRequested() const { return m_IsUploadRequested; }
    // The host's list has changed.
    void MarkViewpointsDirty() { m_IsListDirty = true; }
    void RefreshVolatileOnly();
    void InvalidateAmbiance();

    bool IsAnyPassSystemDirty() const;
    bool NeedsVolatileCull() const;
    bool HasQueuedVolatileFrames() const;
    // Null when the viewpoint isn't drawn here.
    vNEViewpoint* FindViewpoint(const KelViewpoint* viewpoint) const;
    // Bytes of the scene; used and allocated bytes of the shared vertices, then of the shared indices;
    // number of vertex layouts. Writes nothing for a viewpoint that isn't drawn here.
    void GetMemoryStatistics(const KelViewpoint* viewpoint, uint64_t sizes[6], float fragmentation[2]) const;
    void GetObserverStats(const KelViewpoint* viewpoint, vDirectStats& stats) const;

    // The life of the engine

    void ReleaseGPUResources();
    void RestoreGPUResources();
    // At a stop of the engine: what the host's reps have to draw is on the GPU that ends.
    void DropDrawableData();
    void DropViewpoints();
    // With the next frame: an exception ended their refresh or their drawing, and they may be incomplete.
    void RebuildViewpoints() { m_MustRebuild = true; }

    // Render buffers. Each creation replaces the buffer that was there.

    // 0 when there is none: the engine is stopped, or the window was never shown.
    uint32_t GetRenderBuffer() const { return m_UsesSecondBuffer ? m_SecondBuffer : m_FirstBuffer; }
    // False also when there was no memory for the buffer's texels.
    bool HasPicture() const;
    void CreateBackBuffer(const KelSupport& support, uint32_t device, HWND window, uint32_t width,
                          uint32_t height);
    void CreateColorBuffer(uint32_t device, uint32_t width, uint32_t height, bool isFloat);
    // From then on the viewpoints draw to this one.
    void CreateSecondBuffer(uint32_t device, uint32_t width, uint32_t height);
    // Over a texture, which must not be larger than the size that is asked for. Size 0 is that of the
    // texture.
    bool CreateTargetBuffer(uint32_t device, vTextureResource& target, uint32_t layer, uint32_t width,
                            uint32_t height);
    // Goes on drawing to another texture, or without one to a buffer of its own. When it refuses, all stays
    // as it was.
    bool Retarget(uint32_t device, vTextureResource* target, uint32_t layer, uint32_t width, uint32_t height);
    void ResizeRenderBuffer(uint32_t width, uint32_t height);

private:
    using vViewpoints = std::vector<KelReference<vNEViewpoint>>;  // in drawing order
    using EKind = vNEPassSystemFactory::EType;

    void _SetForceMode(uint32_t& mode, uint32_t value, bool isMain);
    void _ReadForceModes();

    void _SynchronizeViewpoints(KelSupport& support);
    void _AddHostViewpoint(KelSupport& support, KelViewpoint& viewpoint, vViewpoints& former);
    // The one there was, else a new one.
    void _Add(KelSupport& support, KelViewpoint& viewpoint, vViewpoints& former,
              const vNEViewpointDesc& desc);
    // The engine's own viewpoints behind and above those of the host.
    void _AddOwnViewpoint(KelSupport& support, KelReference<Kel2DViewpoint>& viewpoint, vViewpoints& former,
                          EKind kind);
    static void _Release(vViewpoints&& viewpoints);

    void _RefreshViewpoints(KelSupport& support, vTextureResource* target, uint32_t frameIndex);
    // Only while no culling thread reads what the host changed.
    static void _Upload();
    // To the current render buffer, after each change of it: the former one has ended.
    void _MoveViewpoints();

    vViewpoints m_Viewpoints;
    KelReference<Kel2DViewpoint> m_BackgroundViewpoint;
    KelReference<Kel2DViewpoint> m_LogoViewpoint;  // made when first shown
    bool m_IsListDirty = true;
    bool m_MustRebuild = false;  // every viewpoint is created anew

    vForceModes m_ForceModes;
    bool m_ReadsForceModesLater = false;
    uint32_t m_ViewpointFlag = 0;
    bool m_HasLazyDirectScenes = false;
    bool m_HasDeferredDraw;

    // A request that comes after the frame was prepared is for the next one.
    enum class ERefresh : uint8_t { eNone, eRequested, ePrepared };
    ERefresh m_Refresh = ERefresh::eNone;
    // The last changes are still to come: nobody asked for this frame, and an earlier one waited, or the host
    // has the scene left out.
    bool m_ShowsEarlierScene = false;
    bool m_IsUploadRequested = false;
    bool m_IsRayTracerResetPending = false;
    bool m_AreUploadsDeferred = true;  // to the end of the request

    uint32_t m_FirstBuffer = 0;
    uint32_t m_SecondBuffer = 0;
    bool m_UsesSecondBuffer = false;
};
