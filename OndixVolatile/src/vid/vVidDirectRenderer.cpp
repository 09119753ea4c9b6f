/*
 * Turns the host's immediate 2D drawing into calls on the controller, which receives buffers,
 * textures, samplers and draws, and on the tracker of render states. The host opens a drawing with
 * Begin, sets states and draws, and closes it with End. The shapes reach the controller through
 * _Draw, and only while a push context is set; annotation text and dynamic primitives go back to
 * the draw render instead. The buffer selection, the pushed matrix and the depth of clip shapes
 * last from one call to the next; Reset clears the first two but leaves the depth.
 */
#include "vid/vVidDirectRenderer.h"

#include <Anvil/vSampler.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelFreeTypeFontManager.h>
#include <Arbor/KelFreeTypeTextGP.h>
#include <Arbor/KelSupport.h>

#include "render/vVolStateTracker.h"
#include "vNEMath.h"
#include "vid/vVidController.h"

namespace {

// Render modes of the desktop from here on have subpixels.
constexpr uint32_t kFirstLcdMode = 32;
// The filter of the host from which on textures have mipmaps.
constexpr uint32_t kFirstMipmapFilter = 2;

// The instance must exist by now; the renderer's constructor sees to that.
vVidController& GetController() {
    return *vVidController::GetInstance();
}

// From the numbers of the system's graphics interface to those of vBlendState.
uint32_t GetBlendFactor(uint32_t factor) {
    constexpr struct {
        uint32_t m_Host;
        uint32_t m_Engine;
    } factors[] = {
        {0, vBlendFactor::Zero},
        {1, vBlendFactor::One},
        {770, vBlendFactor::SourceAlpha},
        {771, vBlendFactor::InverseSourceAlpha},
        {772, vBlendFactor::StoredAlpha},
        {773, vBlendFactor::InverseStoredAlpha},
        {35065, vBlendFactor::SecondColor},
        {35066, vBlendFactor::InverseSecondColor},
    };
    for (const auto& [host, engine] : factors) {
        if (host == factor) {
            return engine;
        }
    }
    // A number that isn't listed goes through unchanged: 770 becomes SourceAlpha, while 5 stays 5.
    return factor;
}

// Both faces get the same operations, so the winding of a shape makes no difference. A colour mask
// of 0 changes the stencil alone.
void SetStencil(vVolStateTracker& tracker, uint32_t reference, const vDepthStencilState::Face& operations,
                uint32_t colorMask) {
    // Only the low eight bits of the depth are kept, so 256 would compare as 0.
    tracker.SetStencilReference(static_cast<uint8_t>(reference));
    tracker.SetStencilMask(255);
    tracker.SetFrontStencilOps(operations);
    tracker.SetBackStencilOps(operations);
    tracker.SetWriteMask(colorMask);
}

}  // namespace

vVidDirectRenderer::vVidDirectRenderer(KelDrawRender* render, l_KelVisuVIDDirectRendererShader* shader)
    : vVidDirectRendererBase(render, shader) {
    vVidController::CreateInstance();
}

// --- Begin and end ---

void vVidDirectRenderer::Begin(uint32_t bufferId, KelVIDState& state, KelVIDMatrices& matrices) {
    // A Begin inside an open drawing is dropped whole: its buffer, matrices and textures aren't
    // looked at.
    if (m_HasBegun != 0) {
        return;
    }
    m_HasBegun = 1;
    SelectBuffer(bufferId, 0);
    PrepareShaderRecord();
    SetMatrix(matrices, false);
    SetTexturing(state.m_Texturing, 1);
    BindTexture(state.m_FirstTexture);
    // The second texture comes last because binding it makes the first slot active again for what
    // follows.
    BindSecondTexture(state.m_SecondTexture);
}

void vVidDirectRenderer::End() {
    if (m_HasBegun == 0) {
        return;
    }
    m_HasBegun = 0;
    // Marks the selection as made with the value 0 but leaves the controller's buffer alone, since
    // the id is 0.
    SelectBuffer(0, 0);
    BindSecondTexture(0);
    BindTexture(0);
    vVolStateTracker::GetInstance()->ApplyPendingPolygonOffsets();
}

void vVidDirectRenderer::Reset() {
    m_HasBegun = 0;
    // Any value but 0 would do: it lets the next SelectBuffer with the value 0 through to the
    // controller.
    m_LastSelection = -1;
    // Takes back the one matrix that SetMatrix may have left on the draw render's stack.
    if (m_MatrixIsPushed) {
        m_Render->PopMatrix(m_Render);
        m_MatrixIsPushed = false;
    }
}

