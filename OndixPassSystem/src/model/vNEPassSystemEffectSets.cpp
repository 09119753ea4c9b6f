/*
 * Turns the host's effect settings into named sets of shader parameters. A call takes one settings
 * record, assigns the name of the set and writes the values to the caller's parameter list, on the
 * way clamping ranges, converting percentages and deriving constants from angles. No state is kept
 * between calls, so equal records give equal sets whether a pass is being declared, refreshed or
 * compared. Features with several passes select their group of values by a kind number, and those
 * with a technique get its suffix after the base name.
 */
#include "model/vNEPassSystemEffectSets.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurParameters.h>
#include <Arbor/RurAppearance.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using vConstants = ONK::vTConstants<float>;

// Update attribute of everything here: the value comes from a data source.
constexpr uint32_t s_Live = 0;

// Keeps a divisor away from 0.
constexpr float s_SmallestDivisor = 1e-6f;

// The texture object has priority and the name serves only when the object is null. The parameter
// is written in both cases, so the set keeps the same entries whichever source is given.
void SetTexture(KelRurParameters& parameters, const char* parameter, const IRurTexturePtr& texture,
                const KelString& name) {
    if (texture) {
        parameters.SetParamTexture(parameter, texture, s_Live);
    } else {
        parameters.SetParamTexture(parameter, name, s_Live);
    }
}

KelMathVectorf ToVector(const KelRurColorf& color) {
    return {color.m_Red, color.m_Green, color.m_Blue};
}

KelMathVectorf ToVector(const std::array<float, 3>& values) {
    return {values[0], values[1], values[2]};
}

// The exponent that brings the midtones to the middle between shadows and highlights.
float Gamma(float shadows, float midtones, float highlights) {
    // The result g satisfies 0.5^g = t, where t is the place of the midtones between shadows (0)
    // and highlights (1). Shadows 0, midtones 0.25 and highlights 1 give log(0.25) / log(0.5) = 2;
    // midtones exactly halfway give 1.
    const float gamma = std::log((midtones - shadows) / (highlights - shadows)) / std::log(0.5f);
    // Midtones equal to the shadows make the quotient infinite, and three equal values make it NaN
    // through 0 / 0. Such channels get the neutral exponent 1 instead.
    return std::isfinite(gamma) ? gamma : 1.0f;
}

void SetExposure(KelRurParameters& parameters, const KelRurExposureAutomaticData& data) {
    parameters.SetParamValue("u_EVC", data.m_Compensation, s_Live);
    parameters.SetParamValue("u_SpeedUp", data.m_SpeedUp, s_Live);
    parameters.SetParamValue("u_SpeedDown", data.m_SpeedDown, s_Live);
    parameters.SetParamValue("u_EVMin", data.m_Minimum, s_Live);
    parameters.SetParamValue("u_EVMax", data.m_Maximum, s_Live);
}

void SetSSAORadii(KelRurParameters& parameters, const KelRurSSAOData& data, bool isOcclusion) {
    // De-interleaved pictures are smaller, and so are distances in their pixels.
    const bool interleaved = isOcclusion && (data.m_Mode == 2 || data.m_Mode == 3);
    // The clamp keeps the size within 1 to 45, so a size of 0 counts as 1 and the scale below has
    // a valid divisor. A size of 4 gives the scale 0.25, which turns a limit of 64 pixels into 16.
    const uint32_t size = std::clamp(data.m_InterleaveSize, 1u, vNEPassSystemEffectSets::s_MaxInterleaveSize);
    const float scale = interleaved ? 1.0f / static_cast<float>(size) : 1.0f;
    // An upper limit below the lower one is raised to it, here and for u_RadiusMax. With a minimum
    // of 10 and a maximum of 6 both become 10, so the range can't turn round.
    const int pixelMax = std::max(data.m_RadiusPixelMin, data.m_RadiusPixelMax);
    // A relative radius is given in percent, so 5 becomes 0.05, while an absolute one passes
    // unchanged. The interleave scale is applied to the two pixel limits alone.
    parameters.SetParamValue("u_Radius", data.m_RadiusRelative ? data.m_Radius * 0.01f : data.m_Radius,
                             s_Live);
    parameters.SetParamValue("u_RadiusMin", data.m_RadiusMin, s_Live);
    parameters.SetParamValue("u_RadiusPixelMin", static_cast<float>(data.m_RadiusPixelMin) * scale, s_Live);
    parameters.SetParamValue("u_RadiusMax", std::max(data.m_RadiusMin, data.m_RadiusMax), s_Live);
    parameters.SetParamValue("u_RadiusPixelMax", static_cast<float>(pixelMax) * scale, s_Live);
}

