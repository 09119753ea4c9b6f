/*
 * Builds, one kind of element at a time, the passes that draw the scene, and hands each to
 * m_Passes in drawing order. A method fills a pass with options through vNEScenePassOptions,
 * composes a technique name from winding, culling, view mode and number of targets, then adds the
 * pass. What surrounds it, such as the frame buffer and the pass filter, comes from stacks whose
 * vNEScope objects undo the push when they end, so the extent of a block decides which passes are
 * affected. Some steps lean on earlier ones: the wireframe over the mesh reads the stencil that
 * the edges wrote, and the BVH view needs its map declared first.
 */
#include "scenepasses/vNEScenePasses.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <cctype>

#include "generation/vNEMapDrawing.h"
#include "generation/vNESceneDepthOptions.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassDevice.h"
#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemEffectSets.h"
#include "scenepasses/vNEAuxiliaryMaps.h"
#include "scenepasses/vNEScenePassOptions.h"

using EFilter = vNEFilter::EType;

namespace {

// The effect for the passes here that draw scene elements by a named technique; the techniques
// below are all looked up in it.
constexpr const char* s_Effect = "NESceneEffectEx";

}  // namespace

// Wireframe wins over culling and winding. Otherwise BackFaceCulling 0 and 1 give the plain
// technique, and 2 or more the one without culling: 2 with StandardWinding off gives
// "Volume.CCW.NoBFCull". vNESparseTextures uses the same choice, so a new name here must also suit
// its two passes.
const char* vNEScenePasses::_GetOpaqueTechnique() const {
    if (m_Algo.HasViewMode(eKelViewWireframe)) {
        return "Wireframe";
    }
    if (m_Algo.BackFaceCulling >= 2) {
        return m_Algo.StandardWinding ? "Volume.NoBFCull" : "Volume.CCW.NoBFCull";
    }
    return m_Algo.StandardWinding ? "Volume" : "Volume.CCW";
}

std::string vNEScenePasses::_AddScenePass(vNEPassRenderSceneGraph& pass, std::string technique,
                                          const char* suffix) {
    // The depth options come first because they may extend the technique; the suffix has to end up
    // last in the name that SetEffect gets.
    vNESceneDepthOptions(m_Frame)._ApplyZOnlyOptions(pass, technique);
    technique += suffix;
    pass.SetEffect(s_Effect, technique, "Default");
    m_Passes._AddPass(pass);
    return technique;
}

void vNEScenePasses::_GenerateOpaquePass(KelSupport& support) {
    vNEPassRenderSceneGraph pass;
    vNEScenePassOptions(m_Frame)._SetSceneEffectOptions(pass, support, EFilter::Opaque, true);
    // The full name is kept because the hidden-line pass has to draw with the same technique,
    // depth suffixes included.
    const std::string technique = _AddScenePass(pass, _GetOpaqueTechnique());
    if (m_Algo.HasViewMode(eKelViewHiddenLines | eKelViewByElement)) {
        _GenerateHiddenLinePass(technique);
    }
}

// Gives the depth to solids that only hide what is behind them.
void vNEScenePasses::_GenerateHiddenLinePass(const std::string& technique) {
    // Both scopes last to the end of the method, so the pass runs under the hidden-lines filter
    // and into the current depth target alone. With no colour target, these solids leave nothing
    // visible but their depth.
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eHiddenLines);
    const vNEScope fbo =
        m_FrameBuffers._PushFBO({}, m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget(), 1);
    vNEPassRenderSceneGraph pass;
    // This pass doesn't go through _SetSceneEffectOptions, so the depth encoding is set by hand.
    // It must match that of the other passes, as they share one depth buffer.
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LogDepth", 1);
    }
    pass.AddFilter(EFilter::HRD);
    pass.m_Sort = "StateSort";
    pass.SetEffect(s_Effect, technique, "Default");
    m_Passes._AddPass(pass);
}

