/*
 * Creates the extra targets that scene passes fill beside the colour, and records their names in
 * m_Targets, where other passes find them. An empty name means that the frame has no such map, so
 * the output maps drop the old name before they test whether they are needed. Ordinary maps go
 * through one helper that acquires, attaches and clears them. Capping maps, the section profile
 * buffer and the viewport's own buffers have their own setup because they are not plain colour
 * outputs.
 */
#include "scenepasses/vNEAuxiliaryMaps.h"

#include <algorithm>

#include "model/vNEPassSwitches.h"

using ELocation = vNEFrameTargets::ELocation;

// Stores the name under its location first, since attaching is given nothing but the location. The
// clear goes by name and so also works for a map that isn't attached.
void vNEAuxiliaryMaps::_GenerateMap(uint32_t location, const std::string& name,
                                    const vNEPassSystemTextureDesc& desc, bool attach) {
    std::string& map = m_Targets.m_Outputs[location];
    map = m_Resources._AcquireRenderTarget(name + m_Targets.m_MSAASuffix, desc);
    if (attach) {
        m_FrameBuffers._AttachColorBufferAt(location);
    }
    m_Passes._ClearTarget(map);
}

void vNEAuxiliaryMaps::_GenerateNormalMap(KelSupport&) {
    m_Targets.m_Outputs[ELocation::eNormal].clear();
    // The HDR request wins: if both flags are set, there is still one map, in RGBA16F instead of
    // RGBA8.
    const bool isHDR = m_Algo.RequiredMaps[vNERequiredMap::NormalMapHDR];
    if (!isHDR && !m_Algo.RequiredMaps[vNERequiredMap::NormalMap]) {
        return;
    }
    auto desc =
        m_FrameBuffers._DescribeLikeCurrentFBO(isHDR ? vTextureFormat::RGBA16F : vTextureFormat::RGBA8);
    // The steps of a large assembly are frames of their own.
    if (m_Algo.PersistentNormalMap || m_Algo.LargeAsmStep != 0) {
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    }
    // In a step of a large assembly the map is acquired and cleared here but not attached.
    _GenerateMap(ELocation::eNormal, isHDR ? "NormalMap_HDR" : "NormalMap", desc, m_Algo.LargeAsmStep == 0);
}

void vNEAuxiliaryMaps::_GenerateUVMap(KelSupport&) {
    m_Targets.m_Outputs[ELocation::eUV].clear();
    if (!m_Algo.RequiredMaps[vNERequiredMap::UVMap]) {
        return;
    }
    auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RG16F);
    // As with the normal map, the steps of a large assembly need a map that outlives one frame.
    // PersistentNormalMap has no effect on this one.
    if (m_Algo.LargeAsmStep != 0) {
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    }
    _GenerateMap(ELocation::eUV, "UVMap_HDR", desc, m_Algo.LargeAsmStep == 0);
}

void vNEAuxiliaryMaps::_GenerateF0RoughnessMap(KelSupport&) {
    m_Targets.m_Outputs[ELocation::eF0Roughness].clear();
    if (m_Algo.RequiredMaps[vNERequiredMap::F0RoughnessMap]) {
        _GenerateMap(ELocation::eF0Roughness, "F0RoughnessMap",
                     m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA16F));
    }
}

void vNEAuxiliaryMaps::_GenerateMotionVectorMap(KelSupport&) {
    m_Targets.m_Outputs[ELocation::eMotionVector].clear();
    if (m_Algo.RequiredMaps[vNERequiredMap::MotionVectorMap]) {
        _GenerateMap(ELocation::eMotionVector, "MotionVectorMap",
                     m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RG16F));
    }
}

// Keeps two names: the map that passes draw into, and a version with one sample in
// m_GPUPickingMap. Without multisampling both name the same target. Both are emptied first, so a
// frame without picking leaves no old name behind.
void vNEAuxiliaryMaps::_GenerateGPUPickingMap(KelSupport&) {
    std::string& map = m_Targets.m_Outputs[ELocation::eGPUPicking];
    map.clear();
    m_Targets.m_GPUPickingMap.clear();
    if (!m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        return;
    }
    auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::R32UI);
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    _GenerateMap(ELocation::eGPUPicking, "GPUPickingMap", desc);
    if (m_Algo.MSAASamples > 1) {
        // Everything else in the description stays the same. The name goes without the suffix that
        // _GenerateMap adds, and the target is just declared here, not filled or cleared.
        desc.m_SampleCount = 1;
        m_Targets.m_GPUPickingMap = m_Resources._AcquireRenderTarget("GPUPickingMap", desc);
    } else {
        m_Targets.m_GPUPickingMap = map;
    }
}

const std::string& vNEAuxiliaryMaps::_DeclareZMapCopy() {
    // The name itself tells whether the map was made, so repeated calls give the same target. The
    // result refers to the member and follows later changes of it.
    if (m_Targets.m_ZMapCopy.empty()) {
        m_Targets.m_ZMapCopy = m_Resources._AcquireRenderTarget(
            "pzefxZMap" + m_Targets.m_MSAASuffix,
            m_FrameBuffers._DescribeLikeCurrentFBO(m_Settings.m_DepthFormat));
    }
    return m_Targets.m_ZMapCopy;
}

