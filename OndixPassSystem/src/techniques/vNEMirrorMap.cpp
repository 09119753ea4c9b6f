/*
 * Renders the scene as the ground plane reflects it into a map that later passes can find in
 * m_Targets.m_MirrorMap. The mirror reuses the normal scene passes: cameras, targets and algorithm
 * switches are changed for the time of the drawing and put back afterwards. m_Map and m_Depth are
 * set by _DeclareTargets and used by the steps after it. A large assembly is drawn over several
 * calls that share the same targets, so what the next call needs is carried over in m_Targets, and
 * the filters wait for the last step.
 */
#include "techniques/vNEMirrorMap.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

#include "factory/vNEAlgorithmDecisions.h"
#include "factory/vNELargeAssembly.h"
#include "generation/vNEPostEffects.h"
#include "generation/vNETargetCopies.h"
#include "scenepasses/vNE3DScene.h"
#include "scenepasses/vNEBackgroundPasses.h"

namespace {

using ECamera = vNEFrameStacks::ECamera;
using ELocation = vNEFrameTargets::ELocation;
using enum vNEAlgoProperties::ELargeAsmStep;

constexpr uint32_t s_MaxBlurIterations = 256;

// Decides whether _Filter runs at all; it must name the same conditions as the steps in
// _FilterView.
bool IsFiltered(const KelRurPlaneEnvData& plane) {
    return plane.m_FireflyFilter != 0 || plane.m_MirrorBlurSize > 0.0f;
}

}  // namespace

// Does nothing when the mirror is switched off, or when the plane is missing, inactive or reflects
// nothing. The switch is also off while the mirrored scene is drawn, so a mirror can't contain
// another one.
void vNEMirrorMap::_GenerateMirrorMap(KelSupport& support, EType technique) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    KelRurPlaneEnvData plane;
    if (!m_Algo.GroundMirror || !environment || environment->GetPlaneData(plane) < 0 || plane.m_Active == 0 ||
        plane.m_Reflection == 0 || plane.m_MirrorCoefficient == 0.0f) {
        return;
    }
    const vNEFBOLocationGuard picking(m_Frame, ELocation::eGPUPicking);
    // Has to stand before _PushMirrorCamera, which overwrites the cameras of the views.
    const vNESavedValue viewCameras(m_State.m_ViewCameras);
    const vNEScope camera = _PushMirrorCamera();

    // A copy from before the drawing, since the scene passes overwrite names in m_Targets.
    vNEFrameTargets targets = m_Targets;
    _DeclareTargets(plane);
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(m_Map, m_Depth, 1);
        // Keeps the resources of a scaled-down mirror apart by name from those of the full-sized
        // frame. A scale of 1 gets no suffix, 0.5 does.
        const vNEScope suffix =
            plane.m_MirrorResolutionScale <= 0.99999f ? m_Resources._PushSuffix("HalfRes") : vNEScope();
        // Undo _ReduceAlgorithms at the end of the block, so the rest of the frame sees its own
        // switches again.
        const vNESavedValue algo(m_Algo);
        const vNESavedValue rtx(m_Frame.m_RTX);
        // The scene passes take the mirror's depth for the frame's.
        m_Targets.m_SceneDepth = m_Depth;
        m_Targets.m_MSAASuffix.clear();
        _ReduceAlgorithms(environment->GetPlaneTextureType() == KelRurPlaneEnvExtendedData::eFacticeCatcher);
        _DrawMirroredScene(support, technique, plane);
        // Filtering an unfinished map would blur its parts again with each step, so a large
        // assembly is filtered in its final step only.
        if (IsFiltered(plane) &&
            (m_Algo.LargeAsmStep == LargeAsmNone || m_Algo.LargeAsmStep == LargeAsmFinal)) {
            _Filter(plane);
        }
    }
    // The depth of a large assembly must survive for the steps that follow; otherwise nobody needs
    // it after this point.
    if (m_Algo.LargeAsmStep == LargeAsmNone) {
        m_Resources.m_Pool.Release(m_Depth);
    }
    // The mirrored scene has declared maps of its own under the names of the frame's.
    targets.m_MirrorMap = m_Map;
    targets.m_LargeAsmMirror = m_Targets.m_LargeAsmMirror;
    m_Targets = std::move(targets);
}

