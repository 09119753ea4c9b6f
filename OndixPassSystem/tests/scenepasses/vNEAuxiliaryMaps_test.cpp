/*
 * Declares the extra maps that a frame asks for and checks their names, formats, clears and places
 * in the frame buffer, then the passes that fill or read them for caps, picking and section
 * profiles. The names are the link between the two halves: a map is recorded in the frame's
 * targets, and a later pass finds it there. Tests write such names themselves to stand for maps
 * made earlier. What a test pushes or attaches stays in force for its later steps, so their order
 * matters.
 */
#include "scenepasses/vNEAuxiliaryMaps.h"

#include <TestSupport.h>

#include "../generation/FrameTestTools.h"
#include "scenepasses/vNECappingPasses.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

class vNEAuxiliaryMapsTest : public vNEFrameTest {
protected:
    // The order of these calls shows in the results: maps are listed as they were attached, which
    // puts location 8 of the picking map after 12 of the motion vectors.
    void GenerateAll() {
        m_Maps._GenerateNormalMap(m_Support);
        m_Maps._GenerateUVMap(m_Support);
        m_Maps._GenerateF0RoughnessMap(m_Support);
        m_Maps._GenerateMotionVectorMap(m_Support);
        m_Maps._GenerateGPUPickingMap(m_Support);
    }
    // Looks the target up by its full name, so the caller has to include suffixes such as _HDR or
    // _MSAAx4.
    vTextureFormat::Type GetFormat(const std::string& target) const {
        const vNEPassSystemRenderTargetPool& pool = m_Frame.m_Resources.m_Pool;
        return pool.GetTarget(pool.FindIndex(target)).GetFormat();
    }
    // What the current frame buffer has, one line a target.
    std::string ListAttached() const {
        std::string text;
        for (const auto& target : m_Frame.m_FrameBuffers.GetCurrentFBO().GetRenderTargets()) {
            text += std::to_string(target.m_Location) + " " + target.m_Name + "\n";
        }
        return text;
    }

    TestSupport m_Support;
    vNEAuxiliaryMaps m_Maps{m_Frame};
};

}  // namespace

TEST_F(vNEAuxiliaryMapsTest, AttachesWhatIsRequired) {
    GenerateAll();
    // With no map required, the five calls must leave the frame buffer as it was.
    EXPECT_EQ(ListAttached(), "4 BackBufferColor\n");

    m_Frame.m_Algo.RequiredMaps.set();
    m_Frame.m_Algo.MSAASamples = 4;
    // The suffix goes into the names of the maps. It has to agree with the four samples of the
    // algorithms and of the frame buffer pushed next, as all of them describe the same targets.
    m_Frame.m_Targets.m_MSAASuffix = "_MSAAx4";
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Color", {}, 4);
    GenerateAll();
    EXPECT_EQ(ListAttached(),
              "4 Color\n5 NormalMap_HDR_MSAAx4\n7 UVMap_HDR_MSAAx4\n10 F0RoughnessMap_MSAAx4\n"
              "12 MotionVectorMap_MSAAx4\n8 GPUPickingMap_MSAAx4\n");
    // The frame keeps the picking map's name without the suffix, while the attached target has it.
    // Readers of this field thus get the single-sampled map.
    EXPECT_EQ(m_Frame.m_Targets.m_GPUPickingMap, "GPUPickingMap");
    EXPECT_EQ(GetFormat("NormalMap_HDR_MSAAx4"), vTextureFormat::RGBA16F);
    // All five maps are cleared by one pass. "Color" before the arrow belongs to the pass's name
    // and tells what kind of clear it is; it isn't the target pushed above, which must not be
    // cleared here.
    EXPECT_EQ(TakeGroup().List(),
              "ClearQuad : Color > NormalMap_HDR_MSAAx4 UVMap_HDR_MSAAx4 F0RoughnessMap_MSAAx4 "
              "MotionVectorMap_MSAAx4 GPUPickingMap_MSAAx4\n");
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEAuxiliaryMapsTest, LeavesThemApartInLargeAssemblies) {
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::NormalMap).set(vNERequiredMap::UVMap);
    m_Frame.m_Algo.LargeAsmStep = 1;
    GenerateAll();
    // The maps are declared and can be found by name, but they are not attached, so the scene's
    // passes don't write them along with the colour.
    EXPECT_EQ(ListAttached(), "4 BackBufferColor\n");
    EXPECT_EQ(GetFormat("NormalMap"), vTextureFormat::RGBA8);
    EXPECT_EQ(m_Frame.m_Targets.m_Outputs[ELocation::eUV], "UVMap_HDR");
}

