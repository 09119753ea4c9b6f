/*
 * Measures how bright the picture is and leaves the matching exposure in the map named by
 * m_Targets.m_ExposureMap. _GenerateExposure fetches the settings of the environment and hands
 * them to one of the two _Measure overloads. Both draw the luminance into a float texture and
 * reduce it, one through mipmaps and the other through a histogram, and both end in
 * _ComputeExposure. The exposure map must be acquired before they run, since that last step binds
 * it.
 */
#include "techniques/vNEExposure.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <cmath>

#include "model/vNEPassSystemEffectSets.h"
#include "techniques/vNEComputeGroups.h"

namespace {

using vDesc = vNEPassSystemTextureDesc;

// Of the size of the luminance map: no card has larger textures.
constexpr uint32_t s_MaxExponent = 14;

}  // namespace

// Returns without changing m_ExposureMap when nothing is to be measured, so a second stereo view
// does not overwrite what the left one stored.
void vNEExposure::_GenerateExposure(KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    if (!m_Algo.AutoExposure || !_IsMeasuredByView() || !environment) {
        return;
    }
    KelRurExposureAutomaticBasicData basic;
    KelRurExposureAutomaticHistogramData histogram;
    // A negative result means failure. The basic data win: the histogram data are only asked for
    // when the first call fails.
    const bool isBasic = environment->GetExposureData(basic) >= 0;
    if (!isBasic && environment->GetExposureData(histogram) < 0) {
        return;
    }
    // Held until the method ends, so that the targets acquired inside _Measure are named without
    // suffixes too.
    const vNEScope suffixes = m_Resources._ClearSuffixes();
    m_Targets.m_ExposureMap = _Acquire("ExposureMap", vDesc::Texture1D, vTextureFormat::R32F, 1);
    if (isBasic) {
        _Measure(basic);
    } else {
        _Measure(histogram);
    }
}

bool vNEExposure::_IsMeasuredByView() const {
    // The cast would turn a negative index into a huge one, which the bound check rejects: in
    // stereo, a view without a valid camera does not measure.
    const auto camera = static_cast<size_t>(m_Stacks._GetCurrentCamera());
    const std::vector<vNEPassSystemCamera>& cameras = m_Stacks.GetCameras();
    return m_Algo.StereoMode == 0 ||
           (camera < cameras.size() && cameras[camera].m_Type == vNEPassSystemCamera::EType::StereoLeft);
}

std::string vNEExposure::_Acquire(const char* name, vDesc::ETarget target, vTextureFormat::Type format,
                                  float width, float height, uint32_t mipCount) {
    return m_Resources._AcquireRenderTarget(name, {.m_Access = vDesc::ReadWrite,
                                                   .m_SizeMode = vDesc::FixedSize,
                                                   .m_Target = target,
                                                   .m_Width = width,
                                                   .m_Height = height,
                                                   .m_MipLevels = mipCount,
                                                   .m_Format = format});
}

void vNEExposure::_DrawLuminance(const std::string& target) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_ComputeLuminance";
    pass.m_InstanceTechnique = "PostProcess";
    pass.SetTexture("s_SourceTex", m_FrameBuffers._GetColorBufferName(0));
    m_Passes._AddPassInto(pass, target);
}

// Lets the mip chain do the averaging: an exponent of 10 gives a map of 1024 by 1024 with 11
// levels, of which level 10 is a single texel.
void vNEExposure::_Measure(const KelRurExposureAutomaticBasicData& data) {
    // Also keeps the shift below in range: an exponent of 40 becomes 14, a map 16384 texels wide.
    const uint32_t exponent = std::min(data.m_LuminanceMapExponent, s_MaxExponent);
    const auto size = static_cast<float>(1u << exponent);
    const std::string luminance =
        _Acquire("LuminanceMap", vDesc::Texture2D, vTextureFormat::R32F, size, size, exponent + 1);
    _DrawLuminance(luminance);
    // Must come after the drawing, as the smaller levels are derived from level 0.
    vNEPassGenerateMips mips("Generate Luminance mipmaps");
    mips.m_Texture = luminance;
    m_Passes._AddPass(mips);

    vNEPassComputeShader pass;
    pass.m_MaterialName = "PostEffect_ComputeExposure";
    vNEPassSystemEffectSets::FillLuminanceParameters(pass.m_Parameters, pass.m_DataSourceName, data);
    // The last level is a single texel: the average.
    pass.AddInput(m_Resources.m_Pool.AcquireMip(luminance, exponent));
    _ComputeExposure(pass, data.m_EyeAdaptation, vTextureFormat::R32F);
}