void SetSSAOOcclusion(KelRurParameters& parameters, const KelRurSSAOData& data) {
    const float angle = data.m_SlotAngle * vConstants::kDegToRad;
    // The cosine of the complement equals the sine of the slot angle, so u_SlotAngle carries a
    // sine and not an angle: 30 degrees give cos(60) = 0.5.
    const float slot = std::cos((90.0f - data.m_SlotAngle) * vConstants::kDegToRad);
    float attenuation = data.m_Attenuation;
    float contrast = data.m_Contrast;
    // Only the value 1 selects the linear formula; otherwise attenuation and contrast pass as they
    // are. CompareSSAO counts m_LinearAO as structure, so records whose values it compares take
    // the same branch here.
    if (data.m_LinearAO == 1) {
        const float sine = std::sin(angle);
        const float cosine = std::cos(angle);
        // With s for the sine this reduces to (1 - s * s) * (1 + s). It is 1 at 0 degrees and
        // 1.125 at 30 degrees.
        const float share = ((1 - sine * sine) * (sine + 2) + cosine * cosine * sine) * 0.5f;
        // Both divisors reach 0 at a slot angle of 90 degrees, hence their lower bounds. At 0
        // degrees the contrast is doubled; at 30 degrees it is multiplied by 1 / 1.125 * (2 /
        // 0.5), about 3.56.
        contrast =
            1 / std::max(share, s_SmallestDivisor) * (2 / std::max(1 - slot, s_SmallestDivisor) * contrast);
        attenuation *= 0.5f;
    }
    parameters.SetParamValue("u_SlotAngle", slot, s_Live);
    parameters.SetParamValue("u_Attenuation", attenuation, s_Live);
    parameters.SetParamValue("u_Contrast", contrast, s_Live);
    parameters.SetParamValue("u_Power", data.m_Power, s_Live);
}

void SetConeTracing(KelRurParameters& parameters, const KelRurVoxelAOData& data) {
    KelRurColorf color = data.m_Color;
    // The opacity has a field of its own, which replaces the alpha of m_Color. The drawing set
    // passes m_Color without this step.
    color.m_Alpha = data.m_ColorAlpha;
    parameters.SetParamColorRGBA("u_Color", color, s_Live);
    parameters.SetParamValue("u_Power", data.m_Power, s_Live);
    parameters.SetParamValue("u_Radius", data.m_RadiusRelative ? data.m_Radius * 0.01f : data.m_Radius,
                             s_Live);
    parameters.SetParamValue("u_OffsetMultiplier", data.m_OffsetMultiplier, s_Live);

    // One cone along the normal and five around it.
    const float halfAngle = data.m_ConeHalfAngle * vConstants::kDegToRad;
    // Cones open by spread to each side of their axes. Between halfAngle above the surface and the
    // normal lie one whole side cone and half the central one, which is three times spread. With
    // 30 degrees, spread is (180 - 60) / 6 = 20 and elevation is 50, so side cones reach from 30
    // to 70 degrees and the central one takes the rest.
    const float spread = (vConstants::kPI - 2 * halfAngle) / 6;
    const float elevation = halfAngle + spread;
    parameters.SetParamDirection("u_SamplingDir0", {0, 0, 1}, s_Live);
    for (int i = 1; i <= 5; ++i) {
        // The five axes stand 72 degrees apart. Each is a unit vector, as the cosine of the
        // elevation scales the part in the surface and the sine gives z; at 50 degrees the first
        // is about (0.64, 0, 0.77).
        const float turn = vConstants::k2PI * static_cast<float>(i - 1) / 5;
        parameters.SetParamDirection(
            "u_SamplingDir" + std::to_string(i),
            {std::cos(turn) * std::cos(elevation), std::sin(turn) * std::cos(elevation), std::sin(elevation)},
            s_Live);
    }
    // Twice the tangent of the half opening is the width of a cone per unit of distance. A spread
    // of 20 degrees with a factor of 1 gives about 0.73.
    parameters.SetParamValue("u_AngleMultiplier", 2 * data.m_AngleFactor * std::tan(spread), s_Live);
    parameters.SetParamValue("u_DistanceMultiplier", data.m_DistanceMultiplier, s_Live);
    parameters.SetParamValue("u_StartDistanceMultiplier", data.m_StartDistanceMultiplier, s_Live);
    parameters.SetParamValue("u_AOMin", data.m_AOMin, s_Live);
    parameters.SetParamValue("u_AOMax", data.m_AOMax, s_Live);
}

}  // namespace

