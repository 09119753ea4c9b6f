#pragma once
#include <Arbor/IRurTexture.h>
#include <Arbor/KelDrawSettings.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelRurColor.h>
#include <Arbor/list.h>
#include <Bedrock/KelBaseUnknown.h>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

class Kel3DViewpoint;
class KelCharacterFont;
class KelColorMap;
class KelCullingRender;
class KelPixelImage;
class KelRender;
class KelTexturePixelImage;
class KelViewpoint;
class KelVisuTexture;
class KelVizDisplayContext;
class l_KelSupport;
struct vDirectStats;

// What the host decided about a support. KelSupport's getters answer from it.
struct KelSupportSettings {
    // 0: one picture for both eyes. 1, 2: a picture for each. For coloured glasses: 3, 4 grey; 5, 6 coloured;
    // 7, 8 half coloured; 9, 10 optimised. 11: side by side. For headsets: 12 one pass, 13 two, 1002 on the
    // screen. What is seen is the left eye's picture, and with 12 and 13 none without a headset. Captures
    // give both, with 1 and 2.
    int m_StereoMode = 0;
    float m_StereoValue = 0.0f;
    uint32_t m_ViewMode = 0;  // bits of KelViewMode
    // With 2 or more, a further view with the main view's camera has depths of its own: the main view's parts
    // don't hide its parts. With KelViewpoint::SetAAMode(eOneSample) they do. It smooths nothing: see
    // RurQualityData::m_SupersamplingMode.
    int m_AAFactor = 0;
    int m_AntiAliasingMode = 0;  // nor does this: see KelVisuSettings::m_AntiAliasingOffset
    // 5: glass behind glass is seen in the order of drawing. 0 to 2, 4 and 6 look alike, 3 isn't allowed.
    uint32_t m_TransparencyMode = 0;
    int m_WireframeMode = 0;
    int m_BoxNbPlane = 0;
    int m_Mirror = 0;  // changes nothing: see Kel3DViewpoint::SetIndirectAxisMode
    int m_InterruptDraw = 0;
    int m_BlankingPolygonMode = 1;
    uint32_t m_DisplayLayerType = 31;  // bits 1, 2, 4: 3D layers; 8, 16: 2D layers
    int m_ShadowOn = 0;                // changes nothing: see RurShadowSettings::m_Technique

    float m_MMInSupportUnit = 1.0f;
    // How many pixels one of the screen becomes: lines, their dashes, markers, outlines, images, and texts
    // without a size grow by it. For a picture k times as large as on the screen it is k, with
    // m_MMInSupportUnit / k, m_SagPrecision / k, m_CullingPrecision * k, m_CullingPrecisionf / k,
    // KelVisuSettings::m_AntiAliasingOffset * k, and the values of KelViewpoint::SetGLViewport * k.
    // Thumbnails need RurQualityData::m_SupersamplingMode, too: only then are lines thinner than a pixel.
    float m_PointToPixelScale = 1.0f;
    float m_SagPrecision = 0.0f;  // levels of detail are chosen by it; with 0 it is always the finest
    int m_CullingPrecision = 0;   // pixels: parts whose bounding sphere has a smaller radius aren't drawn
    float m_CullingPrecisionf = 0.0f;  // the same for parts of a fixed size on the support, in millimetres
    float m_InnerMMInSupportUnit = 1.0f;
    float m_InnerRatioWH = 1.0f;

    // Where only the background is seen, the picture's alpha is 0, whatever alpha this colour has. With
    // black, the picture can be laid over others: its colours are multiplied by its alpha.
    KelRurColorf m_BackgroundColor;
    // Of lit parts without a material: how much of their colour they show, specular, shininess. An ambient
    // light of 1 and {1, 0, 1} show the colour itself.
    std::array<float, 3> m_DefaultMaterialProperties = {0.7f, 0.2f, 1.0f};
    std::array<float, 3> m_GlobalAmbientLight = {};

    uint32_t m_ClippingPlaneMode = 0;  // bits of KelClippingPlaneMode, for m_ClippingPlanes
    // What lies on the side of their normals stays. They also cut further views with their manipulators;
    // planes that the root of a scene names in its RurSGFilterFeature cut that scene alone.
    struct {
        uint32_t m_Count = 0;
        std::array<std::array<float, 3>, 6> m_Points = {};
        std::array<std::array<float, 3>, 6> m_Normals = {};
    } m_ClippingPlanes;

    KelColorMap* m_ColorMap = nullptr;
    KelVizDisplayContext* m_DisplayContext = nullptr;

    int m_ForcedSprites = 0;
    int m_UpdateSpritesMaps = 0;
    int m_UpdatePassAlgo = 0;

    KelDrawSettings m_Draw;
};

