/*
 * Generates the single passes of a scene, from solids and skins to edges, wireframes and sparse
 * textures, and checks the technique, options, bindings and targets that each gets. Settings,
 * targets of earlier passes and the current state are written straight into the frame, and the
 * generators read them from there. Lists of passes are compared as a whole where the order
 * matters, as with depth that has to be copied before it is read. Several tests go on with the
 * frame of their previous step, so a setting holds until it is changed.
 */
#include "scenepasses/vNEScenePasses.h"

#include <Arbor/CustomPassDesc.h>
#include <Arbor/KelRurAlgo.h>
#include <TestSupport.h>

#include "../generation/FrameTestTools.h"
#include "scenepasses/vNEScenePassOptions.h"
#include "scenepasses/vNESparseTextures.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

class vNEScenePassesTest : public vNEFrameTest {
protected:
    // Capping changes the sorting and bindings of these passes. It is off by default here, and the
    // test about caps turns it on for itself.
    vNEScenePassesTest() { m_Frame.m_Algo.MultiColorCapping = false; }

    // The techniques of solids, skins and alpha-tested elements.
    std::string TakeTechniques() {
        vNEScenePasses passes(m_Frame);
        passes._GenerateOpaquePass(m_Support);
        passes._GenerateSkinPass(m_Support);
        passes._GenerateAlphaTestPass(m_Support);
        std::string techniques;
        for (const PassText::Pass& pass : TakeGroup().m_Passes) {
            const std::string states = pass.m_Members["PassStates"];
            // The states are effect, technique and pass, separated by spaces, and what lies
            // between the first and the last space is the technique. "NESceneEffectEx
            // Edge.WriteStencil Default" gives "Edge.WriteStencil".
            const size_t begin = states.find(' ') + 1;
            techniques += states.substr(begin, states.rfind(' ') - begin) + " ";
        }
        return techniques;
    }

    TestSupport m_Support;
};

}  // namespace

TEST_F(vNEScenePassesTest, ChoosesTheTechnique) {
    // Each row lists the techniques of solids, skins and alpha-tested elements in this order.
    // Culling mode 1 affects the skins alone, mode 2 the solids too, and alpha-tested elements get
    // no culling suffix in either. The suffix for the other winding goes before the one for
    // culling. Wireframes take neither, although the last row sets both.
    struct {
        uint32_t m_ViewMode;
        uint32_t m_BackFaceCulling;
        bool m_StandardWinding;
        const char* m_Techniques;
    } static constexpr s_Cases[] = {
        {0, 0, true, "Volume Skin AlphaTest "},
        {0, 1, true, "Volume Skin.BFCull AlphaTest "},
        {0, 2, true, "Volume.NoBFCull Skin.BFCull AlphaTest "},
        {0, 2, false, "Volume.CCW.NoBFCull Skin.CCW.BFCull AlphaTest.CCW "},
        {eKelViewWireframe, 2, false, "Wireframe Wireframe Wireframe "},
    };
    for (const auto& test : s_Cases) {
        m_Frame.m_Algo.ViewMode = test.m_ViewMode;
        m_Frame.m_Algo.BackFaceCulling = test.m_BackFaceCulling;
        m_Frame.m_Algo.StandardWinding = test.m_StandardWinding;
        EXPECT_EQ(TakeTechniques(), test.m_Techniques);
    }
}

TEST_F(vNEScenePassesTest, AppendsToTheTechniqueHowDepthIsTreated) {
    // A second colour target is what adds .MRT, and just to the alpha-tested elements. It stays
    // attached for the second half of the test.
    m_Frame.m_FrameBuffers._AttachColorBufferAt(ELocation::eNormal, Acquire("NormalMap"));
    m_Frame.m_Algo.ZFightRemoval = true;
    EXPECT_EQ(TakeTechniques(),
              "Volume.DepthCompareNoWrite.NoPolyOff Skin.DepthCompareNoWrite.NoPolyOff "
              "AlphaTest.DepthCompareNoWrite.NoPolyOff.MRT ");
    // The removal of z-fighting is still on, but a depth-only pass takes precedence: it has to
    // write depth, so the suffix that compares without writing must go.
    m_Frame.m_State.m_ZOnly = true;
    EXPECT_EQ(TakeTechniques(), "Volume.BwdPolyOff Skin.BwdPolyOff AlphaTest.BwdPolyOff.MRT ");
}