// Appends to whatever the name holds, so callers assign the base name first. The empty entry at
// index 0 lets the enum values, which start at 1, index the table directly.
void vNEPassSystemEffectSets::_AppendTechniqueSuffix(std::string& name, uint32_t technique) {
    constexpr const char* suffixes[] = {"", "_Static", "_Dynamic", "_VR"};
    name += technique < std::size(suffixes) ? suffixes[technique] : "";
}

void vNEPassSystemEffectSets::FillRayTracerName(std::string& name, uint32_t eye) {
    constexpr const char* names[] = {"RayTracer", "RayTracer_Left", "RayTracer_Right"};
    name = names[eye < std::size(names) ? eye : 0];
}

void vNEPassSystemEffectSets::FillBloomPreProcessParameters(KelRurParameters& parameters, std::string& name,
                                                            const KelRurBloomBasicData& data) {
    name = "BloomPreProcess";
    // Without a positive threshold the parameter is left out of the set altogether. CompareBloom
    // counts a change to or from 0 as structural, so that new passes come with the changed set.
    if (data.m_Threshold > 0) {
        parameters.SetParamValue("u_LightIntensityThreshold", data.m_Threshold, s_Live);
    }
}

void vNEPassSystemEffectSets::FillColorGradingParameters(KelRurParameters& parameters, std::string& name,
                                                         const KelRurColorGradingSMHData& data) {
    name = "ColorGrading";
    const KelMathVectorf shadows = ToVector(data.m_Shadows);
    const KelMathVectorf midtones = ToVector(data.m_Midtones);
    const KelMathVectorf highlights = ToVector(data.m_Highlights);
    parameters.SetParamVector("u_Lift", shadows, s_Live);
    // The gain is the width of the range, not its upper end: shadows 0.1 and highlights 0.9 give
    // lift 0.1 and gain 0.8.
    parameters.SetParamVector("u_Gain", highlights - shadows, s_Live);
    parameters.SetParamVector(
        "u_Gamma",
        {Gamma(shadows.x, midtones.x, highlights.x), Gamma(shadows.y, midtones.y, highlights.y),
         Gamma(shadows.z, midtones.z, highlights.z)},
        s_Live);
}

void vNEPassSystemEffectSets::FillDOFBokehParameters(KelRurParameters& parameters, std::string& name,
                                                     const KelRurDOFBokehData& data) {
    name = "DOFBokeh";
    SetTexture(parameters, "s_BokehPatternTex", data.m_PatternTexture, data.m_PatternName);
}

void vNEPassSystemEffectSets::FillDOFCustomParameters(KelRurParameters& parameters, std::string& name,
                                                      const KelRurDOFShaderData& data) {
    name = "DOFCustom";
    parameters.Update(data.m_Parameters, "", "");
}

