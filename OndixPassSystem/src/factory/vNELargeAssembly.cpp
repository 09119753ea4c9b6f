/*
 * Draws an assembly in portions: an initial step acquires shared targets and draws the background,
 * draw steps accumulate solids, transparent elements and the others, and a final step composes the
 * layers and copies the result to the output. The steps are separate pass groups linked through
 * the names in m_Targets.m_LargeAsm, so the initial one has to come first. Each group starts by
 * deciding m_Algo anew, and the methods below read the step, the sample count and the effects from
 * it. A separate composition mode shows four layers side by side, each in a quarter of the
 * viewport.
 */
#include "factory/vNELargeAssembly.h"

#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/l_KelSupport.h>

#include "factory/vNEAlgorithmDecisions.h"
#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEAuxiliaryMaps.h"
#include "scenepasses/vNEBackgroundPasses.h"
#include "scenepasses/vNECappingPasses.h"
#include "scenepasses/vNEScenePasses.h"
#include "techniques/vNEAmbientOcclusion.h"
#include "techniques/vNEBloom.h"
#include "techniques/vNEColorProcessing.h"
#include "techniques/vNECustomPostEffects.h"
#include "techniques/vNEDepthOfField.h"
#include "techniques/vNEExposure.h"
#include "techniques/vNEGroundPasses.h"
#include "techniques/vNELighting.h"
#include "techniques/vNEMirrorMap.h"
#include "techniques/vNEProceduralIBL.h"
#include "techniques/vNEShadowMaps.h"

using EFilter = vNEFilter::EType;
using ELocation = vNEFrameTargets::ELocation;
using EStep = vNEAlgoProperties::ELargeAsmStep;
using enum vNEAlgoProperties::ELargeAsmStep;
using vTechnique = vNEPassSystemFactory::vTechnique;

namespace {

// The elements that are neither solids nor transparent then have their place in the depth of the solids,
// else they lie over the picture.
bool IsAllZMode(const KelSupport& support) {
    return KelGetAllZBufferElementMode() != 0 &&
           support.GetLetter()->IsAlgoActivated(KelRurAlgo::eNoAllZMode) == 0;
}

EStep GetStep(vTechnique::EType technique) {
    switch (technique) {
        case vTechnique::eLargeAsmInit:
            return LargeAsmInit;
        case vTechnique::eLargeAsmDraw:
            return LargeAsmDraw;
        case vTechnique::eLargeAsmFinal:
            return LargeAsmFinal;
        default:
            // Any other technique counts as none, and _GenerateLargeAsmTechnique then opens no
            // group.
            return LargeAsmNone;
    }
}

}  // namespace

void vNELargeAssembly::_DecideAlgorithms(KelSupport& support, EStep step) {
    // The general decisions have to come first, or they would overwrite the settings below. The
    // last argument says that there are no passes for ray-traced effects, so what these would
    // replace is chosen; of that, SSR is ruled out again below.
    vNEAlgorithmDecisions(m_Frame)._ComputeAlgoProperties(support, false, false);
    m_Algo.LargeAsmStep = step;
    m_Algo.Background = true;  // the host's ray tracer draws none here
    m_Algo.ShadowMaps = false;
    m_Algo.FragmentDepthOffset = false;
    m_Algo.ZPrepass = false;
    m_Algo.ZFightRemoval = false;
    m_Algo.MultiColorCapping = false;
    m_Algo.SectioningAllowed = false;
    m_Algo.ClippingVolAllowed &= ~vNEAlgoProperties::ClippingVolConic;
    m_Algo.SSR = false;
    m_Algo.GPUSectionProfile = 0;
    if (step == LargeAsmComposition) {
        m_Algo.RequiredMaps.reset();
        m_Algo.Decals = false;  // they need these maps
        m_Algo.GroundShadowMode = 0;
        m_Algo.GroundMirror = false;
        m_Algo.SSAO = false;
        m_Algo.DepthOfField = false;
        m_Algo.Bloom = false;
        m_Algo.HDRMode = 0;
    } else {
        // Effects can't look at a depth that is still being accumulated.
        m_Algo.RequiredMaps.reset(vNERequiredMap::ZMapAccess).reset(vNERequiredMap::ZMapCopy);
        // There is no map for picking: it would be that of the last portion.
        m_Algo.RequiredMaps.reset(vNERequiredMap::GPUPickingMap);
    }
}

