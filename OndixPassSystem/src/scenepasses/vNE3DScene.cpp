/*
 * Puts the passes of a 3D scene in order, from clipping and background through solids, ground,
 * occlusion, edges and reflections to transparency and overlays. The raster mode decides how much
 * of this runs: ray traced only, rasterized only, or both, where a filter keeps the ray traced
 * elements out of the raster passes. That filter lives in m_WithoutRayTraced because it spans
 * several steps, with a gap for the edges. Auxiliary maps are attached to the current frame buffer
 * early and detached one by one after their last writer, so moving a pass across a detach changes
 * which maps it writes.
 */
#include "scenepasses/vNE3DScene.h"

#include "generation/vNETargetCopies.h"
#include "model/vNEPassDevice.h"
#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEAuxiliaryMaps.h"
#include "scenepasses/vNEBackgroundPasses.h"
#include "scenepasses/vNECappingPasses.h"
#include "scenepasses/vNEClippingPasses.h"
#include "scenepasses/vNECustomPasses.h"
#include "scenepasses/vNEGBufferPasses.h"
#include "scenepasses/vNERayTracedScene.h"
#include "scenepasses/vNEScenePasses.h"
#include "scenepasses/vNESparseTextures.h"
#include "scenepasses/vNETransparency.h"
#include "techniques/vNEAmbientOcclusion.h"
#include "techniques/vNECustomPostEffects.h"
#include "techniques/vNEGroundPasses.h"
#include "techniques/vNEHashGridAO.h"
#include "techniques/vNEHashGridResources.h"
#include "techniques/vNEMirrorMap.h"
#include "techniques/vNERayTracedReflections.h"
#include "techniques/vNERayTracedSSR.h"
#include "techniques/vNEScreenSpaceReflections.h"
#include "techniques/vNESkyEffects.h"
#include "techniques/vNEVoxelAOPasses.h"

using vTechnique = vNEPassSystemFactory::vTechnique;

namespace {

// Compared with m_Algo.RasterMode, so the order of the values matters. In the hybrid mode the ray
// tracer's result is drawn first and the raster passes add the rest.
enum ERasterMode : uint32_t { eRayTracedOnly, eHybrid, eRasterOnly };

}  // namespace

// Runs the steps in a fixed order, since they share the frame buffer, the map names in m_Targets
// and the filter stack. There are two early ways out: ray traced only, and the debug view without
// ray tracing shaders.
void vNE3DScene::_Generate3DScene(KelSupport& support, vTechnique::EType technique) {
    const bool dynamic = technique != vTechnique::eStatic;
    // That of the group before.
    _GetOcclusionDepth().clear();
    // The maps are made and detached before the ray tracer's result is drawn, so that this draw
    // can't write into them.
    if (m_Algo.RasterMode == eRayTracedOnly) {
        _GenerateEmptyMaps(support);
        vNERayTracedScene(m_Frame)._DrawRayTracingResultInScene(support, dynamic);
        return;
    }
    vNEClippingPasses(m_Frame)._GenerateSectionAndClipping();
    vNEMirrorMap(m_Frame)._GenerateMirrorMap(support, technique);
    _GenerateBackground(support);
    _GenerateAuxiliaryMaps(support);
    // Without the ray tracing shaders the debug view takes the place of the rest of the scene.
    // With them it is added at the end, after the overlays. The hybrid filter hasn't been pushed
    // yet, so returning here leaves none behind.
    if (m_Algo.DebugBVH && !m_Algo.RayTracingShaders) {
        _GenerateDebugBVH(support);
        return;
    }
    _GenerateRayTracedMaps(support, dynamic);
    _GenerateRayTracedElements(support, dynamic);
    _GenerateSolids(support);
    _GenerateGroundAndOcclusion(support, dynamic);
    _GenerateEdges(support);
    _GenerateReflections(support, dynamic);
    _GenerateTransparency(support);
    _GenerateOverlays(support, technique);
    if (m_Algo.DebugBVH) {
        _GenerateDebugBVH(support);
    }
}

// The ray tracer writes none of the maps that effects read: they find a scene at rest.
void vNE3DScene::_GenerateEmptyMaps(KelSupport& support) {
    vNEAuxiliaryMaps maps(m_Frame);
    if (m_Algo.RequiredMaps[vNERequiredMap::MotionVectorMap]) {
        maps._GenerateMotionVectorMap(support);
        // Generating the map also attaches it, so it has to be detached again to keep its cleared
        // content.
        _DetachMap(vNERequiredMap::MotionVectorMap);
    }
    if (m_Algo.RequiredMaps[vNERequiredMap::NormalMap]) {
        maps._GenerateNormalMap(support);
        _DetachMap(vNERequiredMap::NormalMap);
    }
}

