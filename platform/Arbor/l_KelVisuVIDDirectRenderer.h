#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/KelRenderEnums.h>

#include <array>
#include <cstdint>

class KelDrawRender;
class KelDynamicGP;
class KelFreeTypeTextGP;
class KelTexturePixelImage;
class KelUnicodeString;
class KelViewpoint;
class KelVisuTexture;
struct KelViewportRectangle;

// What the direct renderer can do, filled by it on demand.
struct l_KelVisuVIDDirectRendererShader {
    static constexpr uint32_t kFilled = 0;
    static constexpr uint32_t kLcdText = 12;

    std::array<uint32_t, 13> m_Switches = {};
};

struct KelVIDState {
    uint32_t m_FirstTexture = 0;
    uint32_t m_SecondTexture = 0;
    std::array<uint32_t, 6> m_Reserved = {};
    uint8_t m_Texturing = 0;
};

struct KelVIDMatrices {
    Kel4x4Matrix m_View;   // its inverse places the vertices
    Kel4x4Matrix m_Model;  // for what the draw render draws meanwhile
};

// The host's own immediate drawing, which comes as vertices in numbered buffers. Belongs to the draw render
// that made it. After each End comes Reset, or the next Begin keeps the buffer. Main thread.
class l_KelVisuVIDDirectRenderer {
public:
    // From version 2 on the draw states of the third texture coordinate count.
    static int GetVIDDirectRendererVersion() { return s_Version; }

    static int s_Version;

    l_KelVisuVIDDirectRenderer(KelDrawRender* render, l_KelVisuVIDDirectRendererShader*) : m_Render(render) {}
    l_KelVisuVIDDirectRenderer(const l_KelVisuVIDDirectRenderer&) = delete;
    l_KelVisuVIDDirectRenderer& operator=(const l_KelVisuVIDDirectRenderer&) = delete;
    virtual ~l_KelVisuVIDDirectRenderer() = default;

    // Makes a buffer when the id is 0. It stays until the engine ends; one is enough, filled anew for each
    // draw.
    virtual void EnsureBuffer(uint32_t& id) = 0;
    virtual void Begin(uint32_t bufferId, KelVIDState& state, KelVIDMatrices& matrices) = 0;
    virtual int SetMatrix(KelVIDMatrices& matrices, bool push) = 0;
    virtual uint32_t BindTextTexture(KelFreeTypeTextGP* text) = 0;
    // Three floats a position, four a colour, three a texture coordinate. At most 100,000 vertices.
    virtual void FillBuffer(uint32_t id, uint32_t count, const float* positions, const float* colors,
                            const float* uvs) = 0;
    virtual void DrawTriangleStrip(uint32_t count) = 0;
    virtual void DrawTriangleFan(uint32_t count) = 0;
    virtual void DrawLineStrip(uint32_t count) = 0;
    virtual void DrawTriangles(uint32_t count) = 0;
    virtual void _Reserved1(uint32_t bufferId, int) = 0;
    virtual void _Reserved2(uint32_t bufferId, int) = 0;
    virtual void _Reserved3(uint32_t bufferId, int) = 0;
    virtual int SetStateFlag(uint8_t flag) = 0;
    virtual void BindTexture(uint32_t id) = 0;
    virtual void _Reserved4() = 0;
    virtual void BindSecondTexture(uint32_t id) = 0;
    virtual void SetTexturing(int on, int alphaOn) = 0;
    // Where the texture is made smaller: 0 the nearest texel, 1 a mean of four; with smaller levels 2 the
    // nearest texel of the nearest level, 3 of two levels, 4 and 5 the same with means. Where it is made
    // larger: wrap 0 the nearest texel, else a mean of four.
    virtual void SetSampler(int mode, int wrap) = 0;
    virtual void _Reserved5() = 0;
    virtual void _Reserved6() = 0;
    virtual void SetLineWidth(int width) = 0;
    // Factors as the system's graphics interface numbers them.
    virtual void SetBlendFunction(uint32_t srcColor, uint32_t dstColor, uint32_t srcAlpha,
                                  uint32_t dstAlpha) = 0;
    // With a count of 2 or more the texture has smaller levels.
    virtual bool AddImageTexture(KelTexturePixelImage* image, uint32_t count, uint32_t& id) = 0;
    virtual int _Reserved7() = 0;
    virtual bool AddVisuTexture(KelVisuTexture* texture, uint32_t& id) = 0;
    virtual int _Reserved8() = 0;
    virtual void DrawAnnotationText(const float position[2], const KelUnicodeString& text, float size,
                                    KelAnchorPoint anchor, const float color[4]) = 0;
    virtual void DrawDynamicPrimitive(KelDynamicGP* primitive, KelViewpoint* viewpoint,
                                      const KelViewportRectangle& viewport) = 0;
    virtual void SetStencilClipping(int mode, bool pop) = 0;
    virtual void SetPolygonOffset(int units, float slope) = 0;
    virtual void SetVerticesOffset(uint32_t /*bufferId*/, uint32_t /*offset*/) {}
    virtual void End() = 0;
    virtual void Reset() = 0;
    virtual int InitializeShaderRecord(l_KelVisuVIDDirectRendererShader& record) = 0;
    virtual void _Reserved9() = 0;
    virtual void SelectBuffer(uint32_t bufferId, int value) = 0;
    virtual void PrepareShaderRecord() = 0;
    virtual void _Reserved10() = 0;
    virtual void _Reserved11() = 0;
    virtual void SetLcdText(l_KelVisuVIDDirectRendererShader& record) = 0;
    virtual void FillShaderCapabilities(l_KelVisuVIDDirectRendererShader& record) = 0;

protected:
    KelDrawRender* const m_Render;
};
