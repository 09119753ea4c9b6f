/*
 * Draws through the host-facing renderer and checks what reaches the engine: the recorded draws,
 * the material in their packets, the state tracker and the shader's switches. Tests that draw pass
 * a lambda to DrawVID, which runs it inside the fixture's Draw and returns the recorded draws in
 * call order. Tests of state alone call GetRenderer and read vVolStateTracker right away. Both
 * ways ask for the renderer with the same m_Shader. Within a test the calls build on each other,
 * as selected buffer, vertex offset, clip level and matrix carry over to the next call.
 */
#include "vid/vVidDirectRenderer.h"

#include <Arbor/KelFreeTypeFontManager.h>
#include <Arbor/KelFreeTypeTextGP.h>
#include <Kiln/vRenderMatrix.h>

#include "VolatileFixture.h"
#include "textures/vNETextureContextFactory.h"
#include "textures/vNETextureIdWrapper.h"

namespace {

using Floats = std::vector<float>;
using Indices = std::vector<uint32_t>;

class vVidDirectRenderTest : public VolatileFixture {
protected:
    using Renderer = l_KelVisuVIDDirectRenderer;

    // Vertex i lies at (first + i, 0, 0).
    static void Fill(Renderer& renderer, uint32_t id, uint32_t count, float first = 0) {
        // Three floats for a position, four for a colour and three for a texture coordinate. Only
        // the first one varies, and the constants differ between the arrays, so swapped streams or
        // a wrong stride show up. With first = 10, vertex 1 gets position (11, 0, 0), colour (11,
        // 1, 2, 3) and coordinate (11, 5, 6).
        Floats positions;
        Floats colors;
        Floats uvs;
        for (uint32_t i = 0; i < count; ++i) {
            const auto x = first + static_cast<float>(i);
            positions.insert(positions.end(), {x, 0, 0});
            colors.insert(colors.end(), {x, 1, 2, 3});
            uvs.insert(uvs.end(), {x, 5, 6});
        }
        renderer.FillBuffer(id, count, positions.data(), colors.data(), uvs.data());
    }
    std::vector<PushedDraw> DrawVID(const std::function<void(Renderer&)>& calls) {
        return Draw([&](OpenVolRender& render) { calls(*render.GetVIDDirectRenderer(&m_Shader)); });
    }
    Renderer& GetRenderer() { return *GetRender().GetVIDDirectRenderer(&m_Shader); }