void vNELargeAssembly::_GenerateLargeAsmTechnique(vTechnique::EType technique, KelSupport& support) {
    const EStep step = GetStep(technique);
    _DecideAlgorithms(support, step);
    // A technique without a step still leaves m_Algo decided, but opens no pass group.
    if (step == LargeAsmNone) {
        return;
    }
    m_Passes._BeginPassGroup(vNEPassSystemFactory::GetTechniqueName(technique));
    if (step == LargeAsmInit) {
        // All steps draw into targets of the viewport's size, the last one shows them.
        vNEAuxiliaryMaps(m_Frame)._BeginViewportRendering(vNEFrameState::eViewportBuffers);
        _Init(support);
    }
    _GenerateLargeAsmTransparency(support, true, true, m_Targets.m_LargeAsm);
    if (step == LargeAsmFinal) {
        vNEMapDrawing(m_Frame)._BlitColorAndDepth();
    }
    m_Passes._EndPassGroup();
}

void vNELargeAssembly::_Init(KelSupport& support) {
    vNELargeAsmTargets& targets = m_Targets.m_LargeAsm;
    {
        // The suffix applies only to the names acquired in this block; the maps below are
        // generated without it.
        const vNEScope suffix = m_Resources._PushSuffix(m_Targets.m_MSAASuffix);
        _AcquireTemporaryTargets(true, true, !IsAllZMode(support), targets);
    }
    const vNEScope fbo =
        m_FrameBuffers._PushFBO(targets.m_OpaqueColor, targets.m_OpaqueDepth, m_Algo.MSAASamples);
    vNEAuxiliaryMaps maps(m_Frame);
    maps._GenerateNormalMap(support);
    maps._GenerateUVMap(support);
    // Asks the target itself, not m_Algo: two samples or more go to the MSAA name, one to the
    // plain one.
    const bool isMultisampled = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount >= 2;
    (isMultisampled ? m_Targets.m_SceneDepthMSAA : m_Targets.m_SceneDepth) = targets.m_OpaqueDepth;
    vNELighting(m_Frame)._DeclareIBLTextures(support);
    vNEProceduralIBL(m_Frame)._GenerateProceduralIBL(support);
}

void vNELargeAssembly::_AcquireTemporaryTargets(bool opaque, bool transparent, bool other,
                                                vNELargeAsmTargets& targets) {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(
        m_FrameBuffers._GetColorFormat(static_cast<int32_t>(m_Algo.HDRMode)));
    // A size given as a share of the parent becomes the full size: 0.5, for instance, becomes 1.0.
    if (desc.m_SizeMode == vNEPassSystemTextureDesc::ScaleParent) {
        desc.m_Width = desc.m_Height = 1.0f;
    }
    desc.m_SampleCount = m_Algo.MSAASamples;
    // The targets are filled in one group and read in later ones, so their contents must outlast
    // the group.
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    // A target that isn't asked for keeps the name it had. The lambda reads desc when it is
    // called, so the format has to be set before each use.
    const auto acquire = [&](bool isAsked, const char* name, std::string& target) {
        if (isAsked) {
            target = m_Resources._AcquireRenderTarget(name, desc);
        }
    };
    const auto clear = [&](const std::string& color, const std::string& depth) {
        const vNEScope fbo = m_FrameBuffers._PushFBO(color, depth, desc.m_SampleCount);
        m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0);
    };

    acquire(opaque, "OpaqueColor", targets.m_OpaqueColor);
    acquire(transparent, "TranspColor", targets.m_TranspColor);
    acquire(other, "OtherColor", targets.m_OtherColor);
    if (other) {
        clear(targets.m_OtherColor, {});
    }
    // Only now may the format change: the color targets above were acquired with the other one.
    desc.m_Format = m_Settings.m_DepthFormat;
    acquire(opaque, "OpaqueDepth", targets.m_OpaqueDepth);
    acquire(transparent, "TranspDepth", targets.m_TranspDepth);
    // Cleared once both its targets exist. The opaque pair gets no clear here; the background is
    // drawn into it in the initial step.
    if (transparent) {
        clear(targets.m_TranspColor, targets.m_TranspDepth);
    }
}