// Takes two compute passes: the first counts the texels of the luminance map into bins, the second
// derives the exposure from the bins.
void vNEExposure::_Measure(const KelRurExposureAutomaticHistogramData& data) {
    auto [width, height] = m_FrameBuffers._GetCurrentFBOSize();
    // Measures at the size of the unscaled view: 3840 by 2160 with scales of 2 gives 1920 by 1080.
    if (m_FrameBuffers._GetViewportScale(2) > 1) {
        width /= m_FrameBuffers._GetViewportScale(0);
        height /= m_FrameBuffers._GetViewportScale(1);
    }
    // Whole texels only, and at least one: 500.5 becomes 500, and 0.5 becomes 1 instead of an
    // empty texture.
    width = std::max(std::trunc(width), 1.0f);
    height = std::max(std::trunc(height), 1.0f);
    const std::string luminance =
        _Acquire("LuminanceMap", vDesc::Texture2D, vTextureFormat::R32F, width, height);
    _DrawLuminance(luminance);

    // One texel for each bin. A bin count of 0 still gives a texture of one texel.
    const std::string histogram = _Acquire("HistogramMap", vDesc::Texture1D, vTextureFormat::R32UI,
                                           static_cast<float>(std::max(data.m_BinCount, 1u)));
    // R32UI has a single channel, so only the first value matters: the bins start at zero, without
    // counts of an earlier frame.
    m_Passes._ClearTarget(histogram, {0, 0, 0, 1});
    vNEPassComputeShader count;
    count.m_MaterialName = "PostEffect_ComputeLuminanceHistogram";
    count.m_GroupSize = {CountComputeGroups(width), CountComputeGroups(height), 1};
    vNEPassSystemEffectSets::FillLuminanceHistogramParameters(count.m_Parameters, count.m_DataSourceName, 0,
                                                              data);
    count.AddInput(luminance);
    count.AddInput(histogram);
    m_Passes._AddPass(count);
    // The second pass reads what the first has just written; without the barrier it could see
    // unfinished counts.
    m_Passes._AddImageBarrier("Compute Luminance Histogram");

    vNEPassComputeShader pass;
    pass.m_MaterialName = "PostEffect_ComputeExposure_FromHistogram";
    vNEPassSystemEffectSets::FillLuminanceHistogramParameters(pass.m_Parameters, pass.m_DataSourceName, 1,
                                                              data);
    // The number of texels counted, not a sum of brightness: 2,073,600 for 1920 by 1080.
    pass.m_Parameters.SetParamValue("u_TotalLuminance", width * height, 0);
    pass.AddInput(histogram);
    _ComputeExposure(pass, data.m_EyeAdaptation, vTextureFormat::R32UI);
}

// The inputs are added without names, so their order counts: first the source that the caller
// added, then the exposure map, then the kept value. One group is enough for a single result.
void vNEExposure::_ComputeExposure(vNEPassComputeShader& pass, bool isAdapting, vTextureFormat::Type format) {
    pass.m_GroupSize = {1, 1, 1};
    pass.AddInput(m_Targets.m_ExposureMap);
    if (isAdapting) {
        // Persistent, unlike the other targets here, because the next frame must find what this
        // one wrote.
        m_Targets.m_LastLuminanceMap = m_Resources._AcquireRenderTarget(
            "LastLuminanceMap", {.m_Access = vDesc::ReadWrite,
                                 .m_SizeMode = vDesc::FixedSize,
                                 .m_Target = vDesc::Texture1D,
                                 .m_Format = format,
                                 .m_Context = vNEPassSystemContext::PassSystemRuntimePersistent});
        pass.AddInput(m_Targets.m_LastLuminanceMap);
        pass.SetShaderOption("EYE_ADAPTATION", 1);
    }
    m_Passes._AddPass(pass);
    // Makes the new exposure visible to the passes that sample the map from here on.
    m_Passes._AddTextureBarrier("Compute Final Luminance");
}
