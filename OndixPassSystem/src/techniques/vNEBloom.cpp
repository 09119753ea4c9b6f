/*
 * Builds the bloom map by drawing the picture into a first level, halving it level by level,
 * blurring the smallest one and scaling back up. The limits of the algorithm are applied to the
 * data first, since they decide how many levels exist and whether there is a blur. All steps share
 * m_Levels, ordered from largest to smallest, and each pass reads one entry and draws into its
 * neighbor. The finished glow ends up in the first level, which is also the map handed on through
 * m_Targets.
 */
#include "techniques/vNEBloom.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <cmath>

#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassSystemEffectSets.h"
#include "model/vNEPassSystemJSONWriter.h"

namespace {

uint32_t Limit(uint32_t value, float limit) {
    // A negative limit counts as zero and a fraction is cut off, so 5 levels with a limit of 2.7
    // become 2. The comparison is done in double because float cannot hold every 32-bit integer.
    return static_cast<uint32_t>(std::min<double>(value, std::max(0.0f, limit)));
}

}  // namespace

void vNEBloom::_GenerateBloom(KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    if (!m_Algo.Bloom || !environment || environment->GetBloomData(m_Data) < 0) {
        return;
    }
    _ApplyLimits();
    _AcquireLevels();
    _DrawFirstLevel();
    _ScaleDown();
    if (_IsBlurred()) {
        _Blur();
    }
    _ScaleUp();
}

void vNEBloom::_ApplyLimits() {
    const auto [levels, iterations, size, gaussianLevel] = m_Algo.BloomParameters;
    m_Data.m_LevelCount = Limit(m_Data.m_LevelCount, levels);
    m_Data.m_BlurIterations = Limit(m_Data.m_BlurIterations, iterations);
    m_Data.m_BlurSize = std::min(m_Data.m_BlurSize, size);
    m_Data.m_GaussianLevel = std::min(m_Data.m_GaussianLevel, gaussianLevel);
}

bool vNEBloom::_IsBlurred() const {
    // A Gaussian level of 1 or less would give the blur shader a level of zero or below, as
    // _BlurAlong subtracts one.
    return m_Data.m_BlurIterations > 0 && m_Data.m_BlurSize > 0 && m_Data.m_GaussianLevel > 1;
}

vNEPassSystemTextureDesc vNEBloom::_DescribeFirstLevel() const {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA16F);
    desc.m_SampleCount = 1;
    // Takes the viewport scale out of the size: a width of 1920 at a scale of 1.5 becomes 1280.
    // Below 1 the size is left as it is.
    if (m_FrameBuffers._GetViewportScale(2) >= 1) {
        desc.m_Width /= m_FrameBuffers._GetViewportScale(0);
        desc.m_Height /= m_FrameBuffers._GetViewportScale(1);
    }
    return desc;
}

void vNEBloom::_AcquireLevels() {
    const vNEPassSystemTextureDesc first = _DescribeFirstLevel();
    // The count does not include the first level, so a count of 3 makes four maps. A first map
    // 1920 wide then ends at 240. Even a count of zero leaves one level, which the use of front()
    // and back() relies on.
    for (uint32_t i = 0; i <= m_Data.m_LevelCount; ++i) {
        vNEPassSystemTextureDesc desc = first;
        const double scale = std::pow(0.5, i);
        desc.m_Width = static_cast<float>(first.m_Width * scale);
        desc.m_Height = static_cast<float>(first.m_Height * scale);
        // Halving can drop below a pixel, as a height of 4 gives 0.5 at level 3. Only fixed sizes
        // are held at one.
        if (desc.m_SizeMode == vNEPassSystemTextureDesc::FixedSize) {
            desc.m_Width = std::max(desc.m_Width, 1.0f);
            desc.m_Height = std::max(desc.m_Height, 1.0f);
        }
        const std::string name = i == 0 ? "BloomMap" : "BloomMap" + std::to_string(i);
        m_Levels.push_back(m_Resources._AcquireRenderTarget(name, desc));
        // Blurring goes back and forth between the last level and this map, so both need the same
        // description.
        if (i == m_Data.m_LevelCount && _IsBlurred()) {
            m_BlurTemporary = m_Resources._AcquireRenderTarget(name + "Tmp", desc);
        }
    }
    m_Targets.m_BloomMap = m_Levels.front();
}