    l_KelVisuVIDDirectRendererShader m_Shader;
    KelVIDState m_VIDState;
    KelVIDMatrices m_Matrices;
};

TEST_F(vVidDirectRenderTest, DrawsTheHostsVertices) {
    // Scales by 2 and moves by 4 along x, with the translation in the last row. The inverse scales
    // by 0.5 and moves by -4 * 0.5 = -2, which are the elements 0 and 12 checked at the end.
    const double view[16] = {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 4, 0, 0, 1};
    m_Matrices.m_View.SetMatrix(view);
    const auto draws = DrawVID([&](Renderer& renderer) {
        uint32_t id = 0;
        renderer.EnsureBuffer(id);
        Fill(renderer, id, 5);
        renderer.Begin(id, m_VIDState, m_Matrices);
        renderer.DrawTriangleFan(4);
        // A fan of one vertex has no triangle and must push nothing, so the five draw calls give
        // four draws.
        renderer.DrawTriangleFan(1);
        renderer.DrawTriangleStrip(4);
        renderer.DrawLineStrip(2);
        // Moves the start within the selected buffer: the three vertices drawn next are 2, 3 and
        // 4, the last ones of the five filled in.
        renderer.SetVerticesOffset(id, 2);
        renderer.DrawTriangles(3);
        renderer.End();
    });
    ASSERT_EQ(draws.size(), 4u);
    EXPECT_EQ(draws[0].m_Topology, vGeometryTopology::TriangleList);
    // Fans arrive as lists: four vertices make the triangles 0, 1, 2 and 0, 2, 3, both starting at
    // the fan's centre.
    EXPECT_EQ(draws[0].m_Indices, (Indices{0, 1, 2, 0, 2, 3}));
    EXPECT_EQ(draws[1].m_Topology, vGeometryTopology::TriangleStrip);
    EXPECT_EQ(draws[2].m_Topology, vGeometryTopology::LineStrip);
    EXPECT_EQ(draws[2].GetFloats("_SBPosition"), (Floats{0, 0, 0, 1, 0, 0}));
    EXPECT_EQ(draws[2].GetFloats("_SBColor"), (Floats{0, 1, 2, 3, 1, 1, 2, 3}));
    EXPECT_EQ(draws[2].GetFloats("_SBTexCoord0"), (Floats{0, 5, 6, 1, 5, 6}));
    EXPECT_EQ(draws[3].m_Indices, (Indices{2, 3, 4}));
    const double* const matrix = vRenderMatrix::Get(draws[0].m_Packet.m_Matrix);
    EXPECT_EQ(matrix[0], 0.5);
    EXPECT_EQ(matrix[12], -2);
}

TEST_F(vVidDirectRenderTest, TheFirstSelectionHoldsUntilReset) {
    const auto draws = DrawVID([&](Renderer& renderer) {
        uint32_t first = 0;
        uint32_t second = 0;
        renderer.EnsureBuffer(first);
        renderer.EnsureBuffer(second);
        Fill(renderer, first, 3);
        Fill(renderer, second, 3, 10);
        // An earlier call has already selected the first buffer, so naming the second one here
        // changes only the offset. The draw reads x = 1 and 2 from the first buffer, not 11 and 12
        // from the second.
        renderer.SetVerticesOffset(second, 1);
        renderer.DrawLineStrip(2);
        renderer.Reset();
        // After the reset the same call does select the second buffer, and the draw starts at its
        // x = 10.
        renderer.SetVerticesOffset(second, 0);
        renderer.DrawLineStrip(2);
        renderer.Begin(first, m_VIDState, m_Matrices);
        renderer.SelectBuffer(first, 1);
        renderer.End();  // selects none, which keeps the buffer
        renderer.DrawLineStrip(2);
    });
    ASSERT_EQ(draws.size(), 3u);
    EXPECT_EQ(draws[0].GetFloats(), (Floats{1, 0, 0, 2, 0, 0}));
    EXPECT_EQ(draws[1].GetFloats(), (Floats{10, 0, 0, 11, 0, 0}));
    EXPECT_EQ(draws[2].GetFloats(), (Floats{1, 0, 0, 2, 0, 0}));
}

TEST_F(vVidDirectRenderTest, ClipShapesNest) {
    Renderer& renderer = GetRenderer();
    const auto& tracker = *vVolStateTracker::GetInstance();
    // Each step starts from the clip level that the one before it left, so their order matters.
    // Mode 1 changes the level, up without pop and down with it, and writes no colour. Mode 0
    // draws at the current level. The reference thus runs 1, 2, 2, 1, 1, 0, 0.
    const struct {
        int m_Mode;
        bool m_Pop;
        int m_Reference;
        bool m_IsOn;
        uint32_t m_Fails;
        uint32_t m_WriteMask;
    } steps[] = {
        {1, false, 1, true, 6, 0},   {1, false, 2, true, 6, 0},  {0, false, 2, true, 0, 15},
        {1, true, 1, true, 7, 0},    {0, false, 1, true, 0, 15}, {1, true, 0, true, 7, 0},
        {0, false, 0, false, 0, 15},
    };
    for (const auto& step : steps) {
        renderer.SetStencilClipping(step.m_Mode, step.m_Pop);
        const auto& desc = tracker.GetDepthStencilDesc();
        EXPECT_EQ(desc.m_StencilReference, step.m_Reference);
        // Taking away the last shape still needs the stencil, although the reference is 0 by then.
        // It goes off only with the next step of mode 0.
        EXPECT_EQ(desc.m_Stencil != 0, step.m_IsOn);
        EXPECT_EQ(desc.m_Front.m_Fail, step.m_Fails);
        EXPECT_EQ(desc.m_Front, desc.m_Back);
        EXPECT_EQ(tracker.GetBlendDesc().m_Targets[0].m_WriteMask, step.m_WriteMask);
    }
}

TEST_F(vVidDirectRenderTest, TranslatesBlendFactors) {
    GetRenderer().SetBlendFunction(35065, 771, 1, 4711);
    // Target 7 instead of the first one shows that the factors don't stop at target 0. The first
    // two numbers are translated, to 12 and 5, while 1 and 4711 come through as they are.
    const auto& target = vVolStateTracker::GetInstance()->GetBlendDesc().m_Targets[7];
    EXPECT_EQ(target.m_SrcColor, 12u);
    EXPECT_EQ(target.m_DstColor, 5u);
    EXPECT_EQ(target.m_SrcAlpha, 1u);
    EXPECT_EQ(target.m_DstAlpha, 4711u);
}

TEST_F(vVidDirectRenderTest, TextUsesTheSecondTexture) {
    // The render mode is an option of the shared font manager, not of the font or text. The switch
    // and the effect checked below depend on it.
    KelFreeTypeFontManager::Get()->m_Options.m_RenderMode = 32;
    const auto image = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(8, 8, R_8BIT));
    KelFreeTypeTextureFont font;
    font.m_Image = image.Get();
    KelFreeTypeTextGP text;
    text.m_TextureFont = &font;
    m_VIDState.m_Texturing = 1;

