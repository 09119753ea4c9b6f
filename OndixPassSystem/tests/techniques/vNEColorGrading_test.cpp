/*
 * Checks colour grading from the bytes of a lookup table to the passes that use it. Pictures with
 * the slices of a table laid out as tiles are converted into the order of a 3D texture, and
 * pictures that lack tiles are refused. The fixture then draws with tables from files, from
 * textures of the host and from the screen's profile, and compares the names under which they are
 * kept. These names matter because the resource manager finds a table again by them. A last test
 * covers the correction of shadows, midtones and highlights.
 */
#include "techniques/vNEColorGrading.h"

#include <Arbor/KelRenderingQualityManager.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <PictureFiles.h>

#include <filesystem>

#include "TechniqueTestTools.h"
#include "model/vNEPassSystemUpdater.h"
#include "techniques/vNEColorProcessing.h"
#include "techniques/vNELookupTables.h"
#include "textures/vNETexture.h"
#include "vNEScope.h"

namespace {

// A picture whose bytes count up.
vNELookupTables::vPicture MakePicture(uint32_t width, uint32_t height,
                                      vTextureFormat::Type format = vTextureFormat::R8) {
    vNELookupTables::vPicture picture;
    picture.m_Desc = {vTexture::Type2D, format, vTexture::UsageDefault, width, height, 1, 1, false};
    // Sized by the format, so block-compressed and float pictures have as many bytes as they need.
    picture.m_Texels = vDataBlob(vTexture::GetBufferSize(picture.m_Desc, 0));
    for (uint64_t i = 0; i < picture.m_Texels.GetSize(); ++i) {
        // Starts again at 0 after 255; the pictures whose order of bytes is compared have only 8.
        picture.m_Texels.GetData()[i] = static_cast<uint8_t>(i);
    }
    return picture;
}

KelRurColorGradingLUTData MakeTable(uint32_t size, int32_t tilesPerRow, bool flipY = true) {
    KelRurColorGradingLUTData data;
    data.m_Size = size;
    data.m_TilesPerRow = tilesPerRow;
    data.m_FlipY = flipY;
    return data;
}

// Gives numbers instead of bytes, so that a failed comparison prints readably. A refused picture
// gives an empty list.
std::vector<int> Convert(const vNELookupTables::vPicture& picture, const KelRurColorGradingLUTData& data) {
    const vDataBlob texels = vNELookupTables::ConvertTiles(picture, data);
    return {texels.GetData(), texels.GetData() + texels.GetSize()};
}

class vNEColorGradingTest : public vTechniqueTest {
protected:
    vNEColorGradingTest() { vResourceManager::CreateInstance(); }

    PassText::Group Generate(const KelRurColorGradingLUTData& data) {
        vNEColorGrading(m_Frame)._GenerateColorLookupTable(data);
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }
    // The lookup is the last pass, after the copy of the picture. Without any pass there is no
    // table, and the name is empty.
    std::string GetTable(const KelRurColorGradingLUTData& data) {
        const PassText::Group passes = Generate(data);
        return passes.m_Passes.empty() ? "" : passes.m_Passes.back().m_Parameters["s_LookupTable"];
    }
};

}  // namespace

TEST(vNELookupTablesTest, TakesTheSlicesFromTheTiles) {
    // The rows are 0 1 2 3 and 4 5 6 7. With -1 the width decides, 4 / 2 = 2 tiles in a row, so
    // the first slice takes 0 1 4 5 and the second 2 3 6 7.
    EXPECT_EQ(Convert(MakePicture(4, 2), MakeTable(2, -1)), (std::vector{0, 1, 4, 5, 2, 3, 6, 7}));
    EXPECT_EQ(Convert(MakePicture(2, 4), MakeTable(2, 1)), (std::vector{0, 1, 2, 3, 4, 5, 6, 7}));
    // Without the flip the rows are read from the bottom up, which reverses the order of the tiles
    // as well as the rows within them.
    EXPECT_EQ(Convert(MakePicture(2, 4), MakeTable(2, 1, false)), (std::vector{6, 7, 4, 5, 2, 3, 0, 1}));
    // One texel of 16 bytes is taken; the other two columns belong to no tile and do no harm.
    EXPECT_EQ(Convert(MakePicture(3, 1, vTextureFormat::RGBA32F), MakeTable(1, 1)).size(), 16u);
}

