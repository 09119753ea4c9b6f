/*
 * Opens and closes the clipping contexts of a render, partly nested, and checks the clip state,
 * the shader flags and the culling in between. Beginning a context places its shapes in the tables
 * of the pass's render data and notes their indices in m_Clip; ending it brings back the state of
 * the context around it. For scissors the draws are generated too, because their marks are made by
 * draws into the stencil. The tracker and the batcher are singletons, so the tests set the modes
 * they rely on.
 */
#include <Arbor/KelPooledDisplayList.h>

#include "HostBlocks.h"
#include "VolatileFixture.h"
#include "environment/vNEClipMapLayers.h"

namespace {

using Ids = std::array<int32_t, 6>;

// Maps x to 2x + 10 and leaves y and z alone, so a point at x = 1 lands at 12.
const Kel4x4Matrix kMoveAndGrow({2, 0, 0}, {0, 1, 0}, {0, 0, 1}, {10, 0, 0});

// Notes with what a material would be set up.
class ClippingRender : public OpenVolRender {
public:
    using OpenVolRender::OpenVolRender;

    // Gives the draws a material without the real setup. A test that needs the parameters has to
    // call the base version by its qualified name.
    void SetupMaterial(vVolMaterialKind, vVolMaterialSlot, uint32_t) override {
        m_CurrentMaterial = m_Material.Get();
    }
    bool Has(uint32_t flag) const { return (m_ShaderFlags & flag) != 0; }

private:
    ONK::vSmartPtr<vMaterial> m_Material = vMaterial::CreateInstance(vEffect::CreateInstance());
};

class vVolRenderClippingTest : public VolatileFixture {
protected:
    vVolRenderClippingTest() : m_Render(&m_Support, m_Pass.m_Runtime.Get(), &m_MaterialCache) {
        m_Render.m_PushContext = &m_Pass.m_Context;
        m_Render.BeginDraw(m_Viewpoint.Get());
        m_Render.BeginDrawDL(eDLVolume);
        // Set after both begins, so that the tests start from a known mode and can tell whether a
        // context gave it back.
        m_Tracker.SetCullMode(2);
    }
    // Every context but that of planes takes the culling away and gives it back.
    bool IsCulling() const { return m_Tracker.GetCullMode() == 2; }

