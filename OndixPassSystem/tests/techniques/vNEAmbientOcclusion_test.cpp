/*
 * Generates ambient occlusion for a frame with a depth and a normal map and checks the passes,
 * their inputs and the sizes of their targets. The tests change the settings through one reference
 * into the environment of the host, so each generation reads the values set just before it. They
 * cover drawing at once, splitting the picture into layers, working per sample, and smoothing.
 * Others check that live updates of the radii match the generated passes, and that the noise
 * texture has stable contents and is made once.
 */
#include "techniques/vNEAmbientOcclusion.h"

#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>

#include <cmath>

#include "TechniqueTestTools.h"
#include "model/vNEPassSystemUpdater.h"
#include "techniques/vNEAONoise.h"

namespace {

// Holds a frame that is ready for occlusion, so a test only sets what differs from that.
class vNEAmbientOcclusionTest : public vTechniqueTest {
protected:
    vNEAmbientOcclusionTest() {
        m_Frame.m_Algo.SSAO = true;
        m_Frame.m_Targets.m_SceneDepth = Acquire("ZMap", {.m_Format = vTextureFormat::D24_S8});
        m_Frame.m_Targets.m_Outputs[vNEFrameTargets::ELocation::eNormal] = Acquire("NormalMap");
        // Decides both the size of the noise texture, as in SSAORandom_3, and the number of
        // layers, 3 x 3 = 9.
        m_Data.m_InterleaveSize = 3;
    }

    // Each call must leave the frame balanced and without reports. Tests that push their own frame
    // buffer call the generator themselves, since the frame is not balanced while that is held.
    PassText::Group Generate() {
        vNEAmbientOcclusion(m_Frame)._GenerateSSAO(m_Support, false);
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }
    // Adds a multisampled depth beside the single-sample one, but replaces the normal map, so that
    // per-pixel work has to resolve the normals first.
    void UseMultisampling() {
        m_Frame.m_Algo.MSAASamples = 4;
        m_Frame.m_Targets.m_MSAASuffix = "_MSAAx4";
        m_Frame.m_Targets.m_SceneDepthMSAA =
            Acquire("ZMap_MSAAx4", {.m_SampleCount = 4, .m_Format = vTextureFormat::D24_S8});
        m_Frame.m_Targets.m_Outputs[vNEFrameTargets::ELocation::eNormal] =
            Acquire("NormalMap_MSAAx4", {.m_SampleCount = 4});
    }
    void Smooth() {
        m_Data.m_Smoothing = true;
        m_Data.m_SmoothingSampleCount = 5;
        m_Data.m_EdgeDetectionZRatio = m_Data.m_EdgeDetectionNormalRatio = 0.5f;
    }

    // Member initialisers run before the constructor's body, which can therefore write through
    // this reference already. It points into an optional: once a test resets that, the reference
    // must not be used.
    KelRurSSAOData& m_Data = m_Support.UseEnvironment().m_GlobalLighting.m_SSAO.emplace();
};

}  // namespace

// Either condition alone is enough to generate nothing. After the reset m_Data refers to a
// destroyed value, so the test ends without touching it.
TEST_F(vNEAmbientOcclusionTest, NeedsTheAlgorithmAndItsSettings) {
    m_Frame.m_Algo.SSAO = false;
    EXPECT_EQ(Generate().List(), "");
    m_Frame.m_Algo.SSAO = true;
    m_Support.UseEnvironment().m_GlobalLighting.m_SSAO.reset();
    EXPECT_EQ(Generate().List(), "");
}

TEST_F(vNEAmbientOcclusionTest, DrawsBlackOcclusionAtOnce) {
    PassText::Group passes = Generate();
    EXPECT_EQ(passes.List(), "RenderFullscreen PostEffect_SSAO > BackBuffer\n");
    // Copied, so it stays valid when passes is assigned anew below.
    const PassText::Pass pass = passes["PostEffect_SSAO"];
    EXPECT_EQ(pass.m_Members["InstanceTechnique"], "PostProcessWithDraw");
    EXPECT_EQ(pass.m_Parameters["s_ZMap"] + pass.m_Parameters["s_NormalMap"], "ZMapNormalMap");
    EXPECT_EQ(pass.m_Parameters["s_RandomTexture"], "SSAORandom_3");
    // The size of the viewport, which the scaled sizes in the other tests start from.
    EXPECT_EQ(pass.m_Parameters["u_AOMapSize"], "1000 800");

    // With layers, the occlusion pass no longer writes the picture. The interleave pass comes last
    // instead and does the blending.
    m_Data.m_Mode = 2;
    passes = Generate();
    EXPECT_EQ(passes["PostEffect_Interleave"].m_Members["InstanceTechnique"], "PostProcessColorBlending");
    EXPECT_EQ(passes.m_Passes.back().m_Name, "PostEffect_Interleave");
}