void vNEBloom::_DrawFirstLevel() {
    std::string picture = m_FrameBuffers._GetColorBufferName(0);
    // Without a filter a plain copy is enough. It does no check for broken numbers, so _Blur takes
    // that over.
    if (!_IsFiltered()) {
        vNETargetCopies(m_Frame)._CopyTarget(picture, m_Levels.front(),
                                             m_FrameBuffers._GetColorBufferSlice(0));
        return;
    }
    // Declared outside the block so that a target pushed inside it stays pushed until the method
    // ends.
    vNEScope reduced;
    // A picture larger than the viewport is first reduced to the size of the first level, and the
    // filter then reads the smaller one.
    if (m_FrameBuffers._GetViewportScale(2) > 1) {
        const std::string target = m_Resources._AcquireRenderTarget("FilterFireFly", _DescribeFirstLevel());
        reduced = m_FrameBuffers._PushFBO(target, {}, 1);
        vNEMapDrawing(m_Frame)._DrawMap(picture, vNEMapDrawing::eReplaceNearest);
        picture = target;
    }
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_Bloom_PreProcess";
    pass.m_InstanceTechnique = "PostProcess";
    vNEPassSystemEffectSets::FillBloomPreProcessParameters(pass.m_Parameters, pass.m_DataSourceName, m_Data);
    pass.SetTexture("s_EyeMap", picture);
    if (m_Data.m_FireflyFilter) {
        pass.SetShaderOption("FILTER_FIREFLY", 1);
    }
    if (m_Data.m_Threshold > 0) {
        pass.SetShaderOption("LIGHTINTESITY_THRESHOLD", 1);  // as the shader spells it
    }
    pass.SetShaderOption("CHECK_NAN", 1);
    m_Passes._AddPassInto(pass, m_Levels.front());
}

void vNEBloom::_ScaleDown() {
    // Must go upwards, since each level is made from the one before it.
    for (size_t i = 1; i < m_Levels.size(); ++i) {
        vNEPassRenderFullscreen pass;
        pass.m_MaterialName = "PostEffect_DownScale";
        pass.AddInput(m_Levels[i - 1]);
        if (m_Data.m_MaxQuality == 1) {
            pass.SetShaderOption("QUALITY_MAX", 1);
        }
        m_Passes._AddPassInto(pass, m_Levels[i]);
    }
}

void vNEBloom::_Blur() {
    const std::string& level = m_Levels.back();
    // Each turn blurs along one axis into the temporary map and along the other back into the
    // level, so the result is in the last level after any number of turns.
    for (uint32_t i = 0; i < m_Data.m_BlurIterations; ++i) {
        // One pass of all has to look for broken numbers, before they spread.
        _BlurAlong({0, 1}, level, m_BlurTemporary, i == 0 && !_IsFiltered());
        _BlurAlong({1, 0}, m_BlurTemporary, level, false);
    }
}

void vNEBloom::_BlurAlong(const KelMathVector2Df& direction, const std::string& source,
                          const std::string& target, bool checkNumbers) {
    const float gaussianLevel = m_Data.m_GaussianLevel;
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_Blur_Gaussian";
    pass.m_InstanceTechnique = "PostProcess";
    // The shader gets the level less one, cut to a whole number: 7.5 passes 6. The cap keeps the
    // value within 16 bits, and _IsBlurred has made sure that it is not negative.
    pass.SetShaderOption("GAUSSIAN_LEVEL", static_cast<uint16_t>(std::min(gaussianLevel - 1, 65535.0f)));
    // Levels from 2 to 10 also set an option that has the level in its name.
    if (gaussianLevel >= 2 && gaussianLevel <= 10) {
        std::string option = "GAUSSIAN_LEVEL";
        vNEPassSystemJSONWriter::AppendFloat(option, gaussianLevel);
        pass.SetShaderOption(option, 1);
    }
    if (checkNumbers) {
        pass.SetShaderOption("CHECK_NAN", 1);
    }
    // The size is given in hundredths, so 2 becomes 0.02.
    pass.m_Parameters.SetParamValue("u_BlurSize", m_Data.m_BlurSize * 0.01f, 0);
    pass.m_Parameters.SetParamVector2D("u_Direction", direction, 0);
    pass.SetTexture("s_EyeMap", source);
    m_Passes._AddPassInto(pass, target);
}

void vNEBloom::_ScaleUp() {
    // Goes from the smallest level to the largest, so each one already holds the sum of those
    // below it. With four maps, level 3 is added to 2 and 2 to 1. Level 1 then replaces level 0,
    // which still holds the picture itself and would otherwise end up in the glow.
    for (size_t i = m_Levels.size() - 1; i > 0; --i) {
        vNEPassRenderFullscreen pass;
        pass.m_MaterialName = i == 1 ? "PostEffect_UpScaleReplace" : "PostEffect_UpScaleAdd";
        pass.AddInput(m_Levels[i]);
        m_Passes._AddPassInto(pass, m_Levels[i - 1]);
    }
}