// Makes three maps for capping, and one more when picking is on. They are read-write targets with
// one sample, so the scene's samples become layers: with 4 samples, each of the three maps gets a
// depth of 4.
void vNEAuxiliaryMaps::_GenerateCappingMaps() {
    if (!m_Algo.MultiColorCapping) {
        return;
    }
    struct vMap {
        const char* m_Name;
        vTextureFormat::Type m_Format;
        KelRurColorf m_ClearColor;
    };
    // The order fixes the slots in m_CappingMaps: names are stored by position, and the clearing
    // loop pairs them with these colours by the same index.
    static const std::array<vMap, 3> s_Maps = {{
        {"CappingDataMap", vTextureFormat::R32UI, {0, 0, 0, 0}},
        {"CappingColorMap", vTextureFormat::RGBA32UI, {1, 0, 1, 0}},
        {"CappingNormalMap", vTextureFormat::RG32UI, {0, 0, 0, 0}},
    }};
    // Read before other frame buffers are pushed below, which have a sample count of their own.
    const uint32_t sampleCount = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount;
    {
        // Adds the suffix to the names acquired in this block. The block ends it before the clears
        // are generated.
        const vNEScope suffix = m_Resources._PushSuffix(m_Targets.m_MSAASuffix);
        const auto acquire = [&](const char* name, vTextureFormat::Type format, bool samplesAsLayers) {
            auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
            desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
            desc.m_SampleCount = 1;
            if (samplesAsLayers) {
                desc.m_Depth = sampleCount;
            }
            return m_Resources._AcquireRenderTarget(name, desc);
        };
        std::ranges::transform(s_Maps, m_Targets.m_CappingMaps.begin(),
                               [&](const vMap& map) { return acquire(map.m_Name, map.m_Format, true); });
        // One layer is enough here, whatever the sample count. This clear stands outside the
        // filter for capped scenes below, so it isn't tied to that switch.
        if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
            m_Targets.m_GPUPickingCappingMap = acquire("GPUPickingCappingMap", vTextureFormat::R32UI, false);
            const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_GPUPickingCappingMap, {}, 1);
            m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0);
        }
    }
    // From here on, the clears run just where the capped variant of the scene does.
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eCappedScene);
    // The layers are the samples here. A frame buffer for several views can't have all of them cleared.
    const vNEMultiviewSinglePassGuard singleViews(m_Frame);
    for (size_t i = 0; i < s_Maps.size(); ++i) {
        const std::string& map = m_Targets.m_CappingMaps[i];
        // With several samples all layers are bound together, so that one clear reaches each of
        // them. A single sample needs no layers.
        const vNEScope fbo = sampleCount < 2 ? m_FrameBuffers._PushFBO(map, {}, 1)
                                             : m_FrameBuffers._PushLayeredFBO(map, {}, 1);
        m_Passes._ClearAll(s_Maps[i].m_ClearColor, 0.0f, 0);
    }
}

void vNEAuxiliaryMaps::_DeclareGPUSectionProfileData() {
    // Comes to 12,000,016 bytes: 16 for the header and 12 for each of up to a million points.
    static constexpr uint32_t s_Size = 16 + 12 * 1'000'000;  // a header and the points
    if (m_Algo.GPUSectionProfile == 2) {
        m_Targets.m_GPUSectionProfileData =
            m_Resources._DeclareUnorderedBuffer("GPUSectionProfileData", {s_Size});
    }
}

// Tests the same mode as the declaration, so the buffer's name has been set when the clears use
// it.
void vNEAuxiliaryMaps::_ClearGPUSectionProfileData() {
    if (m_Algo.GPUSectionProfile != 2) {
        return;
    }
    const std::string& buffer = m_Targets.m_GPUSectionProfileData;
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGPUSectionProfile);
    // The order matters: the first clear sets everything to 0, and the second, limited to 4, then
    // writes its 1. The other way round, the 1 would be lost.
    m_Passes._AddPass(vNEPassClearBuffer(buffer, int32_t{0}, UINT32_MAX));
    m_Passes._AddPass(vNEPassClearBuffer(buffer, int32_t{1}, 4));
}

// Does nothing unless the viewport is a part of its target. The mode is recorded in any case after
// that, but buffers are made just for eViewportBuffers.
void vNEAuxiliaryMaps::_BeginViewportRendering(vNEFrameState::EViewportMode mode) {
    if (!m_Settings.m_SubViewport) {
        return;
    }
    m_State.m_ViewportMode = mode;
    if (mode != vNEFrameState::eViewportBuffers) {
        return;
    }
    vNEPassSystemTextureDesc desc;
    desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    desc.m_Width = m_Settings.m_ViewportSize[0];
    desc.m_Height = m_Settings.m_ViewportSize[1];
    // Taken from the current frame buffer, so it has to be read before the new one is pushed.
    desc.m_Format = m_FrameBuffers._GetColorFormat(0);
    if (m_Settings.IsMobile()) {
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    }
    m_Targets.m_ViewportColor = m_Resources._AcquireRenderTarget("ViewportColorBuffer", desc);
    // Reuses the description with another format, so colour and depth agree in size and, on
    // mobile, in being persistent.
    desc.m_Format = m_Settings.m_DepthFormat;
    m_Targets.m_ViewportDepth = m_Resources._AcquireRenderTarget("ViewportDepthBuffer", desc);
    // _BlitColorAndDepth ends it.
    m_FrameBuffers._PushFBO(m_Targets.m_ViewportColor, m_Targets.m_ViewportDepth, 1).Keep();
}
