/*
 * Draws transparent elements with decals by collecting several surfaces per pixel in an image and
 * a buffer and then resolving them in a full-screen pass. _GenerateDecalTransparencyInit has to
 * run first and return true, as it declares and empties the resources whose names the members
 * hold. _GenerateDecalTransparency then binds them, draws elements and edges in two steps and
 * resolves. Barriers separate these stages because they exchange data through shader writes.
 */
#include "scenepasses/vNEDecalTransparency.h"

#include <Trowel/KelChecks.h>

#include "generation/vNETargetCopies.h"
#include "scenepasses/vNETransparency.h"

using EBinding = vNEEffectPass::EBinding;
using ELocation = vNEFrameTargets::ELocation;

// Returns false, before declaring anything, if the buffer's size wouldn't fit in 32 bits.
bool vNEDecalTransparency::_GenerateDecalTransparencyInit() {
    static constexpr uint32_t s_SurfaceCount = 5;  // of a pixel
    const auto& [width, height] = m_Settings.m_RenderResolution;
    // 3 vectors of 16 bytes a surface
    const float size = height * width * 16 * 3 * s_SurfaceCount;
    // A pixel takes 16 * 3 * 5 = 240 bytes. 1920 by 1080 needs 497,664,000 and passes; 7680 by
    // 4320 needs 7,962,624,000, which is over 2^32, and fails. Written as a negation so that NaN
    // fails too, which keeps the cast to uint32_t below defined.
    if (!(size >= 0 && size < 0x1p32f)) {
        CheckFailure__("The render resolution is too large for decals on transparent elements");
        return false;
    }

    const vNEFBOLocationGuard picking(m_Frame, ELocation::eGPUPicking);
    const auto declareImage = [&](const char* name, uint32_t layerCount) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::R32UI);
        desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
        desc.m_SampleCount = 1;
        desc.m_Depth = layerCount;
        return m_Resources._AcquireRenderTarget(name, desc);
    };
    m_ZMap = declareImage("DecalTransparZMap", s_SurfaceCount);
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        m_GPUPickingMap =
            declareImage("GPUPickingDecalMap", m_FrameBuffers.GetCurrentFBO().GetSize().m_LayerCount);
    }
    const auto byteCount = static_cast<uint32_t>(size);
    m_Data =
        m_Resources._DeclareUnorderedBuffer("DecalTransparData_" + std::to_string(byteCount), {byteCount});

    const auto empty = [&](const char* material, const std::string& input,
                           const std::array<float, 3>& localSize) {
        vNEPassComputeShader pass;
        pass.m_MaterialName = material;
        pass.AddInput(input);
        pass.m_LocalSize = localSize;
        m_Passes._AddPass(pass);
    };
    // The image is divided in two directions and the buffer in one, hence the square: a scale of 2
    // gives 8 by 8 by 5 and 8 by 1 by 1.
    const float scale = m_FrameBuffers._GetViewportScale(2);
    empty("Compute_InitDecalTransparZMap", m_ZMap, {16 / scale, 16 / scale, s_SurfaceCount});
    empty("Compute_InitDecalTransparData", m_Data, {32 / (scale * scale), 1, 1});
    if (!m_GPUPickingMap.empty()) {
        // Starts the copy with the values so far, because it later replaces the whole output.
        vNETargetCopies(m_Frame)._BlitTarget(m_Targets.m_Outputs[ELocation::eGPUPicking], m_GPUPickingMap);
    }
    _AddBarrier();
    return true;
}

// Changes the caller's pass: the options, bindings and effect set here stay on it.
void vNEDecalTransparency::_GenerateDecalTransparency(vNEPassRenderSceneGraph& pass) {
    const vNEFBOLocationGuard picking(m_Frame, ELocation::eGPUPicking);
    pass.SetShaderOption("DecalTranspar", 1);
    pass.SetShaderOption("WeightedAverage", 1);
    m_Resources._Bind(pass, m_Data, EBinding::UnorderedBuffer, "DecalTransparData");
    m_Resources._Bind(pass, m_ZMap, EBinding::Image, "DecalTransparZMap");
    if (!m_GPUPickingMap.empty()) {
        m_Resources._Bind(pass, m_GPUPickingMap, EBinding::Image, "GPUPickingDecalMap");
    }
    pass.SetEffect("WeightedAverage", "Default", "Default");
    // Copied only now so that the edges share all options and bindings set above.
    vNEPassRenderSceneGraph edges = pass;
    vNETransparency::_TurnIntoEdgePass(edges);

    const auto describe = [&](vTextureFormat::Type format) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
        desc.m_SampleCount = 1;
        return desc;
    };
    const vNETemporaryTarget color(m_Resources.m_Pool, describe(vTextureFormat::RGBA32F));
    const vNETemporaryTarget depth(m_Resources.m_Pool, describe(vTextureFormat::R32F));
    {
        // Read before the push, after which the current FBO is the temporary one.
        const std::string sceneDepth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
        const vNEScope fbo = m_FrameBuffers._PushFBO(color.GetName(), "Auto", 1);
        m_FrameBuffers._AttachColorBufferAt(ELocation::eDepthWA, depth.GetName());
        m_Passes._ClearColor({0, 0, 0, 0});
        vNETargetCopies(m_Frame)._BlitToCurrentFBO(sceneDepth);
        // Both steps draw the same elements and differ only in the option. The barrier at the end
        // of the first lets the second see what it wrote.
        _AddStep(pass, edges, "DecalTranspar1");
        _AddStep(pass, edges, "DecalTranspar2");
    }

    vNEPassRenderFullscreen resolve;
    resolve.m_MaterialName = "PostEffect_DecalTranspar";
    // The scope above has ended, so buffer 0 is the scene's colour again and not the temporary
    // target.
    for (const std::string& input :
         {m_FrameBuffers._GetColorBufferName(0), m_ZMap, m_Data, color.GetName(), depth.GetName()}) {
        resolve.AddInput(input);
    }
    if (m_Algo.MSAASamples > 1) {
        resolve.SetShaderOption("IS_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    m_Passes._AddPass(resolve);
    _AddBarrier();
    if (!m_GPUPickingMap.empty()) {
        vNETargetCopies(m_Frame)._BlitTarget(m_GPUPickingMap, m_Targets.m_Outputs[ELocation::eGPUPicking]);
    }
}

// Takes the option off again after each draw, so the second step doesn't carry the first one's.
void vNEDecalTransparency::_AddStep(vNEPassRenderSceneGraph& pass, vNEPassRenderSceneGraph& edges,
                                    const char* option) {
    for (vNEPassRenderSceneGraph* const drawn : {&pass, &edges}) {
        drawn->SetShaderOption(option, 1);
        m_Passes._AddPass(*drawn);
        drawn->RemoveShaderOption(option);
    }
    _AddBarrier();
}

// Covers every kind of access, since images and buffers are both written and then read in
// different ways.
void vNEDecalTransparency::_AddBarrier() {
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::All, "Decal Transpar Barrier"));
}
