#pragma once
#include <Anvil/vRstMesh.h>
#include <Arbor/l_KelVisuVIDDirectRenderer.h>

#include <cstdint>
#include <vector>

class vPushContext;

// A direct renderer that draws nothing: what the host must be able to call in any case, and what it leaves
// between two calls.
class vVidDirectRendererBase : public l_KelVisuVIDDirectRenderer {
public:
    // The record belongs to the host and outlives the renderer.
    vVidDirectRendererBase(KelDrawRender* render, l_KelVisuVIDDirectRendererShader* shader)
        : l_KelVisuVIDDirectRenderer(render, shader), m_Shader(shader) {}

    void EnsureBuffer(uint32_t&) override {}
    void Begin(uint32_t, KelVIDState&, KelVIDMatrices&) override {}
    int SetMatrix(KelVIDMatrices&, bool) override { return 0; }
    uint32_t BindTextTexture(KelFreeTypeTextGP*) override { return 0; }
    void FillBuffer(uint32_t, uint32_t, const float*, const float*, const float*) override {}
    void DrawTriangleStrip(uint32_t) override {}
    void DrawTriangleFan(uint32_t) override {}
    void DrawLineStrip(uint32_t) override {}
    void DrawTriangles(uint32_t) override {}
    void _Reserved1(uint32_t, int) override {}
    void _Reserved2(uint32_t, int) override {}
    void _Reserved3(uint32_t, int) override {}
    int SetStateFlag(uint8_t) override { return 0; }
    void BindTexture(uint32_t) override {}
    void _Reserved4() override {}
    void BindSecondTexture(uint32_t) override {}
    void SetTexturing(int, int) override {}
    void SetSampler(int, int) override {}
    void _Reserved5() override {}
    void _Reserved6() override {}
    void SetLineWidth(int) override {}
    void SetBlendFunction(uint32_t, uint32_t, uint32_t, uint32_t) override {}
    bool AddImageTexture(KelTexturePixelImage*, uint32_t, uint32_t&) override { return false; }
    int _Reserved7() override { return 0; }
    bool AddVisuTexture(KelVisuTexture*, uint32_t&) override { return false; }
    int _Reserved8() override { return 0; }
    void DrawAnnotationText(const float*, const KelUnicodeString&, float, KelAnchorPoint,
                            const float*) override {}
    void DrawDynamicPrimitive(KelDynamicGP*, KelViewpoint*, const KelViewportRectangle&) override {}
    void SetStencilClipping(int, bool) override {}
    void SetPolygonOffset(int, float) override {}
    void End() override {}
    void Reset() override {}
    int InitializeShaderRecord(l_KelVisuVIDDirectRendererShader&) override { return 0; }
    void _Reserved9() override {}
    void SelectBuffer(uint32_t, int) override {}
    void PrepareShaderRecord() override {}
    void _Reserved10() override {}
    void _Reserved11() override {}
    void SetLcdText(l_KelVisuVIDDirectRendererShader&) override {}
    void FillShaderCapabilities(l_KelVisuVIDDirectRendererShader&) override {}

protected:
    uint32_t m_HasBegun = 0;
    l_KelVisuVIDDirectRendererShader* m_Shader;
    int32_t m_LastSelection = -1;
    uint8_t m_StateFlag = 0;
};

// Hands the host's own vertices on to the controller and the render states. Belongs to the draw render that
// made it. Main thread.
class vVidDirectRenderer final : public vVidDirectRendererBase {
public:
    // The first one makes the controller.
    vVidDirectRenderer(KelDrawRender* render, l_KelVisuVIDDirectRendererShader* shader);

    // Where the draws go to; nothing is drawn without a context.
    void SetPushContext(vPushContext* context) { m_PushContext = context; }
    void SetDrawOrder(uint32_t order) { m_DrawOrder = order; }

    void EnsureBuffer(uint32_t& id) override;
    // Does nothing before the End of the last one.
    void Begin(uint32_t bufferId, KelVIDState& state, KelVIDMatrices& matrices) override;
    int SetMatrix(KelVIDMatrices& matrices, bool push) override;
    uint32_t BindTextTexture(KelFreeTypeTextGP* text) override;
    void FillBuffer(uint32_t id, uint32_t count, const float* positions, const float* colors,
                    const float* uvs) override;
    void DrawTriangleStrip(uint32_t count) override;
    void DrawTriangleFan(uint32_t count) override;
    void DrawLineStrip(uint32_t count) override;
    void DrawTriangles(uint32_t count) override;
    // 1 when it changed.
    int SetStateFlag(uint8_t flag) override;
    void BindTexture(uint32_t id) override;
    void BindSecondTexture(uint32_t id) override;
    void SetTexturing(int on, int alphaOn) override;
    void SetSampler(int mode, int wrap) override;
    void SetLineWidth(int width) override;
    void SetBlendFunction(uint32_t srcColor, uint32_t dstColor, uint32_t srcAlpha,
                          uint32_t dstAlpha) override;
    bool AddImageTexture(KelTexturePixelImage* image, uint32_t filter, uint32_t& id) override;
    bool AddVisuTexture(KelVisuTexture* texture, uint32_t& id) override;
    void DrawAnnotationText(const float position[2], const KelUnicodeString& text, float size,
                            KelAnchorPoint anchor, const float color[4]) override;
    void DrawDynamicPrimitive(KelDynamicGP* primitive, KelViewpoint* viewpoint,
                              const KelViewportRectangle& viewport) override;
    // Mode 1 draws a clip shape, which pop takes away again; mode 0 draws what is clipped, or with pop
    // without clipping.
    void SetStencilClipping(int mode, bool pop) override;
    void SetPolygonOffset(int units, float slope) override;
    void SetVerticesOffset(uint32_t bufferId, uint32_t offset) override;
    void End() override;
    void Reset() override;
    int InitializeShaderRecord(l_KelVisuVIDDirectRendererShader& record) override;
    // With the value 0 only the first selection counts, until Reset or another value.
    void SelectBuffer(uint32_t bufferId, int value) override;
    void PrepareShaderRecord() override;
    void SetLcdText(l_KelVisuVIDDirectRendererShader& record) override;
    void FillShaderCapabilities(l_KelVisuVIDDirectRendererShader& record) override;

private:
    static constexpr uint32_t kNeverClipped = 0xFFFFFFFF;

    void _Draw(vGeometryTopology::Type topology, uint32_t vertexCount,
               const std::vector<uint32_t>& indices = {});
    void _BindTexture(int32_t slot, uint32_t id);

    uint32_t m_StencilDepth = kNeverClipped;  // nested clip shapes
    vPushContext* m_PushContext = nullptr;
    uint32_t m_DrawOrder = 0;
    bool m_MatrixIsPushed = false;
};
