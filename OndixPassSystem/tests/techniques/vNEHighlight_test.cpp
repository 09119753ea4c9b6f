/*
 * Runs _GenerateHighlight on a prepared frame and compares the passes it adds, written out as
 * text, with the expected lists. A test changes the host's highlight data or the frame's settings,
 * calls Generate for one kind, and reads the group that comes back. Generate takes the passes out
 * of the frame, so a second call in the same test lists only its own. Multisampling is off until a
 * test asks for it, and it has to be on before generation for the suffixed targets to appear.
 */
#include "techniques/vNEHighlight.h"

#include "TechniqueTestTools.h"

namespace {

class vNEHighlightTest : public vTechniqueTest {
protected:
    // Both flags start on, so an empty list in a test comes from the data or from a flag which
    // that test clears itself.
    vNEHighlightTest() { m_Frame.m_Algo.Highlight = m_Frame.m_Algo.PreHighlight = true; }

    PassText::Group Generate(vNEHighlight::EKind kind = vNEHighlight::eHighlight) {
        vNEHighlight(m_Frame)._GenerateHighlight(m_Support, kind);
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        // Neither option may stay in the global set after generation, or passes added later would
        // inherit it. ShowsThicknessOfElements sees the second one on a pass of its own, so it
        // does get used on the way.
        EXPECT_FALSE(m_Frame.m_Passes.HasGlobalShaderOption("NoJittering"));
        EXPECT_FALSE(m_Frame.m_Passes.HasGlobalShaderOption("HIGHLIGHT_CHECK_NEIGHBORHOOD"));
        return TakeGroup();
    }
    // Sample count, name suffix and targets have to agree: the technique's own maps take the
    // suffix, as in HighlightMap_MSAAx4, and are used together with these four-sample depth and
    // colour targets.
    void UseMultisampling() {
        vNEFrameTargets& targets = m_Frame.m_Targets;
        const auto acquire = [&](const char* name, vTextureFormat::Type format) {
            return Acquire(name, {.m_SampleCount = 4, .m_Format = format});
        };
        m_Frame.m_Algo.MSAASamples = 4;
        targets.m_MSAASuffix = "_MSAAx4";
        targets.m_SceneDepthMSAA = acquire("ZMap_MSAAx4", vTextureFormat::D24_S8);
        targets.m_ZMapWithTransparency = acquire("ZMapWithTransparency_MSAAx4", vTextureFormat::D24_S8);
        targets.m_MainColorMSAA = acquire("Main_MSAAx4", vTextureFormat::RGBA8);
    }

    // References into the host's array, so a change made by a test is what the next Generate
    // reads. Entry 0 drives the default kind, eHighlight.
    KelRurHighlightRenderingData& m_Data = m_Support.m_Host.m_HighlightRendering[0];
    KelRurHighlightRenderingData& m_PreData = m_Support.m_Host.m_HighlightRendering[1];
};

}  // namespace

TEST_F(vNEHighlightTest, InvertsColoursOfPreHighlightedElementsOnly) {
    m_Data.m_Mode = m_PreData.m_Mode = 1;
    // Mode 1 alone draws nothing for the default kind; only the other kind yields a pass.
    EXPECT_EQ(Generate().List(), "");
    EXPECT_EQ(Generate(vNEHighlight::ePreHighlight).List(),
              "RenderSceneGraph RenderSG : PreHighlight > BackBuffer BackBuffer\n");
    UseMultisampling();
    // The picture is first carried into the multisampled map. The closing resolve overwrites
    // BackBuffer, so without that step only the elements would be left in it.
    EXPECT_EQ(Generate(vNEHighlight::ePreHighlight).List(),
              "Blit from BackBuffer to Tmp_ColorTexture_1\n"
              "RenderFullscreen PostEffect_DrawMap_Replace > PreHighlightMap_MSAAx4\n"
              "Blit from ZMap_MSAAx4 to Tmp_ZTexture_1_MSAAx4\n"
              "RenderSceneGraph RenderSG : PreHighlight > PreHighlightMap_MSAAx4 Tmp_ZTexture_1_MSAAx4\n"
              "Resolve from PreHighlightMap_MSAAx4 to BackBuffer\n");
    m_Frame.m_Algo.PreHighlight = false;
    EXPECT_EQ(Generate(vNEHighlight::ePreHighlight).List(), "");
}