void vNEPassSystemEffectSets::FillHQAOParameters(KelRurParameters& parameters, std::string& name,
                                                 const KelRurHQAOData& data, uint32_t technique) {
    name = "HQAO";
    parameters.SetParamValue("aoRadius", data.m_Radius, s_Live);
    parameters.SetParamValue("aoPower", data.m_Power, s_Live);
    _AppendTechniqueSuffix(name, technique);
}

void vNEPassSystemEffectSets::FillIBLProceduralParameters(KelRurParameters& parameters, std::string& name,
                                                          uint32_t kind, const KelRurProceduralIBLData& data,
                                                          uint32_t mip, uint32_t step, uint32_t stepCount) {
    name.clear();
    if (kind == 0) {
        name = "IBLProceduralDual";
        SetTexture(parameters, "s_EnvMap", data.m_SourceTexture, data.m_ImageName);
        return;
    }
    if (kind > 2) {
        return;
    }
    const bool isSpecular = kind == 2;
    parameters.SetParamValue("u_ClampValue", data.m_ClampValue, s_Live);
    if (isSpecular) {
        name = "IBLProceduralSpecular" + std::to_string(mip);
        // Roughness rises evenly from 0.1 at mip 0 to 1 at the last mip, so it doesn't fall to 0.
        // With 5 levels, mip 2 gives 2 / 4 * 0.9 + 0.1 = 0.55, and its square 0.3025 is what gets
        // written.
        const float lastMip = static_cast<float>(data.ComputeSpecularMipLevel() - 1);
        const float roughness = static_cast<float>(mip) / lastMip * 0.9f + 0.1f;
        parameters.SetParamValue("u_Roughness", roughness * roughness, s_Live);
    } else {
        name = "IBLProceduralDiffuse";
    }
    const uint32_t samples = isSpecular ? data.m_SpecularSampleCount : data.m_DiffuseSampleCount;
    // The inner bound makes a step count of 0 act as 1, and the outer one leaves at least one
    // sample to a step. With 1024 samples and 4 steps a step takes 256, the stride is 4, and step
    // 1 runs from 256 to 512.
    const uint32_t samplesPerStep = std::max(samples / std::max(stepCount, 1u), 1u);
    const auto setState = [&](const char* parameter, uint32_t value) {
        parameters.SetParamState(parameter, static_cast<int32_t>(value), s_Live);
    };
    setState("u_TotalSamples", samples);
    setState("u_SampleStride", samples / samplesPerStep);
    setState("u_SampleStart", samplesPerStep * step);
    setState("u_SampleEnd", (step + 1) * samplesPerStep);
    setState("u_Mip", isSpecular ? mip : 0);
}

void vNEPassSystemEffectSets::FillLuminanceParameters(KelRurParameters& parameters, std::string& name,
                                                      const KelRurExposureAutomaticBasicData& data) {
    name = "Luminance";
    SetExposure(parameters, data);
}

void vNEPassSystemEffectSets::FillLuminanceHistogramParameters(
    KelRurParameters& parameters, std::string& name, uint32_t kind,
    const KelRurExposureAutomaticHistogramData& data) {
    name.clear();
    if (kind > 1) {
        return;
    }
    const bool isExposure = kind == 1;
    name = isExposure ? "Luminance" : "LuminanceHistogram";
    if (isExposure) {
        SetExposure(parameters, data);
    }
    // Both kinds get this range, because building the histogram and deriving the exposure from it
    // must agree on the luminances that the bins stand for.
    parameters.SetParamValue("u_HistoMin", data.m_HistogramMin, s_Live);
    parameters.SetParamValue("u_HistoMax", data.m_HistogramMax, s_Live);
    if (isExposure) {
        parameters.SetParamValue("u_Low", data.m_LowPercentage * 0.01f, s_Live);
        parameters.SetParamValue("u_High", data.m_HighPercentage * 0.01f, s_Live);
    }
}