// Gives each view a mirror camera whose father is the camera it had before, then pushes one for
// the current view. The caller holds the returned scope as long as it draws.
vNEScope vNEMirrorMap::_PushMirrorCamera() {
    for (vNEFrameState::vViewCamera& view : m_State.m_ViewCameras) {
        // Pushed only to learn the number of this camera; the scope ends with each round.
        const vNEScope father = m_Stacks._PushCamera(view.m_Type, view.m_Father);
        view = {ECamera::GroundMirror, m_Stacks._GetCurrentCamera()};
    }
    // With single-pass stereo each eye needs a mirrored camera of its own; -1 means that there is
    // none.
    std::array<int32_t, 2> eyes = {-1, -1};
    if ((m_Algo.XRMode & vNEAlgoProperties::XRSLI) != 0 || m_Algo.SinglePassStereo) {
        for (size_t eye = 0; eye < eyes.size(); ++eye) {
            const vNEScope mirrored =
                m_Stacks._PushCamera(ECamera::GroundMirror, m_Stacks.m_StereoCameras[eye]);
            eyes[eye] = m_Stacks._GetCurrentCamera();
        }
    }
    return m_Stacks._PushCamera(ECamera::GroundMirror, -1, eyes[0], eyes[1]);
}

void vNEMirrorMap::_DeclareTargets(const KelRurPlaneEnvData& plane) {
    // In later steps the map already has a name, and drawing goes on in the targets of the first
    // step.
    if (m_Algo.LargeAsmStep != LargeAsmNone && !m_Targets.m_MirrorMap.empty()) {
        m_Map = m_Targets.m_MirrorMap;
        m_Depth = m_Targets.m_LargeAsmMirror.m_OpaqueDepth;
        return;
    }
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(
        m_FrameBuffers._GetColorFormat(static_cast<int32_t>(m_Algo.HDRMode)));
    // A scale of 0.5 halves both sides, so the map has a quarter of the pixels.
    desc.m_Width *= plane.m_MirrorResolutionScale;
    desc.m_Height *= plane.m_MirrorResolutionScale;
    desc.m_SampleCount = 1;
    if (m_Algo.LargeAsmStep != LargeAsmNone) {
        // Targets of a large assembly have to keep their content until the next step.
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    }
    m_Map = m_Resources._AcquireRenderTarget("MirrorMap", desc);
    desc.m_Format = m_Settings.m_DepthFormat;
    // The depth differs from the map only in format, and has no name of its own: the one it is
    // given is kept in m_Depth.
    m_Depth = m_Resources._AcquireRenderTarget({}, desc);
}

// Switches off what the mirror can't show or needn't pay for, such as highlighting, picking,
// shadow maps and ambient occlusion. Works directly on m_Algo and m_RTX, so the caller must have
// saved both.
void vNEMirrorMap::_ReduceAlgorithms(bool isBackgroundTransparent) {
    m_Algo.GroundActivation = false;
    m_Algo.GroundZTestBefore = m_Algo.GroundZTestAfter = false;
    m_Algo.GroundClipping = true;
    m_Algo.GroundMirror = false;
    m_Algo.GroundShadowMode = 0;
    m_Algo.ShadowMaps = false;
    m_Algo.Highlight = m_Algo.PreHighlight = m_Algo.HighlightZMapWithTransparency = false;
    m_Algo.GPUPickingImage = m_Algo.GPUPicking = false;
    m_Algo.SectioningAllowed = false;
    // A reflection turns the winding of triangles around.
    m_Algo.StandardWinding = false;
    m_Algo.MirrorLevel = std::max(m_Algo.MirrorLevel, 1u);
    m_Algo.SensorUpdate = false;
    if (!m_Stacks._IsConicProjection()) {
        m_Algo.ClippingVolAllowed &= ~vNEAlgoProperties::ClippingVolConic;
    }
    m_Algo.BackgroundTransparent = m_Algo.BackgroundTransparent || isBackgroundTransparent;
    m_Algo.MSAASamples = 1;
    m_Algo.PostAAMode = 0;
    m_Algo.TransparencyMode = 1;
    m_Algo.SSAO = m_Algo.VoxelAO = false;
    m_Algo.SSR = m_Algo.SSROnGround = m_Algo.SSROnObjects = false;
    m_Algo.DepthOfField = false;
    m_Algo.OcclusionCulling = false;
    m_Algo.SparseTextureSync = false;
    // Sets the ray tracing state back to its defaults, except for this one switch.
    m_Frame.m_RTX = {.m_TransparentScreenSpaceReflections =
                         m_Frame.m_RTX.m_TransparentScreenSpaceReflections};
    // Must come last, because the required maps depend on the switches changed above.
    vNEAlgorithmDecisions(m_Frame)._ComputeRequiredMaps();
}

void vNEMirrorMap::_DrawMirroredScene(KelSupport& support, EType technique, const KelRurPlaneEnvData& plane) {
    const vNESavedValue inMirror(m_State.m_InMirror, true);
    const vNEScope option = m_Passes._PushGlobalShaderOption("DRAW_MIRROR", 1);
    // A single view that wants more than the background is enough to draw the whole scene. Large
    // assemblies skip this shortcut.
    if (m_Algo.LargeAsmStep == LargeAsmNone &&
        std::ranges::all_of(plane.m_MirrorBackgroundOnly, [](uint32_t on) { return on != 0; })) {
        m_Frame._ForEachView([&] { vNEBackgroundPasses(m_Frame)._GenerateBackground(support); });
        return;
    }
    // From here on only elements that are marked as casting reflections are drawn.
    const vNEScope casters = m_Stacks._PushRequiredSceneGraphFilter(vNEFilter::EType::ReflectionsCaster);
    if (m_Algo.LargeAsmStep == LargeAsmNone) {
        vNE3DScene(m_Frame)._Generate3DScene(support, technique);
    } else {
        _DrawLargeAssembly(support);
    }
}

