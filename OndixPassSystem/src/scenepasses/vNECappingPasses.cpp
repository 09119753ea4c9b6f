/*
 * Adds passes for section caps, for elements of the filter Other, for reading back the picking map
 * and for section profiles. Methods test m_Algo or the frame's state first and return without
 * adding a pass when their job isn't wanted. Guards and scopes sit in local variables, so a pass
 * is covered only if it is added while they live. Picking values run through m_Targets: the Other
 * pass updates the attached map by way of an image, and the readback takes the map, resolved first
 * if it is multisampled.
 */
#include "scenepasses/vNECappingPasses.h"

#include <Arbor/KelSupport.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/l_KelSupport.h>

#include "generation/vNETargetCopies.h"
#include "model/vNEPassDevice.h"
#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEScenePassOptions.h"

using EFilter = vNEFilter::EType;
using ELocation = vNEFrameTargets::ELocation;

namespace {

// The defaults describe a solid line, so factor and pattern matter only with m_Stipple.
struct vLineStyle {
    float m_Width;
    uint16_t m_Factor = 0;
    uint16_t m_Pattern = 0;
    bool m_Stipple = false;
};

// The order counts: a width of 0 is raised to 1 before the anti-aliasing offset is added. With an
// offset of 0.5, a width of 0 ends as 1.5, not 0.5.
vLineStyle GetLineStyle(const KelSupport& support, const RurSectionProfileAttributes& attributes) {
    vLineStyle style{KelGetPixelThickness(static_cast<int>(attributes.m_ThicknessIndex))};
    if (style.m_Width == 0.0f) {
        style.m_Width = 1.0f;
    }
    if (support.GetAntiAliasingMode() != 0) {
        style.m_Width += KelGetAntiAliasingOffset();
    }
    uint16_t pattern = 0;
    uint16_t factor = 0;
    uint16_t isStippled = 0;
    KelGetLinetype(static_cast<int>(attributes.m_LineTypeIndex), pattern, factor, isStippled);
    // Indices 0 and 1 stay solid whatever the line type table reports for them.
    if (isStippled == 1 && attributes.m_LineTypeIndex >= 2) {
        style.m_Factor = factor;
        style.m_Pattern = pattern;
        style.m_Stipple = true;
    }
    return style;
}

}  // namespace

// Adds one full-screen pass that reads the capping maps. The first map's name stands for the whole
// set: if it is empty, nothing is added.
void vNECappingPasses::_GenerateCappingPostProcess() {
    if (!m_Algo.MultiColorCapping || m_Targets.m_CappingMaps[0].empty()) {
        return;
    }
    const vNEFBOLocationGuard reflection(m_Frame, ELocation::eIBLReflection);
    const vNEFBOLocationGuard motion(m_Frame, ELocation::eMotionVector);
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eCappedScene);
    // Has to come before the pass, which samples maps that earlier draws may have just written.
    m_Passes._AddTextureBarrier("Capping Barrier");

    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_Capping";
    pass.m_InstanceTechnique = "PostProcess";
    // Rate 0 selects "PostProcess_VRS2x2", every other rate "PostProcess_VRS4x4".
    if (m_Algo.VRS) {
        pass.m_InstanceTechnique += m_Algo.VRSShadingRate == 0 ? "_VRS2x2" : "_VRS4x4";
    }
    for (const std::string& map : m_Targets.m_CappingMaps) {
        pass.AddInput(map);
    }
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        pass.AddInput(m_Targets.m_GPUPickingCappingMap);
        pass.SetShaderOption("OutputGPUPicking", 1);
    }
    pass.SetShaderOption("Capping", 1);
    if (m_Stacks._IsConicProjection()) {
        pass.SetShaderOption("PROJECTION_CONIC", 1);
    }
    // The count comes from the FBO in use, not from the settings. With 4 samples IS_MSAA is 4;
    // with 1 neither option is set.
    if (const uint32_t samples = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount; samples > 1) {
        pass.SetShaderOption("IS_MSAA", static_cast<uint16_t>(samples));
        pass.SetShaderOption("NORMAL_Z_MSAA", 1);
    }
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LogDepth", 1);
    }
    m_Passes._AddPass(pass);
}