    ClippingRender m_Render;
    vVolStateTracker& m_Tracker = *vVolStateTracker::GetInstance();
    vClipAndProbeData& m_Shapes = m_Pass.m_RenderData.m_ClipAndProbes;
};

TEST_F(vVolRenderClippingTest, PlanesLieInTheWorld) {
    KelClippingPlaneBlock block;
    // More than the six planes filled in below; the count must be limited before the planes are
    // read.
    block.m_Count = 99;
    block.m_Normals.fill({1, 0, 0});
    for (int32_t i = 0; i < 6; ++i) {
        block.m_Points[static_cast<size_t>(i)] = {static_cast<float>(i), 0, 0};
        block.m_Keys[static_cast<size_t>(i)] = i;
    }
    block.m_Capping[0] = 1;
    const auto getPlace = [&](size_t plane) {
        const auto shape = m_Shapes.GetPlane(static_cast<uint32_t>(m_Render.m_Clip.GetPlanes()[plane]));
        // Solves x * X + w = 0 for the place where the plane cuts the x axis. The length of the
        // normal cancels out, so the scale of a matrix does no harm.
        return -shape.w / shape.x;
    };
    for (int i = 0; i < 2; ++i) {  // known planes are capped too
        m_Render.DrawClippingPlanes(&block);
        EXPECT_EQ(getPlace(5), 5);
        EXPECT_TRUE(m_Render.Has(eVolClipPlanes) && m_Render.Has(eVolCapping) && IsCulling());
        m_Render.EndDrawClippingPlanes(&block);
        EXPECT_FALSE(m_Render.Has(eVolClipPlanes) || m_Render.Has(eVolCapping) || !IsCulling());
    }
    block.m_Count = 2;
    m_Render.PushMatrix(kMoveAndGrow);
    m_Render.DrawClippingPlanes(&block);
    // The keys are the same as before but the matrix is not: 2 * 1 + 10 = 12. A key alone
    // therefore can't stand for a plane that is already placed.
    EXPECT_EQ(getPlace(1), 12);
    EXPECT_EQ(m_Render.m_Clip.GetPlanes()[2], -1);
    m_Render.EndDrawClippingPlanes(&block);
    m_Render.PopMatrix(&m_Render);

    m_Render.m_State.m_ClippingShift = 3;
    m_Render.BeginDrawDL(eDLEdge);
    m_Render.DrawClippingPlanes(&block);
    // Among the edges the shift moves the plane from 1 to 0.99.
    EXPECT_NEAR(getPlace(1), 0.99, 1e-6);
}

TEST_F(vVolRenderClippingTest, InnerSpheresComeOnTopOfOuterOnes) {
    l_KelRurClippingSphereFilter outer, inner;
    outer.m_Spheres = {{{1, 2, 3}, 4}, {{0, 0, 0}, 1}};
    // Two outer and five inner spheres are one more than the six slots, so the last inner one is
    // left out.
    for (double i = 0; i < 5; ++i) {
        inner.m_Spheres.push_back({{i, i, i}, 9});
    }
    m_Render.PushMatrix(kMoveAndGrow);
    m_Render.DrawClippingSpheres(&outer);
    // The centre's x becomes 2 * 1 + 10 = 12, and the radius doubles with the scale of the x axis.
    EXPECT_EQ(m_Shapes.GetSphere(0), vNEClipShapeTable::vShape(12, 2, 3, 8));
    m_Render.DrawClippingSpheres(&inner);
    EXPECT_EQ(m_Render.m_Clip.GetSpheres(), (Ids{0, 1, 2, 3, 4, 5}));
    m_Render.EndDrawClippingSpheres(&inner);
    EXPECT_EQ(m_Render.m_Clip.GetSpheres(), (Ids{0, 1, -1, -1, -1, -1}));
    EXPECT_TRUE(m_Render.Has(eVolClipSpheres) && !IsCulling());
    m_Render.EndDrawClippingSpheres(&outer);
    EXPECT_FALSE(m_Render.Has(eVolClipSpheres) || !IsCulling());
}

TEST_F(vVolRenderClippingTest, TheOutermostSectionIsLookedUpInTheMaps) {
    vNEClipMapLayers layers("texture", "data");
    m_Pass.m_RenderData.m_SectionProfileLayers = &layers;
    l_KelRurClippingSectionsFilter known, unknown;
    layers.NextLayer();
    layers.AddMatrix({}, 1);
    // The address of the filter is the key under which its slice is found. As the second matrix of
    // the layer it gets slice 1.
    layers.AddMatrix({}, reinterpret_cast<uintptr_t>(&known));
    layers.AddItem({});
    ASSERT_TRUE(layers.BuildImages(1000, 800));

    m_Render.DrawClippingSections(&unknown);
    EXPECT_FALSE(m_Render.Has(eVolSections));
    m_Render.EndDrawClippingSections(&unknown);
    m_Render.EndDrawClippingSections(&unknown);  // one too many

    m_Render.DrawClippingSections(&known);
    m_Render.DrawClippingSections(&unknown);
    // The inner filter neither replaces the map nor, when it ends, takes it away.
    EXPECT_EQ(m_Render.m_Clip.GetSectionMap(), 1) << "the second slice of the first layer";
    m_Render.EndDrawClippingSections(&unknown);
    EXPECT_TRUE(m_Render.Has(eVolSections) && !IsCulling());
    m_Render.EndDrawClippingSections(&known);
    EXPECT_FALSE(m_Render.Has(eVolSections) || !IsCulling());
}

TEST_F(vVolRenderClippingTest, TheOutermostVolumeClips) {
    KelRurClipVolOctreeDataComputer computer;
    computer.m_UniqueIdentifier = 5;
    computer.m_Buffers.m_Volume.resize(1);
    const KelRurClippingVolumeSource source{&computer};
    l_KelRurClippingVolumesFilter outer(77, l_KelRurClippingVolumesFilter::eTriangleList), inner(78, 2);
    outer.m_Source = inner.m_Source = &source;

    m_Render.DrawClippingVolumes(&outer);  // nothing holds the data: the state stays as it is
    EXPECT_TRUE(IsCulling() && !m_Render.Has(eVolVolumes));
    m_Render.EndDrawClippingVolumes(&outer);
    EXPECT_TRUE(IsCulling());

    // The filters' data can only be held from here on, so the same call that did nothing above now
    // takes effect.
    m_Pass.m_RenderData.m_ClippingVolumeCache = &m_ClippingVolumes;
    m_Render.PushMatrix(kMoveAndGrow);
    m_Render.DrawClippingVolumes(&outer);
    m_Render.DrawClippingVolumes(&inner);
    const vVolClipState::Volume* const volume = m_Render.m_Clip.GetVolume();
    ASSERT_TRUE(volume);
    // The inner volume is counted for the nesting only: the outer one stays in force, and no
    // buffers are made for 78.
    EXPECT_EQ(volume->m_FilterId, 77u);
    EXPECT_EQ(volume->m_UniqueId, 5u);
    const auto index = static_cast<uint32_t>(volume->m_MatrixIndex);
    EXPECT_EQ(m_Shapes.m_ClipVolumeMatrices.Get(index)[12], 10);
    EXPECT_EQ(m_Shapes.m_ClipVolumeMatrices.Get(index + 1)[12], 0) << "the inner one isn't placed";
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance());
    EXPECT_TRUE(m_ClippingVolumes.BindBuffers(*material, 77));
    EXPECT_FALSE(m_ClippingVolumes.BindBuffers(*material, 78));
    // Named explicitly, since the override of ClippingRender would leave the parameters out.
    m_Render.vVolRender::SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Geometry,
                                       eVolSetupPlain);
    // A table index is never negative, so the -1 would show that the parameter had not been set.
    int32_t placement = -1;
    m_Render.m_CurrentMaterial->GetParameterInt("u_ClipVolMatrixIndex", placement);
    EXPECT_EQ(placement, static_cast<int32_t>(index));
    m_Render.EndDrawClippingVolumes(&inner);
    EXPECT_TRUE(m_Render.Has(eVolVolumes) && !IsCulling());
    m_Render.EndDrawClippingVolumes(&outer);
    EXPECT_FALSE(m_Render.Has(eVolVolumes) || !IsCulling());
}

