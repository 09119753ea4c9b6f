/*
 * Checks which shader options, textures and bindings lighting gives to a pass, and which passes
 * build image-based lighting maps at run time. Light declares the textures, sets the options on
 * one scene pass and returns that pass as text. The procedural fixture derives from the first one,
 * so a test can generate the maps and then call Light to see that the scene reads them. Both ways
 * of lighting go through the same m_SkyLighting member, and the type of the data assigned to it
 * decides between them.
 */
#include "techniques/vNELighting.h"

#include "TechniqueTestTools.h"
#include "techniques/vNEProceduralIBL.h"

namespace {

class vNELightingTest : public vTechniqueTest {
protected:
    // The pass gets a name only so that it can be found again in the group. With force set, the
    // options are applied even if the frame's Lighting flag is off.
    PassText::Pass Light(bool force = false) {
        vNEPassRenderSceneGraph pass("Scene");
        vNELighting lighting(m_Frame);
        lighting._DeclareIBLTextures(m_Support);
        lighting._SetLightingOptions(pass, m_Support, force);
        m_Frame.m_Passes._AddPass(pass);
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup()["Scene"];
    }
};

}  // namespace

TEST_F(vNELightingTest, LightsWithoutAnEnvironment) {
    PassText::Pass pass = Light();
    EXPECT_EQ(pass.m_Members["ShaderOptions"], "StdLighting 1");
    EXPECT_EQ(pass.m_Bindings["LookUpTexture2D"], "LookUpTexture2D");
    // The lookup table is the texture file declared last, and it is needed even where no
    // environment exists.
    EXPECT_EQ(m_Frame.m_Resources.m_TextureFiles.back().GetDesc().m_File, "envBrdfLut2");
    m_Frame.m_Algo.Lighting = false;
    EXPECT_EQ(Light().m_Members["ShaderOptions"], "");
    EXPECT_EQ(Light(true).m_Members["ShaderOptions"], "StdLighting 1");
}

TEST_F(vNELightingTest, LightsByPictures) {
    KelRurIBLData data;
    data.m_DiffuseFileName = "diffuse.dds";
    data.m_SpecularFileName = "specular.dds";
    data.m_DefaultCorrection = 2;
    m_Support.UseEnvironment().m_GlobalLighting.m_SkyLighting = data;
    // The picture data has no effect until the SkyLighting flag is on as well.
    EXPECT_EQ(Light().m_Members["ShaderOptions"], "StdLighting 1");
    m_Frame.m_Algo.SkyLighting = true;
    PassText::Pass pass = Light();
    EXPECT_EQ(pass.m_Members["ShaderOptions"], "IBLDefaultCorrection 2 ImageBasedLighting 1 StdLighting 1");
    // Two bindings joined into one text: DiffuseIBL followed by SpecularIBL.
    EXPECT_EQ(pass.m_Bindings["IBLDiffuseTexture"] + pass.m_Bindings["IBLSpecularTexture"],
              "DiffuseIBLSpecularIBL");

    vNEPassTraceRays rays("AS", false);
    rays.m_MaterialName = "Rays";
    // A ray tracing pass receives the same textures as material parameters, where the scene pass
    // above has them as bindings.
    vNELighting(m_Frame)._SetMaterialPassSceneOptions(m_Support, rays);
    m_Frame.m_Passes._AddPass(rays);
    pass = TakeGroup()["Rays"];
    EXPECT_EQ(pass.m_Parameters["IBLDiffuseTexture"], "DiffuseIBL");
    EXPECT_EQ(pass.m_Options["FLAKES_PERFORMANCE_MODE"], "0");
}

namespace {

class vNEProceduralIBLTest : public vNELightingTest {
protected:
    vNEProceduralIBLTest() {
        m_Data.m_DiffuseMapSize = 64;
        m_Data.m_SpecularMapSize = 256;
        m_Frame.m_Algo.SkyLighting = true;
        // Tests that don't change this expect the diffuse filter to clear its map.
        // CapturesTheBackground turns it on and expects no clear there.
        m_Settings.m_DeferredDraw = false;
    }

    PassText::Group Generate() {
        // The data is copied into the environment here, so a test has to finish changing m_Data
        // before it calls Generate. The maps are declared before the passes that fill them.
        m_Support.UseEnvironment().m_GlobalLighting.m_SkyLighting = m_Data;
        vNELighting(m_Frame)._DeclareIBLTextures(m_Support);
        vNEProceduralIBL(m_Frame)._GenerateProceduralIBL(m_Support);
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }

    KelRurProceduralIBLData m_Data;
};

}  // namespace

