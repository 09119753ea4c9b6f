/*
 * Checks the passes that vNEMobileFrame writes for the mobile platform. The fixture sets up a
 * frame, lets a temporary vNEMobileFrame write a technique or a background into it, and takes the
 * result back as parsed text, so the tests compare pass lists and members as strings. Settings
 * made on the shared m_Support stay in force until a test changes them, so later checks in a test
 * build on earlier ones.
 */
#include "factory/vNEMobileFrame.h"

#include <Anvil/vCapabilitiesManager.h>
#include <TestSupport.h>

#include <cstring>

#include "../generation/FrameTestTools.h"

using vTechnique = vNEPassSystemFactory::vTechnique;

namespace {

class vNEMobileFrameTest : public vNEFrameTest {
protected:
    // Clear merging is off so that colour, depth and stencil clears are listed as passes of their
    // own; merged ones would carry joint names and break the expected lists.
    vNEMobileFrameTest() {
        vCapabilitiesManager::CreateInstance();
        m_Settings.m_Platform = vNEPassSystemFactory::vPlatform::eMobile;
        m_Frame.m_Passes._SetClearMerging(false);
    }

    PassText::Group Generate(vTechnique::EType technique = vTechnique::eStatic) {
        vNEMobileFrame(m_Frame)._GenerateMobileTechnique(technique, m_Support);
        return TakeGroup();
    }
    // Only the first pass counts here, and at(0) throws if the background wrote none.
    PassText::Pass GenerateBackground() {
        vNEMobileFrame(m_Frame)._GenerateMobileBackground(m_Support);
        return TakeGroup().m_Passes.at(0);
    }

    TestSupport m_Support;
};

}  // namespace

TEST_F(vNEMobileFrameTest, DrawsTheScene) {
    const PassText::Group passes = Generate();
    // The order is part of the check: depth and stencil are cleared again after Other, so OnTop
    // and Furtive are not hidden by the scene drawn before them.
    EXPECT_EQ(passes.List(),
              "ClearQuad : Color > BackBuffer\n"
              "ClearQuad : Depth > BackBuffer\n"
              "RenderSceneGraph RenderSG : Opaque Skin > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Edge > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Outline > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Ground > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Grid > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Transparent > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : TransparentEdge > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : GroundGridOverload > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Other > BackBuffer BackBuffer\n"
              "ClearQuad : Depth > BackBuffer\n"
              "ClearQuad : Stencil > BackBuffer\n"
              "RenderSceneGraph RenderSG : OnTop > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Furtive > BackBuffer BackBuffer\n");
    EXPECT_EQ(passes["RenderSG : Grid"].m_Members["SkipFlag"], "4");
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNEMobileFrameTest, BringsThePictureToTheOutput) {
    struct {
        uint32_t m_Samples;
        int m_Sprites;
        const char* m_SceneTargets;
        const char* m_Copies;  // after the last element of the scene
    } static constexpr s_Cases[] = {
        {4, 0, "ColorBuffer_MSAAx4 DepthBuffer_MSAAx4", "Resolve from ColorBuffer_MSAAx4 to BackBuffer\n"},
        {1, 1, "SpriteBuffer DepthBuffer",
         "RenderFullscreen PostEffect_DrawMap_Replace > BackBuffer BackBuffer\n"},
        {4, 1, "ColorBuffer_MSAAx4 DepthBuffer_MSAAx4",
         "Resolve from ColorBuffer_MSAAx4 to SpriteBuffer\n"
         "RenderFullscreen PostEffect_DrawMap_Replace > BackBuffer BackBuffer\n"},
    };
    for (const auto& test : s_Cases) {
        m_Support.m_Host.m_StaticQuality.m_MSAASampleCount = test.m_Samples;
        m_Support.m_Host.m_StayReadyForSprite = test.m_Sprites;
        const std::string passes = Generate().List();
        // Finds the end of the line of the Other pass, the last scene element before the second
        // clears. The text just before it names the targets, so the expected names are compared
        // backwards from there.
        const size_t end = passes.find('\n', passes.find(" Other > "));
        EXPECT_EQ(passes.substr(end - std::strlen(test.m_SceneTargets), std::strlen(test.m_SceneTargets)),
                  test.m_SceneTargets);
        // Takes the lines between that pass and the next clear. Searching from end skips the
        // clears that open the frame.
        EXPECT_EQ(passes.substr(end + 1, passes.find("ClearQuad", end) - end - 1), test.m_Copies);
    }
    // Still with 4 samples and sprites on from the last case: this technique neither clears nor
    // redraws the scene.
    EXPECT_EQ(Generate(vTechnique::eSprite).List(),
              "RenderFullscreen PostEffect_DrawMap_Replace > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : OnTop > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Furtive > BackBuffer BackBuffer\n");

    m_Support.m_Host.m_StayReadyForSprite = 0;
    // The sample count is still 4, yet without algorithm 1 no multisampled colour buffer may
    // appear.
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(1, false);
    EXPECT_EQ(Generate().List().find("ColorBuffer_"), std::string::npos);
}

TEST_F(vNEMobileFrameTest, DrawsTheBackground) {
    m_Support.m_Settings.m_BackgroundColor = {0.5f, 0.5f, 0.5f, 1};
    // The clear writes alpha 0 although the setting has 1; the gradient below keeps the 1.
    EXPECT_EQ(GenerateBackground().m_Members["ClearColor"], "0.5 0.5 0.5 0");
    m_Support.m_Host.m_GraduatedBackground = true;
    PassText::Pass pass = GenerateBackground();
    EXPECT_EQ(pass.m_Members["MaterialParameters"],
              "BackGroundColor Float4 0.5 0.5 0.5 1 GraduatedColor Float4 0.65 0.65 0.65 1");
    EXPECT_EQ(pass.m_Options["BACKGROUND_GRADIENT_DOUBLE"], "1");

    KelRurBackgroundEnvExtendedData background;
    background.m_Type = KelRurBackgroundEnvData::eSky;
    // Bytes become fractions, and colour but not alpha is multiplied by the final 2: 51 / 255 * 2
    // = 0.4, 255 / 255 * 2 = 2, alpha 1 / 255 = 0.00392157.
    background.m_Sky = {0, 0, {0, 51, 255, 1}, {}, 2};
    // The reference lets the type be switched in place below. The graduated flag is still set, so
    // the environment's background must win over it.
    auto& backgrounds = m_Support.UseEnvironment().m_Backgrounds = {background};
    pass = GenerateBackground();
    EXPECT_EQ(pass.m_Members["CoordinatesCount"], "25");
    EXPECT_EQ(pass.m_Members["MaterialParameters"],
              "u_Normal Float3 0 0 -1 u_SkyRatio Float 100 u_ColorTop Float4 0 0.4 2 0.00392157 u_Color "
              "Float4 0 0 0 "
              "0.00392157");

    backgrounds[0].m_Type = KelRurBackgroundEnvData::eTextured2D;
    backgrounds[0].m_Textured2D.m_File = "Photo.png";
    EXPECT_EQ(GenerateBackground().m_Members["Inputs"], "BackgroundTexture");
}