void vNELargeAssembly::_GenerateLargeAsmTransparency(KelSupport& support, bool withShadows, bool withEffects,
                                                     vNELargeAsmTargets& targets) {
    const uint32_t step = m_Algo.LargeAsmStep;
    const uint32_t samples = m_Algo.MSAASamples;
    // Portions add to the same transparent layer. A clear here would lose the earlier ones, so
    // that is left to _AcquireTemporaryTargets.
    if (step == LargeAsmDraw) {
        {
            const vNEScope fbo =
                m_FrameBuffers._PushFBO(targets.m_TranspColor, targets.m_TranspDepth, samples);
            _DrawTransparentElements(support);
        }
        if (!IsAllZMode(support) && !targets.m_OtherColor.empty()) {
            const vNEScope fbo = m_FrameBuffers._PushFBO(targets.m_OtherColor, {}, samples);
            vNECappingPasses(m_Frame)._GenerateOtherPass(support);
        }
    }

    // Current for everything below except the copy to the output, hence a named scope that can be
    // ended early.
    vNEScope fbo = m_FrameBuffers._PushFBO(targets.m_OpaqueColor, targets.m_OpaqueDepth, samples);
    if (step == LargeAsmInit) {
        vNEBackgroundPasses(m_Frame)._GenerateBackground(support);
    }
    if (withShadows) {
        vNEMirrorMap(m_Frame)._GenerateMirrorMap(support, vTechnique::eStatic);
        // At most one of the three flags is set: the initial step passes true, false, false, the
        // final one false, false, true.
        vNEShadowMaps(m_Frame)._GenerateShadowMaps(support, step == LargeAsmInit, step == LargeAsmDraw,
                                                   step == LargeAsmFinal);
    }
    if (step == LargeAsmDraw) {
        _DrawScene(support, withEffects);
    } else if (step == LargeAsmFinal) {
        _ComposeLayers(support, withShadows, withEffects, targets);
        // Makes the FBO from before this method current again; _CopyToOutput looks there for the
        // targets to copy to.
        fbo.End();
        _CopyToOutput(targets);
    }
}

void vNELargeAssembly::_DrawScene(KelSupport& support, bool withEffects) {
    {
        // The guards end with this block, so they cover the solids but not the edges and other
        // elements drawn after them.
        const vNEFBOLocationGuard normal(m_Frame, ELocation::eNormal);
        const vNEFBOLocationGuard uv(m_Frame, ELocation::eUV);
        const vNEFBOLocationGuard position(m_Frame, ELocation::eWorldPosition);
        const vNERequiredMaps& maps = m_Algo.RequiredMaps;
        if (withEffects && (maps[vNERequiredMap::NormalMap] || maps[vNERequiredMap::NormalMapHDR])) {
            m_FrameBuffers._AttachColorBufferAt(ELocation::eNormal);
        }
        if (withEffects && maps[vNERequiredMap::UVMap]) {
            m_FrameBuffers._AttachColorBufferAt(ELocation::eUV);
        }
        if (withEffects && maps[vNERequiredMap::WorldPosMap]) {
            m_FrameBuffers._AttachColorBufferAt(ELocation::eWorldPosition);
        }
        _DrawSolids(support);
    }
    vNEScenePasses(m_Frame)._GenerateEdgePass(support, false);
    // In this mode the elements go into the opaque targets here; otherwise
    // _GenerateLargeAsmTransparency has already put them into their own layer. The two conditions
    // must stay opposite, or the elements would be drawn twice.
    if (IsAllZMode(support)) {
        vNECappingPasses(m_Frame)._GenerateOtherPass(support);
    }
}

