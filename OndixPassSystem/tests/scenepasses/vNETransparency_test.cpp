/*
 * Runs the generation of transparent elements on a small frame and compares the passes it leaves
 * with expected text. A test first sets the algorithm, the settings and the targets, then pushes a
 * frame buffer if the passes are to draw into one, then generates and takes the group of passes.
 * The frame and its pool of targets are shared by the generations within a test, so a later call
 * sees what an earlier one changed. Faults do not stop a generation: they gather as reports, which
 * a test takes and counts at its end.
 */
#include "scenepasses/vNETransparency.h"

#include <TestSupport.h>

#include "../generation/FrameTestTools.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

// Adds the transparent part to the frame fixture; the frame, its reports and the taking of passes
// come from the base class.
class vNETransparencyTest : public vNEFrameTest {
protected:
    // Builds a new generator for each call, so anything that lasts from one call to the next lies
    // in m_Frame or m_Support. Taking the group also empties it, which is why tests can compare
    // the whole list after a second call.
    PassText::Group Generate() {
        vNETransparency(m_Frame)._GenerateTransparency(m_Support);
        return TakeGroup();
    }
    // A frame buffer as main rendering has it, with what transparent elements can write.
    vNEScope PushScene(uint32_t samples) {
        // Sample count, suffix and frame buffer have to agree: 4 samples give "_MSAAx4", which
        // then ends names such as WA_ColorAccumulation_MSAAx4, while 1 sample gives no suffix.
        m_Frame.m_Algo.MSAASamples = samples;
        m_Frame.m_Targets.m_MSAASuffix = samples > 1 ? "_MSAAx" + std::to_string(samples) : "";
        // The caller must keep the returned scope in a local for as long as passes are to draw
        // into Picture and ZMap.
        return m_Frame.m_FrameBuffers._PushFBO("Picture", "ZMap", samples);
    }
    // The index found is used unchecked, so the target must be one that the test or the generation
    // has already acquired.
    const vNEPassSystemTextureDesc& GetDesc(const char* target) const {
        const vNEPassSystemRenderTargetPool& pool = m_Frame.m_Resources.m_Pool;
        return pool.GetTarget(pool.FindIndex(target)).GetDesc();
    }

    TestSupport m_Support;
};

}  // namespace

// Runs the modes one after another in one multisampled frame buffer. Mode 1 draws straight into
// the picture, mode 2 accumulates and then draws a quad over it, and mode 4 draws the elements
// twice, with a barrier and a clear of OITFragments1 in between, before a fullscreen pass resolves
// them.
TEST_F(vNETransparencyTest, DrawsByTheMethodOfTheFrame) {
    struct {
        uint32_t m_Mode;
        const char* m_Passes;
    } static constexpr s_Cases[] = {
        {1,
         "RenderSceneGraph RenderSG : Transparent > Picture ZMap\n"
         "RenderSceneGraph RenderSG : TransparentEdge > Picture ZMap\n"},
        {2,
         "RenderSceneGraph RenderSG : Transparent > WA_ColorAccumulation_MSAAx4 WA_DepthAccumulation_MSAAx4 "
         "ZMap\n"
         "RenderSceneGraph RenderSG : TransparentEdge > WA_ColorAccumulation_MSAAx4 "
         "WA_DepthAccumulation_MSAAx4 ZMap\n"
         "Render2DQuad WeightedAverageFinal > Picture\n"},
        {3,  // unknown, but the parts are to be seen
         "RenderSceneGraph RenderSG : Transparent > Picture ZMap\n"
         "RenderSceneGraph RenderSG : TransparentEdge > Picture ZMap\n"},
        {4,
         "ComputeShader PostEffect_ClearOIT > Picture ZMap\n"
         "RenderSceneGraph RenderSG : Transparent > WA_ColorAccumulation_MSAAx4.1 ZMap\n"
         "RenderSceneGraph RenderSG : TransparentEdge > WA_ColorAccumulation_MSAAx4.1 ZMap\n"
         "MemoryBarrier OIT Shader Image Access Barrier\n"
         "ClearQuad : Color > OITFragments1\n"
         "RenderSceneGraph RenderSG : Transparent > WA_ColorAccumulation_MSAAx4.1 ZMap\n"
         "RenderSceneGraph RenderSG : TransparentEdge > WA_ColorAccumulation_MSAAx4.1 ZMap\n"
         "MemoryBarrier OIT Fetch Barrier\n"
         "MemoryBarrier Texture Barrier(OIT Texture Barrier)\n"
         "RenderFullscreen PostEffect_ResolveOIT > Picture ZMap\n"},
    };
    const vNEScope scene = PushScene(4);
    for (const auto& test : s_Cases) {
        m_Frame.m_Algo.TransparencyMode = test.m_Mode;
        EXPECT_EQ(Generate().List(), test.m_Passes) << test.m_Mode;
        // Begins a new frame in the pool, so that the targets of one mode do not count as in use
        // for the next. The pool itself stays the same, so the names of targets may depend on the
        // order of the cases.
        m_Frame.m_Resources.m_Pool.NewFrame();
    }
    // The reports of all four modes are taken together. Exactly one is expected, from mode 3,
    // which still draws the same two passes as mode 1.
    EXPECT_EQ(TakeReports(), std::vector<std::string>{"Not an handled case for transparency"});
}

