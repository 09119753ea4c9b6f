/*
 * Checks the debug view of textures in two forms: a mosaic of small pictures for textures that
 * pass a name filter, and one chosen texture in full size. The tests acquire textures, set flags
 * and filters on the host and call Generate, which runs the view for the dynamic technique and
 * returns the recorded passes as text. Nothing is drawn until a flag asks for it.
 */
#include "techniques/vNEDebugViews.h"

#include "TechniqueTestTools.h"

namespace {

using vDesc = vNEPassSystemTextureDesc;

class vNEDebugViewsTest : public vTechniqueTest {
protected:
    // One R8 layer of 1024 x 1024 texels takes exactly 1 Mo, so the five layers of Shadows give
    // the round 5 Mo in the expected text.
    vNEDebugViewsTest() { m_Settings.m_ViewportSize = {1024, 1024}; }

    PassText::Group Generate() {
        vNEDebugViews(m_Frame)._GenerateTextureDebugView(vNEPassSystemFactory::vTechnique::eDynamic,
                                                         m_Support);
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }
    void ShowAll() { m_Support.m_Host.m_DebugModeFlags[2] = 1; }
};

}  // namespace

TEST_F(vNEDebugViewsTest, ShowsTheTargetsOfTheGroup) {
    Acquire("Shadows", {.m_Depth = 5, .m_Format = vTextureFormat::R8});
    Acquire("Cube", {.m_Target = vDesc::TextureCube, .m_Format = vTextureFormat::R32UI});
    Acquire("Other");
    Acquire("");
    EXPECT_EQ(Generate().List(), "");
    ShowAll();
    m_Support.m_Host.m_DebugVisuTextureFilter = "S";
    PassText::Group passes = Generate();
    // Five layers make five rectangles, each 1/12 of the screen wide, three to a row between 0.75
    // and 1. The two left over go into a second row with lower coordinates.
    EXPECT_EQ(ListMember(passes, "PostEffect_DrawMap_Debug", "Coordinates"),
              "0.75 0.614583 0.833333 0.921875\n0.833333 0.614583 0.916667 0.921875\n"
              "0.916667 0.614583 1 0.921875\n"
              "0.75 0.307292 0.833333 0.614583\n0.833333 0.307292 0.916667 0.614583\n");
    EXPECT_EQ(ListMember(passes, "Draw Text", "Text"),
              "Shadows  (5 Mo)\n Technique: Dynamic\n Total Size: 5 Mo\n");
    EXPECT_EQ(m_Support.GetLetter()->GetDebugTextures(), std::set<std::string>{"Shadows"});

    // The lower-case filter still finds "Cube", so matching ignores case. This texture gets its
    // text but no picture.
    m_Support.m_Host.m_DebugVisuTextureFilter = "cube";
    passes = Generate();
    EXPECT_EQ(ListMember(passes, "Draw Text", "Text"),
              "Cube  (4 Mo) Debug Not Available\n Technique: Dynamic\n Total Size: 4 Mo\n");
}

TEST_F(vNEDebugViewsTest, ShowsOneTargetInFullSize) {
    Acquire("Other");
    Acquire("Volume", {.m_Access = vDesc::ReadWrite,
                       .m_SizeMode = vDesc::FixedSize,
                       .m_Target = vDesc::Texture3D,
                       .m_Width = 64,
                       .m_Height = 40,
                       .m_Depth = 64,
                       .m_Format = vTextureFormat::RG16UI,
                       .m_Context = vNEPassSystemContext::Global});
    m_Support.m_Host.m_DebugModeFlags[4] = 1;
    RurDebugTextureInfo& info = m_Support.m_Host.m_DebugTextureInfos["Volume"];
    info.m_Enabled = info.m_FullScreen = true;
    // Layer -1 asks for all layers at once.
    info.m_Layer = -1;
    info.m_Mip = 2;
    PassText::Group passes = Generate();
    const PassText::Pass conversion = passes["PostEffect_ConvertIntegerTexture"];
    // Mip 2 of 64 x 40 x 64 is 16 x 10 x 16. In groups of 4 that makes 4, 2.5 rounded up to 3, and
    // 4.
    EXPECT_EQ(conversion.m_Members["GroupSize"], "4 3 4");
    EXPECT_EQ(conversion.m_Members["ShaderOptions"],
              "COMPONENT_SIZE 16 COMPONENT_UNSIGNED 1 NB_COMPONENT 2 TEXTURE_DIMENSION 3 UseComputeStage 1");
    // One draw for each of the 16 slices left at mip 2, not for the 64 of the full volume.
    EXPECT_EQ(std::ranges::count(passes.m_Passes, "PostEffect_DrawMap_Debug", &PassText::Pass::m_Name), 16);
    EXPECT_EQ(ListMember(passes, "Draw Text", "Text"),
              "Volume \n Size:         0.15 Mo\n Format:     RG16UI\n MSAA:       None\n Mip Level:  1\n"
              " Width:       64 px\n Height:      40 px\n Depth:       64\n Context:     Global\n");

    // The reference still points into the host's map, so the next Generate sees this change. A
    // single layer then fills the whole screen.
    info.m_Layer = 3;
    passes = Generate();
    EXPECT_EQ(passes["PostEffect_DrawMap_Debug"].m_Parameters["u_Layer"], "3");
    EXPECT_EQ(passes["PostEffect_DrawMap_Debug"].m_Members["Coordinates"], "0 0 1 1");
}