void vNEScenePasses::_GenerateSkinPass(KelSupport& support) {
    vNEPassRenderSceneGraph pass;
    vNEScenePassOptions options(m_Frame);
    options._SetSceneEffectOptions(pass, support, EFilter::Skin, true);
    options._SetAntiAliasingOptions(pass);
    std::string technique = "Wireframe";
    if (!m_Algo.HasViewMode(eKelViewWireframe)) {
        technique = m_Algo.StandardWinding ? "Skin" : "Skin.CCW";
        // The values don't mean the same as for solids: here 1 and 2 both ask for culling, while 0
        // and anything above 2 leave it out. With StandardWinding off and a value of 2 the name is
        // "Skin.CCW.BFCull", whereas solids at 2 are drawn without culling.
        if (m_Algo.BackFaceCulling == 1 || m_Algo.BackFaceCulling == 2) {
            technique += ".BFCull";
        }
    }
    _AddScenePass(pass, technique);
}

void vNEScenePasses::_GenerateAlphaTestPass(KelSupport& support) {
    vNEPassRenderSceneGraph pass;
    vNEScenePassOptions(m_Frame)._SetSceneEffectOptions(pass, support, EFilter::AlphaTest, true);
    pass.SetShaderOption("AlphaTest", 1);
    if (m_Algo.HasViewMode(eKelViewWireframe)) {
        _AddScenePass(pass, "Wireframe");
    } else {
        // The suffix for several targets goes through _AddScenePass so that it follows those for
        // the depth: "AlphaTest.CCW", then the depth suffixes, then ".MRT". The wireframe
        // technique above gets no such suffix.
        _AddScenePass(pass, m_Algo.StandardWinding ? "AlphaTest" : "AlphaTest.CCW",
                      m_FrameBuffers._IsMRT() ? ".MRT" : "");
    }
}

void vNEScenePasses::_GenerateEdgePass(KelSupport& support, bool outline) {
    vNEPassRenderSceneGraph pass;
    pass.SetShaderOption("ClippingPlaneShift", 1);
    // Declared empty outside the condition so that the outline filter, once pushed, holds until
    // the pass is added at the end.
    vNEScope filter;
    if (outline) {
        filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eOutlines);
    }
    _SetEdgeTechnique(pass, outline);
    pass.AddFilter(outline ? EFilter::Outline : EFilter::Edge);
    vNEScenePassOptions options(m_Frame);
    options._SetElementOptions(pass, support);
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        pass.SetRequireGPUPicking();
    }
    if (m_Algo.OcclusionCulling) {
        pass.SetRequireOcclusion();
    }
    options._SetDepthOffsetOptions(pass);
    if (m_Algo.LargeAsmStep == 0) {
        // Each pass of edges compares itself with the depth as it is by then.
        const std::string& zMap = vNEAuxiliaryMaps(m_Frame)._DeclareZMapCopy();
        {
            // The copy has a filter of its own, which must end with this block; otherwise the edge
            // pass added below would fall under it too.
            const vNEScope copyFilter = m_Stacks._PushPassFilterType(vNEPassSwitches::eZMap);
            vNETargetCopies(m_Frame)._CopyDepthBufferTo(zMap);
        }
        m_Resources._Bind(pass, zMap, vNEEffectPass::EBinding::RenderTarget, "pzefxZMap");
        pass.SetShaderOption("ZMapAccess", 1);
    }
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("IS_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    m_Passes._AddPass(pass);
}