TEST(vNELookupTablesTest, RefusesPicturesWithoutAllTiles) {
    vNELookupTables::vPicture cut = MakePicture(4, 2);
    // One byte short of the 8 that its description calls for.
    cut.m_Texels = vDataBlob(7);
    // Among the less obvious cases, a width of 3 holds only one tile of 2, so two slices would
    // need a height of 4. The largest numbers must not wrap around into a size that seems to fit.
    // The BC1 picture is large enough, but its texels are packed in blocks and cannot be copied
    // one by one.
    const std::vector<std::pair<vNELookupTables::vPicture, KelRurColorGradingLUTData>> cases = {
        {MakePicture(30, 30), MakeTable(10, 3)},  // the last slice begins a fourth row
        {MakePicture(4, 2), MakeTable(0, 1)},
        {MakePicture(4, 2), MakeTable(2, 0)},
        {MakePicture(3, 2), MakeTable(2, -1)},
        {MakePicture(4, 2), MakeTable(UINT32_MAX, INT32_MAX)},
        {MakePicture(64, 64, vTextureFormat::BC1), MakeTable(4, -1)},
        {cut, MakeTable(2, -1)},
        {{}, MakeTable(1, 1)},
    };
    for (size_t i = 0; i < cases.size(); ++i) {
        EXPECT_TRUE(Convert(cases[i].first, cases[i].second).empty()) << i;
    }
    // The counterpart of the first case: 10 slices at 3 in a row need 4 rows, and 4 x 10 = 40 is
    // just high enough.
    EXPECT_FALSE(Convert(MakePicture(30, 40), MakeTable(10, 3)).empty());
}

TEST_F(vNEColorGradingTest, LooksColoursUpInAFile) {
    const PictureFiles files;
    const std::string path = files.Write("warm.dds", PictureFiles::MakeDDS(4, 2, 1, PictureFiles::Bytes(24)));
    // Lets the tables below be named by file name alone.
    vResourceManager::GetInstance()->RegisterPath("Texture",
                                                  std::filesystem::path(path).parent_path().c_str());
    KelRurColorGradingLUTData data = MakeTable(2, -1, false);
    data.m_FileName = "missing.dds";
    // A missing file leaves the picture as it is, without a pass and without a report.
    EXPECT_EQ(Generate(data).List(), "");
    data.m_FileName = "warm.dds";
    const PassText::Group passes = Generate(data);
    // The shader reads the colours that it replaces, so the picture is copied first.
    EXPECT_EQ(passes.List(),
              "Blit from BackBuffer to Tmp_ColorTexture_1\n"
              "Render2DQuad PostEffect_Color_LookupTable > BackBuffer\n");
    const PassText::Pass& pass = passes.m_Passes.back();
    // For size 2, half a texel is 0.5 / 2 = 0.25 and the scale is (2 - 1) / 2 = 0.5. Colours from
    // 0 to 1 thus land between 0.25 and 0.75, the centres of the outer texels.
    EXPECT_EQ(pass.m_Parameters["u_CorrectLinearInterpolation"], "0.25 0.5");
    EXPECT_EQ(pass.m_Parameters["s_LookupTable"], "warm_dds_3DTextureGenerated");

    // Each layout of the picture is a table of its own.
    KelRurColorGradingLUTData other = data;
    other.m_Size = 1;
    // The plain name is taken by the layout of size 2, so this one gets a number. Asking for the
    // first layout again must give its old name, not a third one.
    EXPECT_EQ(GetTable(other), "warm_dds_3DTextureGenerated.1");
    EXPECT_EQ(GetTable(data), "warm_dds_3DTextureGenerated");
    // So is each file, also where the names become the same.
    for (const auto& [file, table] : {std::pair{"a.b.dds", "a_b_dds_3DTextureGenerated"},
                                      std::pair{"a_b.dds", "a_b_dds_3DTextureGenerated.1"},
                                      std::pair{"a.b.dds", "a_b_dds_3DTextureGenerated"}}) {
        files.Write(file, PictureFiles::MakeDDS(4, 2, 1, PictureFiles::Bytes(24)));
        data.m_FileName = file;
        // Dots become underscores, so both files lead to the same name and the second gets ".1".
        // The third round shows that the first file still finds its own table.
        EXPECT_EQ(GetTable(data), table) << file;
    }
    // A layout that cannot be converted draws nothing, like a missing file.
    data.m_TilesPerRow = 0;
    EXPECT_EQ(Generate(data).List(), "");

    // The screen's own table.
    KelRenderingQualityManager screen;
    screen.m_ICCProfile = {"warm.dds", 2, -1, true};
    KelRenderingQualityManager::SetInstance(&screen);
    vNEColorProcessing(m_Frame)._CorrectColors(m_Support);
    // The instance is a local of this test, so it is taken back before it goes out of scope.
    KelRenderingQualityManager::SetInstance(nullptr);
    EXPECT_EQ(TakeSound()["PostEffect_Color_LookupTable"].m_Parameters["s_LookupTable"],
              "warm_dds_3DTextureGenerated_FlipY");
}

