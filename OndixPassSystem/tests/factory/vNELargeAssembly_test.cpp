/*
 * Checks how the picture of a large assembly is built in three steps that are generated by
 * separate calls. The first step prepares a layer each for opaque, other and transparent elements,
 * the second draws into them and the last lays them over each other and resolves the result into
 * the back buffer. A further technique shows the layers next to each other in the window. The
 * steps share their targets through m_Frame, so they are generated in this order.
 */
#include "factory/vNELargeAssembly.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/KelVisuSettings.h>
#include <TestSupport.h>

#include "../generation/FrameTestTools.h"

using vTechnique = vNEPassSystemFactory::vTechnique;

namespace {

class vNELargeAssemblyTest : public vNEFrameTest {
protected:
    vNELargeAssemblyTest() { vCapabilitiesManager::CreateInstance(); }

    // Makes a new vNELargeAssembly for each step, so whatever a later step needs from an earlier
    // one has to be kept in the frame or the support.
    std::string Generate(vTechnique::EType technique) {
        vNELargeAssembly(m_Frame)._GenerateLargeAsmTechnique(technique, m_Support);
        return TakeGroup().List();
    }

    TestSupport m_Support;
};

}  // namespace

TEST_F(vNELargeAssemblyTest, DrawsThePictureInStages) {
    m_Support.m_Host.m_StaticQuality.m_MSAASampleCount = 4;
    m_Support.m_Host.m_GPUPicking = true;
    // The background goes straight into the opaque layer, which is why the clears that follow name
    // just the other two. The layer of other elements has no depth of its own.
    EXPECT_EQ(Generate(vTechnique::eLargeAsmInit),
              "RenderFullscreen PostEffect_DrawMap_Replace > OpaqueColor_MSAAx4\n"
              "RenderSceneGraph RenderSG : Background > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n"
              "ClearQuad : Color > OtherColor_MSAAx4 TranspColor_MSAAx4\n"
              "ClearQuad : Depth Stencil > TranspDepth_MSAAx4\n");
    // Transparent elements can come before the opaque ones, since they have a color and a depth of
    // their own and are laid over the picture in the last step.
    EXPECT_EQ(
        Generate(vTechnique::eLargeAsmDraw),
        "RenderSceneGraph RenderSG : Transparent TransparentEdge > TranspColor_MSAAx4 TranspDepth_MSAAx4\n"
        "RenderSceneGraph RenderSG : Other > OtherColor_MSAAx4\n"
        "RenderSceneGraph RenderSG : Opaque > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n"
        "RenderSceneGraph RenderSG : Skin > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n"
        "RenderSceneGraph RenderSG : AlphaTest > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n"
        "RenderSceneGraph RenderSG : Edge > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n");
    // Ground and grid still need the opaque depth and come first. The transparent layer is then
    // merged with its depth, the other elements without one, and the samples are resolved at the
    // end.
    EXPECT_EQ(
        Generate(vTechnique::eLargeAsmFinal),
        "RenderSceneGraph RenderSG : Ground > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n"
        "RenderSceneGraph RenderSG : Grid > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n"
        "RenderFullscreen PostEffect_DrawMapWithDepth_Transpar > OpaqueColor_MSAAx4 OpaqueDepth_MSAAx4\n"
        "RenderFullscreen PostEffect_DrawMap > OpaqueColor_MSAAx4\n"
        "Resolve from OpaqueColor_MSAAx4 to BackBuffer\n"
        "Resolve from OpaqueDepth_MSAAx4 to BackBuffer\n");
    // A technique that does not belong to the large assembly yields no passes and, as checked
    // below, no report.
    EXPECT_EQ(Generate(vTechnique::eStatic), "");
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNELargeAssemblyTest, GivesOtherElementsAPlaceInTheDepth) {
    // With this mode other elements are drawn into the opaque layer with its depth, so their own
    // layer must not turn up in any step.
    g_KelVisuSettings.m_AllZBufferElementMode = 1;
    for (const auto technique :
         {vTechnique::eLargeAsmInit, vTechnique::eLargeAsmDraw, vTechnique::eLargeAsmFinal}) {
        const std::string passes = Generate(technique);
        EXPECT_EQ(passes.find("OtherColor"), std::string::npos);
        // Compares two truth values: the pass has to be there in the drawing step and has to be
        // missing in the other two.
        EXPECT_EQ(passes.find("RenderSG : Other > OpaqueColor OpaqueDepth") != std::string::npos,
                  technique == vTechnique::eLargeAsmDraw);
    }
}

