#pragma once
#include <optional>

#include "views/vNEDrawnSupport.h"

// A surface that the host draws off-screen: into a pixel image that gets every frame, or into a texture.
// Each draw is prepared, executed and ended at once. The host owns the support by counting; the driver
// registry knows it. Main thread.
class vNESupport : public vNEDrawnSupport<KelSupport> {
public:
    // The image stays the host's and must outlive the support; it may be null, as the model may. The
    // parameter and the flags are the host's own, but for Driver_RetainScene.
    vNESupport(const KelSupport* model, KelPixelImage* image, uint64_t parameter, uint32_t flags);
    vNESupport(const KelSupport* model, const ONK::vSmartPtr<vTextureResource>& target, int layer,
               uint64_t parameter, bool isVolatile);
    ~vNESupport() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // While other viewpoints are drawn in their place, the host means those that the support keeps.
    void AddViewpoint(KelViewpoint* viewpoint, int index = -1) override;
    void RemoveViewpoint(KelViewpoint* viewpoint) override;
    void Draw() override;
    void DrawWithDefaultRender(list<KelViewpoint>& viewpoints) override;
    void _PerformDraw(KelViewpoint* extra) override;
    KelRender* CreateCullingRender() override;
    void CaptureVisuTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                            KelVisuTexture* texture) override;

    // False, with all as it was, when the support can't draw to the target.
    bool RetargetGPUSupport(const ONK::vSmartPtr<vTextureResource>& target, int layer);
    // At a stop of the engine.
    void ReleaseGPUResources() {
        m_Viewport.ReleaseGPUResources();
        m_Viewport.DropDrawableData();
        m_Device = 0;
    }
    void RestoreGPUResources();

private:
    static bool _HasFixedModes(const KelPixelImage* image, uint32_t flags);
    void _Init();
    // Where the own size is 0 it is the model's.
    void _SetSize(const KelSupport* model, float width, float height);
    void _SetupDevice();
    void _CreateRenderBuffer();
    void _DrawViewpoints(list<KelViewpoint> viewpoints);
    void _RestoreViewpoints();
    void _DrawCapture(vCaptureDescription& capture) override;

    std::optional<list<KelViewpoint>> m_KeptViewpoints;  // while others are drawn in their place
    KelPixelImage* m_Image = nullptr;
    uint32_t m_DrawnFrames = 0;
};