TEST_F(vNEAuxiliaryMapsTest, ClearsTheMapsOfCapsForEachSample) {
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::GPUPickingMap);
    // Two slices are set so that the clears below have to choose a slice, and so that a count
    // changed during generation would be noticed at the end.
    m_Frame.m_Passes._SetMultiviewSliceCount(2);
    for (const uint32_t samples : {1u, 8u}) {
        m_Frame.m_Targets.m_MSAASuffix = samples > 1 ? "_MSAAx8" : "";
        const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Color" + std::to_string(samples), {}, samples);
        m_Maps._GenerateCappingMaps();
        std::string clears;
        for (const PassText::Pass& clear : TakeGroup().m_Passes) {
            // Each clear becomes one line of skip flag, slice, colour and targets. The picking map
            // has no skip flag and is cleared in slice 0 for both sample counts, while the other
            // maps change from slice 0 to -1 with eight samples.
            for (const char* const member : {"SkipFlag", "Slice", "ClearColor", "RenderTargets"}) {
                clears += clear.m_Members[member] + ",";
            }
            clears += "\n";
        }
        EXPECT_EQ(clears, samples == 1 ? ",0,0 0 0 0,GPUPickingCappingMap,\n"
                                         "10,0,0 0 0 0,CappingDataMap CappingNormalMap,\n"
                                         "10,0,1 0 1 0,CappingColorMap,\n"
                                       : ",0,0 0 0 0,GPUPickingCappingMap_MSAAx8,\n"
                                         "10,-1,0 0 0 0,CappingDataMap_MSAAx8 CappingNormalMap_MSAAx8,\n"
                                         "10,-1,1 0 1 0,CappingColorMap_MSAAx8,\n");
    }
    // The count has to be 2 again after both rounds, since later passes take it from the same
    // state.
    EXPECT_EQ(m_Frame.m_State.m_MultiviewSliceCount, 2u);
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEAuxiliaryMapsTest, DrawsIntoAPartOfTheTarget) {
    m_Maps._BeginViewportRendering(vNEFrameState::eViewportBuffers);
    // Without a sub-viewport the call must do nothing, neither opening a scope nor changing the
    // mode.
    EXPECT_TRUE(IsBalanced());
    EXPECT_EQ(m_Frame.m_State.m_ViewportMode, vNEFrameState::eWholeTarget);
    m_Settings.m_SubViewport = true;
    m_Settings.m_ViewportSize = {200, 100};
    // Now the call replaces the colour target by a buffer of the viewport's size, 200 by 100, and
    // leaves it current for what is drawn next.
    m_Maps._BeginViewportRendering(vNEFrameState::eViewportBuffers);
    EXPECT_EQ(ListAttached(), "4 ViewportColorBuffer\n");
    EXPECT_EQ(m_Frame.m_FrameBuffers._GetCurrentFBOSize(), (std::array<float, 2>{200, 100}));
}

TEST_F(vNEAuxiliaryMapsTest, DrawsCapsOverThePicture) {
    vNECappingPasses capping(m_Frame);
    m_Frame.m_Algo.VRS = true;
    m_Frame.m_Algo.VRSShadingRate = 1;
    capping._GenerateCappingPostProcess();
    // No capping maps are known yet, so there is nothing to lay over the picture, whatever the
    // shading rate.
    EXPECT_EQ(TakeGroup().List(), "");

    m_Frame.m_Targets.m_CappingMaps = {"Data", "Colors", "Normals"};
    m_Frame.m_Targets.m_Outputs[ELocation::eIBLReflection] = Acquire("Reflections");
    // A second attachment is added because the caps go to the back buffer alone. The reflections
    // must be out of the way for that pass and attached again at location 9 afterwards.
    m_Frame.m_FrameBuffers._AttachColorBufferAt(ELocation::eIBLReflection);
    capping._GenerateCappingPostProcess();
    // The pass that draws the caps is the second of the group; "at" throws if there are fewer.
    const PassText::Pass pass = TakeGroup().m_Passes.at(1);
    EXPECT_EQ(pass.m_Members["Inputs"], "Data Colors Normals");
    EXPECT_EQ(pass.m_Members["InstanceTechnique"], "PostProcess_VRS4x4");
    EXPECT_EQ(pass.m_Members["DepthStencilTarget"] + pass.m_Members["RenderTargets"], "BackBufferBackBuffer");
    EXPECT_EQ(ListAttached(), "4 BackBufferColor\n9 Reflections\n");
}