// The controller gets the inverse of the view; when the view can't be inverted, it keeps the
// matrix it had. With push, the model matrix goes to the draw render as well, and the result is
// that of the push and no longer tells whether the inversion worked.
int vVidDirectRenderer::SetMatrix(KelVIDMatrices& matrices, bool push) {
    double view[16];
    matrices.m_View.GetMatrix(view);
    double inverse[16];
    const int isInverted = InvertAffineMatrix4d(view, inverse);
    if (isInverted != 0) {
        GetController().SetMatrix(inverse);
    }
    if (!push) {
        return isInverted;
    }
    // At most one matrix of this renderer is on the stack: a second push replaces the first, so a
    // single pop in Reset is enough.
    if (m_MatrixIsPushed) {
        m_Render->PopMatrix(m_Render);
    }
    m_MatrixIsPushed = true;
    return m_Render->PushMatrix(matrices.m_Model);
}

// --- Buffers ---

void vVidDirectRenderer::EnsureBuffer(uint32_t& id) {
    // Runs for a buffer that exists too, so that the record follows a change of the font options.
    PrepareShaderRecord();
    // An id of 0 asks for a new buffer, and the host gets its id back through the reference. Any
    // other id is left as it is.
    if (id == 0) {
        id = GetController().CreateBuffer();
        SelectBuffer(id, 0);
        _Reserved1(id, 0);
        _Reserved2(id, 0);
        _Reserved3(id, 0);
    }
}

void vVidDirectRenderer::SelectBuffer(uint32_t bufferId, int value) {
    // After one selection with the value 0, further ones with 0 are skipped, even for another
    // buffer. A call with the value 1 gets through, and so does the next one with 0.
    if (value == 0 && m_LastSelection == 0) {
        return;
    }
    m_LastSelection = value;
    // The end of a drawing selects none; the controller keeps its buffer then.
    if (bufferId != 0) {
        GetController().SetCurrentBuffer(bufferId);
    }
}

void vVidDirectRenderer::SetVerticesOffset(uint32_t bufferId, uint32_t offset) {
    SelectBuffer(bufferId, 0);
    GetController().SetStartOffset(offset);
}

void vVidDirectRenderer::FillBuffer(uint32_t id, uint32_t count, const float* positions, const float* colors,
                                    const float* uvs) {
    // The controller takes the texture coordinates before the colours, the other way round from
    // the host; swapping these would still compile, as both are float pointers.
    GetController().FillBuffer(id, positions, uvs, colors, count);
}

// --- Draws ---

void vVidDirectRenderer::_Draw(vGeometryTopology::Type topology, uint32_t vertexCount,
                               const std::vector<uint32_t>& indices) {
    // The vertex count is passed on with or without indices; without them the index count is 0.
    if (m_PushContext) {
        GetController().Draw(m_PushContext, topology, m_DrawOrder, vertexCount, indices.data(),
                             static_cast<uint32_t>(indices.size()));
    }
}

void vVidDirectRenderer::DrawTriangleStrip(uint32_t count) {
    _Draw(vGeometryTopology::TriangleStrip, count);
}

// The controller gets a list instead of a fan: each vertex from the third on makes a triangle with
// vertex 0 and the one before it. A count of 5 gives 0 1 2, 0 2 3, 0 3 4.
void vVidDirectRenderer::DrawTriangleFan(uint32_t count) {
    // Keeps the subtraction below from wrapping round to a huge size for a count of 0 or 1.
    if (count < 2) {
        return;
    }
    std::vector<uint32_t> indices;
    indices.reserve(3 * (size_t{count} - 2));
    for (uint32_t i = 2; i < count; ++i) {
        indices.insert(indices.end(), {0, i - 1, i});
    }
    _Draw(vGeometryTopology::TriangleList, count, indices);
}

void vVidDirectRenderer::DrawLineStrip(uint32_t count) {
    _Draw(vGeometryTopology::LineStrip, count);
}

void vVidDirectRenderer::DrawTriangles(uint32_t count) {
    _Draw(vGeometryTopology::TriangleList, count);
}

void vVidDirectRenderer::DrawAnnotationText(const float position[2], const KelUnicodeString& text, float size,
                                            KelAnchorPoint anchor, const float color[4]) {
    m_Render->SetColor(color[0], color[1], color[2], color[3]);
    // The host gives a place in the plane, but the draw render wants three coordinates, so z is 0.
    const float place[3] = {position[0], position[1], 0.0f};
    m_Render->ImmediateDraw3DAnnotationText(place, text, anchor, size, 0);
}

