/*
 * Draws one triangle packet twice, with GPU picking off and on, and checks that the vertices
 * arrive unchanged while the color constants are pushed only without picking.
 */
#include "render/vVolRender.h"

#include <Kiln/vPrimitive.h>
#include <Kiln/vStaticStreams.h>

#include "VolatileFixture.h"

namespace {

using vVolRenderTest = VolatileFixture;

TEST_F(vVolRenderTest, PushesWhereThePassPicksWithoutPickId) {
    auto* const declaration = vVertexDeclaration::CreateInstance(
        {.m_Count = 1, .m_Attributes = {{.m_Name = "_SBPosition", .m_Format = vAttribFormat::Float3}}});
    ONK::vRefPtr<vVertexStream> stream = new vDisposableVertexStream;
    stream->Create(3, declaration);
    const std::vector<float> positions = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    // Position is the only attribute, so the 3 vertices of 3 floats lie packed in the stream and
    // one copy of 36 bytes fills it.
    std::memcpy(stream->Lock(0, 3, 0), positions.data(), positions.size() * sizeof(float));
    stream->Unlock(0);
    vPrimitive triangle(stream.Get(), nullptr, 0, 3, vGeometryTopology::TriangleList);
    triangle.Prepare(true);

    ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance());
    vPacket packet;
    packet.m_Material = material.Get();
    packet.m_Mesh = triangle.m_Mesh;
    packet.m_DrawCommand = triangle.m_DrawCommand;
    const float color[] = {1, 1, 1, 1};
    for (const bool picks : {false, true}) {
        m_Pass.m_RenderData.m_GPUPickingActive = picks;
        // The color has four floats, which gives 4 constants in the first round. With picking
        // active the same call must leave none.
        PushConstants(packet, color);
        const auto draws =
            Draw([&](OpenVolRender&) { vVolPushPacket(m_Pass.m_Context, ONK::vUInt128(), packet); });
        ASSERT_EQ(draws.size(), 1u);
        EXPECT_EQ(draws[0].GetFloats(), positions);
        EXPECT_EQ(draws[0].m_Packet.m_ConstantCount, picks ? 0 : 4);
    }
}

}  // namespace