// Gives the frame buffer a depth target if it has none, because the clear and the later depth
// tests need one. The motion vector map is attached before the background is drawn, the other maps
// after it, so the background meets just this one.
void vNE3DScene::_GenerateBackground(KelSupport& support) {
    if (m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget().empty()) {
        m_FrameBuffers._SetZBuffer("Auto");
    }
    m_Passes._ClearDepth(1.0f);
    vNEAuxiliaryMaps(m_Frame)._GenerateMotionVectorMap(support);
    // Once per view, because the background passes choose the slice they clear and draw from the
    // view in m_State.
    m_Frame._ForEachView([&] { vNEBackgroundPasses(m_Frame)._GenerateBackground(support); });
    // Comes after the background, whose passes clear the depth themselves and would wipe out an
    // earlier prepass.
    if (m_Algo.GroundZPrepass == 1) {
        vNEGroundPasses(m_Frame)._GenerateGroundZPrepass();
    }
}

void vNE3DScene::_GenerateAuxiliaryMaps(KelSupport& support) {
    vNEAuxiliaryMaps maps(m_Frame);
    maps._GenerateNormalMap(support);
    vNESkyEffects(m_Frame)._GenerateIBLReflexionMap(support);
    maps._GenerateF0RoughnessMap(support);
    maps._GenerateUVMap(support);
    maps._GenerateGPUPickingMap(support);
    // Just declared here. Passes over solids that come before the clear in _GenerateSolids already
    // write into this buffer, so it has to exist by now.
    maps._DeclareGPUSectionProfileData();
}

// The depth prepass and the surface buffers come first. For occlusion and reflections alike, the
// resources are declared before the passes that are generated for them.
void vNE3DScene::_GenerateRayTracedMaps(KelSupport& support, bool dynamic) {
    vNEGBufferPasses surfaces(m_Frame);
    surfaces._GenerateZPrepass(support);
    surfaces._GenerateRTGBuffer(support);
    surfaces._GenerateRTGBufferTransparent(support);
    vNEHashGridResources(m_Frame)._DeclareHRTAOResources(support, dynamic);
    vNEHashGridAO(m_Frame)._GenerateHRTAO(support, dynamic);
    vNERayTracedReflections reflections(m_Frame);
    reflections._DeclareReflectionsOutput(support);
    reflections._GenerateRTReflectionsRaygen(support, dynamic);
}

// Draws the ground early in the hybrid mode and for hidden lines. _GenerateGroundAndOcclusion
// tests for the opposite case, so the ground is drawn in one of the two places: a raster-only
// scene without hidden lines gets it there, after the solids.
void vNE3DScene::_GenerateRayTracedElements(KelSupport& support, bool dynamic) {
    const bool isHybrid = m_Algo.RasterMode == eHybrid;
    if (isHybrid || m_Algo.HasViewMode(eKelViewHiddenLines)) {
        vNEGroundPasses(m_Frame)._GenerateGround(support);
    }
    if (isHybrid) {
        vNERayTracedScene(m_Frame)._DrawRayTracingResultInScene(support, dynamic);
        // Kept in a member because the filter must outlive this method: it holds for the solids
        // and the ground step until _GenerateEdges ends it.
        m_WithoutRayTraced = m_Stacks._PushRequiredSceneGraphFilter(vNEFilter::EType::NoRayTracing);
    }
}

void vNE3DScene::_GenerateSolids(KelSupport& support) {
    vNEAuxiliaryMaps maps(m_Frame);
    maps._GenerateCappingMaps();
    // Passes since the declaration may have left points in the buffer. They are dropped here,
    // before the solids below write theirs.
    maps._ClearGPUSectionProfileData();
    vNECustomPasses customPasses(m_Frame);
    vNEScenePasses scene(m_Frame);
    if (m_Algo.SparseTextures) {
        _GenerateSparseTexturePrepass(support);
    }
    customPasses._InjectCustomPasses(support, vNECustomPasses::eBeforeOpaque);
    _GenerateOpaqueElements(support);
    // Second half of the sparse texture work, with the same switch and index as the prepass. The
    // opaque elements are drawn between the two.
    if (m_Algo.SparseTextures) {
        vNESparseTextures(m_Frame)._GenerateSparseTextureRenderPass(
            support, static_cast<uint32_t>(vNEPassSwitches::eSparsePrepass0), 0);
    }
    scene._GenerateSkinPass(support);
    customPasses._InjectCustomPasses(support, vNECustomPasses::eBeforeAlphaTest);
    scene._GenerateAlphaTestPass(support);
    // The alpha test pass was the last to write texture coordinates, so the capping and all later
    // passes run without this map.
    _DetachMap(vNERequiredMap::UVMap);
    vNECappingPasses(m_Frame)._GenerateCappingPostProcess();
}