TEST_F(vNEAuxiliaryMapsTest, ReadsBackWhatWasPicked) {
    vNECappingPasses capping(m_Frame);
    capping._GenerateOtherPass(m_Support);
    EXPECT_EQ(TakeGroup().List(), "RenderSceneGraph RenderSG : Other > BackBuffer BackBuffer\n");

    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::GPUPickingMap);
    m_Frame.m_Targets.m_Outputs[ELocation::eGPUPicking] = "Picking_MSAAx4";
    m_Frame.m_Targets.m_GPUPickingMap = Acquire("Picking");
    capping._GenerateOtherPass(m_Support);
    PassText::Group group = TakeGroup();
    // The picking image is written by the first pass and read by the second. The last one copies
    // into the map with four samples, so that this one doesn't stay behind the single-sampled map.
    ASSERT_EQ(group.m_Passes.size(), 4u);
    EXPECT_EQ(group.m_Passes[0].m_Members["Dst"], "GPUPickingImage");
    EXPECT_EQ(group.m_Passes[1].m_Bindings["GPUPickingImage"], "GPUPickingImage");
    EXPECT_EQ(group.m_Passes[3].m_Members["Dst"], "Picking_MSAAx4");

    m_Settings.m_ViewportSize = {1000, 400};
    // The target is 500 wide in a viewport of 1000, which gives the scale of 500 / 1000 = 0.5
    // expected below. The heights are equal, so they can't be where it comes from.
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO(
        Acquire("Half", {.m_SizeMode = vNEPassSystemTextureDesc::FixedSize, .m_Width = 500, .m_Height = 400}),
        {}, 1);
    for (const uint32_t samples : {1u, 4u}) {
        m_Frame.m_Algo.MSAASamples = samples;
        capping._GenerateGPUPickingReadback(m_Support, vNEPassSystemFactory::vTechnique::eStatic);
        group = TakeGroup();
        // With four samples one more pass precedes the readback. Looking at the last pass works
        // for both counts.
        EXPECT_EQ(group.m_Passes.size(), samples == 1 ? 1u : 2u);
        EXPECT_EQ(group.m_Passes.back().m_Members["BackbufferScale"], "0.5");
        EXPECT_EQ(group.m_Passes.back().m_Members["GPUPickingMap"], "Picking");
    }
    m_Frame.m_State.m_InMirror = true;
    capping._GenerateGPUPickingReadback(m_Support, vNEPassSystemFactory::vTechnique::eStatic);
    // In a mirror nothing is read back, even though the map is still required and known.
    EXPECT_EQ(TakeGroup().List(), "");
}

TEST_F(vNEAuxiliaryMapsTest, DrawsSectionProfiles) {
    vNECappingPasses capping(m_Frame);
    m_Support.m_Host.m_GPUSectionProfileAttributes.m_ThicknessIndex = 3;
    m_Support.m_Host.m_GPUSectionProfileAttributes.m_LineTypeIndex = 2;
    m_Frame.m_Algo.GPUSectionProfile = 2;
    // The buffer has to be declared before it can be cleared, and cleared before the profiles are
    // drawn into it.
    m_Maps._DeclareGPUSectionProfileData();
    m_Maps._ClearGPUSectionProfileData();
    capping._GenerateGPUSectionProfile(m_Support);
    PassText::Group group = TakeGroup();
    ASSERT_EQ(group.m_Passes.size(), 4u);
    EXPECT_EQ(group.m_Passes[3].m_Members["BufferName"], "GPUSectionProfileData");
    // Two members are joined in one comparison: thickness index 3 gives the width "3", and line
    // type 2 turns the stipple on. Line type 1 further down turns it off.
    EXPECT_EQ(group.m_Passes[3].m_Members["LineWidth"] + group.m_Passes[3].m_Members["LineStippleEnable"],
              "3true");

    m_Support.m_Host.m_GPUSectionProfileAttributes.m_LineTypeIndex = 1;
    m_Frame.m_Algo.GPUSectionProfile = 1;
    // In mode 1 the same clear adds no pass, so the group holds the drawing pass alone, now with
    // skip flag 28.
    m_Maps._ClearGPUSectionProfileData();
    capping._GenerateGPUSectionProfile(m_Support);
    group = TakeGroup();
    ASSERT_EQ(group.m_Passes.size(), 1u);
    EXPECT_EQ(group.m_Passes[0].m_Members["LineStippleEnable"] + group.m_Passes[0].m_Members["SkipFlag"],
              "false28");
}