void vNEPassSystemEffectSets::FillMediaSkyScatteringParameters(KelRurParameters& parameters,
                                                               std::string& name,
                                                               const KelRurMediaSkyScatteringData& data) {
    name = "MediaSkyScattering";
    const auto setValue = [&](const char* parameter, float value) {
        parameters.SetParamValue(parameter, value, s_Live);
    };
    setValue("u_AtmosphereHeight", data.m_AtmosphereHeight);
    setValue("u_SunScatteringIntensity", data.m_SunScatteringIntensity);
    setValue("u_SunMieBoost", data.m_SunMieBoost);
    setValue("u_HM", data.m_HM);
    parameters.SetParamVector("u_BetaM", ToVector(data.m_BetaM), s_Live);
    setValue("u_MieG", data.m_MieG);
    setValue("u_HR", data.m_HR);
    parameters.SetParamVector("u_BetaR", ToVector(data.m_BetaR), s_Live);
    setValue("u_AverageGroundReflectance", data.m_AverageGroundReflectance);
    setValue("u_ReflectedLightFactor", data.m_ReflectedLightFactor);
    setValue("u_InScatteredLightFactor", data.m_InScatteredLightFactor);
    setValue("u_InScatteredLightSaturationFix", data.m_InScatteredLightSaturationFix);
    setValue("u_InScatteredLightHueFix", data.m_InScatteredLightHueFix);
    parameters.SetParamColorRGB("u_NightHazeColor", data.m_NightHazeColor, s_Live);
    setValue("u_NightHazeSkyIntensity", data.m_NightHazeSkyIntensity);
    setValue("u_NightHazeSkyPower", data.m_NightHazeSkyPower);
    setValue("u_NightHazeFogIntensity", data.m_NightHazeFogIntensity);
    SetTexture(parameters, "s_TexTransmittance", data.m_TransmittanceTexture, data.m_TransmittanceName);
    SetTexture(parameters, "s_TexIrradiance", data.m_IrradianceTexture, data.m_IrradianceName);
    SetTexture(parameters, "s_TexInscatter", data.m_InscatterTexture, data.m_InscatterName);
}

void vNEPassSystemEffectSets::FillDrawMapParameters(KelRurParameters& parameters, std::string& name,
                                                    uint32_t kind, bool hasRatio, uint32_t eye) {
    FillRayTracerName(name, eye);
    if (kind == 0) {
        parameters.SetParamTexture("s_SourceTex", "", s_Live);
    } else if (kind == 1 && !hasRatio) {
        parameters.SetParamValue("u_Ratio", 0.0f, s_Live);
    }
}

void vNEPassSystemEffectSets::FillSSAOParameters(KelRurParameters& parameters, std::string& name,
                                                 uint32_t kind, const KelRurSSAOData& data,
                                                 uint32_t technique) {
    constexpr const char* names[] = {"SSAO", "SSAOSmooth", "SSAODraw"};
    name = kind < std::size(names) ? names[kind] : "";
    if (kind == 2) {
        parameters.SetParamColorRGBA("u_Color", data.m_Color, s_Live);
    } else {
        SetSSAORadii(parameters, data, kind == 0);
    }
    if (kind == 0) {
        SetSSAOOcclusion(parameters, data);
    } else if (kind == 1) {
        parameters.SetParamValue("u_EdgeDetectionZStrength", data.m_EdgeDetectionZStrength, s_Live);
        parameters.SetParamValue("u_EdgeDetectionZRatio", data.m_EdgeDetectionZRatio, s_Live);
        parameters.SetParamValue("u_EdgeDetectionNormalRatio", data.m_EdgeDetectionNormalRatio, s_Live);
    }
    _AppendTechniqueSuffix(name, technique);
}

void vNEPassSystemEffectSets::FillSSRParameters(KelRurParameters& parameters, std::string& name,
                                                const KelRurSSRData& data, uint32_t technique) {
    name = "SSRMain";
    parameters.SetParamValue("u_RayZBias", data.m_RayZBias, s_Live);
    parameters.SetParamValue("u_RayMarchingPrecision", data.m_RayMarchingPrecision, s_Live);
    parameters.SetParamValue("u_DepthDiscontinuity", data.m_DepthDiscontinuity, s_Live);
    _AppendTechniqueSuffix(name, technique);
}