// A square of 3 x 3 pixels is spread over 9 layers, so that each layer holds one pixel of each
// square. The occlusion is computed layer by layer, put together again and then smoothed in two
// passes.
TEST_F(vNEAmbientOcclusionTest, ComputesEachPixelOfASquareInALayer) {
    m_Data.m_Mode = 2;
    m_Data.m_LinearDepth = m_Data.m_WriteDeltaZ = true;
    Smooth();
    PassText::Group passes = Generate();
    std::string occlusion;
    for (int i = 0; i < 9; ++i) {
        occlusion += "RenderFullscreen PostEffect_SSAO+ > SSAOMap_DeInterleaved\n";
    }
    // The 9 layers are written 8 at a time, which takes one pass with 8 targets and a second one
    // with the last layer.
    EXPECT_EQ(passes.List(),
              "RenderFullscreen PostEffect_DrawLinearZ > ZMapLinear\n"
              "RenderFullscreen PostEffect_DeInterleave > ZMap_DeInterleaved ZMap_DeInterleaved "
              "ZMap_DeInterleaved ZMap_DeInterleaved ZMap_DeInterleaved ZMap_DeInterleaved "
              "ZMap_DeInterleaved ZMap_DeInterleaved\n"
              "RenderFullscreen PostEffect_DeInterleave > ZMap_DeInterleaved\n" +
                  occlusion +
                  "RenderFullscreen PostEffect_Interleave > SSAOMap\n"
                  "RenderFullscreen PostEffect_SSAO_Smooth > Tmp_ColorTexture_1\n"
                  "RenderFullscreen PostEffect_SSAO_Smooth > BackBuffer\n");
    // 1000 / 3 is rounded up to 334, so the pixels left over at the edge have a place too.
    EXPECT_EQ(GetDesc("ZMap_DeInterleaved").m_Width, 334);
    EXPECT_EQ(GetDesc("ZMap_DeInterleaved").m_Depth, 9u);
    const PassText::Pass pass = passes["PostEffect_SSAO+"];
    // The joined "1" means that the option is set and that no random texture is bound.
    EXPECT_EQ(pass.m_Options["AO_STATIC_ARRAY"] + pass.m_Parameters["s_RandomTexture"], "1");
    EXPECT_EQ(passes["PostEffect_SSAO_Smooth"].m_Parameters["s_ZMap"], "ZMapLinear");
    EXPECT_EQ(passes["PostEffect_SSAO_Smooth"].m_Options["AO_WRITE_DELTAZ"], "1");
    // Looking up by name gives the first smoothing pass, which still writes the depth difference
    // for the second. The last pass writes to the picture and must not.
    EXPECT_EQ(passes.m_Passes.back().m_Options["AO_WRITE_DELTAZ"], "");

    m_Frame.m_Passes._EndPassGroup();
    m_Data.m_Mode = 3;
    m_Data.m_LinearDepth = m_Data.m_Smoothing = false;
    // Too large a size is limited to 45, which gives 45 x 45 = 2025 coordinates in a single pass
    // and noise of the same size.
    m_Data.m_InterleaveSize = UINT32_MAX;
    passes = Generate();
    EXPECT_EQ(passes["PostEffect_SSAO+ (with Geometry Shader)"].m_Members["CoordinatesCount"], "2025");
    EXPECT_EQ(passes["PostEffect_SSAO+ (with Geometry Shader)"].m_Parameters["s_RandomTexture"],
              "SSAORandom_45");
}

// Every target keeps the 4 samples up to the final draw. Half the resolution makes the occlusion
// map 500 wide instead of 1000.
TEST_F(vNEAmbientOcclusionTest, ComputesEachSample) {
    UseMultisampling();
    Smooth();
    m_Data.m_Mode = 1;
    m_Data.m_ResolutionScale = 0.5f;
    m_Data.m_HBAO = 1;
    m_Data.m_SamplingDirections = 8;
    m_Frame.m_Algo.PerSampleAO = true;
    const std::string picture = Acquire("Picture", {.m_SampleCount = 4});
    // The scope must still be alive while the passes are generated, and it ends on return, so the
    // second call starts from the same state.
    const auto generate = [&] {
        const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO(picture, {}, 4);
        vNEAmbientOcclusion(m_Frame)._GenerateSSAO(m_Support, false);
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    };
    PassText::Group passes = generate();
    EXPECT_EQ(passes.List(),
              "RenderFullscreen PostEffect_SSAO > SSAOMap_LowRes_MSAAx4\n"
              "RenderFullscreen PostEffect_SSAO_Smooth > Tmp_ColorTexture_1_MSAAx4\n"
              "RenderFullscreen PostEffect_SSAO_Smooth > SSAOMap_MSAAx4\n"
              "RenderFullscreen PostEffect_AO_Draw > Picture\n");
    // The name of the noise holds all that it depends on: 8 directions, size 3 and 4 samples.
    // Settings that differ in one of these thus get another texture.
    EXPECT_EQ(passes["PostEffect_SSAO"].m_Parameters["s_RandomTexture"], "HBAORandom_Dir8_3_4");
    EXPECT_EQ(GetDesc("SSAOMap_LowRes_MSAAx4").m_Width, 500);

    // Per pixel, the smoothing reads averaged normals.
    m_Frame.m_Algo.PerSampleAO = false;
    passes = generate();
    EXPECT_EQ(passes.m_Passes.front().m_Name, "Resolve from NormalMap_MSAAx4 to NormalMap_SSAO");
    // Without per-sample work the suffix goes, and the target has one sample.
    EXPECT_EQ(passes["PostEffect_SSAO"].m_Members["RenderTargets"], "SSAOMap_LowRes");
}