TEST_F(vNETransparencyTest, DrawsTheEdgesWithoutLight) {
    // The mode stands both in the settings of the host and in the algorithm of the frame, and the
    // two are kept equal here.
    m_Support.m_Settings.m_TransparencyMode = m_Frame.m_Algo.TransparencyMode = 1;
    // Shows up below as the CCW in the pass states.
    m_Frame.m_Algo.StandardWinding = false;
    m_Frame.m_Algo.LogDepth = true;
    PassText::Group passes = Generate();
    const PassText::Pass& elements = passes.m_Passes.at(0);
    const PassText::Pass& edges = passes.m_Passes.at(1);
    // Values are joined to check two members at once: the filter "Transparent" followed by the
    // sort "BackToFront".
    EXPECT_EQ(elements.m_Members["Filters"] + elements.m_Members["Sort"], "TransparentBackToFront");
    EXPECT_EQ(elements.m_Members["PassStates"], "NESceneEffectEx Transparent.CCW.NoPolyOff Default");
    // An option that is not set reads as empty text, so a joined "1" means that exactly one of the
    // two is set.
    EXPECT_EQ(elements.m_Options["StdLighting"] + elements.m_Options["ClippingPlaneShift"], "1");
    EXPECT_EQ(edges.m_Members["Filters"], "TransparentEdge");
    EXPECT_EQ(edges.m_Options["StdLighting"] + edges.m_Options["ClippingPlaneShift"], "1");

    m_Support.m_Settings.m_TransparencyMode = m_Frame.m_Algo.TransparencyMode = 5;
    // Replaces the passes that elements and edges refer to, so neither may be used from here on.
    passes = Generate();
    // Mode 5 needs no order of drawing: both passes have the sort "None", against the back to
    // front order of mode 1.
    EXPECT_EQ(passes.m_Passes.at(0).m_Members["Sort"] + passes.m_Passes.at(1).m_Members["Sort"], "NoneNone");
}