void vNE3DScene::_GenerateSparseTexturePrepass(KelSupport& support) {
    vNESparseTextures(m_Frame)._GenerateSparseTexturePrepassAlgo(
        support, static_cast<uint32_t>(vNEPassSwitches::eSparsePrepass0), 0);
    if (m_Algo.SparseTextureSync) {
        // The sync runs under the same switch as the prepass, so it is skipped whenever the
        // prepass is. The scope ends with this block and covers no other pass.
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eSparsePrepass0);
        vNEPassSyncSparseData pass;
        pass.m_SparseComputedMipmapData = m_Targets.m_SparseColor[0];
        m_Passes._AddPass(pass);
    }
}

// With multicolour capping in quality mode the opaque pass is generated twice, under two switches,
// so that the choice is left to the time of drawing. Otherwise one pass serves both cases.
void vNE3DScene::_GenerateOpaqueElements(KelSupport& support) {
    vNEScenePasses scene(m_Frame);
    if (!m_Algo.MultiColorCapping || !m_Algo.MultiColorCappingQuality) {
        scene._GenerateOpaquePass(support);
        return;
    }
    // The viewpoint runs one of the two: the second while nothing is cut.
    {
        // Marks the pass as the capping variant while it is generated. The block ends the value
        // and the filter before the plain variant begins; otherwise the second filter would be
        // nested in the first.
        const vNESavedValue cappingPass(m_State.m_MultiColorCappingPass, true);
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eCappedScene);
        scene._GenerateOpaquePass(support);
    }
    // Makes the plain variant look like a scene without capping. The setting returns on leaving
    // the method, as the capping post process that follows still belongs to a scene with capping.
    const vNESavedValue capping(m_Algo.MultiColorCapping, false);
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::ePlainScene);
    scene._GenerateOpaquePass(support);
}

void vNE3DScene::_GenerateGroundAndOcclusion(KelSupport& support, bool dynamic) {
    vNEGroundPasses ground(m_Frame);
    if (m_Algo.RasterMode == eRasterOnly && !m_Algo.HasViewMode(eKelViewHiddenLines)) {
        ground._GenerateGround(support);
    }
    // The ground above can still write normals. Occlusion comes next, and a map can't be read as a
    // texture while it is attached for writing.
    _DetachMap(vNERequiredMap::NormalMap);
    // This grid is drawn before the occlusion passes. The one for GroundZTestAfter follows in
    // _GenerateOverlays, after transparency, with its own switch and filter.
    if (m_Algo.GroundZTestBefore) {
        ground._GenerateGroundZPass(support, static_cast<uint32_t>(vNEPassSwitches::eGrid),
                                    vNEFilter::EType::Grid);
    }
    m_Frame._ForEachView([&] { vNEAmbientOcclusion(m_Frame)._GenerateSSAO(support, dynamic); });
    m_Frame._ForEachView([&] { vNEVoxelAOPasses(m_Frame)._GenerateVoxelAO(support, dynamic); });
}

void vNE3DScene::_GenerateEdges(KelSupport& support) {
    // Injected while the hybrid filter still holds, so these passes leave out ray traced elements
    // just as the solids did.
    vNECustomPasses(m_Frame)._InjectCustomPasses(support, vNECustomPasses::eBeforeEdges);
    // The ray tracer draws no edges, so all elements get theirs here.
    m_WithoutRayTraced.End();
    vNEScenePasses scene(m_Frame);
    scene._GenerateEdgePass(support, false);
    scene._GenerateEdgePass(support, true);
    // Back in force for the reflections and transparency. _GenerateTransparency ends it.
    if (m_Algo.RasterMode == eHybrid) {
        m_WithoutRayTraced = m_Stacks._PushRequiredSceneGraphFilter(vNEFilter::EType::NoRayTracing);
    }
    // Taken before transparency, so the copy holds the depth of the solids, ground and edges.
    if (m_Algo.OcclusionCulling) {
        _CopyDepthForOcclusion();
    }
}

// The inner right eye counts as right. The mono view and all other eyes share the left slot.
bool vNE3DScene::_IsRightEye() const {
    return m_State.m_Eye == vNEFrameState::eRight || m_State.m_Eye == vNEFrameState::eInnerRight;
}