void vVidDirectRenderer::DrawDynamicPrimitive(KelDynamicGP* primitive, KelViewpoint* viewpoint,
                                              const KelViewportRectangle& viewport) {
    m_Render->DrawDynamicGP(primitive, viewpoint, viewport);
}

// --- Textures ---

void vVidDirectRenderer::_BindTexture(int32_t slot, uint32_t id) {
    // The controller binds to whichever slot is active, so the slot has to be set first.
    GetController().SetActiveTextureSlot(slot);
    GetController().BindTexture(id);
}

void vVidDirectRenderer::BindTexture(uint32_t id) {
    _BindTexture(vVidController::eFirstSlot, id);
}

void vVidDirectRenderer::BindSecondTexture(uint32_t id) {
    _BindTexture(vVidController::eSecondSlot, id);
    // BindTexture sets its own slot, but other calls don't, so the second slot mustn't stay
    // active.
    GetController().SetActiveTextureSlot(vVidController::eFirstSlot);
}

// Gives the id 0 when the text has no texture font or the font has no image; nothing is bound
// then.
uint32_t vVidDirectRenderer::BindTextTexture(KelFreeTypeTextGP* text) {
    KelFreeTypeTextureFont* const font = text->GetTextureFont();
    KelTexturePixelImage* const image = font ? font->GetTexturePixelImage() : nullptr;
    uint32_t id = 0;
    if (image && GetController().AddImageTexture(image, false, id)) {
        // Unlike BindSecondTexture this leaves the second slot active, and it still is when the
        // sampler is set.
        _BindTexture(vVidController::eSecondSlot, id);
        SetSampler(0, 0);
    }
    return id;
}

// Filters 0 and 1 have no mipmaps in the table of SetSampler either, so the threshold and that
// table must change together. The id is filled in whether or not the texture is bound.
bool vVidDirectRenderer::AddImageTexture(KelTexturePixelImage* image, uint32_t filter, uint32_t& id) {
    const bool isToBind = GetController().AddImageTexture(image, filter >= kFirstMipmapFilter, id);
    if (isToBind) {
        BindTexture(id);
    }
    return isToBind;
}

bool vVidDirectRenderer::AddVisuTexture(KelVisuTexture* texture, uint32_t& id) {
    const bool isToBind = GetController().AddVisuTexture(texture, id);
    if (isToBind) {
        BindTexture(id);
    }
    return isToBind;
}

void vVidDirectRenderer::SetTexturing(int on, int alphaOn) {
    GetController().SetTexturing(on != 0, alphaOn != 0);
}

void vVidDirectRenderer::SetSampler(int mode, int wrap) {
    constexpr struct {
        vFilter::Type m_Min;
        vFilter::Type m_Mip;
    } filters[] = {{vFilter::Nearest, vFilter::None},    {vFilter::Linear, vFilter::None},
                   {vFilter::Nearest, vFilter::Nearest}, {vFilter::Nearest, vFilter::Linear},
                   {vFilter::Linear, vFilter::Nearest},  {vFilter::Linear, vFilter::Linear}};
    // A mode outside 0 to 4 takes the last row, linear in both: -1 and 7 give the same as 5.
    const auto& filter = filters[mode >= 0 && mode < 5 ? mode : 5];
    vSampler::Desc desc;
    // The host's word for wrapping reaches the magnification; the edges are always clamped.
    desc.MagFilter = wrap != 0 ? vFilter::Linear : vFilter::Nearest;
    desc.MinFilter = filter.m_Min;
    desc.MipFilter = filter.m_Mip;
    GetController().SetSampler(desc);
}

// --- Render states ---

int vVidDirectRenderer::SetStateFlag(uint8_t flag) {
    // The flag is only remembered here, no render state follows from it. It starts at 0, so a
    // first call with 0 reports no change.
    const bool hasChanged = flag != m_StateFlag;
    m_StateFlag = flag;
    return hasChanged;
}

void vVidDirectRenderer::SetLineWidth(int width) {
    // The host counts in points: with a scale of 1.5, a width of 2 becomes 3 pixels.
    vVolStateTracker::GetInstance()->SetLineWidth(static_cast<float>(width) *
                                                  m_Render->GetSupport()->GetPointToPixelScale());
}