TEST_F(vVolRenderClippingTest, CurvesKeepTheirSlots) {
    const l_KelRurCurveClippingFilter::Curve curve = {{1, 0, 0}, {2, 0, 0}, {3, 0, 0}};
    l_KelRurCurveClippingFilter first, second, third;
    first.m_Curves.assign(3, curve);
    second.m_Curves.assign(9, curve);
    third.m_Curves.assign(1, curve);
    first.m_UsesModelViewMatrix = true;
    m_Render.PushMatrix(kMoveAndGrow);
    m_Render.DrawCurveClipping(&first);
    EXPECT_EQ(m_Render.m_Clip.GetCurves(), 0x07u);
    m_Render.DrawCurveClipping(&second);
    // Eight slots in all: the first filter has bits 0 to 2, and of the nine curves of the second
    // only five fit into bits 3 to 7.
    EXPECT_EQ(m_Render.m_Clip.GetCurves(), 0xFFu);
    m_Render.EndDrawCurveClipping();
    EXPECT_EQ(m_Render.m_Clip.GetCurves(), 0x07u);
    m_Render.EndDrawCurveClipping();
    EXPECT_FALSE(m_Render.Has(eVolCurveClipping) || !IsCulling());

    m_Render.DrawCurveClipping(&third);
    // Ended curves keep their slots in the table, so it is still full and the third filter gets
    // none. Its context is open all the same, with the flag set and the culling off.
    EXPECT_EQ(m_Render.m_Clip.GetCurves(), 0u);
    EXPECT_TRUE(m_Render.Has(eVolCurveClipping) && !IsCulling());
    m_Render.DrawCurveClipping(&first);
    // The first filter finds the slots it had before instead of asking for new ones.
    EXPECT_EQ(m_Render.m_Clip.GetCurves(), 0x07u);
    // The entry of curve 2 holds the index at which its points begin. The second point, x = 2, was
    // placed by the matrix at 2 * 2 + 10 = 14.
    EXPECT_EQ(m_Shapes.m_ClipCurves[static_cast<size_t>(m_Shapes.m_ClipCurves[2][0]) + 1][0], 14);
}