    const auto draws = DrawVID([&](Renderer& renderer) {
        uint32_t id = 0;
        renderer.EnsureBuffer(id);
        Fill(renderer, id, 3);
        renderer.Begin(id, m_VIDState, m_Matrices);
        EXPECT_EQ(renderer.BindTextTexture(&text), 1u);
        renderer.DrawTriangles(3);
    });
    EXPECT_EQ(m_Shader.m_Switches[l_KelVisuVIDDirectRendererShader::kLcdText], 1u);
    ASSERT_EQ(draws.size(), 1u);
    const vMaterial& material = *draws[0].m_Packet.m_Material;
    EXPECT_EQ(material.GetEffect(), vNEDefaultResources::GetInstance()->GetEffect(
                                        vNEDefaultResources::Effect::SubpixelShadedPipeline));
    vTextureResource* texture = nullptr;
    material.GetParameterTexture("vidFreeTypeTexture", texture);
    // The text's texture has to be the one that the texture manager hands out for the font's
    // image, not a separate copy.
    EXPECT_EQ(texture, vNETextureManager::GetInstance()->GetTexture(image.Get(), false, false, nullptr));
    const auto* const sampler =
        vGraphicsCore::GetSamplerDesc(material.GetParameterSampler("vidFreeTypeTextureSampler"));
    ASSERT_TRUE(sampler);
    EXPECT_EQ(sampler->MinFilter, vFilter::Nearest);
    EXPECT_EQ(sampler->MipFilter, vFilter::None);
}

TEST_F(vVidDirectRenderTest, DrawsWithLayersAndAPlaceOfTheHost) {
    const auto texture = KelReference<vNETextureIdWrapper>::Adopt(static_cast<vNETextureIdWrapper*>(
        vNETextureContextFactory().NewVisuTexture(4, 4, KelTextureFormat{}, 0)));
    // More than one layer is what turns on the VID_TEXTURE_ARRAY option checked below.
    texture->SetLayerCount(2);
    m_VIDState.m_Texturing = 1;
    m_Matrices.m_Model = Kel4x4Matrix({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {7, 0, 0});
    const auto draws = DrawVID([&](Renderer& renderer) {
        // Element 12 is the x translation of the topmost model-view matrix.
        const auto getPlace = [&] { return GetRender().m_ModelViewMatrixStack.back().m_Matrix[12]; };
        uint32_t id = 0;
        renderer.EnsureBuffer(id);
        Fill(renderer, id, 3);
        renderer.Begin(id, m_VIDState, m_Matrices);
        uint32_t textureId = 0;
        EXPECT_TRUE(renderer.AddVisuTexture(texture.Get(), textureId));
        renderer.DrawTriangles(3);
        renderer.SetMatrix(m_Matrices, true);
        renderer.SetMatrix(m_Matrices, true);  // in place of the first one
        // Two matrices on top of each other would give 14.
        EXPECT_EQ(getPlace(), 7);
        const float position[2] = {1, 2};
        const float color[4] = {0, 1, 0, 1};
        renderer.DrawAnnotationText(position, "", 0, eKelAnchorFirst, color);
        EXPECT_EQ(GetRender().m_Color, (vVolColor{0, 1, 0, 1}));
        renderer.End();
        renderer.Reset();
        // Resetting takes the host's matrix away again, so the place is back at 0.
        EXPECT_EQ(getPlace(), 0);
    });
    ASSERT_EQ(draws.size(), 1u);
    const vMaterial& material = *draws[0].m_Packet.m_Material;
    EXPECT_EQ(vShaderOptions::GetValue(material.GetOptions(), "VID_TEXTURE_ARRAY"), 1);
    vTextureResource* bound = nullptr;
    material.GetParameterTexture("vidTexture", bound);
    EXPECT_EQ(bound, texture->GetResource().Get());
}

}  // namespace
