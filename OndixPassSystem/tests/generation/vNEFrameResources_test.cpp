/*
 * Checks how a frame declares buffers, acceleration structures, DLSS features and texture files by
 * name, and how much memory they are reckoned to need. A declaration returns the name under which
 * passes refer to the resource, or an empty name with a report if it is refused. File and host
 * textures named by passes are declared afterwards, by going over the recorded passes and
 * replacing their parameters with declared names. The cost estimate then reads the frame's
 * declarations.
 */
#include "generation/vNEFrameResources.h"

#include <Arbor/RurTexture.h>
#include <Kiln/vResourceManager.h>
#include <PictureFiles.h>

#include "FrameTestTools.h"
#include "generation/vNEMemoryCosts.h"

namespace {

class vNEFrameResourcesTest : public vNEFrameTest {
protected:
    vNEFrameResources& m_Resources = m_Frame.m_Resources;
};

}  // namespace

TEST_F(vNEFrameResourcesTest, SharesEqualDeclarationsAndRefusesOthers) {
    // Names stay valid however many follow.
    const std::string& buffer =
        m_Resources._DeclareTextureBuffer("Buffer", {.m_Format = "R32F", .m_Size = 64});
    const std::string& unordered = m_Resources._DeclareUnorderedBuffer("Unordered", {64});
    const std::string& structure = m_Resources._DeclareTemporaryAS("AS");
    const std::string& dlss = m_Resources._DeclareDLSSFeature("DLSS", {.m_InputWidth = 1});
    // Enough further declarations to make a growing container move its elements; the references
    // taken above must survive that.
    for (int i = 0; i < 100; ++i) {
        m_Resources._DeclareTextureBuffer("Buffer" + std::to_string(i), {});
    }
    // Compares addresses, not text: an equal declaration has to return the very same stored name.
    EXPECT_EQ(&m_Resources._DeclareTextureBuffer("Buffer", {.m_Format = "R32F", .m_Size = 64}), &buffer);
    EXPECT_EQ(&m_Resources._DeclareUnorderedBuffer("Unordered", {64}), &unordered);
    EXPECT_EQ(&m_Resources._DeclareTemporaryAS("AS"), &structure);
    EXPECT_EQ(&m_Resources._DeclareDLSSFeature("DLSS", {.m_InputWidth = 1}), &dlss);
    EXPECT_EQ(buffer + unordered + structure + dlss, "BufferUnorderedASDLSS");
    EXPECT_TRUE(TakeReports().empty());

    // The name is known but its description differs, so the result is empty and the first
    // declaration stands. Each of these four refusals adds one report, in this order.
    EXPECT_EQ(m_Resources._DeclareTextureBuffer("Buffer", {}), "");
    EXPECT_EQ(m_Resources._DeclareUnorderedBuffer("Unordered", {65}), "");
    EXPECT_EQ(m_Resources._DeclareDLSSFeature("DLSS", {.m_InputWidth = 2}), "");
    EXPECT_EQ(m_Resources._DeclareTemporaryAS(""), "");
    EXPECT_EQ(TakeReports(),
              (std::vector<std::string>{"You try to build the same TBO with different parameters",
                                        "You try to build the same SSBO with different parameters",
                                        "You try to build the same DLSS with different parameters",
                                        "No Tmp AS for NOW"}));

    Acquire("Taken");
    // A render target already holds the name, so the buffer gets a suffix. Declaring the same
    // buffer again finds "Taken.1" and doesn't move on to "Taken.2".
    EXPECT_EQ(m_Resources._DeclareUnorderedBuffer("Taken", {64}), "Taken.1");
    EXPECT_EQ(m_Resources._DeclareUnorderedBuffer("Taken", {64}), "Taken.1");
}