std::string& vNE3DScene::_GetOcclusionDepth() {
    // The bool serves as an index: 0 for left or mono, 1 for right. Clearing the name for one eye
    // therefore leaves that of the other.
    return m_Targets.m_OcclusionDepth[_IsRightEye()];
}

// Copies the scene depth into a target with one sample, even if the scene has several. Each eye
// has its own target name, so the right eye doesn't overwrite the depth of the left one.
void vNE3DScene::_CopyDepthForOcclusion() {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(m_Settings.m_DepthFormat);
    desc.m_SampleCount = 1;
    std::string& target = _GetOcclusionDepth();
    target = m_Resources._AcquireRenderTarget(_IsRightEye() ? "OcclusionZMap_Right" : "OcclusionZMap", desc);
    // The copy becomes the depth target of a frame buffer without colour. The scope brings the
    // scene's frame buffer back on return.
    const vNEScope fbo = m_FrameBuffers._PushFBO({}, target, 1);
    vNETargetCopies(m_Frame)._BlitToCurrentFBO(m_Algo.MSAASamples > 1 ? m_Targets.m_SceneDepthMSAA
                                                                      : m_Targets.m_SceneDepth);
}

// The two kinds of reflection run once per view, the sky scattering a single time after them.
void vNE3DScene::_GenerateReflections(KelSupport& support, bool dynamic) {
    m_Frame._ForEachView([&] { vNEScreenSpaceReflections(m_Frame)._GenerateSSR(support, dynamic); });
    m_Frame._ForEachView([&] { vNERayTracedSSR(m_Frame)._GenerateRTXSSR(support, dynamic); });
    vNESkyEffects(m_Frame)._GenerateSkyScattering(support);
}

void vNE3DScene::_GenerateTransparency(KelSupport& support) {
    vNECustomPasses customPasses(m_Frame);
    customPasses._InjectCustomPasses(support, vNECustomPasses::eBeforeTransparency);
    vNETransparency(m_Frame)._GenerateTransparency(support);
    customPasses._InjectCustomPasses(support, vNECustomPasses::eAfterTransparency);
    // Ends after both injection points, so custom passes on either side of transparency are
    // filtered too, while the overlays see all elements again. In raster-only mode no filter was
    // pushed and this ends an empty scope.
    m_WithoutRayTraced.End();
}

void vNE3DScene::_GenerateOverlays(KelSupport& support, vTechnique::EType technique) {
    vNECappingPasses others(m_Frame);
    vNEScenePasses(m_Frame)._GenerateWireframeOnMesh(support);
    others._GenerateGPUSectionProfile(support);
    _DetachMap(vNERequiredMap::F0RoughnessMap);
    _DetachMap(vNERequiredMap::IBLReflexionMap);
    _DetachMap(vNERequiredMap::GPUPickingMap);
    if (m_Frame.m_RTX.m_TransparentScreenSpaceReflections) {
        vNERayTracedSSR reflections(m_Frame);
        // The rays have to be traced before their result is drawn. Both calls are marked as the
        // transparent variant, which has an output of its own.
        reflections._GenerateRTSSRRaygen(support, true);
        reflections._GenerateSSRRTDraw(m_Targets.m_Reflections.m_TransparentOutput, true);
    }
    if (m_Algo.GroundZTestAfter) {
        vNEGroundPasses(m_Frame)._GenerateGroundZPass(support,
                                                      static_cast<uint32_t>(vNEPassSwitches::eGridOverlay),
                                                      vNEFilter::EType::GroundGridOverload);
    }
    others._GenerateOtherPass(support);
    if (m_Algo.GPUPicking) {
        others._GenerateGPUPickingReadback(support, technique);
    }
    // Stays attached longest, so the wireframe and the other elements can still write motion. The
    // custom passes and post effects after it find the map finished.
    _DetachMap(vNERequiredMap::MotionVectorMap);
    vNECustomPasses(m_Frame)._InjectCustomPasses(support, vNECustomPasses::eAfterScene);
    vNECustomPostEffects(m_Frame)._ApplySceneCustomPostEffects(0);
}

void vNE3DScene::_GenerateDebugBVH(KelSupport& support) {
    vNEScenePasses scene(m_Frame);
    scene._DeclareDebugBVHMap(support);
    scene._GenerateDebugBVH(support);
}

// No more passes write it. The map and its output have the same number.
void vNE3DScene::_DetachMap(vNERequiredMap::EType map) {
    if (m_Algo.RequiredMaps[map]) {
        m_FrameBuffers.m_Stack.DetachColorBuffer(map);
    }
}