// A drawing surface of the host with its viewpoints. The engine's windows and off-screen supports derive from
// it; what the base does here is the host's part: settings, viewpoint list, size and private part.
class KelSupport : public KelBaseUnknown {
public:
    KelSupport(int width, int height, const KelSupport* model);
    // Takes over the model's size and settings, not its viewpoints. The model may be null.
    explicit KelSupport(const KelSupport* model);
    ~KelSupport() override;
    KelSupport(const KelSupport&) = delete;
    KelSupport& operator=(const KelSupport&) = delete;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Keeps a reference on the viewpoint until it is removed or the support ends. An index outside the list
    // appends.
    //
    // The next draw fixes what kind of view it is: by the letter's viewer and CID support type, its first
    // watermark and m_ForceDisableDirectMode, and by the viewpoint's own kind. A later change of these counts
    // when the viewpoint has been removed, the support drawn without it, and the viewpoint added again.
    virtual void AddViewpoint(KelViewpoint* viewpoint, int index = -1);
    virtual void RemoveViewpoint(KelViewpoint* viewpoint);
    virtual KelCharacterFont* GetCharacterFont() { return _kelfont; }
    virtual void SetPointToPixelScale(float scale) { m_Settings.m_PointToPixelScale = scale; }
    // May throw std::bad_alloc, as large pictures need much memory. The host can go on.
    virtual void Draw() {}
    virtual void Clear() {}
    virtual void FilterDrawToWindow() {}
    virtual void ExecuteAndEnd() {}
    // A KelCullingRender, deleted by the caller; may be null.
    virtual KelRender* CreateCullingRender();
    virtual KelRender* CreateDrawRender() { return nullptr; }
    // A window takes it over with KelGraphicWindow::Resize.
    virtual void SetViewportSize(float width, float height) { SetWidthAndHeight(width, height); }
    // The last frame's depths, from the lowest row on, in a block of the process heap that the caller frees
    // with free(). Mode 0: one byte a pixel; others: one float. Kel3DViewpoint::UnprojectFromPixels makes
    // points of them: the viewpoint keeps the near and the far plane of its last frame. A window's host first
    // calls RunFrame while HasVolatileWork. Where an inset lies the depths are its own, so views that share
    // the main camera are added before it. Other further views with a camera of their own leave them, and so
    // do transparent parts.
    virtual void* CaptureDepth(uint32_t mode);
    virtual void RendertoPixelBuffer() {}
    virtual bool IsRenderToPixelBufferSupported() { return true; }
    virtual void SetShadowOnFlag(int on) { m_Settings.m_ShadowOn = on; }
    // Captures read the last frame. Without an image given they make a new one; the result may be null. Pixel
    // images are RGBA_8BIT; a given one in another format, or too small, stays as it is.
    // Mode 0: the picture; 1: the first colour buffer; 2, 3: the left and the right eye's.
    //
    // The lowest row comes first, of each pixel red, green, blue and alpha. Alpha is 0 where only the
    // background is seen, so a picture is shown without blending: as QImage::Format_RGBX8888, mirrored, or as
    // SDL_PIXELFORMAT_RGBA32, flipped. Cairo wants red and blue swapped.
    virtual KelPixelImage* CapturePixelImage(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                             KelPixelImage* image, int mode);
    // The depths, in GetFloatPixels. One pixel is the depth below the pointer, and far quicker than
    // CaptureDepth.
    virtual KelTexturePixelImage* CaptureTexturePixelImage(uint32_t x, uint32_t y, uint32_t width,
                                                           uint32_t height, KelTexturePixelImage* image,
                                                           int ignored);
    virtual void CaptureVisuTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                    KelVisuTexture* texture);
    virtual void CaptureTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                IRurTexturePtr texture, uint32_t layer);
    virtual void CaptureTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height, IRurTexture* texture,
                                uint32_t layer);
    virtual void DrawWithDefaultRender(::list<KelViewpoint>& viewpoints);
    virtual void* GivePBuffer() { return nullptr; }
    virtual void _Reserved1() {}
    virtual int _Reserved2() { return 1; }
    // To be called once a frame was drawn and then the letter's environment, the scene's box or the second
    // watermark has changed.
    virtual void OnAmbianceModified() {}
    // Draws one more viewpoint with the others when one is given.
    virtual void _PerformDraw(KelViewpoint* extra);
    virtual void GetViewpointMemoryStatistics(KelViewpoint* viewpoint, uint64_t sizes[6],
                                              float fragmentation[2]);
    virtual void* QueryRasterizer(uint32_t value);
    virtual void _Reserved3() {}
    virtual void* CaptureColor(int ignored, uint32_t mode);
    virtual void _Reserved4() {}
    virtual void _Reserved5() {}
    virtual void _Reserved6() {}
    virtual vDirectStats& GetObserverStats(KelViewpoint* viewpoint, vDirectStats& stats);

    l_KelSupport* GetLetter() const { return m_Letter.get(); }
    // In drawing order. May be saved, replaced and put back; references stay with AddViewpoint.
    ::list<KelViewpoint>& GetListOfViewpoint() { return m_Viewpoints; }
    const ::list<KelViewpoint>& GetListOfViewpoint() const { return m_Viewpoints; }
    void GetWidthAndHeight(float& width, float& height) const;
    void SetWidthAndHeight(float width, float height);
    float GetRatioWH() const { return m_Height > 0.0f ? m_Width / m_Height : 1.0f; }
    // Empties the filled display lists of these viewpoints.
    void ResetDL(const ::list<KelViewpoint>& viewpoints);
    // Has the render fill the viewpoints' display lists. Called on the culling thread.
    void DrawWithRender(KelCullingRender* render, const ::list<KelViewpoint>& viewpoints);

    // Compute support: createSupport lets the engine make a surface of its own behind this one, through the
    // creator that the host installed. LaunchJobCompute has the submitted jobs run in a frame of that
    // surface, or runs them at once when there is none.
    using SupportCreator = std::function<KelSupport*(const KelSupport& model)>;
    static void SetSupportCreator(SupportCreator creator);
    bool createSupport();
    void SetCompute(int mode) { m_ComputeMode = mode; }
    void Set3DViewpoint(Kel3DViewpoint* viewpoint);
    void LaunchJobCompute();

    // Shared by all supports; whoever replaces it releases the old one. Only the engine's own draws texts.
    static KelCharacterFont* _kelfont;

    // Changed by the host side; everything below answers from it.
    KelSupportSettings m_Settings;

    void GetStereoMode(int* mode, float* value) const;
    // -1 gives all bits, any other mask whether one of its bits is set.
    int ViewMode(int mask) const;
    int GetAAFactor() const { return m_Settings.m_AAFactor; }
    int GetAntiAliasingMode() const { return m_Settings.m_AntiAliasingMode; }
    uint32_t GetTransparencyMode() const { return m_Settings.m_TransparencyMode; }
    int GetWireframeMode() const { return m_Settings.m_WireframeMode; }
    int GetBoxNbPlane() const { return m_Settings.m_BoxNbPlane; }
    int GetMirror() const { return m_Settings.m_Mirror; }
    int GetInterruptDraw() const { return m_Settings.m_InterruptDraw; }
    int GetBlankingPolygonMode() const { return m_Settings.m_BlankingPolygonMode; }
    uint32_t GetDisplayLayerType() const { return m_Settings.m_DisplayLayerType; }
    float GetMMInSupportUnit() const { return m_Settings.m_MMInSupportUnit; }
    float GetPointToPixelScale() const { return m_Settings.m_PointToPixelScale; }
    float GetSagPrecision() const { return m_Settings.m_SagPrecision; }
    int GetCullingPrecision() const { return m_Settings.m_CullingPrecision; }
    float GetCullingPrecisionf() const { return m_Settings.m_CullingPrecisionf; }
    float GetInnerMMInSupportUnit() const { return m_Settings.m_InnerMMInSupportUnit; }
    float GetInnerRatioWH() const { return m_Settings.m_InnerRatioWH; }
    void GetBackgroundColor(float& red, float& green, float& blue) const;
    void GetDefaultMaterialProperties(float& lightingScale, float& specular, float& shininess) const;
    void GetGlobalAmbientLight(float& red, float& green, float& blue) const;
    // Number of planes, 0 to 6; three floats a point and a normal, valid until the settings change.
    uint32_t GetClippingPlaneInfo(uint32_t& mode, const float*& points, const float*& normals) const;
    KelColorMap* GetColorMap() const { return m_Settings.m_ColorMap; }
    KelVizDisplayContext* GetDisplayContext() const { return m_Settings.m_DisplayContext; }
    void ForceSpritesActivation(int on) { m_Settings.m_ForcedSprites = on; }
    void SetUpdateSpritesMapsFlag(int on) { m_Settings.m_UpdateSpritesMaps = on; }
    // To be set once a frame was drawn and then a setting of the letter, KelVisuSettings, the transparency or
    // wireframe mode, a shutter speed or the sparse activation has changed: only then are the passes made
    // anew, and only those of the main 3D viewpoint. The others must be added again.
    int GetUpdatePassAlgoFlag() const { return m_Settings.m_UpdatePassAlgo; }
    void SetUpdatePassAlgoFlag(int on) { m_Settings.m_UpdatePassAlgo = on; }

protected:
    // Size of this support over that of its model.
    float m_WidthRatio = 1.0f;
    float m_HeightRatio = 1.0f;
    // Handed on by the host when it has a support made.
    uint64_t m_HostParameter = 0;
    uint32_t m_HostFlags = 0;

private:
    std::unique_ptr<l_KelSupport> m_Letter;
    ::list<KelViewpoint> m_Viewpoints;
    // The list may be replaced for a while, so the references are kept apart.
    std::vector<KelReference<KelViewpoint>> m_HeldViewpoints;
    float m_Width = 0.0f;
    float m_Height = 0.0f;
    int m_ComputeMode = 0;
    KelSupport* m_ComputeSupport = nullptr;
};