void vVidDirectRenderer::SetBlendFunction(uint32_t srcColor, uint32_t dstColor, uint32_t srcAlpha,
                                          uint32_t dstAlpha) {
    // Colour and alpha have factors of their own, and each of the four is translated by itself.
    auto& tracker = *vVolStateTracker::GetInstance();
    tracker.SetSrcColorBlend(GetBlendFactor(srcColor));
    tracker.SetDstColorBlend(GetBlendFactor(dstColor));
    tracker.SetSrcAlphaBlend(GetBlendFactor(srcAlpha));
    tracker.SetDstAlphaBlend(GetBlendFactor(dstAlpha));
}

void vVidDirectRenderer::SetPolygonOffset(int units, float slope) {
    vVolStateTracker::GetInstance()->SetPolygonOffset(units, slope);
}

// The depth is the number of shapes a pixel must lie in. From a cleared stencil, two nested shapes
// leave 2 where they overlap and 1 where only one of them lies, so drawing with the reference 2
// and the comparison Equal shows just the overlap. Popping a shape draws it again, counting down.
void vVidDirectRenderer::SetStencilClipping(int mode, bool pop) {
    // Shapes only count the stencil up or down: they fail the test, which lets nothing pass, and their colour
    // isn't written.
    using Face = vDepthStencilState::Face;
    constexpr Face kCountUp = {.m_Fail = vStencilOperation::Increment, .m_Rest = Face::kUsualRest};
    constexpr Face kCountDown = {.m_Fail = vStencilOperation::Decrement, .m_Rest = Face::kUsualRest};
    constexpr Face kInside = {.m_Comparison = vComparison::Equal};
    constexpr uint32_t kAllColors = 15;

    vVolStateTracker* const tracker = vVolStateTracker::GetInstance();
    if (!tracker) {
        return;
    }
    if (mode == 1 && !pop) {
        // Without this the increment below would wrap from 0xFFFFFFFF to 0, and the stencil would
        // not be enabled for the first shape.
        if (m_StencilDepth == kNeverClipped) {
            m_StencilDepth = 0;
        }
        // Only the outermost shape has to switch the stencil on; the nested ones find it on.
        if (m_StencilDepth == 0) {
            tracker->SetStencilEnable(true);
        }
        SetStencil(*tracker, ++m_StencilDepth, kCountUp, 0);
    } else if (mode == 1) {
        SetStencil(*tracker, --m_StencilDepth, kCountDown, 0);
    } else if (mode == 0 && !pop) {
        // With no shape left there is nothing to clip against.
        if (m_StencilDepth == 0) {
            tracker->SetStencilEnable(false);
        }
        // Needed even when the stencil has just been switched off, because the last shape left the
        // colour mask at 0.
        SetStencil(*tracker, m_StencilDepth, kInside, kAllColors);
    } else if (mode == 0) {
        tracker->SetStencilEnable(false);
        // The depth is kept, only the test is off and colours are written again.
        tracker->SetWriteMask(kAllColors);
    }
}

// --- The host's shader record ---

void vVidDirectRenderer::PrepareShaderRecord() {
    if (m_Shader->m_Switches[l_KelVisuVIDDirectRendererShader::kFilled] == 0 &&
        InitializeShaderRecord(*m_Shader) == 0) {
        return;
    }
    // Comes after the filling, which overwrites the record's switches, and is repeated on every
    // call since the render mode of the fonts may have changed.
    SetLcdText(*m_Shader);
}

int vVidDirectRenderer::InitializeShaderRecord(l_KelVisuVIDDirectRendererShader& record) {
    if (record.m_Switches[l_KelVisuVIDDirectRendererShader::kFilled] == 0) {
        FillShaderCapabilities(record);
    }
    return 1;
}

void vVidDirectRenderer::FillShaderCapabilities(l_KelVisuVIDDirectRendererShader& record) {
    // Switch 4 is the only one whose value survives; the other twelve are replaced.
    const uint32_t kept = record.m_Switches[4];
    record.m_Switches = {1, 0, 1, 1, kept, 1, 1, 1, 1, 1, 1, 1, 0};
}

void vVidDirectRenderer::SetLcdText(l_KelVisuVIDDirectRendererShader& record) {
    const auto* const fonts = KelFreeTypeFontManager::Get();
    // Without a font manager the text counts as having no subpixels. A mode of 32 turns them on,
    // 31 doesn't.
    const bool isOn = fonts && fonts->GetGlobalFontOptions(KelFreeTypeTextFormat::eScreenText).m_RenderMode >=
                                   kFirstLcdMode;
    record.m_Switches[l_KelVisuVIDDirectRendererShader::kLcdText] = isOn;
    // The controller must hear the same answer as the host's record.
    GetController().SetLcdFiltering(isOn);
}