// Translucent mode takes precedence over the wireframe on the mesh, so its lines never write the
// stencil. For the wireframe on the mesh with several targets the name becomes
// "Edge.WriteStencil.MRT". The stencil is cleared only on the call for edges, hence edges have to
// be generated before outlines.
void vNEScenePasses::_SetEdgeTechnique(vNEPassRenderSceneGraph& pass, bool outline) {
    std::string technique = "Edge";
    pass.m_Sort = "StateSort";
    if (m_Algo.HasViewMode(eKelViewTranslucent)) {
        technique = "LineOnLine";
        pass.m_Sort = "BackToFront";
    } else if (m_Algo.HasViewMode(eKelViewWireframeOnMesh)) {
        // The wireframe is drawn where neither edges nor outlines are, so the outlines add to the stencil.
        if (!outline) {
            m_Passes._ClearStencil(0);
        }
        technique += ".WriteStencil";
    }
    if (m_FrameBuffers._IsMRT()) {
        technique += ".MRT";
    }
    pass.SetEffect(s_Effect, technique, "Default");
}

void vNEScenePasses::_GenerateWireframeOnMesh(KelSupport& support) {
    if (!m_Algo.HasViewMode(eKelViewWireframeOnMesh)) {
        return;
    }
    // Scopes in this method nest on purpose: the temporary target outlives the inner block, since
    // _DrawAlphaMap still reads it, while the frame buffer ends with that block, so that the
    // result is drawn into the scene's targets again.
    const vNEScope triangles = m_Stacks._PushRequiredSceneGraphFilter(EFilter::Triangles);
    const vNETemporaryTarget alphaMap(m_Resources.m_Pool,
                                      m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA8));
    {
        // Lines are tested against the depth that includes transparent elements, which
        // vNETransparency acquires and fills, so that has to be done earlier in the frame.
        const vNEScope fbo = m_FrameBuffers._PushFBO(alphaMap.GetName(), m_Targets.m_ZMapWithTransparency,
                                                     m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount);
        // Alpha starts at 0, so pixels that no line touches add nothing when the map is blended
        // over the scene.
        m_Passes._ClearColor({1, 1, 1, 0});
        vNEPassRenderSceneGraph pass;
        for (const EFilter filter : {EFilter::Transparent, EFilter::Opaque, EFilter::Skin, EFilter::AlphaTest,
                                     EFilter::SparseTexture}) {
            pass.AddFilter(filter);
        }
        std::string technique = "WireframeOnMesh";
        // Either setting selects the technique without polygon offset and moves the surface in the
        // shader instead. With LogDepth alone, FragmentDepthOffsetForLogZ is set as well; with
        // FragmentDepthOffset on, it is not, whatever LogDepth says.
        if (m_Algo.FragmentDepthOffset || m_Algo.LogDepth) {
            technique += ".NoPolyOff";
            pass.SetShaderOption("FragmentDepthOffsetForSurface", 7);
            if (!m_Algo.FragmentDepthOffset) {
                pass.SetShaderOption("FragmentDepthOffsetForLogZ", 1);
            }
        }
        pass.SetEffect(s_Effect, technique, "Default");
        vNEScenePassOptions(m_Frame)._SetAntiAliasingOptions(pass);
        if (m_Algo.LogDepth) {
            pass.SetShaderOption("LogDepth", 1);
        }
        if (m_Algo.OcclusionCulling) {
            pass.SetRequireOcclusion();
        }
        m_Passes._AddPass(pass);
    }
    _DrawAlphaMap(support, alphaMap.GetName());
}

void vNEScenePasses::_DrawAlphaMap(const KelSupport& support, const std::string& map) {
    const vNEScope fbo = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eColorAndDepth);
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_DrawAlphaMap";
    pass.m_InstanceTechnique = "PostProcess";
    pass.SetTexture("s_SourceTex", map);
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("MSAA", 1);
    }
    vNEPassSystemEffectSets::FillViewModesParameters(pass.m_Parameters, pass.m_DataSourceName,
                                                     support.GetLetter()->GetAppearance());
    // The stencil test lets the wireframe through only where it is still 0, that is where
    // _GenerateEdgePass, with its ".WriteStencil" technique, drew neither edges nor outlines.
    pass.SetEffect("NEPostEffectSceneEffect", "PostProcess.AlphaBlend.StencilTestEqualToZero", "Default");
    m_Passes._AddPass(pass);
}