TEST_F(vNEScenePassesTest, SetsTheOptionsOfTheFramesAlgorithms) {
    vNEScenePasses passes(m_Frame);
    const auto takeOptions = [&] {
        passes._GenerateOpaquePass(m_Support);
        return TakeGroup().m_Passes.at(0);
    };
    // This is read before any setting is changed, as it is the value for a plain frame.
    EXPECT_EQ(takeOptions().m_Options["FLAKES_PERFORMANCE_MODE"], "0");

    vNEAlgoProperties& algo = m_Frame.m_Algo;
    vNEFrameTargets& targets = m_Frame.m_Targets;
    // Decals are turned on in the settings and in the algorithms. The chain assigns from right to
    // left and gives all five the same value.
    m_Settings.m_DecalEnabled = algo.Decals = algo.LogDepth = algo.VRS = algo.OcclusionCulling = true;
    algo.MSAASamples = 4;
    algo.RequiredMaps.set(vNERequiredMap::GPUPickingMap);
    // The names stand for maps that earlier passes would have made. The options and bindings below
    // follow from their presence, together with the flags.
    targets.m_SceneDepthMSAA = "Depth";
    targets.m_Outputs[ELocation::eNormal] = "Normals";
    targets.m_Reflections.m_Output = "Reflections";
    targets.m_HashGrid.m_Output[0] = "Occlusion";
    targets.m_CurveClippingData = "Curves";
    m_Frame.m_RTX.m_Reflections = m_Frame.m_RTX.m_HashGridAOWithIBL = true;
    m_Support.m_Host.m_Algos[KelRurAlgo::eLowLightBlack] = 1;
    PassText::Pass pass = takeOptions();
    // Decals are drawn in the same pass as the solids, by adding their filter to it.
    EXPECT_EQ(pass.m_Members["Filters"], "Opaque Decal");
    EXPECT_EQ(pass.m_Members["Sort"], "StateSort");
    EXPECT_EQ(pass.m_Members["RequireGPUPicking"] + pass.m_Members["RequireOcclusion"], "truetrue");
    EXPECT_EQ(pass.m_Members["VRSEnable"], "true");
    EXPECT_EQ(pass.m_Bindings["DecalZMap"] + pass.m_Bindings["DecalNormalMap"], "DepthNormals");
    EXPECT_EQ(pass.m_Bindings["reflectionsOutput"] + pass.m_Bindings["RTAOOutput"], "ReflectionsOcclusion");
    EXPECT_EQ(pass.m_Bindings["curveClippingData"], "Curves");
    for (const char* const option :
         {"SO_REFLECTIONS", "SO_HRTAO", "SO_HRTAO_ENABLE_AO", "SO_HRTAO_ENABLE_AO_IBL", "LowLight_Black",
          "LogDepth", "CurveClippingAllowed", "SO_FLAKES_CLOSEUP_OFF"}) {
        EXPECT_EQ(pass.m_Options[option], "1") << option;
    }
    EXPECT_EQ(pass.m_Options["IS_MSAA"] + pass.m_Options["ClippingVolAllowed"], "414");

    // Nothing of what needs a colour when only depth is written.
    const vNEScope zOnly = m_Frame.m_Passes._PushGlobalShaderOption("ZOnly", 1);
    pass = takeOptions();
    EXPECT_EQ(pass.m_Members["RequireGPUPicking"] + pass.m_Options["SO_REFLECTIONS"], "");
    EXPECT_EQ(pass.m_Options["SO_HRTAO"], "");
    // Depth still has to be written in the same way and decals still need the scene's depth, so
    // these two remain.
    EXPECT_EQ(pass.m_Options["LogDepth"] + pass.m_Bindings["DecalZMap"], "1Depth");
}