void vNELargeAssembly::_DrawSolids(KelSupport& support) {
    vNEScenePasses passes(m_Frame);
    passes._GenerateOpaquePass(support);
    passes._GenerateSkinPass(support);
    passes._GenerateAlphaTestPass(support);
}

void vNELargeAssembly::_DrawTransparentElements(KelSupport& support) {
    vNEPassRenderSceneGraph pass;
    pass.AddFilter(EFilter::Transparent);
    pass.AddFilter(EFilter::TransparentEdge);
    pass.SetEffect("NESceneEffectEx", "TransparLargeAsm", "Default");
    // Blending depends on the order: nearer surfaces have to come after those behind them.
    pass.m_Sort = "BackToFront";
    vNELighting(m_Frame)._SetLightingOptions(pass, support, false);
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("IS_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    m_Passes._AddPass(pass);
}

void vNELargeAssembly::_DrawGround(KelSupport& support) {
    vNEGroundPasses ground(m_Frame);
    ground._GenerateGround(support);
    if (m_Algo.GroundZTestBefore) {
        ground._GenerateGroundZPass(support, static_cast<uint32_t>(vNEPassSwitches::eGrid), EFilter::Grid);
    }
}

// Starts from the accumulated solids and adds the ground, ambient occlusion, the transparent layer
// and the other elements, in this order; the effects come last so that they work on the composed
// picture. The caller must have made the opaque targets current.
void vNELargeAssembly::_ComposeLayers(KelSupport& support, bool withShadows, bool withEffects,
                                      const vNELargeAsmTargets& targets) {
    if (withShadows) {
        _DrawGround(support);
    }
    if (withEffects) {
        vNEAmbientOcclusion(m_Frame)._GenerateSSAO(support, false);
    }
    vNEPassRenderFullscreen transparent;
    transparent.m_MaterialName = "PostEffect_DrawMapWithDepth_Transpar";
    transparent.AddInput(targets.m_TranspColor);
    transparent.AddInput(targets.m_TranspDepth);
    if (m_Algo.MSAASamples > 1) {
        transparent.SetShaderOption("MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    m_Passes._AddPass(transparent);
    if (!IsAllZMode(support) && !targets.m_OtherColor.empty()) {
        vNEMapDrawing(m_Frame)._DrawMap(targets.m_OtherColor, vNEMapDrawing::eAlpha);
    }
    if (withEffects) {
        _ApplyEffects(support, targets.m_OpaqueColor);
    }
}

void vNELargeAssembly::_ApplyEffects(KelSupport& support, const std::string& picture) {
    vNECustomPostEffects customEffects(m_Frame);
    // The custom effects come in two batches: 0 before depth of field, exposure and bloom, 1 after
    // color processing.
    customEffects._ApplySceneCustomPostEffects(0);
    vNEDepthOfField(m_Frame)._GenerateDepthOfField(support);
    vNEExposure(m_Frame)._GenerateExposure(support);
    vNEBloom(m_Frame)._GenerateBloom(support);
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    if (m_Algo.ColorProcessing && environment && environment->GetData()) {
        // The pass reads the picture that is also the current color target, so what was written to
        // it before must first be made visible to texture reads.
        m_Passes._AddTextureBarrier("ToneMapper Barrier");
        vNEPassRenderFullscreen pass;
        vNEColorProcessing(m_Frame)._SetupColorProcessing(*environment->GetData(), picture, pass);
        if (m_Algo.MSAASamples > 1) {
            pass.SetShaderOption("MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
        }
        m_Passes._AddPass(pass);
    }
    customEffects._ApplySceneCustomPostEffects(1);
}

void vNELargeAssembly::_CopyToOutput(const vNELargeAsmTargets& targets) {
    const std::string color = m_FrameBuffers._GetColorBufferName(0);
    const std::string depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    vNETargetCopies copies(m_Frame);
    // An empty name means that the output has no such target. Equal names mean that the layer is
    // itself the output, and nothing has to be copied.
    if (!color.empty() && color != targets.m_OpaqueColor) {
        copies._BlitToCurrentFBO(targets.m_OpaqueColor);
    }
    if (!depth.empty() && depth != targets.m_OpaqueDepth) {
        copies._BlitToCurrentFBO(targets.m_OpaqueDepth);
    }
}

// Needs none of the other steps: it draws everything in one group, each layer into the same pair
// of targets, and copies each to its quarter before the next one is drawn.
void vNELargeAssembly::_GenerateLargeAsmComposition(KelSupport& support) {
    _DecideAlgorithms(support, LargeAsmComposition);
    m_Passes._BeginPassGroup("Static");
    vNEAuxiliaryMaps(m_Frame)._BeginViewportRendering(vNEFrameState::eViewportBuffers);

    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0));
    // Works for pixels and for a share of the parent alike: 1.0 becomes 0.5 in each direction.
    desc.m_Width /= 2;
    desc.m_Height /= 2;
    const auto acquire = [&](const char* name, vTextureFormat::Type format, uint32_t samples) {
        desc.m_Format = format;
        desc.m_SampleCount = samples;
        return m_Resources._AcquireRenderTarget(name, desc);
    };
    // Kept because acquire overwrites desc.m_Format: the resolved color is acquired after a depth
    // target and still needs the color format.
    const vTextureFormat::Type colorFormat = desc.m_Format;
    vNEScope suffix = m_Resources._PushSuffix(m_Targets.m_MSAASuffix);
    const std::string color = acquire("ColorMap", colorFormat, m_Algo.MSAASamples);
    const std::string depth = acquire("DepthMap", m_Settings.m_DepthFormat, m_Algo.MSAASamples);
    // Ended here so that the single-sample targets get the same base names without the suffix.
    suffix.End();
    std::string resolvedColor;
    std::string resolvedDepth;
    if (m_Algo.MSAASamples >= 2) {
        resolvedColor = acquire("ColorMap", colorFormat, 1);
        resolvedDepth = acquire("DepthMap", m_Settings.m_DepthFormat, 1);
    }

    const auto showLayer = [&](const vNEMapDrawing::vRectangle& rectangle, const auto& draw) {
        {
            // The scope ends before the blit, so the pair is no longer the current target when it
            // is read.
            const vNEScope fbo = m_FrameBuffers._PushFBO(color, depth, m_Algo.MSAASamples);
            draw();
        }
        vNEMapDrawing(m_Frame)._BlitColorAndDepthTo(color, depth, resolvedColor, resolvedDepth, rectangle);
    };
    const auto clear = [&] { m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0); };
    const auto [width, height] = m_Settings.m_ViewportSize;
    const float middleX = width / 2;
    const float middleY = height / 2;
    const bool isAllZMode = IsAllZMode(support);
    // A rectangle is two opposite corners: a viewport of 1920 by 1080 gives 960, 0, 1920, 540
    // here. This layer also declares the IBL textures, before the solids and transparent elements
    // are drawn.
    showLayer({middleX, 0, width, middleY}, [&] {
        vNELighting(m_Frame)._DeclareIBLTextures(support);
        vNEProceduralIBL(m_Frame)._GenerateProceduralIBL(support);
        vNEBackgroundPasses(m_Frame)._GenerateBackground(support);
        _DrawGround(support);
    });
    showLayer({0, middleY, middleX, height}, [&] {
        // The targets still hold the previous layer, which would show up again without the clear.
        clear();
        _DrawSolids(support);
        vNEScenePasses(m_Frame)._GenerateEdgePass(support, false);
        if (isAllZMode) {
            vNECappingPasses(m_Frame)._GenerateOtherPass(support);
        }
    });
    showLayer({middleX, middleY, width, height}, [&] {
        clear();
        _DrawTransparentElements(support);
    });
    showLayer({0, 0, middleX, middleY}, [&] {
        clear();
        // In the all-Z mode this quarter shows only the clear color: the elements were drawn with
        // the solids.
        if (!isAllZMode) {
            vNECappingPasses(m_Frame)._GenerateOtherPass(support);
        }
    });
    vNEMapDrawing(m_Frame)._BlitColorAndDepth();
    m_Passes._EndPassGroup();
}