TEST_F(vNEFrameResourcesTest, DeclaresTheTexturesThatPassesName) {
    vResourceManager::CreateInstance();
    const vTextures textures;
    const IRurTexturePtr hostTextures[] = {new RurTexture, new RurTexture};
    Acquire("Target");
    m_Resources._DeclareUnorderedBuffer("pixelIndexBuffer", {64});
    for (int i = 0; i < 2; ++i) {
        vNEPassRenderFullscreen pass;
        pass.SetTexture("a", "picture.png");
        pass.SetTexture("b", "Target");
        pass.SetTexture("c", "pixelIndexBuffer");
        pass.SetTexture("d", "");
        pass.m_Parameters.SetParamTexture("e", hostTextures[0], 1);
        // In the first round this is the same texture as "e", so both become "IRurTexture". In the
        // second it is another object and gets the name "IRurTexture1".
        pass.m_Parameters.SetParamTexture("f", hostTextures[i], 1);
        m_Frame.m_Passes._AddPass(pass);
    }
    m_Frame.m_Passes._EndPassGroup();
    // Rewrites the parameters of passes already recorded, so it has to run after the last _AddPass
    // and before the passes are taken out.
    m_Resources._DeclareTextureFiles(m_Frame.m_Passes);

    std::string names;
    for (const auto& pass : TakePasses()) {
        KelRurParameters parameters;
        pass->GetTextureParameters(parameters);
        parameters.Visit([&]<typename T>(const KelRurParameters::Key&, const T& value) {
            // Visit hands over values of every type, and only strings are collected. The host
            // textures were set as pointers, so their names show up here only because they were
            // replaced.
            if constexpr (std::is_same_v<T, KelString>) {
                names += value.c_str() + std::string(" ");
            }
        });
    }
    EXPECT_EQ(names,
              "TextureFile Target pixelIndexBuffer TextureFile.1 IRurTexture IRurTexture "
              "TextureFile Target pixelIndexBuffer TextureFile.1 IRurTexture IRurTexture1 ");
    // The second file comes from the empty name of "d", which is given a placeholder file instead
    // of being refused or reported.
    EXPECT_EQ(m_Resources.m_TextureFiles[1].GetDesc().m_File, "TextureNotFound");
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEFrameResourcesTest, CountsTheMemoryOfEachKind) {
    vResourceManager::CreateInstance();
    PictureFiles files;
    // 16 x 8 pixels at 3 bytes make the 384 bytes of data; with the 128 bytes of the DDS header
    // the file has 512.
    const std::string path = files.Write("a.dds", PictureFiles::MakeDDS(16, 8, 1, PictureFiles::Bytes(384)));
    files.Write("broken.dds", PictureFiles::Bytes(3, 'x'));
    // Cuts the five characters of "a.dds" off the path, which leaves the folder.
    vResourceManager::GetInstance()->RegisterPath("Texture", path.substr(0, path.size() - 5).c_str());
    m_Settings.m_ViewportSize = {1000, 500};

    const vNEMemoryCosts costs(m_Frame);
    using vDesc = vNEPassSystemTextureDesc;
    // Sizes are fractions of the 1000 x 500 viewport unless fixed: half of each side is 500 x 250
    // pixels, at 4 bytes 500000. The absurd level count must stop at 1 x 1, so 256 x 256 adds up
    // to 87381 pixels. The 16384 target needs exactly 4 GiB, which no longer fits into 32 bits,
    // and a view of another target costs nothing.
    const struct {
        vDesc m_Desc;
        uint64_t m_Bytes;
    } targets[] = {
        {{.m_SampleCount = 4, .m_Format = vTextureFormat::RGBA8}, 1000 * 500 * 4 * 4},
        {{.m_Width = 0.5f, .m_Height = 0.5f, .m_Format = vTextureFormat::D24_S8}, 500000},
        {{.m_SizeMode = vDesc::FixedSize,
          .m_Width = 256,
          .m_Height = 256,
          .m_MipLevels = 4000000000,
          .m_Format = vTextureFormat::RGBA8},
         87381 * 4},
        {{.m_SizeMode = vDesc::FixedSize,
          .m_Width = 16384,
          .m_Height = 16384,
          .m_Format = vTextureFormat::RGBA32F},
         uint64_t{4} << 30},
        {{.m_Format = vTextureFormat::RGBA8, .m_ViewOf = "Other"}, 0},
    };
    for (const auto& target : targets) {
        EXPECT_EQ(costs._GetRenderTargetCost(target.m_Desc).m_Bytes, target.m_Bytes);
    }

    m_Resources._DeclareTextureFile("File", "a.dds", true);
    m_Resources._DeclareTextureFile("File", "broken.dds", false);
    m_Resources._DeclareTextureFile("File", "missing.dds", false);
    // Two buffers of nearly 4 GiB each, so a total kept in 32 bits would wrap around.
    m_Resources._DeclareTextureBuffer("Buffer", {.m_Format = "R8", .m_Size = 0xF0000000});
    m_Resources._DeclareUnorderedBuffer("Unordered", {0xF0000000});
    m_Resources._DeclareTemporaryAS("AS");
    vNEPassSystemFactory::GPUMemoryCost cost;
    EXPECT_TRUE(costs.Evaluate(cost, false));
    // Two viewport-sized targets at 4 bytes a pixel, though the test acquires none itself.
    EXPECT_EQ(cost.m_RenderTargets, 2u * 1000 * 500 * 4);
    // Goes by file size: 512 * 4 / 3 = 682 for the file declared with true, where the extra third
    // stands for its mip levels, plus the 3 bytes of the broken one. The missing file adds
    // nothing.
    EXPECT_EQ(cost.m_TextureFiles, (128u + 384) * 4 / 3 + 3);
    EXPECT_EQ(cost.m_Total, cost.m_RenderTargets + cost.m_TextureFiles + 2 * uint64_t{0xF0000000});
    // Structures are only counted; the total above has no bytes for them.
    EXPECT_EQ(cost.m_AccelerationStructureCount, 1u);
    EXPECT_TRUE(costs.Evaluate(cost, true));
    // Now the picture itself is measured: levels of 16 x 8, 8 x 4, 4 x 2 and 2 x 1 pixels at 3
    // bytes. The broken file, which has no readable size, drops out.
    EXPECT_EQ(cost.m_TextureFiles, (128u + 32 + 8 + 2) * 3);
}
