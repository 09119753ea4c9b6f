/*
 * Hands descriptions of custom passes to the frame through a manager, injects them at a given
 * point of the frame and checks the passes that come out. Descriptions name their targets by an
 * index into the manager's list or by a constant for what is current, and many cases are about
 * resolving these. References that lead nowhere, such as null passes or unknown targets, must drop
 * out without a report. The manager is shared with the frame, so changes made to it during a test
 * take effect at the next injection.
 */
#include "scenepasses/vNECustomPasses.h"

#include <Arbor/CustomPassManager.h>
#include <TestSupport.h>

#include "../generation/FrameTestTools.h"

namespace {

class vNECustomPassesTest : public vNEFrameTest {
protected:
    vNECustomPassesTest() { m_Frame.m_CustomPasses = m_Manager; }

    // Replaces the passes of this point, so those of an earlier call don't run again; the lists of
    // other points stay. The pointers aren't owned, and the descriptions have to outlive the call.
    PassText::Group Inject(vNECustomPasses::EPoint point, std::vector<CustomPassDesc*> passes) {
        m_Manager->m_Passes[point] = std::move(passes);
        vNECustomPasses(m_Frame)._InjectCustomPasses(m_Support, point);
        EXPECT_TRUE(IsBalanced());
        return TakeGroup();
    }

    // The order of the calls gives the index by which descriptions refer to a target: the first
    // one added is 0.
    void AddTarget(const char* name, vTextureFormat::Type format, uint32_t sampleKind) {
        CustomRenderTargetDesc& target = m_Manager->m_RenderTargets.emplace_back();
        target.m_Name = name;
        target.m_Format = format;
        target.m_SampleKind = sampleKind;
        target.m_SampleCount = 1;
    }

    TestSupport m_Support;
    const std::shared_ptr<CustomPassManager> m_Manager = std::make_shared<CustomPassManager>();
};

}  // namespace

TEST_F(vNECustomPassesTest, DrawsAPartOfTheScene) {
    CustomPassRenderSGDesc desc;
    desc.m_SkipFlag = 3;
    desc.m_Filters = {CustomPassRenderSGDesc::eOpaque, CustomPassRenderSGDesc::eTransparent};
    desc.m_CustomFilters = {{7}, {8}, {9}};
    // Filter 7 maps to 2 and becomes CustomPass2. Filter 8 has no entry and 9 maps to 16, and
    // neither of them may add a filter to the pass.
    m_Manager->m_CustomFilters = {{7, 2}, {9, 16}};
    desc.m_Sorting = CustomPassRenderSGDesc::eStateSort;
    desc.m_Effect = "Effect";
    desc.m_EffectTechnique = "Technique";
    desc.m_EffectPass = "Pass";
    desc.m_ShaderOptions = {{"Option", 5}};
    desc.m_Bindings.resize(1);
    desc.m_Bindings[0].m_SlotName = "slot";
    desc.m_CustomCameraID = 4;
    m_Frame.m_Algo.GroundMirror = true;
    m_Frame.m_Targets.m_MirrorMap = "MirrorMap";

    const PassText::Group group = Inject(vNECustomPasses::eBeforeTransparency, {&desc, &desc});
    ASSERT_EQ(group.m_Passes.size(), 2u);
    const PassText::Pass& pass = group.m_Passes[0];
    // The skip flag of 3 comes out as 35, which is 32 higher.
    for (const auto& [member, value] : {std::pair{"SkipFlag", "35"},
                                        {"Filters", "Opaque Transparent CustomPass2"},
                                        {"Sort", "StateSort"},
                                        {"PassStates", "Effect Technique Pass"}}) {
        EXPECT_EQ(pass.m_Members[member], value) << member;
    }
    EXPECT_EQ(pass.m_Options["Option"], "5");
    // The binding names a slot but no target. The slot still gets a placeholder name instead of
    // staying unbound.
    EXPECT_EQ(pass.m_Bindings["slot"], "RenderTargetNotFound");
    EXPECT_EQ(pass.m_Bindings["mirrorMapTex"], "MirrorMap");
    // Each has a camera of its own, which the host can move.
    EXPECT_EQ(group.m_Passes[0].m_Members["CameraIndex"], "1");
    EXPECT_EQ(group.m_Passes[1].m_Members["CameraIndex"], "2");

    desc.m_SkipFlag = 33;
    // The mirror map is still set in the frame, but passes that run before the views don't get it.
    // The skip flag of 33 is dropped as well.
    const PassText::Pass before = Inject(vNECustomPasses::eBeforeViews, {&desc}).m_Passes.at(0);
    EXPECT_EQ(before.m_Bindings["mirrorMapTex"], "");
    EXPECT_EQ(before.m_Members["SkipFlag"], "");

    m_Frame.m_State.m_InMirror = true;
    // The flag takes the pass out of mirrors. It has no effect elsewhere, so the state is set to a
    // mirror first.
    desc.m_MirrorFiltered = true;
    EXPECT_TRUE(Inject(vNECustomPasses::eBeforeOpaque, {&desc}).m_Passes.empty());
}

