/*
 * Builds the pass group of one technique for mobile hardware: background, shadow maps and scene
 * elements make the picture, then the overlays go on top of it. The picture reaches the output
 * directly, through a multisampled target, through the sprite buffer, or through both in turn. The
 * sprite technique draws that buffer again instead of the scene, so another technique has to fill
 * it first. The choices in m_Algo are computed at the start and steer the steps after it.
 */
#include "factory/vNEMobileFrame.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

#include "factory/vNEAlgorithmDecisions.h"
#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEBackgroundPasses.h"
#include "scenepasses/vNEScenePasses.h"
#include "techniques/vNEDebugViews.h"
#include "techniques/vNELighting.h"
#include "techniques/vNEShadowMaps.h"

using EFilter = vNEFilter::EType;
using vTechnique = vNEPassSystemFactory::vTechnique;

namespace {

// Without a capabilities manager the answer is no, and the picture is drawn with one sample.
bool IsMultisamplingSupported() {
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    return capabilities && capabilities->IsAlgorithmSupported(vCapabilitiesManager::eMobileMultisampling);
}

// Without a technique the elements' own materials draw.
vNEPassRenderSceneGraph MakePass(EFilter filter, const char* technique, const char* sort) {
    vNEPassRenderSceneGraph pass;
    pass.AddFilter(filter);
    pass.m_Sort = sort;
    if (technique) {
        pass.SetEffect("NESceneEffectEx", technique, "Default");
    }
    return pass;
}

// Shared by the ground, the grid and the grid overlay.
constexpr const char* s_GroundTechnique = "GroundOnlyZTestForMobile";

}  // namespace

void vNEMobileFrame::_GenerateMobileTechnique(vTechnique::EType technique, KelSupport& support) {
    vNEAlgorithmDecisions(m_Frame)._ComputeAlgoProperties(support, technique == vTechnique::eDynamic);
    vNELighting(m_Frame)._DeclareIBLTextures(support);
    // Has to follow the computation of the algorithm properties, which could overwrite it.
    m_Algo.ShadowMaps = false;
    m_Passes._BeginPassGroup(vNEPassSystemFactory::GetTechniqueName(technique));
    std::string spriteBuffer;
    // Without this flag the name stays empty, which the methods below take to mean that there is
    // no sprite buffer.
    if (support.GetLetter()->GetStayReadyForSpriteFlag() != 0) {
        spriteBuffer = _AcquireTarget("SpriteBuffer", vTextureFormat::RGBA8, 1);
    }
    // Without a buffer the sprite technique falls back to generating the whole picture. With one,
    // depth and stencil are cleared along with the copy, so that the overlays find them as they do
    // after a full picture.
    if (technique == vTechnique::eSprite && !spriteBuffer.empty()) {
        _DrawMap(spriteBuffer, vNEPassClear::Depth | vNEPassClear::Stencil);
    } else {
        _GeneratePicture(support, spriteBuffer);
    }
    // Comes after the sprite buffer was filled, so highlights and on-top elements are not stored
    // in it and are drawn anew for each technique.
    _DrawOverlays(support, technique);
    m_Passes._EndPassGroup();
}

std::string vNEMobileFrame::_AcquireTarget(const std::string& name, vTextureFormat::Type format,
                                           uint32_t samples) {
    vNEPassSystemTextureDesc desc;
    desc.m_Format = format;
    desc.m_SampleCount = samples;
    // The sprite technique reads a buffer that it does not fill itself, so the content must
    // outlast the group that drew it.
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    return m_Resources._AcquireRenderTarget(name, desc);
}