TEST_F(vVolRenderClippingTest, EndsWithoutBeginningDoNothing) {
    m_Render.EndDrawClippingPlanes(nullptr);
    m_Render.EndDrawClippingSections(nullptr);
    m_Render.EndDrawClippingVolumes(nullptr);
    m_Render.EndDrawClippingSpheres(nullptr);
    m_Render.EndDrawCurveClipping();
    // With no context open there is no former cull mode to give back, so the mode must stay as it
    // was set.
    EXPECT_TRUE(IsCulling());
}

TEST_F(vVolRenderClippingTest, AScissorMarksItsInside) {
    const HostScissor::Polygon square = {{0, 0}, {4, 0}, {4, 4}, {0, 4}};
    // Keeps the draws in the order of the calls, which the checks by position below depend on.
    vVolBatcher::GetInstance()->m_Sort.m_Mode = vVolSortState::eAsCalled;
    for (const bool isOutlined : {true, false}) {
        m_Pass.m_List.Clear();
        // Two steps further the number no longer fits into 16 bits, and the order has to hold
        // across that.
        m_Render.m_VIDSequence = 0xFFFE;  // after many others
        const HostScissor scissor({square}, isOutlined);
        m_Render.DrawScissor(scissor.GetBlock(), nullptr);
        const vDepthStencilState::Desc test = m_Tracker.GetDepthStencilDesc();
        EXPECT_TRUE(m_Render.Has(eVolScissorStencil) && test.m_Stencil && test.m_Front.m_Pass == 0);
        m_Render.EndDrawScissor();
        EXPECT_FALSE(m_Render.Has(eVolScissorStencil) || m_Tracker.GetDepthStencilDesc().m_Stencil);

        vVolBatcher::GetInstance()->Generate(&m_Pass.m_Context);
        const auto draws = m_Pass.GetDraws();
        // A clear and the filled inside, preceded by the outline if there is one.
        ASSERT_EQ(draws.size(), isOutlined ? 3u : 2u);
        if (isOutlined) {
            // Five points for four corners: the first is repeated to close the line.
            EXPECT_EQ(draws[0].GetFloats(),
                      (std::vector<float>{0, 0, 0, 4, 0, 0, 4, 4, 0, 0, 4, 0, 0, 0, 0}));
        }
        // The clear is the last but one draw with or without an outline. It hangs on its packet as
        // a command and has no geometry to check.
        const auto* const action = vCmdGroupManager::GetCommands(draws.end()[-2].m_Packet.m_Action);
        ASSERT_TRUE(action);
        const auto* const clear = std::get_if<vClearCommand>(&action->GetCommands().front().m_Values);
        EXPECT_TRUE(clear && clear->m_Mask == 8) << "the stencil alone: depths stay";
        EXPECT_EQ(draws.back().m_Indices.size(), 6u);
        const vStateGroup::Desc& states = draws.back().m_States;
        // The inside is written to the stencil with operation 2 and no colour, whereas draws
        // within the scissor use operation 0.
        EXPECT_EQ(states.m_DepthStencil->GetDesc().m_Front.m_Pass, 2u);
        EXPECT_EQ(states.m_Blend->GetDesc().m_Targets[0].m_WriteMask, 0u);
    }
    m_Pass.m_List.Clear();
    m_Render.m_DrawListMask = eVolDrawHighlight | eVolDrawHighlightSecondVariant;
    // The temporary lives until the end of the statement, so its block is valid throughout the
    // call.
    m_Render.DrawScissor(HostScissor({square}, false).GetBlock(), nullptr);
    vVolBatcher::GetInstance()->Generate(&m_Pass.m_Context);
    EXPECT_TRUE(m_Pass.GetDraws().empty()) << "the highlight lies inside the marks of the scene";
}

}  // namespace