// Without a picking map the pass is added as it is. With one, the order is copy out, draw,
// barrier, copy back.
void vNECappingPasses::_GenerateOtherPass(KelSupport& support) {
    if (!m_Algo.GPUPickingImage) {
        return;
    }
    vNEPassRenderSceneGraph pass;
    pass.SetShaderOption("ClippingPlaneShift", 1);
    pass.SetEffect("NESceneEffectEx", m_FrameBuffers._IsMRT() ? "Other.MRT" : "Other", "Default");
    pass.AddFilter(EFilter::Other);
    pass.m_Sort = "None";
    vNEScenePassOptions options(m_Frame);
    options._SetElementOptions(pass, support);
    options._SetDepthOffsetOptions(pass);
    if (!m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        m_Passes._AddPass(pass);
        return;
    }

    // The picking map isn't attached any more, so the pass writes a copy of it as an image.
    const std::string& map = m_Targets.m_Outputs[ELocation::eGPUPicking];
    auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::R32UI);
    desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    desc.m_SampleCount = 1;
    const std::string image = m_Resources._AcquireRenderTarget("GPUPickingImage", desc);
    // The image needs the earlier values first: copying it back replaces the map, and pixels that
    // these elements don't touch must keep theirs.
    vNETargetCopies(m_Frame)._BlitTarget(map, image);
    pass.SetRequireGPUPicking();
    pass.SetShaderOption("OutputGPUPickingImage", 1);
    m_Resources._Bind(pass, image, vNEEffectPass::EBinding::Image, "GPUPickingImage");
    m_Passes._AddPass(pass);
    // Image writes aren't ordered against framebuffer work by themselves, so without this the copy
    // back could read old values.
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::Framebuffer, "GPU Picking Image Barrier"));
    vNETargetCopies(m_Frame)._BlitTarget(image, map);
}

// Adds nothing in a mirror. Otherwise the readback takes m_GPUPickingMap, which with multisampling
// is filled here from the attached output.
void vNECappingPasses::_GenerateGPUPickingReadback(KelSupport&, vNEPassSystemFactory::vTechnique::EType) {
    if (m_State.m_InMirror) {
        return;
    }
    if (m_Algo.MSAASamples > 1) {
        // The scope ends with this block, so the readback is added with the former FBO current
        // again.
        const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_GPUPickingMap, {}, 1);
        vNEPassRenderFullscreen resolve;
        resolve.m_MaterialName = "PostEffect_ResolveGPUPicking";
        resolve.m_InstanceTechnique = "PostProcess";
        resolve.SetTexture("s_SrcTex", m_Targets.m_Outputs[ELocation::eGPUPicking]);
        resolve.SetShaderOption("MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
        m_Passes._AddPass(resolve);
    }
    vNEPassGPUPickingReadback pass;
    pass.m_GPUPickingMap = m_Targets.m_GPUPickingMap;
    pass.m_BackBufferScale = m_FrameBuffers._GetViewportScale(2);
    m_Passes._AddPass(pass);
}

// Mode 0 adds nothing, and mode 2 draws points already held in a buffer. Any other mode draws the
// scene again and lets the geometry stage find the profile.
void vNECappingPasses::_GenerateGPUSectionProfile(KelSupport& support) {
    if (m_Algo.GPUSectionProfile == 0) {
        return;
    }
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGPUSectionProfile);
    const RurSectionProfileAttributes attributes = support.GetLetter()->GetGPUSectionProfileAttributes();
    const vLineStyle style = GetLineStyle(support, attributes);
    if (m_Algo.GPUSectionProfile == 2) {
        // Earlier shader writes must be visible before the buffer is read as vertices, draw
        // arguments or storage.
        m_Passes._AddPass(vNEPassBarrier(
            vNEPassBarrier::VertexAttrib | vNEPassBarrier::Command | vNEPassBarrier::UnorderedBuffer,
            "GPU Section profile barrier"));
        vNEPassRenderGPUSectionProfile pass;
        pass.m_MaxPointCount = 1'000'000;
        pass.m_BufferName = m_Targets.m_GPUSectionProfileData;
        pass.SetEffect("NESceneEffectEx", "SectionProfile", "Default");
        pass.m_LineWidth = style.m_Width;
        pass.m_LineStippleFactor = style.m_Factor;
        pass.m_LineStipplePattern = style.m_Pattern;
        pass.m_LineStipple = style.m_Stipple;
        pass.m_Color = attributes.m_Color;
        m_Passes._AddPass(pass);
        return;
    }
    vNEPassRenderSceneGraph pass;
    pass.SetLineStyle(style.m_Width, style.m_Factor, style.m_Pattern, style.m_Stipple);
    pass.SetEffect("NESceneEffectEx", "SectionProfile", "Default");
    pass.SetShaderOption("UseGeometryStage", 1);
    pass.SetShaderOption("GPUSectionProfile", 1);
    pass.SetShaderOption("ComputeSectionProfileInGS_AdditionalPass", 1);
    // The ground has a filter of its own and isn't in this list, so this pass gives it no profile.
    for (const EFilter elements :
         {EFilter::Opaque, EFilter::Skin, EFilter::AlphaTest, EFilter::Transparent}) {
        pass.AddFilter(elements);
    }
    m_Passes._AddPass(pass);
}