// Live updates must scale the radii as the generated passes need them, which depends on whether
// these were split into layers.
TEST_F(vNEAmbientOcclusionTest, RefreshedRadiiFitThePasses) {
    vNEPassSystemUpdater updater;
    m_Frame.m_Updater = &updater;
    m_Frame.m_Algo.PerSampleAO = true;
    m_Data.m_Mode = 2;
    m_Data.m_RadiusPixelMin = 9;
    // Occlusion per sample is never de-interleaved, whatever the settings say.
    for (const uint32_t samples : {1u, 4u}) {
        const vNEScope fbo =
            m_Frame.m_FrameBuffers._PushFBO("Picture" + std::to_string(samples), {}, samples);
        vNEAmbientOcclusion(m_Frame)._GenerateSSAO(m_Support, true);
        updater.SetGenerated();
        // A copy, because the next line changes the environment itself through m_Data. The
        // comparison needs both states to notice the new radius.
        const KelRurInfiniteEnvironmentExtendedData previous = m_Support.UseEnvironment();
        m_Data.m_Radius += 1;
        updater._CompareGlobalLighting(&previous, &m_Support.UseEnvironment(), {});
        // New for each round, so a value found in it comes from this update.
        vNEPassSystemDataSources store;
        updater.UpdateParameters(store, m_Support, true);
        uint32_t type = 0;
        const void* value = nullptr;
        vTextureResource* texture = nullptr;
        // Has to stop the test on failure, as the value is read through the pointer next.
        ASSERT_TRUE(store.Find(vNEPassSystemDataSources::Hash("SSAO_Dynamic", "u_RadiusPixelMin"), type,
                               value, texture));
        // In a layer, neighbours are 3 pixels apart in the picture, so 9 pixels become 9 / 3 = 3.
        // With 4 samples there are no layers and the 9 stays.
        EXPECT_EQ(*static_cast<const float*>(value), samples == 1 ? 3 : 9);
    }
}

TEST(vNEAONoiseTest, FillsEveryTexel) {
    for (const uint32_t kind : {0u, 1u, 2u}) {
        for (const uint32_t size : {1u, 2u, 4u, 6u}) {
            const auto texels = vNEAONoise::_GenerateAORandomData(kind, kind == 1 ? 8 : 0, size, 2);
            // Two sets of size x size texels are asked for, and a wrong count ends the test before
            // the texels are looked at.
            ASSERT_EQ(texels.size(), size * size * 2);
            for (const auto& [x, y, z, w] : texels) {
                // Kind 1 has its direction in x and y only. Its z is a value apart and is left out
                // of the length.
                EXPECT_NEAR(std::hypot(x, y, kind == 1 ? 0 : z), 1, 1e-5) << kind << " " << size;
            }
        }
    }
    // Compared exactly, so the noise has to come out the same in each run; a change to the order
    // in which values are drawn shows up here.
    EXPECT_EQ(vNEAONoise::_GenerateAORandomData(0, 0, 2, 1)[1][0], -0.27869f);
    EXPECT_EQ(vNEAONoise::_GenerateAORandomData(1, 8, 4, 1)[1][2], 0.687323f);
}

TEST_F(vNEAmbientOcclusionTest, FindsItsNoiseAgain) {
    // Needed before the first generation, which leaves its noise with the manager.
    vResourceManager::CreateInstance();
    Generate();
    const auto* const noise =
        dynamic_cast<vTextureResource*>(vResourceManager::GetInstance()->Get("Texture", "SSAORandom_3"));
    // The cast gives null both for a missing resource and for one of another type, and the next
    // line reads through it.
    ASSERT_TRUE(noise);
    EXPECT_EQ(noise->GetDesc().m_Width, 3u);
    Generate();
    // The same pointer, not merely an equal texture: the second generation takes the noise by its
    // name and adds no further entry to the texture files.
    EXPECT_EQ(vResourceManager::GetInstance()->Get("Texture", "SSAORandom_3"), noise);
    EXPECT_EQ(m_Frame.m_Resources.m_TextureFiles.size(), 1u);
}