// Follows how long a table made from a texture is kept, first with an updater for the view and
// then without one.
TEST_F(vNEColorGradingTest, LooksColoursUpInATexture) {
    const vNELookupTables::vPicture picture = MakePicture(4, 2);
    KelRurColorGradingLUTData data = MakeTable(2, -1);
    data.m_Texture = vNETexture_WrapResource(
        vTextureResource::CreateInstance(picture.m_Desc, {.m_Data = picture.m_Texels}));
    std::string table;
    // Captures the name by reference, so it asks for whatever table was generated last.
    const auto isKept = [&] { return vResourceManager::GetInstance()->IsLoaded("Texture", table.c_str()); };
    {
        vNEPassSystemUpdater view;
        // Declared after the view, so it is destroyed first and the frame has its former updater
        // back before the view goes.
        const vNESavedValue updater(m_Frame.m_Updater, &view);
        table = GetTable(data);
        EXPECT_TRUE(table.starts_with("LUT_")) << table;
        EXPECT_TRUE(table.ends_with("_3DTextureGenerated_FlipY")) << table;
        EXPECT_TRUE(isKept());
    }
    EXPECT_FALSE(isKept()) << "no view shows it any more";
    // The same texture and layout give the same name again, though the table had been dropped in
    // between.
    EXPECT_EQ(GetTable(data), table);
    EXPECT_TRUE(isKept()) << "the host may use its own texts later";
    // Without a view to end its use, the table stays until the manager lets go of everything.
    vResourceManager::GetInstance()->UndeclareAll();
    EXPECT_FALSE(isKept());
}

TEST_F(vNEColorGradingTest, CorrectsShadowsMidtonesAndHighlights) {
    KelRurInfiniteEnvironment environment;
    vNEColorGrading grading(m_Frame);
    // Neither a missing environment nor one without grading settings may add a pass.
    grading._GenerateColorSMH(nullptr);
    grading._GenerateColorSMH(&environment);
    EXPECT_EQ(TakeGroup().List(), "");
    environment.m_Data->m_Effects.m_ColorGrading =
        KelRurColorGradingSMHData{{}, {.5f, .5f, .5f, 1}, {1, 1, 1, 1}};
    grading._GenerateColorSMH(&environment);
    // Midtones of 0.5 are the neutral middle and come out as a gamma of 1 in each channel.
    EXPECT_EQ(TakeGroup()["PostEffect_Color_SMH"].m_Parameters["u_Gamma"], "1 1 1");
}