void vNEMobileFrame::_GeneratePicture(KelSupport& support, const std::string& spriteBuffer) {
    // Both conditions must hold. Four samples asked for on a device without support give one
    // sample and no resolve.
    const bool isMultisampled = m_Algo.MSAASamples >= 2 && IsMultisamplingSupported();
    const uint32_t samples = isMultisampled ? m_Algo.MSAASamples : 1;
    // Holds the name of what the scene is drawn into: the sprite buffer at first, replaced by the
    // multisampled target if there is one. If it stays empty, nothing is pushed and the scene goes
    // straight to the output.
    std::string color = spriteBuffer;
    vNEScope fbo;
    if (isMultisampled || !color.empty()) {
        const std::string depth =
            _AcquireTarget("DepthBuffer" + m_Targets.m_MSAASuffix, vTextureFormat::D24, samples);
        if (isMultisampled) {
            color = _AcquireTarget("ColorBuffer" + m_Targets.m_MSAASuffix, vTextureFormat::RGBA8, samples);
        }
        fbo = m_FrameBuffers._PushFBO(color, depth, samples);
    }
    _GenerateMobileBackground(support);
    // Must come before the ground, which may bind these maps.
    vNEShadowMaps(m_Frame)._GenerateShadowMaps(support, true, true, true);
    _DrawSolids(support);
    _DrawGround();
    _DrawTransparentElements(support);
    _DrawOtherElements();
    // Ended by hand, because the resolve and the copy below must not run with their own source as
    // the current target.
    fbo.End();

    if (isMultisampled) {
        vNEPassBlit resolve("Resolve Color", true, false);
        resolve.m_Source = color;
        // With four samples and a sprite buffer the picture goes from the colour buffer to the
        // sprite buffer and from there to the output. Without a sprite buffer the resolve writes
        // to the output at once.
        resolve.m_Destination = spriteBuffer.empty() ? "BackBuffer" : spriteBuffer;
        m_Passes._AddPass(resolve);
    }
    if (!spriteBuffer.empty()) {
        _DrawMap(spriteBuffer, 0);
    }
    // Empties depth and stencil after the picture, so that the scene does not hide the overlays.
    // Just the depth part of the current frame buffer is pushed, which leaves the colours out of
    // it.
    const vNEScope depth = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eDepth);
    m_Passes._ClearDepth(1.0f);
    m_Passes._ClearStencil(0);
}

void vNEMobileFrame::_DrawMap(const std::string& map, uint32_t clearFlags) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_DrawMap_Replace";
    pass.AddInput(map);
    // Depth 1 and stencil 0 take effect for the flags that are given; with 0 the pass clears
    // nothing.
    pass.SetClear(clearFlags, {}, 1.0f, 0);
    m_Passes._AddPass(pass);
}

void vNEMobileFrame::_DrawSolids(KelSupport& support) {
    vNEPassRenderSceneGraph solids = MakePass(EFilter::Opaque, "Skin", "StateSort");
    // Skin shares the pass and technique of the opaque elements, so both kinds are sorted together
    // by state.
    solids.AddFilter(EFilter::Skin);
    vNELighting(m_Frame)._SetLightingOptions(solids, support, false);
    m_Passes._AddPass(solids);

    vNEPassRenderSceneGraph edges = MakePass(EFilter::Edge, "Edge", "StateSort");
    edges.SetShaderOption("ClippingPlaneShift", 1);
    m_Passes._AddPass(edges);

    // Lasts to the end of the method, and the outline pass is the only one added under it.
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eOutlines);
    m_Passes._AddPass(MakePass(EFilter::Outline, "Edge", "StateSort"));
}

void vNEMobileFrame::_DrawGround() {
    if (m_Algo.GroundActivation) {
        vNEPassRenderSceneGraph ground = MakePass(EFilter::Ground, s_GroundTechnique, "");
        // Mode 1 reads the scene's shadow maps and mode 2 a ground shadow drawn to its own target.
        // In any other mode the ground is drawn without shadows.
        if (m_Algo.GroundShadowMode == 1) {
            vNEShadowMaps(m_Frame)._BindShadowMaps(ground);
        } else if (m_Algo.GroundShadowMode == 2) {
            m_Resources._Bind(ground, m_Targets.m_Shadows.m_Ground, vNEEffectPass::EBinding::RenderTarget,
                              "shadowMapTex2");
            ground.SetShaderOption("GROUND_SHADOW", 1);
        }
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGround);
        m_Passes._AddPass(ground);
    }
    // Does not depend on the ground: a grid can be drawn alone. It precedes the transparent
    // elements, so that they blend over it.
    if (m_Algo.GroundZTestBefore) {
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGrid);
        m_Passes._AddPass(MakePass(EFilter::Grid, s_GroundTechnique, "None"));
    }
}

void vNEMobileFrame::_DrawTransparentElements(KelSupport& support) {
    vNEPassRenderSceneGraph pass = MakePass(EFilter::Transparent, "Transparent", "BackToFront");
    vNELighting(m_Frame)._SetLightingOptions(pass, support, false);
    m_Passes._AddPass(pass);
    // The pass keeps its technique, sorting and lighting options for the edges. Its filters have
    // to go first, or the transparent elements would be drawn a second time.
    pass.ClearFilters();
    pass.AddFilter(EFilter::TransparentEdge);
    pass.SetShaderOption("ClippingPlaneShift", 1);
    m_Passes._AddPass(pass);
}

void vNEMobileFrame::_DrawOtherElements() {
    // Unlike the first grid, this one comes after the transparent elements and so lies over them.
    if (m_Algo.GroundZTestAfter) {
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGridOverlay);
        m_Passes._AddPass(MakePass(EFilter::GroundGridOverload, s_GroundTechnique, "None"));
    }
    vNEPassRenderSceneGraph others = MakePass(EFilter::Other, nullptr, "None");
    others.SetShaderOption("ClippingPlaneShift", 1);
    m_Passes._AddPass(others);
}