// Each view needs room for its own fragments, so the layers are multiplied by the number of views:
// 4 layers for 2 views make 8.
TEST_F(vNETransparencyTest, KeepsTheFragmentsOfAllViews) {
    m_Frame.m_Algo.TransparencyMode = 6;
    // The debug layer 2 arrives in the shader as OIT_DEBUG_LAYER 3, one higher.
    m_Support.m_Host.m_OIT = {.m_LayerCount = 4, .m_TailMode = 1, .m_DebugLayer = 2, .m_DebugFlag = 1};
    // Both targets have two slices, one for each of the views set below.
    Acquire("Picture", {.m_Depth = 2});
    Acquire("ZMap", {.m_Depth = 2, .m_Format = vTextureFormat::D24_S8});
    m_Frame.m_Passes._SetMultiviewSliceCount(2);
    {
        const vNEScope scene = m_Frame.m_FrameBuffers._PushFBO("Picture", "ZMap", 1);
        const PassText::Group passes = Generate();
        // The clear gets all 8 layers as a plain number and no multiview option, while the resolve
        // below runs as multiview and keeps the limit of 4 for a single view.
        EXPECT_EQ(passes["PostEffect_ClearOIT"].m_Options["NB_LAYER"], "8");
        EXPECT_EQ(passes["PostEffect_ClearOIT"].m_Options["MultiviewSinglePass"], "");
        const PassText::Pass& resolve = passes["PostEffect_ResolveOITColored"];
        EXPECT_EQ(resolve.m_Members["Inputs"],
                  "OITFragments1 OITDepths Picture OITFrenels1 Attenuations1 WA_ColorAccumulation "
                  "WA_DepthAccumulation");
        // The options are listed by name in alphabetical order, each followed by its value, so a
        // new option belongs at its sorted place.
        EXPECT_EQ(resolve.m_Members["ShaderOptions"],
                  "MultiviewSinglePass 2 OIT_DEBUG_LAYER 3 OIT_FRESNEL 1 OIT_MAX_LIST 4 OIT_TAIL_WA 1 "
                  "UseFragmentStage 1 UseVertexStage 1");
        EXPECT_EQ(GetDesc("OITDepths").m_Depth, 8u);
        EXPECT_EQ(GetDesc("Attenuations1").m_Depth, 8u);
    }
    // Checked only after the block has ended, because inside it the frame buffer of the scene is
    // still pushed.
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

// Transparent elements write picking, reflections and roughness while their fragments are
// gathered. The three targets are therefore copied first and copied back after the last of these
// draws, before the resolve, which writes only the picture and the depth.
TEST_F(vNETransparencyTest, GivesPickingAndReflectionsBack) {
    m_Frame.m_Algo.TransparencyMode = 4;
    m_Frame.m_Algo.HDRMode = 1;
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::GPUPickingMap);
    m_Frame.m_RTX.m_TransparentScreenSpaceReflections = true;
    const vNEScope scene = PushScene(1);
    auto& outputs = m_Frame.m_Targets.m_Outputs;
    outputs[ELocation::eGPUPicking] = Acquire("Picking", {.m_Format = vTextureFormat::R32UI});
    outputs[ELocation::eIBLReflection] = Acquire("Reflections");
    outputs[ELocation::eF0Roughness] = Acquire("Roughness");
    // Only picking is attached by the test. Reflections and roughness are attached by the
    // generation itself, which has to detach them again.
    m_Frame.m_FrameBuffers._AttachColorBufferAt(ELocation::eGPUPicking);
    EXPECT_EQ(Generate().List(),
              "Blit from Picking to OITGPUPickingMap\n"
              "Blit from Reflections to OITIBLReflexionMap\n"
              "Blit from Roughness to OITF0RoughnessMap\n"
              "ComputeShader PostEffect_ClearOIT > Picture Roughness Reflections ZMap\n"
              "RenderSceneGraph RenderSG : Transparent > Picture Roughness Reflections Picking ZMap\n"
              "RenderSceneGraph RenderSG : TransparentEdge > Picture Roughness Reflections Picking ZMap\n"
              "MemoryBarrier OIT Shader Image Access Barrier\n"
              "ClearQuad : Color > OITFragments2\n"
              "RenderSceneGraph RenderSG : Transparent > Picture Roughness Reflections Picking ZMap\n"
              "RenderSceneGraph RenderSG : TransparentEdge > Picture Roughness Reflections Picking ZMap\n"
              "MemoryBarrier OIT Fetch Barrier\n"
              "MemoryBarrier Texture Barrier(OIT Texture Barrier)\n"
              "Blit from OITGPUPickingMap to Picking\n"
              "Blit from OITIBLReflexionMap to Reflections\n"
              "Blit from OITF0RoughnessMap to Roughness\n"
              "RenderFullscreen PostEffect_ResolveOIT > Picture ZMap\n");
    // The attachments end as they began: picking is back although the clear and the resolve ran
    // without it, and the reflections are gone.
    EXPECT_TRUE(m_Frame.m_FrameBuffers.m_Stack.HasColorBuffer(ELocation::eGPUPicking));
    EXPECT_FALSE(m_Frame.m_FrameBuffers.m_Stack.HasColorBuffer(ELocation::eIBLReflection));
}