TEST_F(vNELargeAssemblyTest, ShowsTheLayersSideBySide) {
    for (const uint32_t samples : {1u, 4u}) {
        m_Support.m_Host.m_StaticQuality.m_MSAASampleCount = samples;
        vNELargeAssembly(m_Frame)._GenerateLargeAsmComposition(m_Support);
        const PassText::Group passes = TakeGroup();
        std::string zones;
        for (const PassText::Pass& pass : passes.m_Passes) {
            // Leaves out the resolve into ColorMap, so that the zones are the same for one and for
            // four samples.
            if (pass.m_Members["Dst"] == "BackBuffer") {
                zones += pass.m_Members["Src"] + " " + pass.m_Members["DstZone"] + "\n";
            }
        }
        // A zone is given by two corners. With a window of 1000 by 800, "500 0 1000 400" is one
        // quarter. The four layers share ColorMap and DepthMap, so each has to be copied to its
        // quarter before the next one is drawn.
        EXPECT_EQ(zones,
                  "ColorMap 500 0 1000 400\n"
                  "DepthMap 500 0 1000 400\n"
                  "ColorMap 0 400 500 800\n"
                  "DepthMap 0 400 500 800\n"
                  "ColorMap 500 400 1000 800\n"
                  "DepthMap 500 400 1000 800\n"
                  "ColorMap 0 0 500 400\n"
                  "DepthMap 0 0 500 400\n");
        EXPECT_EQ(passes.List().find("Resolve from ColorMap_MSAAx4 to ColorMap\n") != std::string::npos,
                  samples == 4);
    }
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNELargeAssemblyTest, DoesWithoutRayTracedEffects) {
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(vCapabilitiesManager::eRayTracing, true);
    vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Settings.m_RTXStatic;
    // Ray tracing is supported and asked for here, so the missing options below show that this
    // technique does without it.
    rtx.m_Reflections = rtx.m_AmbientOcclusion = rtx.m_HashGridAO = true;
    m_Support.m_Host.m_StaticQuality.m_AOAllowed = 1;
    m_Support.m_Host.m_GPUSectionProfile = 1;
    m_Support.UseEnvironment().m_GlobalLighting.m_SSAO.emplace();
    vNELargeAssembly(m_Frame)._GenerateLargeAsmTechnique(vTechnique::eLargeAsmInit, m_Support);
    vNELargeAssembly(m_Frame)._GenerateLargeAsmTechnique(vTechnique::eLargeAsmDraw, m_Support);
    // Kept as a copy, because the group is a temporary object that ends with this statement.
    const PassText::Pass solids = TakeGroup()["RenderSG : Opaque"];
    // An option that was not set reads as an empty string, so the joined text is empty if neither
    // is set.
    EXPECT_EQ(solids.m_Options["SO_HRTAO"] + solids.m_Options["SO_REFLECTIONS"], "");
    EXPECT_EQ(solids.m_Options["GPUSectionProfile"], "") << "nobody draws it";
    // What one step draws a later one reads.
    const vNEPassSystemRenderTargetPool& pool = m_Frame.m_Resources.m_Pool;
    EXPECT_EQ(pool.GetContext("NormalMap"), vNEPassSystemContext::PassSystemRuntimePersistent);
    // The occlusion that rays would replace is there.
    EXPECT_NE(Generate(vTechnique::eLargeAsmFinal).find("SSAO"), std::string::npos);
}