TEST_F(vNEHighlightTest, GlowsAroundElements) {
    m_Data.m_HaloOn = 1;
    m_Data.m_Level = 3;
    m_Data.m_HaloSize = 2;
    m_Data.m_HaloIntensity = 0.5f;
    m_Data.m_ScanIntensity = 0.5f;
    m_Data.m_OutlineColor = {255, 255, 255, 255};
    PassText::Group passes = Generate();
    // Both glow passes write Tmp_ColorTexture_1, so the result of the first is copied to a second
    // texture before the next one runs. HighlightMap is copied for the same reason before the
    // multi-pass effect writes to it.
    EXPECT_EQ(passes.List(),
              "RenderSceneGraph RenderSG : Highlight > HighlightMap Tmp_ZTexture_1\n"
              "Render2DQuad PostEffect_Highlight_Glow_FirstPass > Tmp_ColorTexture_1\n"
              "Blit Copy from Tmp_ColorTexture_1 to Tmp_ColorTexture_2\n"
              "Render2DQuad PostEffect_Highlight_Glow > Tmp_ColorTexture_1\n"
              "Blit Copy from HighlightMap to Tmp_ColorTexture_3\n"
              "Render2DQuad PostEffect_Highlight_Advanced_MultiPass > HighlightMap\n"
              "RenderFullscreen PostEffect_DrawMap > BackBuffer\n");
    const PassText::Values parameters = passes["PostEffect_Highlight_Advanced_MultiPass"].m_Parameters;
    // The halo intensity arrives as set, while the scan intensity of 0.5 comes out as 0, because
    // this test sets nothing else for a scan.
    EXPECT_EQ(parameters["u_HaloIntensity"] + " " + parameters["u_ScanEffectIntensity"], "0.5 0");
    // Colour bytes are scaled by 1/255, so 255 becomes 1. The alpha is 0 although 255 was given.
    EXPECT_EQ(parameters["u_OutlineColor"], "1 1 1 0");

    // A size of 0 drops the glow passes although m_HaloOn is still 1, and the simpler effect then
    // gets no halo texture.
    m_Data.m_HaloSize = 0;
    passes = Generate();
    EXPECT_EQ(ListMember(passes, "PostEffect_Highlight_Glow_FirstPass", "Action"), "");
    EXPECT_EQ(passes["PostEffect_Highlight_Advanced"].m_Parameters["s_HaloTex"], "");
}

TEST_F(vNEHighlightTest, ShowsElementsBehindOthers) {
    UseMultisampling();
    m_Data.m_PoliteOn = 1;
    // The elements are drawn twice against different depths. The scene's depth replaces the
    // temporary one only between the two draws, so swapping these steps would change what each
    // draw is tested against.
    EXPECT_EQ(Generate().List(),
              "RenderSceneGraph RenderSG : HLPoliteFirst > HighlightMap_MSAAx4 Tmp_ZTexture_1_MSAAx4\n"
              "Blit from ZMapWithTransparency_MSAAx4 to Tmp_ZTexture_1_MSAAx4\n"
              "RenderSceneGraph RenderSG : HLPoliteSecond > HighlightMap_MSAAx4 Tmp_ZTexture_1_MSAAx4\n"
              "Resolve from HighlightMap_MSAAx4 to HighlightMap\n"
              "RenderFullscreen PostEffect_DrawMap > BackBuffer\n");
}

TEST_F(vNEHighlightTest, ShowsThicknessOfElements) {
    UseMultisampling();
    m_Data.m_AdvancedPoliteOn = 1;
    m_Data.m_PoliteData.m_VisibleFaceAlpha = 51;
    PassText::Group passes = Generate();
    EXPECT_EQ(passes.List(),
              "ClearQuad : Color > HighlightMap_MSAAx4\n"
              "Blit Copy from Main_MSAAx4 to HighlightMap_MSAAx4\n"
              "RenderSceneGraph RenderSG : Highlight > HighlightMap_MSAAx4 Tmp_ZTexture_1_MSAAx4\n"
              "Render2DQuad PostEffect_Highlight_Advanced_Polite > BackBuffer\n");
    const PassText::Pass pass = passes["PostEffect_Highlight_Advanced_Polite"];
    EXPECT_EQ(pass.m_Parameters["s_ZMap"], "ZMapWithTransparency_MSAAx4");
    // The alpha byte is scaled as well: 51 / 255 = 0.2.
    EXPECT_EQ(pass.m_Parameters["u_VisibleFaceAlpha"], "0.2");
    EXPECT_EQ(pass.m_Options["HIGHLIGHT_CHECK_NEIGHBORHOOD_MODE"], "");

    m_Data.m_PoliteData.m_Line = 1;
    passes = Generate();
    // Indexes 0 and 1 are the clear and the copy from the list above, so 2 is the first draw of
    // the scene.
    EXPECT_EQ(passes.m_Passes[2].m_Members["PassStates"], "NESceneEffectEx AdvancedPolite Default");
    EXPECT_EQ(passes.m_Passes[3].m_Members["PassStates"],
              "NESceneEffectEx AdvancedPoliteEdgeOther.NoPolyOff Default");

    struct vCase {
        float m_RenderWidth;
        uint32_t m_DownsamplingMode;
        const char* m_Mode;
        const char* m_Distance;
    };
    m_Frame.m_Algo.ResolutionDiffers = true;
    m_Settings.m_ViewportSize = {1000, 1000};
    // With a viewport 1000 wide, a render width of 2000 gives mode 2, and 500 or 1000 gives mode
    // 1. At width 500, downsampling mode 4 raises the distance from 2 to 3. A width of 0 sets
    // neither option.
    for (const auto& [width, downsampling, mode, distance] :
         {vCase{2000, 0, "2", "5"}, vCase{500, 0, "1", "2"}, vCase{500, 4, "1", "3"},
          vCase{1000, 4, "1", "1"}, vCase{0, 0, "", ""}}) {
        m_Settings.m_RenderResolution = {width, width};
        m_Frame.m_Algo.DownsamplingMode = downsampling;
        const PassText::Values options = Generate()["PostEffect_Highlight_Advanced_Polite"].m_Options;
        EXPECT_EQ(options["HIGHLIGHT_CHECK_NEIGHBORHOOD_MODE"], mode) << width;
        EXPECT_EQ(options["HIGHLIGHT_CHECK_NEIGHBORHOOD"], distance) << width;
    }
}