TEST_F(vNEProceduralIBLTest, FiltersAPicture) {
    m_Data.m_ImageName = "sky.hdr";
    m_Data.m_Filtered = true;
    const PassText::Group passes = Generate();
    // Four passes come before the specular part: the conversion, the mip maps, and the diffuse
    // barrier and filter. Each specular draw then brings a barrier of its own, hence the factor 2.
    ASSERT_EQ(passes.m_Passes.size(), 4u + 2 * 5 * m_Data.ComputeSpecularMipLevel());
    EXPECT_TRUE(passes.List().starts_with(
        "RenderFullscreen PostEffect_ConvertLatLongToDualParaboloid > DualParaboloid\n"
        "GenerateMips Procedural IBL Generate Source Mip Maps\n"
        "MemoryBarrier Texture Barrier(IBL Diffuse Barrier)\n"
        "RenderFullscreen PrefilterEnvMapDiffuseLayered > ProceduralDiffuseIBL\n"
        "MemoryBarrier Texture Barrier(IBL Specular Barrier)\n"
        "RenderFullscreen PrefilterEnvMapSpecularLayered > ProceduralSpecularIBL\n"));
    EXPECT_EQ(passes["PrefilterEnvMapDiffuseLayered"].m_Members["ClearColor"], "0 0 0 0");
    const PassText::Pass& last = passes.m_Passes.back();
    EXPECT_EQ(
        last.m_Members["ShaderOptions"],
        "Fur 1 SO_CONVOLUTION_DUAL_PARABOLOID_INPUT 1 SO_CONVOLUTION_FILTERED 1 "
        "SO_CONVOLUTION_MULTI_PASS_PROGRESSIVE 1 SO_CUBE_MAP_LAYER 4 SO_TAVIPBR_ver21x 1 SRGB 1 TaviPBR 1 "
        "UseFragmentStage 1 UseVertexStage 1");
    // The last specular level is 16 wide, which is the map size of 256 halved four times.
    EXPECT_EQ(last.m_Members["Viewport"], "0 0 16 16 0 1");
    // Unlike the diffuse pass above, this one must not clear, because it is the last of several
    // progressive passes.
    EXPECT_EQ(last.m_Members["ClearColor"], "");
    const PassText::Pass scene = Light();
    EXPECT_EQ(scene.m_Bindings["IBLSpecularTexture"], "ProceduralSpecularIBL");
    EXPECT_EQ(scene.m_Options["MultiBRDFIBL"], "1");
}

TEST_F(vNEProceduralIBLTest, CapturesTheBackground) {
    m_Data.m_SourceKind = 2;
    m_Data.m_CapturePosition = {1, 2, 3};
    m_Settings.m_DeferredDraw = true;
    m_Frame.m_Algo.Media = true;
    // Generate calls UseEnvironment again and gets the same environment, so the scattering set
    // here is still present when the passes are made.
    m_Support.UseEnvironment().m_SkyScattering.emplace();
    const PassText::Group passes = Generate();
    // One sky pass for each face of the cube map, in the order of the slices.
    EXPECT_EQ(ListMember(passes, "PostEffect_SkyScattering", "RenderTargetSlices"), "0\n1\n2\n3\n4\n5\n");
    const PassText::Pass& sky = passes["PostEffect_SkyScattering"];
    EXPECT_EQ(sky.m_Options["GENERATE_IBL"] + sky.m_Options["FORCE_Z"], "11");
    const PassText::Pass& conversion = passes["PostEffect_ConvertCubeMapToDualParaboloid"];
    EXPECT_EQ(conversion.m_Parameters["s_EnvMap"], "IBLInputMap");
    // Frames that follow add to the maps, so only passes of their own clear them.
    EXPECT_EQ(passes["PostEffect_DrawColor"].m_Members["ClearColor"], "0 0 0 0");
    EXPECT_EQ(passes["PrefilterEnvMapDiffuseLayered"].m_Members["ClearColor"], "");
    // Each of the six faces is drawn with a manual camera of its own.
    const auto& cameras = m_Frame.m_Stacks.GetCameras();
    EXPECT_EQ(std::ranges::count(cameras, vNEPassSystemCamera::EType::Manual, &vNEPassSystemCamera::m_Type),
              6);
    // ForceZ and GENERATE_IBL are on while the sky is drawn, as its options show. Both have to be
    // reset, or the frame's ordinary passes would be built with them.
    EXPECT_FALSE(m_Frame.m_Algo.ForceZ);
    EXPECT_FALSE(m_Frame.m_Passes.HasGlobalShaderOption("GENERATE_IBL"));
}