TEST_F(vNEScenePassesTest, LightsBothSidesOfWhatIsOpen) {
    vNEScenePassOptions options(m_Frame);
    const auto isDoubleSided = [](const vNEPassRenderSceneGraph& pass) {
        return pass.GetShaderOptions().contains("DoubleSidedLighting");
    };
    for (const auto filter : {vNEFilter::EType::Opaque, vNEFilter::EType::Skin}) {
        vNEPassRenderSceneGraph pass;
        options._SetSceneEffectOptions(pass, m_Support, filter, true);
        // The last argument is the same for both filters, so the difference comes from the filter:
        // skins are lit on both sides, solids are not.
        EXPECT_EQ(isDoubleSided(pass), filter == vNEFilter::EType::Skin);
    }
    for (const bool isLit : {false, true}) {
        m_Frame.m_Algo.Lighting = isLit;
        vNEPassRenderSceneGraph pass;
        options._SetCustomPassSceneOptions(pass, m_Support);
        // A custom pass has no filter to decide by here, so the option follows the frame's
        // lighting.
        EXPECT_EQ(isDoubleSided(pass), isLit);
    }
}

TEST_F(vNEScenePassesTest, BindsTheMapsOfCaps) {
    m_Frame.m_Algo.MultiColorCapping = true;
    // This marks the pass that draws into the capping maps. It reads the stencil instead of the
    // maps, isn't sorted by state and must not be told that caps are available.
    m_Frame.m_State.m_MultiColorCappingPass = true;
    vNEScenePasses passes(m_Frame);
    passes._GenerateOpaquePass(m_Support);
    PassText::Pass pass = TakeGroup().m_Passes.at(0);
    EXPECT_EQ(pass.m_Members["Sort"], "None");
    EXPECT_EQ(pass.m_Bindings["pzefxStencilMap"], "StencilViewOfBackBufferZ");
    EXPECT_EQ(pass.m_Options["CappingFromPassSystem"], "");

    m_Frame.m_Targets.m_CappingMaps = {"Data", "Colors", "Normals"};
    // Outside that pass the maps named above can be read. They are bound, the option tells the
    // shader to use them, and sorting by state is back.
    m_Frame.m_State.m_MultiColorCappingPass = false;
    passes._GenerateOpaquePass(m_Support);
    pass = TakeGroup().m_Passes.at(0);
    EXPECT_EQ(pass.m_Members["Sort"], "StateSort");
    EXPECT_EQ(pass.m_Bindings["capDataMap"] + pass.m_Bindings["capNormalMap"], "DataNormals");
    EXPECT_EQ(pass.m_Options["CappingFromPassSystem"], "1");
}