void vNEPassSystemEffectSets::FillToneMapperParameters(
    KelRurParameters& parameters, std::string& name,
    const KelRurInfiniteEnvironmentExtendedData& environment) {
    name = "ToneMapper";
    // The environment must have an effects record. The effects inside it are optional: where a
    // getter returns null, the parameters of that effect are left out of the set.
    const KelRurEffectsEnvExtendedData& effects = *environment.GetEffects();
    if (const auto* const bloom = effects.GetBloomBasicData()) {
        // An intensity of 1 with 4 levels gives 1 / 5 = 0.2, and the added one keeps a count of 0
        // from dividing by 0. A change of bloom intensity therefore concerns this set too.
        parameters.SetParamValue("u_BloomIntensity",
                                 bloom->m_Intensity / static_cast<float>(bloom->m_LevelCount + 1), s_Live);
    }
    if (const auto* const filmic = effects.GetToneMappingFilmicData()) {
        parameters.SetParamValue("u_A", filmic->m_A, s_Live);
        parameters.SetParamValue("u_B", filmic->m_B, s_Live);
        parameters.SetParamValue("u_C", filmic->m_C, s_Live);
        parameters.SetParamValue("u_D", filmic->m_D, s_Live);
        parameters.SetParamValue("u_E", filmic->m_E, s_Live);
        parameters.SetParamValue("u_F", filmic->m_F, s_Live);
        parameters.SetParamValue("u_W", filmic->m_WhitePoint, s_Live);
    }
    if (const auto* const photographic = effects.GetToneMappingPhotographicData()) {
        parameters.SetParamValue("u_CrushBlacks", photographic->m_CrushBlacks, s_Live);
        parameters.SetParamValue("u_BurnHighlights", photographic->m_BurnHighlights, s_Live);
        parameters.SetParamValue("u_Saturation", photographic->m_Saturation, s_Live);
        parameters.SetParamColorRGB("u_ColorCorrection", photographic->m_ColorCorrection, s_Live);
    }
    if (const auto* const exposure = effects.GetExposureFixData()) {
        // The setting is an exponent of two and the shader gets the factor: 0 gives 1, 3 gives 8
        // and -1 gives 0.5.
        parameters.SetParamValue("u_Exposure", std::pow(2.0f, exposure->m_Exposure), s_Live);
    }
    if (const auto* const vignetting = effects.GetVignettingPhotographicData()) {
        parameters.SetParamValue("u_Power", vignetting->m_Power, s_Live);
    }
}

void vNEPassSystemEffectSets::FillViewModesParameters(KelRurParameters& parameters, std::string& name,
                                                      const RurAppearance& appearance) {
    name = "ViewModes";
    KelRurColorf color = appearance.m_ViewModeColor;
    color.m_Alpha = appearance.m_ViewModeAlpha;
    parameters.SetParamColorRGBA("u_Color", color, s_Live);
}

void vNEPassSystemEffectSets::FillVoxelAOParameters(KelRurParameters& parameters, std::string& name,
                                                    uint32_t kind, const KelRurVoxelAOData& data,
                                                    uint32_t technique) {
    constexpr const char* names[] = {"VoxelAOConeTracing", "VoxelAODebug", "VoxelAODraw"};
    name = kind < std::size(names) ? names[kind] : "";
    if (kind == 0) {
        SetConeTracing(parameters, data);
    } else if (kind == 1) {
        parameters.SetParamValue("u_DebugAlpha", data.m_DebugAlpha, s_Live);
        parameters.SetParamValue("u_OccRef", data.m_OcclusionReference, s_Live);
    } else if (kind == 2) {
        parameters.SetParamColorRGBA("u_Color", data.m_Color, s_Live);
    }
    _AppendTechniqueSuffix(name, technique);
}