void vNEMirrorMap::_DrawLargeAssembly(KelSupport& support) {
    vNELargeAssembly assembly(m_Frame);
    vNELargeAsmTargets& targets = m_Targets.m_LargeAsmMirror;
    // Only the first step acquires targets; the later ones find them in m_LargeAsmMirror.
    if (m_Algo.LargeAsmStep == LargeAsmInit) {
        const vNEScope suffix = m_Resources._PushSuffix("_Mirror");
        assembly._AcquireTemporaryTargets(false, true, false, targets);
        // The opaque part goes right into the mirror's own map and depth. Storing the depth here
        // is what lets _DeclareTargets find it again.
        targets.m_OpaqueColor = m_Map;
        targets.m_OpaqueDepth = m_Depth;
    }
    assembly._GenerateLargeAsmTransparency(support, false, false, targets);
}

// Filters view by view, with the map and one temporary target taking turns, and makes sure that
// the result ends up in the map, which is the current target.
void vNEMirrorMap::_Filter(const KelRurPlaneEnvData& plane) {
    const vNETemporaryTarget temporary(
        m_Resources.m_Pool, m_FrameBuffers._DescribeLikeCurrentFBO(
                                m_FrameBuffers._GetColorFormat(static_cast<int32_t>(m_Algo.HDRMode))));
    const uint32_t viewCount = std::max(m_FrameBuffers.GetCurrentFBO().GetMultiviewSliceCount(), 1u);
    bool isInTemporary = false;
    {
        const vNEMultiviewSinglePassGuard singleViews(m_Frame);
        for (uint32_t view = 0; view < viewCount; ++view) {
            // Both stay empty with a single view, so no array options are set for it.
            vNEScope isArray;
            vNEScope slice;
            if (viewCount > 1) {
                isArray = m_Passes._PushGlobalShaderOption("TEXTURE_ARRAY", 1);
                slice = m_Passes._PushGlobalShaderOption("TEXTURE_ARRAY_SLICE", static_cast<uint16_t>(view));
            }
            // The number of passes depends on the plane alone, so each view ends in the same
            // target and the last answer holds for all.
            isInTemporary = _FilterView(plane, temporary.GetName(), view);
        }
    }
    if (isInTemporary) {
        vNETargetCopies(m_Frame)._BlitToCurrentFBO(temporary.GetName());
    }
}

// Returns true when the result lies in the temporary target, that is after an odd number of
// passes. Firefly filter and two blurs make three: map to temporary, back to the map, and to
// temporary again.
bool vNEMirrorMap::_FilterView(const KelRurPlaneEnvData& plane, const std::string& temporary, uint32_t view) {
    const uint32_t samples = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount;
    bool isInTemporary = false;
    const auto apply = [&](vNEPostEffectDesc& desc) {
        // A pass can't read the target it writes, so source and target swap after each one.
        const std::string& source = isInTemporary ? temporary : m_Map;
        const std::string& target = isInTemporary ? m_Map : temporary;
        desc.m_Parameters.SetParamTexture("s_EyeMap", KelString(source), KelRurParameters::s_Constant);
        const vNEScope fbo = m_FrameBuffers._PushFBO(target, {}, samples, view);
        vNEPostEffects(m_Frame)._ApplyPostEffect(desc, true);
        isInTemporary = !isInTemporary;
    };
    if (plane.m_FireflyFilter != 0) {
        vNEPostEffectDesc desc;
        desc.m_MaterialName = "PostEffect_FilterFireFly";
        desc.m_Parameters.SetParamValue("u_Threshold", plane.m_FireflyThreshold, 0);
        desc.m_Parameters.SetParamValue("u_Strength", plane.m_FireflyStrength, 0);
        apply(desc);
    }
    if (plane.m_MirrorBlurSize > 0.0f) {
        vNEPostEffectDesc desc;
        desc.m_MaterialName = "PostEffect_Blur_Poisson_PixelSize";
        desc.m_Parameters.SetParamValue("u_BlurSize", plane.m_MirrorBlurSize, 0);
        if (plane.m_MirrorBlurAlpha != 0) {
            desc.m_Options.emplace_back("ALPHA_MODE");
        }
        // One description serves each round, since apply sets its source texture anew. Zero
        // iterations leave the picture where it was.
        for (uint32_t i = 0; i < std::min(plane.m_MirrorBlurIterations, s_MaxBlurIterations); ++i) {
            apply(desc);
        }
    }
    return isInTemporary;
}