TEST_F(vNEScenePassesTest, HidesLinesBehindSolids) {
    m_Frame.m_Algo.ViewMode = eKelViewHiddenLines;
    vNEScenePasses(m_Frame)._GenerateOpaquePass(m_Support);
    const PassText::Group passes = TakeGroup();
    // The solids come first, so that their depth is there to hide the lines drawn after them. The
    // second pass has one target less and is told apart by its skip flag.
    EXPECT_EQ(passes.List(),
              "RenderSceneGraph RenderSG : Opaque > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : HRD > BackBuffer\n");
    EXPECT_EQ(passes["RenderSG : HRD"].m_Members["SkipFlag"], "21");
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNEScenePassesTest, ComparesEdgesWithTheDepth) {
    vNEScenePasses passes(m_Frame);
    m_Frame.m_Algo.ViewMode = eKelViewWireframeOnMesh;
    // The last argument selects the outlines instead of the edges. The calls are made in the order
    // of a frame, with the edges first.
    passes._GenerateEdgePass(m_Support, false);
    passes._GenerateEdgePass(m_Support, true);
    PassText::Group group = TakeGroup();
    // The stencil is cleared once, ahead of the edges, as both passes share it. The depth is
    // copied anew before each pass, because a pass can't read the depth it is bound to, and the
    // edges may have changed it.
    EXPECT_EQ(group.List(),
              "ClearQuad : Stencil > BackBuffer\n"
              "Blit from BackBuffer to pzefxZMap\n"
              "RenderSceneGraph RenderSG : Edge > BackBuffer BackBuffer\n"
              "Blit from BackBuffer to pzefxZMap\n"
              "RenderSceneGraph RenderSG : Outline > BackBuffer BackBuffer\n");
    const PassText::Pass outline = group["RenderSG : Outline"];
    EXPECT_EQ(outline.m_Members["SkipFlag"], "27");
    EXPECT_EQ(outline.m_Members["PassStates"], "NESceneEffectEx Edge.WriteStencil Default");
    EXPECT_EQ(outline.m_Bindings["pzefxZMap"], "pzefxZMap");
    EXPECT_EQ(group["RenderSG : Edge"].m_Members["SkipFlag"], "");

    m_Frame.m_Algo.ViewMode = eKelViewTranslucent;
    m_Frame.m_Algo.LargeAsmStep = 2;
    m_Frame.m_Algo.FragmentDepthOffset = true;
    m_Frame.m_Quality.m_SupersamplingMode = 2;
    // No depth copy is made this time, so the group has a single pass, and the shader must not be
    // told that it can read the depth.
    passes._GenerateEdgePass(m_Support, false);
    group = TakeGroup();
    EXPECT_EQ(group.m_Passes.size(), 1u);
    const PassText::Pass edges = group["RenderSG : Edge"];
    EXPECT_EQ(edges.m_Members["PassStates"], "NESceneEffectEx LineOnLine Default");
    // Translucent edges have to be blended from the far ones to the near ones, so sorting by
    // distance replaces the other order.
    EXPECT_EQ(edges.m_Members["Sort"], "BackToFront");
    EXPECT_EQ(edges.m_Options["UseFragmentDepthOffset"] + edges.m_Options["IS_SSAA"], "2416");
    EXPECT_EQ(edges.m_Options["ZMapAccess"], "");
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNEScenePassesTest, DrawsWireframesOverMeshes) {
    vNEScenePasses passes(m_Frame);
    passes._GenerateWireframeOnMesh(m_Support);
    // In the default view mode the call must add nothing, so it can be made without asking for the
    // mode first.
    EXPECT_EQ(TakeGroup().List(), "");
    m_Frame.m_Algo.ViewMode = eKelViewWireframeOnMesh;
    m_Frame.m_Algo.LogDepth = true;
    // This depth also contains transparent elements and is used in place of the back buffer's, so
    // the lines are tested against both kinds.
    m_Frame.m_Targets.m_ZMapWithTransparency = Acquire("Z", {.m_Format = vTextureFormat::D24_S8});
    passes._GenerateWireframeOnMesh(m_Support);
    const PassText::Group group = TakeGroup();
    // The lines go into a temporary texture first, and a second pass lays it over the picture. Its
    // name has to turn up again as the source of that second pass.
    EXPECT_EQ(group.List(),
              "RenderSceneGraph RenderSG : Transparent Opaque Skin AlphaTest SparseTexture > "
              "Tmp_ColorTexture_1 Z\n"
              "RenderFullscreen PostEffect_DrawAlphaMap > BackBuffer BackBuffer\n");
    EXPECT_EQ(group.m_Passes[0].m_Members["RequiredFilters"], "Triangles");
    EXPECT_EQ(group.m_Passes[0].m_Members["PassStates"], "NESceneEffectEx WireframeOnMesh.NoPolyOff Default");
    EXPECT_EQ(group.m_Passes[1].m_Parameters["s_SourceTex"], "Tmp_ColorTexture_1");
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNEScenePassesTest, DrawsOnTopWithADepthOfItsOwn) {
    vNEScenePasses passes(m_Frame);
    passes._GenerateOnTopPasses(m_Support);
    const PassText::Group group = TakeGroup();
    // The depth is saved before and restored after the two passes. Otherwise anything drawn later
    // would be tested against elements that were meant to lie on top.
    EXPECT_EQ(group.List(),
              "Blit from BackBuffer to SaveZ\n"
              "RenderSceneGraph RenderSG : OnTop > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Furtive > BackBuffer BackBuffer\n"
              "Blit from SaveZ to BackBuffer\n");
    // The depth is cleared once more here, so the elements drawn on top just before can't hide
    // these.
    EXPECT_EQ(group["RenderSG : Furtive"].m_Members["ClearZ"], "1");

    // This frame buffer has no depth, so there is nothing to save or restore, and the two passes
    // are left alone.
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Color", {}, 1);
    passes._GenerateOnTopPasses(m_Support);
    EXPECT_EQ(TakeGroup().List(),
              "RenderSceneGraph RenderSG : OnTop > Color\nRenderSceneGraph RenderSG : Furtive > Color\n");
}