void vNEScenePasses::_GenerateOnTopPasses(KelSupport&) {
    if (!m_Algo.SaveZ) {
        return;
    }
    // Taken before any frame buffer is pushed, as the current one changes while the depth is
    // saved. An empty name means there is no depth to keep, and both the copy and its restoration
    // are skipped.
    const std::string depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    std::string savedDepth;
    const auto draw = [&](EFilter elements) {
        vNEPassRenderSceneGraph pass;
        pass.AddFilter(elements);
        pass.m_Sort = "None";
        m_Passes._AddPass(pass);
    };
    vNETargetCopies copies(m_Frame);
    if (!depth.empty()) {
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eFurtive);
        auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(m_Settings.m_DepthFormat);
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
        savedDepth = m_Resources._AcquireRenderTarget("SaveZ", desc);
        // A frame buffer with the saved depth alone makes it the destination of the blit. It ends
        // with this block, so the draws below go to the scene's targets again.
        const vNEScope fbo = m_FrameBuffers._PushFBO({}, savedDepth, 1);
        copies._BlitToCurrentFBO(depth);
    }
    {
        // This block ends the on-top filter before the next one is pushed. These elements are
        // drawn while the scene's depth is still in place.
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eOnTop);
        draw(EFilter::OnTop);
    }
    // Holds for the clear, the draw and the restoration alike. The clear to the far value keeps
    // the scene from hiding these elements, and it is why the depth had to be saved.
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eFurtive);
    m_Passes._ClearDepth(1.0f);
    draw(EFilter::Furtive);
    if (!depth.empty()) {
        copies._BlitToCurrentFBO(savedDepth);
    }
}

// Has to run before _GenerateDebugBVH, which takes the map from m_Targets. The map is writable
// because the rays write into it, and has one sample even if the current frame buffer has more.
void vNEScenePasses::_DeclareDebugBVHMap(KelSupport&) {
    auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA8);
    desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    desc.m_SampleCount = 1;
    m_Targets.m_DebugBVHMap = m_Resources._AcquireRenderTarget("DebugBVH", desc);
}

void vNEScenePasses::_GenerateDebugBVH(KelSupport&) {
    static constexpr const char* s_Barrier = "Debug BVH Barrier";
    // Two barriers enclose the tracing: this one orders earlier image writes before it, and the
    // one after it makes the traced result visible to the texture reads of _DrawMap.
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess, s_Barrier));

    vNEPassTraceRays pass(m_Targets.m_AccelerationStructure, m_Algo.RayTracingShaders);
    pass.m_MaterialName = m_Targets.m_DebugBVHPass;
    pass.m_InstanceTechnique = "Default";
    pass.m_RaytraceOutput = m_Targets.m_DebugBVHMap;
    pass.m_PushMaterials = m_Algo.RayTracingShaders;
    pass.m_Dump = m_Targets.m_DebugBVHFlag;
    // The pass name in capitals serves as a shader option, so "Depth" would set DEPTH to 1. The
    // letter is taken as unsigned char because toupper is undefined for negative values.
    if (std::string option = m_Targets.m_DebugBVHPass; !option.empty()) {
        std::ranges::transform(option, option.begin(),
                               [](unsigned char letter) { return static_cast<char>(std::toupper(letter)); });
        pass.SetShaderOption(option, 1);
    }
    pass.SetTexture("DebugMap", m_Targets.m_DebugBVHMap);
    m_Passes._AddPass(pass);

    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::TextureFetch, s_Barrier));
    vNEMapDrawing(m_Frame)._DrawMap(m_Targets.m_DebugBVHMap, vNEMapDrawing::eAlpha);
}

void vNEScenePasses::_GenerateProfilingPass(KelSupport&) {
    vNEPassProfiling pass;
    pass.m_FontAtlas = m_Resources._DeclareTextureFile("fontAtlas", "fontAtlas.dds", false);
    m_Passes._AddPass(pass);
}
