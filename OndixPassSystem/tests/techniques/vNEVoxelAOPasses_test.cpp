/*
 * Checks which passes the voxel map and the voxel AO record, and with which inputs, targets and
 * options. The fixture switches both on; a case fills m_Data, and Generate then runs the two
 * steps, the map first, and hands back their passes as text. It can be called again after a change
 * of settings, since it builds a new vNEVoxelAOPasses each time.
 */
#include "techniques/vNEVoxelAOPasses.h"

#include "TechniqueTestTools.h"

namespace {

class vNEVoxelAOPassesTest : public vTechniqueTest {
protected:
    vNEVoxelAOPassesTest() {
        m_Frame.m_Algo.VoxelAO = m_Frame.m_Algo.RequiredMaps[vNERequiredMap::VoxelMap] = true;
    }

    PassText::Group Generate() {
        vNEVoxelAOPasses voxels(m_Frame);
        voxels._GenerateVoxelMap(m_Support);
        voxels._GenerateVoxelAO(m_Support, false);
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }

    // A reference into the environment, so what a case writes here is in place when Generate runs.
    KelRurVoxelAOData& m_Data = m_Support.UseEnvironment().m_GlobalLighting.m_VoxelAO.emplace();
};

}  // namespace

TEST_F(vNEVoxelAOPassesTest, TracesConesThroughAVolume) {
    m_Data.m_VoxelSize = 64;
    m_Data.m_VoxelMipLevels = 3;
    m_Data.m_MipmapMode = 3;
    m_Data.m_VoxelisationMethod = 2;
    m_Data.m_Debug = true;
    // Three levels need two mipmap steps, Mip0 to Mip1 and Mip1 to Mip2, each with a barrier
    // behind it.
    const PassText::Group passes = Generate();
    EXPECT_EQ(passes.List(),
              "ComputeShader PostEffect_VoxelMapClear > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Opaque Skin > Tmp_ColorTexture_1\n"
              "MemoryBarrier Voxel Image Barrier\n"
              "ComputeShader PostEffect_VoxelMipmap > BackBuffer BackBuffer\nMemoryBarrier Voxel Mipmap "
              "Image Barrier\n"
              "ComputeShader PostEffect_VoxelMipmap > BackBuffer BackBuffer\nMemoryBarrier Voxel Mipmap "
              "Image Barrier\n"
              "Render2DQuad PostEffect_VoxelAO > BackBuffer\n"
              "Render2DQuad PostEffect_VoxelMap_Debug > BackBuffer\n");
    EXPECT_EQ(ListMember(passes, "PostEffect_VoxelMipmap", "GroupSize"), "2 2 1\n1 1 1\n");
    EXPECT_EQ(ListMember(passes, "PostEffect_VoxelMipmap", "Inputs"),
              "VoxelImage.Mip0 VoxelImage.Mip1\nVoxelImage.Mip1 VoxelImage.Mip2\n");
    // Place 1 is the scene pass, behind the clear; a pass added before it would shift it.
    EXPECT_EQ(passes.m_Passes[1].m_Bindings["voxelMap"], "VoxelImage");
    EXPECT_EQ(passes.m_Passes[1].m_Members["PassStates"], "NESceneEffectEx Voxel VoxelMap_Conservative");
    EXPECT_EQ(passes["PostEffect_VoxelAO"].m_Parameters["s_VoxelMap"], "VoxelImage");
    EXPECT_TRUE(IsBalanced());

    // m_Data is still filled here, so the two flags alone have to stop the passes.
    m_Frame.m_Algo.VoxelAO = m_Frame.m_Algo.RequiredMaps[vNERequiredMap::VoxelMap] = false;
    EXPECT_EQ(Generate().List(), "");
}

TEST_F(vNEVoxelAOPassesTest, TracesOnceForAllSamplesOfAPixel) {
    // Size 0 and the largest count of levels have to end in a single level, without a report.
    m_Data.m_VoxelSize = 0;
    m_Data.m_VoxelMipLevels = UINT32_MAX;
    m_Data.m_SeparateMap = 1;
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Picture", {}, 4);
    const PassText::Group passes = Generate();
    EXPECT_EQ(GetDesc("VoxelImage").m_MipLevels, 1u);
    EXPECT_EQ(passes["PostEffect_VoxelAO"].m_Members["RenderTargets"], "VoxelAOMap");
    EXPECT_EQ(passes["PostEffect_VoxelAO"].m_Members["InstanceTechnique"], "PostProcessReplace");
    EXPECT_EQ(passes["PostEffect_AO_Draw"].m_Members["RenderTargets"], "Picture");
}