TEST_F(vNEScenePassesTest, ShowsTheAccelerationStructure) {
    m_Frame.m_Targets.m_AccelerationStructure = "DEBUG_BVH";
    m_Frame.m_Targets.m_DebugBVHPass = "Debug_MaterialID";
    vNEScenePasses passes(m_Frame);
    // The map has to be declared before the pass that writes it. The first call does this, the
    // second traces into the map and shows it.
    passes._DeclareDebugBVHMap(m_Support);
    passes._GenerateDebugBVH(m_Support);
    const PassText::Group group = TakeGroup();
    ASSERT_EQ(group.m_Passes.size(), 4u);
    EXPECT_EQ(group.m_Passes[1].m_Members["RaytraceOutput"], "DebugBVH");
    // The option is derived from the name of the debug pass set above, Debug_MaterialID.
    EXPECT_EQ(group.m_Passes[1].m_Options["DEBUG_MATERIALID"], "1");
    // The last pass reads what the second one wrote; the shared name connects them.
    EXPECT_EQ(group.m_Passes[3].m_Members["Inputs"], "DebugBVH");
}

TEST_F(vNEScenePassesTest, ClearsAsTheHostsPassesSay) {
    CustomPassBasicClearDesc desc;
    // Each flag gives a clear of its own. Depth isn't among them, so it has to keep its content.
    desc.m_ClearFlags = CustomPassClearDesc::eColor | CustomPassClearDesc::eStencil;
    desc.m_ClearColor = {1, 0, 1, 0};
    desc.m_ClearStencil = 3;
    vNEScenePassOptions(m_Frame)._ApplyCustomPassClear(desc);
    const PassText::Group group = TakeGroup();
    EXPECT_EQ(group.List(), "ClearQuad : Color > BackBuffer\nClearQuad : Stencil > BackBuffer\n");
    EXPECT_EQ(group["ClearQuad : Color"].m_Members["ClearColor"], "1 0 1 0");
}

TEST_F(vNEScenePassesTest, FindsOutWhichSparseTexturesItNeeds) {
    vNESparseTextures textures(m_Frame);
    m_Frame.m_Algo.SparseTextures = true;
    // The prepass has to come first: it writes the map that the render pass reads. Both calls are
    // given the same skip flag and the same last number, which ends up in the names of the
    // targets.
    textures._GenerateSparseTexturePrepassAlgo(m_Support, 18, 0);
    textures._GenerateSparseTextureRenderPass(m_Support, 18, 0);
    EXPECT_TRUE(TakeReports().empty());
    PassText::Group group = TakeGroup();
    EXPECT_EQ(group.List(),
              "RenderSceneGraph RenderSG : SparseTexture > SparseColorRenderTarget_0 "
              "SparseDepthRenderTarget_0\n"
              "RenderSceneGraph RenderSG : SparseTexture > BackBuffer BackBuffer\n");
    EXPECT_EQ(group.m_Passes[0].m_Members["ClearColor"], "0 0.5 0 0.5");
    // The text joins the depth clear value "1" and the skip flag "18" that was passed in.
    EXPECT_EQ(group.m_Passes[0].m_Members["ClearZ"] + group.m_Passes[0].m_Members["SkipFlag"], "118");
    // The binding must name the colour target of the first pass, or the textures would be chosen
    // from the wrong data.
    EXPECT_EQ(group.m_Passes[1].m_Bindings["sparseLODMap"], "SparseColorRenderTarget_0");

    textures._GenerateSparseTexturePrepassAlgo(m_Support, 21, 2);
    // This call brings two reports, unlike the one with 0. They are taken here, and the pass is
    // made all the same, with its own skip flag.
    EXPECT_EQ(TakeReports().size(), 2u);
    EXPECT_EQ(TakeGroup().m_Passes[0].m_Members["SkipFlag"], "21");
    EXPECT_TRUE(IsBalanced());
}