// With decals, the transparent surfaces are drawn twice into temporary targets, each round
// followed by a barrier, before a fullscreen pass brings the result to the picture.
TEST_F(vNETransparencyTest, FindsTheSurfacesOfDecals) {
    m_Settings.m_DecalEnabled = m_Frame.m_Algo.Decals = true;
    m_Settings.m_RenderResolution = {1920, 1080};
    const vNEScope scene = PushScene(4);
    // The temporary targets have a single sample, so the depth of the 4-sample scene is resolved
    // into Tmp_ZTexture_1 before anything is drawn against it.
    EXPECT_EQ(
        Generate().List(),
        "ComputeShader Compute_InitDecalTransparZMap > Picture ZMap\n"
        "ComputeShader Compute_InitDecalTransparData > Picture ZMap\n"
        "MemoryBarrier Decal Transpar Barrier\n"
        "Resolve from ZMap to Tmp_ZTexture_1\n"
        "RenderSceneGraph RenderSG : Transparent Decal > Tmp_ColorTexture_1 Tmp_ColorTexture_2 "
        "Tmp_ZTexture_1\n"
        "RenderSceneGraph RenderSG : TransparentEdge > Tmp_ColorTexture_1 Tmp_ColorTexture_2 Tmp_ZTexture_1\n"
        "MemoryBarrier Decal Transpar Barrier\n"
        "RenderSceneGraph RenderSG : Transparent Decal > Tmp_ColorTexture_1 Tmp_ColorTexture_2 "
        "Tmp_ZTexture_1\n"
        "RenderSceneGraph RenderSG : TransparentEdge > Tmp_ColorTexture_1 Tmp_ColorTexture_2 Tmp_ZTexture_1\n"
        "MemoryBarrier Decal Transpar Barrier\n"
        "RenderFullscreen PostEffect_DecalTranspar > Picture ZMap\n"
        "MemoryBarrier Decal Transpar Barrier\n");
    // The size is part of the buffer's name: 1920 x 1080 x 240 = 497664000.
    EXPECT_TRUE(m_Frame.m_Resources._IsDeclared("DecalTransparData_497664000"));

    // 4 GiB are too many for a buffer: the decals then do without.
    m_Settings.m_RenderResolution = {7680, 4320};
    // The same 240 for each pixel would make 7680 x 4320 x 240 = 7962624000 here, above 2^32 =
    // 4294967296. What remains is the plain drawing into the picture.
    EXPECT_EQ(Generate().List(),
              "RenderSceneGraph RenderSG : Transparent Decal > Picture ZMap\n"
              "RenderSceneGraph RenderSG : TransparentEdge > Picture ZMap\n");
    // Covers both generations of this test, so the refused buffer is reported once and nothing
    // else is.
    EXPECT_EQ(TakeReports().size(), 1u);
}

// Checks both ways to a depth that includes transparent elements. In the first, the depth is
// converted to an integer target, the elements are drawn once, and the result is converted back
// after a barrier. In the second, the depth is copied and the elements are drawn into the copy
// again. The motion map comes last in both, after that depth is complete.
TEST_F(vNETransparencyTest, AddsTransparentElementsToTheDepth) {
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::ZMapWithTransparency)
        .set(vNERequiredMap::MotionVectorMap);
    m_Frame.m_Algo.ViewMode = eKelViewTransparent;
    const vNEScope scene = PushScene(4);
    m_Frame.m_Targets.m_Outputs[ELocation::eMotionVector] = Acquire("Motion", {.m_SampleCount = 4});
    for (const char* const passes :
         {"RenderFullscreen PostEffect_ConvertFloatToUint_MS > ZMapWithTransparUINT_MSAAx4\n"
          "RenderSceneGraph RenderSG : Transparent > Picture ZMap\n"
          "RenderSceneGraph RenderSG : TransparentEdge > Picture ZMap\n"
          "MemoryBarrier ZMap With Transparency Barrier\n"
          "RenderFullscreen PostEffect_ConvertUintToDepth_MS > ZMapWithTranspar_MSAAx4\n"
          "RenderFullscreen PostEffect_GenerateMotionMap > Motion\n",
          "RenderSceneGraph RenderSG : Transparent > Picture ZMap\n"
          "RenderSceneGraph RenderSG : TransparentEdge > Picture ZMap\n"
          "Blit from ZMap to ZMapWithTranspar_MSAAx4\n"
          "RenderSceneGraph RenderSG : Transparent TransparentEdge > ZMapWithTranspar_MSAAx4\n"
          "RenderFullscreen PostEffect_GenerateMotionMap > Motion\n"}) {
        EXPECT_EQ(Generate().List(), passes);
        // Takes effect for the second round only; the first runs with the value that the frame
        // starts with.
        m_Frame.m_Algo.TransparentDepthTarget = false;
    }
}