// Highlight comes first, then on-top and furtive elements, each of the latter two under a switch
// of its own that ends with its block.
void vNEMobileFrame::_DrawOverlays(KelSupport& support, vTechnique::EType technique) {
    if (m_Algo.Highlight) {
        m_Passes._AddPass(MakePass(EFilter::Highlight, nullptr, ""));
    }
    {
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eOnTop);
        m_Passes._AddPass(MakePass(EFilter::OnTop, nullptr, "None"));
    }
    {
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eFurtive);
        m_Passes._AddPass(MakePass(EFilter::Furtive, nullptr, "None"));
    }
    vNEDebugViews(m_Frame)._GenerateTextureDebugView(technique, support);
    if (support.GetLetter()->IsProfilingOn()) {
        vNEScenePasses(m_Frame)._GenerateProfilingPass(support);
    }
}

void vNEMobileFrame::_GenerateMobileBackground(KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    const KelRurInfiniteEnvironmentExtendedData* const data = environment ? environment->GetData() : nullptr;
    // Each step may give null, and a gap anywhere in the chain leads to the plain background
    // colour. Otherwise a sky takes precedence over a picture, and what is neither goes to the
    // general background passes.
    const KelRurBackgroundEnvExtendedData* const background = data ? data->Background(0) : nullptr;
    if (!background) {
        _DrawColor(support);
    } else if (background->GetSkyData()) {
        _DrawSky(*background);
    } else if (const KelRurTextured2DBackgroundEnvData* const picture = background->GetTextured2DData()) {
        // The picture covers all pixels, so depth is the only thing left to clear.
        _DrawMap(m_Resources._DeclareTextureFile("BackgroundTexture", picture->m_File, false),
                 vNEPassClear::Depth);
    } else {
        vNEBackgroundPasses(m_Frame)._GenerateBackground(support);
    }
}

void vNEMobileFrame::_DrawSky(const KelRurBackgroundEnvExtendedData& background) {
    const KelRurSkyEnvData& sky = *background.GetSkyData();
    // Brightness scales red, green and blue and leaves alpha as it is.
    const auto getColor = [&](KelRurColorf color) {
        color.MultiplyRGB(sky.m_Brightness);
        return color;
    };
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "Ambiance_Background_MobileSky";
    pass.m_InstanceTechnique = "Default";
    pass.m_Parameters.SetParamDirection("u_Normal", background.m_Direction, 0);
    // The ratio is a percentage and the shader gets its inverse: 50 gives 1 / 0.5 = 2. Zero counts
    // as 100 and gives 1, which also keeps the division from being by zero.
    const float percent = sky.m_SkyRatio == 0.0f ? 1.0f : sky.m_SkyRatio;
    pass.m_Parameters.SetParamValue("u_SkyRatio", 1.0f / (percent * 0.01f), 0);
    pass.m_Parameters.SetParamColorRGBA("u_ColorTop", getColor(sky.m_TopColor), 0);
    pass.m_Parameters.SetParamColorRGBA("u_Color", getColor(sky.m_BottomColor), 0);
    // The gradient is computed at the corners, so one quad would be too coarse.
    static constexpr float s_Step = 0.2f;
    // The steps 0, 0.2, 0.4, 0.6 and 0.8 in both directions give 25 quads that together cover the
    // screen.
    for (float x = 0; x < 1; x += s_Step) {
        for (float y = 0; y < 1; y += s_Step) {
            pass.m_Coordinates.push_back({x, y, x + s_Step, y + s_Step});
        }
    }
    pass.SetClear(vNEPassClear::Depth, {}, 1.0f, 0);
    m_Passes._AddPass(pass);
}

void vNEMobileFrame::_DrawColor(const KelSupport& support) {
    KelRurColorf color;
    support.GetBackgroundColor(color.m_Red, color.m_Green, color.m_Blue);
    // Both branches leave colour and depth cleared; the gradient does it within its own pass.
    if (support.GetLetter()->IsGraduatedBackground()) {
        _DrawGradient(color);
    } else {
        m_Passes._ClearColor(color);
        m_Passes._ClearDepth(1.0f);
    }
}

void vNEMobileFrame::_DrawGradient(const KelRurColorf& color) {
    vNEPassRenderFullscreen pass = vNEBackgroundPasses::_MakeGradient(color);
    pass.SetClear(vNEPassClear::Color | vNEPassClear::Depth, color, 1.0f, 0);
    m_Passes._AddPass(pass);
}
