/*
 * Generates the passes that write depth, positions and material data ahead of the shaded picture
 * and checks their targets and shader options. These passes need settings that the shaded ones
 * must not inherit, so the tests also look at the frame afterwards: global options have to be gone
 * and capping has to be on again. The ray tracing test builds on itself, with each step changing
 * settings that the earlier ones left.
 */
#include "scenepasses/vNEGBufferPasses.h"

#include <TestSupport.h>

#include "../generation/FrameTestTools.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

class vNEGBufferPassesTest : public vNEFrameTest {
protected:
    vNEGBufferPassesTest() { m_Frame.m_Algo.MultiColorCapping = true; }

    TestSupport m_Support;
    vNEGBufferPasses m_Generator{m_Frame};
};

}  // namespace

TEST_F(vNEGBufferPassesTest, DrawsDepthFirst) {
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::ZMapCopy);
    // A required copy of the depth isn't enough to start the prepass; without its own flag nothing
    // is made.
    m_Generator._GenerateZPrepass(m_Support);
    EXPECT_EQ(TakeGroup().List(), "");

    m_Frame.m_Algo.ZPrepass = true;
    // The second round must give the same passes as the first. An option or state left over from
    // the first would show up here.
    for (int i = 0; i < 2; ++i) {
        m_Generator._GenerateZPrepass(m_Support);
        const PassText::Group group = TakeGroup();
        EXPECT_EQ(group.List(),
                  "RenderSceneGraph RenderSG : Opaque > BackBuffer\n"
                  "RenderSceneGraph RenderSG : Skin > BackBuffer\n"
                  "RenderSceneGraph RenderSG : AlphaTest > BackBuffer\n"
                  "Blit from BackBuffer to pzefxZMap\n");
        const PassText::Pass pass = group["RenderSG : Opaque"];
        EXPECT_EQ(pass.m_Options["ZOnly"] + pass.m_Options["ZOnlyPass"], "11");
        // The prepass doesn't bind the stencil map, although capping is on in the frame.
        EXPECT_EQ(pass.m_Bindings["pzefxStencilMap"], "");
    }
    EXPECT_TRUE(m_Frame.m_Algo.MultiColorCapping);
    EXPECT_FALSE(m_Frame.m_State.m_ZOnly);
    EXPECT_FALSE(m_Frame.m_Passes.HasGlobalShaderOption("ZOnly"));
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNEGBufferPassesTest, WritesWhereRaysStart) {
    m_Frame.m_Algo.RayTracedEffects = true;
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::WorldPosMap);
    m_Frame.m_RTX.m_SpecularShadows = true;
    m_Generator._GenerateRTGBuffer(m_Support);
    PassText::Group group = TakeGroup();
    const PassText::Pass solids = group["RenderSG : Opaque"];
    // Specular shadows need more than positions, so the additional data and two material maps are
    // written as well. Without them, further down, just the dummy colour and the positions remain.
    EXPECT_EQ(solids.m_Members["RenderTargets"],
              "GBufferDummyColor WorldPosMap GBufferAdditionalDataMap matEval1 matEval2");
    EXPECT_EQ(solids.m_Members["DepthStencilTarget"] + solids.m_Options["OutputMaterialEval"], "GBufferZ1");
    EXPECT_EQ(solids.m_Options["OutputWorldPos"] + solids.m_Options["OutputWorldPosOnly"], "11");

    // Transparent elements are hidden by the same depth.
    m_Frame.m_Algo.TransparentRTSSR = true;
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::WorldPosTranspMap);
    // This relies on the solids having been generated first, as they write the GBufferZ that both
    // passes use.
    m_Generator._GenerateRTGBufferTransparent(m_Support);
    group = TakeGroup();
    const PassText::Pass edges = group["RenderSG : TransparentEdge"];
    EXPECT_EQ(edges.m_Members["RenderTargets"],
              "GBufferDummyColor WorldPosTranspMap GBufferAdditionalDataTranspMap");
    // The text joins the depth target and an option of 1. The shift is set for the edges, while
    // the transparent elements themselves go without it.
    EXPECT_EQ(edges.m_Members["DepthStencilTarget"] + edges.m_Options["ClippingPlaneShift"], "GBufferZ1");
    EXPECT_EQ(group["RenderSG : Transparent"].m_Options["ClippingPlaneShift"], "");

    m_Frame.m_RTX.m_SpecularShadows = false;
    m_Support.m_Host.m_RTAO.emplace().m_Flags = RurRTAOInfo::eLegacyRayOrigin;
    m_Generator._GenerateRTGBuffer(m_Support);
    const PassText::Pass legacy = TakeGroup()["RenderSG : Opaque"];
    EXPECT_EQ(legacy.m_Members["RenderTargets"], "GBufferDummyColor WorldPosMap");
    EXPECT_EQ(legacy.m_Options["UseLegacyRayOriginOffset"] + legacy.m_Options["OutputMaterialEval"], "1");

    // For large assemblies the whole buffer is dropped, even though ray-traced effects are still
    // on.
    m_Frame.m_Algo.LargeAsmStep = 1;
    m_Generator._GenerateRTGBuffer(m_Support);
    EXPECT_EQ(TakeGroup().List(), "");
    EXPECT_FALSE(m_Frame.m_Passes.HasGlobalShaderOption("OutputWorldPosOnly"));
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}