TEST_F(vNECustomPassesTest, DrawsIntoTargetsOfItsOwn) {
    AddTarget("Own", vTextureFormat::RGBA8, 0);
    CustomPassRenderSGDesc desc;
    desc.m_CustomFBO = true;
    const auto getTargets = [&] {
        return Inject(vNECustomPasses::eBeforeViews, {&desc}).m_Passes.at(0).m_Members["RenderTargets"];
    };
    // Without any it must not fall on the frame's.
    EXPECT_EQ(getTargets(), "");
    desc.m_ColorTargets = {{0, 0}};
    // Sample kind 0 adds the sample count to the target's name. Targets of kind 1, as used for the
    // copies below, keep their plain name.
    EXPECT_EQ(getTargets(), "Own_MSAA1");
    m_Frame.m_FrameBuffers._AttachColorBufferAt(5, Acquire("NormalMap"));
    // One entry for the current colour stands for everything attached at that moment, so the
    // normal map comes along with the back buffer.
    desc.m_ColorTargets = {{CustomPassDesc::eCurrentColor, 0}};
    EXPECT_EQ(getTargets(), "BackBuffer NormalMap");
}

TEST_F(vNECustomPassesTest, RunsPostProcesses) {
    CustomPassPostProcessDesc desc;
    desc.m_ShaderName = "Shader";
    desc.m_Technique = "Technique";
    desc.m_ParamsTexture = {{"s_Depth", CustomPassDesc::eCurrentDepthStencil}};
    desc.m_ShaderOptions = {{"Option", 5}};
    m_Frame.m_Algo.LogDepth = true;
    desc.m_CustomFBO = true;
    desc.m_ColorTargets = {{CustomPassDesc::eCurrentColor, 0}};
    // The null entry must be skipped without keeping the pass after it from being made.
    const PassText::Group group = Inject(vNECustomPasses::eAfterScene, {nullptr, &desc});
    ASSERT_EQ(group.m_Passes.size(), 1u);
    const PassText::Pass& pass = group["Shader"];
    EXPECT_EQ(pass.m_Members["RenderTargets"], "BackBuffer");
    // The value 5 arrives as 1 here, whereas a pass that draws the scene passes it on unchanged.
    EXPECT_EQ(pass.m_Options["Option"], "1");
    EXPECT_EQ(pass.m_Options["LOG_DEPTH"], "1");
    EXPECT_EQ(pass.m_Options["PROJECTION_CONIC"], "1");
}

TEST_F(vNECustomPassesTest, CopiesAndClearsWhatThereIs) {
    AddTarget("Color", vTextureFormat::RGBA8, 1);
    AddTarget("Depth", vTextureFormat::D24_S8, 1);
    CustomPassBlitDesc blit;
    const auto copy = [&](uint32_t source, uint32_t destination) {
        blit.m_Source.m_Target = source;
        blit.m_Destination.m_Target = destination;
        return Inject(vNECustomPasses::eAfterScene, {&blit}).List();
    };
    EXPECT_EQ(copy(CustomPassDesc::eCurrentColor, 0), "Blit from BackBuffer to Color\n");
    EXPECT_EQ(copy(CustomPassDesc::eCurrentDepthStencil, 1), "Blit from BackBuffer to Depth\n");
    for (const auto& [source, destination] :
         {std::pair<uint32_t, uint32_t>{0, 0}, {0, 1}, {2, 0}, {CustomPassDesc::eNoTarget, 0}, {0, 99}}) {
        EXPECT_EQ(copy(source, destination), "") << source << " " << destination;
    }

    CustomPassBasicClearDesc clear;
    clear.m_ClearFlags = CustomPassClearDesc::eColor | CustomPassClearDesc::eDepth;
    // Target 99 doesn't exist and is left out. The colour and the depth target remain, and two
    // clears are made.
    clear.m_RenderTargets = {{99, 0}, {0, 0}, {1, 0}};
    EXPECT_EQ(Inject(vNECustomPasses::eAfterScene, {&clear}).m_Passes.size(), 2u);
    EXPECT_TRUE(TakeReports().empty());
}
