/*
 * Decides how much work a changed environment causes: new passes, a refresh of some parameter
 * sets, or nothing. Each feature is first compared by its structure, meaning the settings that
 * shape its passes, and a difference there ends the comparison with a request to regenerate. If
 * the structure agrees, differing values raise the bit of the set that carries them. Several
 * features find such differences by running the fill functions of vNEPassSystemEffectSets on both
 * records, so the comparison follows the same formulas as the sets. Compare chains the features
 * and stops at the first that needs new passes.
 */
#include "model/vNEPassSystemEnvironmentChanges.h"

#include "model/vNEPassSystemEffectSets.h"

#include <Arbor/KelRurInfiniteEnvironment.h>

#include <string>
#include <tuple>

// Each function below compares one part of the environment. It raises the sets whose values differ and
// returns whether the difference needs new passes.

namespace {

using vSets = vNEPassSystemEffectSets;
using vChanges = vNEPassSystemEnvironmentChanges;
using vEnvironment = KelRurInfiniteEnvironmentExtendedData;

// Whether a feature's passes read other values: asks the function that fills its sets. The records must
// agree in everything that chooses a formula.
template <class TData, class TFill>
bool DoValuesDiffer(const TData& previous, const TData& current, TFill fill) {
    // Comparing the finished parameters instead of the records ignores changes that don't get
    // through the formulas. If an SSAO minimum radius is 5, moving the maximum from 2 to 3 still
    // writes 5 both times and counts as no difference. The name is needed for the call but plays
    // no part in the result.
    KelRurParameters previousValues;
    KelRurParameters currentValues;
    std::string name;
    fill(previousValues, name, previous);
    fill(currentValues, name, current);
    return previousValues != currentValues;
}

// The same for features with sets of three kinds.
template <class TData, class TFill>
bool DoKindsDiffer(const TData& previous, const TData& current, TFill fill) {
    // One difference in one kind is enough, as the kinds of a feature share a single bit. The
    // technique passed here affects just the suffix of the name, which DoValuesDiffer ignores, so
    // eStatic stands for the others as well.
    for (uint32_t kind = 0; kind < 3; ++kind) {
        const auto fillKind = [&](KelRurParameters& parameters, std::string& name, const TData& data) {
            fill(parameters, name, kind, data, vSets::eStatic);
        };
        if (DoValuesDiffer(previous, current, fillKind)) {
            return true;
        }
    }
    return false;
}

// Whether an effect's passes are the same but for the values that are refreshed.
bool HaveSamePasses(const KelRurParameters& previous, const KelRurParameters& current) {
    // Callers test this before they compare the parameters as a whole. Once options and constants
    // agree, a remaining inequality concerns values that a refresh can deliver.
    return previous.IsSameShaderOptions(current) && previous.HasSameConstants(current);
}

bool ComparePlanes(const vEnvironment& previous, const vEnvironment& current) {
    // The mirror coefficient enters only as being above 0 or not. A change from 0.3 to 0.5 asks
    // for nothing here, while one from 0 to 0.3 switches the mirror on and needs new passes.
    const auto always = [](const KelRurPlaneEnvExtendedData& plane) {
        return std::tuple(plane.m_Active, plane.m_Kind, plane.m_Reflection, plane.m_Material,
                          plane.IsPrePassZNecessary(), plane.m_PrePassZKind, plane.m_MirrorCoefficient > 0);
    };
    const auto mirrored = [](const KelRurPlaneEnvExtendedData& plane) {
        return std::tuple(plane.m_MirrorBlurSize, plane.m_MirrorBlurIterations, plane.m_MirrorBlurAlpha,
                          plane.m_MirrorResolutionScale, plane.m_FireflyFilter, plane.m_FireflyStrength,
                          plane.m_FireflyThreshold, plane.m_MirrorBackgroundOnly,
                          plane.GetTextureType() == KelRurPlaneEnvExtendedData::eFacticeCatcher);
    };
    // Planes are paired by index, with the count taken from the previous environment, so the
    // current one must have at least as many.
    for (uint32_t i = 0; i < previous.m_Planes.size(); ++i) {
        const KelRurPlaneEnvExtendedData& before = previous.m_Planes[i];
        const KelRurPlaneEnvExtendedData& after = current.m_Planes[i];
        // The mirror settings count only while the plane mirrors. Testing the current coefficient
        // is enough, since the first comparison has already established that both planes are on
        // the same side of 0.
        if (always(before) != always(after) ||
            (after.m_MirrorCoefficient > 0 && mirrored(before) != mirrored(after))) {
            return true;
        }
    }
    return false;
}

bool CompareLights(const vEnvironment& previous, const vEnvironment& current) {
    // Has to come first: the loop below uses the current count to index the lights of both
    // environments.
    if (previous.GetLightCount() != current.GetLightCount()) {
        return true;
    }
    const auto shadow = [](const KelRurLightEnvData& light) {
        return std::tuple(light.m_ShadowTarget, light.m_DualQuality, light.GetShadowMapSize(),
                          light.GetShadowGroundMapSize(), light.IsCascadedShadowMapActivated(),
                          light.m_GroundBlurSize, light.m_GroundBlurMode);
    };
    for (uint32_t i = 0; i < current.GetLightCount(); ++i) {
        const KelRurLightEnvExtendedData& before = *previous.Light(i);
        const KelRurLightEnvExtendedData& after = *current.Light(i);
        // Shadow settings of a light that casts none are ignored, so editing them costs no new
        // passes until the shadow is switched on, which is a difference by itself.
        if (before.m_Shadow != after.m_Shadow || before.m_ColorOn != after.m_ColorOn ||
            (after.m_Shadow && shadow(before) != shadow(after))) {
            return true;
        }
    }
    return false;
}

bool CompareSSAO(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurSSAOData* const before = previous.GetGlobalLighting()->GetSSAOData();
    const KelRurSSAOData* const after = current.GetGlobalLighting()->GetSSAOData();
    // With at least one pointer null, the pointers are equal only if both are. The feature was
    // then off and stays off; otherwise it has been switched on or off, which changes the passes.
    // The other features with optional records use the same test.
    if (!before || !after) {
        return before != after;
    }
    // Mode, interleave size, relative radius and linear occlusion choose the formulas in
    // FillSSAOParameters, so they must agree before the values are compared below. Special cases
    // enter as conditions: a power going from 1 to 1.5 needs new passes, whereas 1.5 to 2 just
    // raises the bit. The channels joined by OR are 0 only for black.
    const auto structure = [](const KelRurSSAOData& data) {
        const KelRurColor& color = data.m_Color;
        return std::tuple(data.m_Mode, data.m_InterleaveSize, data.m_RadiusRelative, data.m_LinearAO,
                          data.m_AdaptiveRadius, data.m_Quality, data.m_HBAO, data.GetNumAOSamplingDir(),
                          data.m_BlurMode, data.m_Smoothing, data.m_SmoothingSampleCount,
                          data.m_ResolutionScale, data.m_LinearDepth, data.m_WriteDeltaZ,
                          // These values have shader options for their special cases.
                          data.m_EdgeDetectionZRatio == 0, data.m_EdgeDetectionNormalRatio == 0,
                          data.m_Power == 1, (color.m_Red | color.m_Green | color.m_Blue) == 0);
    };
    if (structure(*before) != structure(*after)) {
        return true;
    }
    if (DoKindsDiffer(*before, *after, vSets::FillSSAOParameters)) {
        sets |= vChanges::eSSAO;
    }
    return false;
}

bool CompareVoxelAO(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurVoxelAOData* const before = previous.GetGlobalLighting()->GetVoxelAOData();
    const KelRurVoxelAOData* const after = current.GetGlobalLighting()->GetVoxelAOData();
    if (!before || !after) {
        return before != after;
    }
    // Cone angles, distances and colours are absent on purpose of the split: they reach the shader
    // through FillVoxelAOParameters and are found by the value comparison that follows.
    const auto structure = [](const KelRurVoxelAOData& data) {
        return std::tuple(data.GetVoxelSize(), data.GetVoxelMipLevels(), data.m_RadiusRelative,
                          data.m_StepCount, data.m_MipmapMode, data.m_VoxelisationMethod, data.m_SeparateMap,
                          data.m_Debug, data.m_DebugMip, data.m_DebugDepthTest,
                          data.m_DebugVoxelisationDirection, data.m_DebugColorMode, data.m_DebugDirection);
    };
    if (structure(*before) != structure(*after)) {
        return true;
    }
    if (DoKindsDiffer(*before, *after, vSets::FillVoxelAOParameters)) {
        sets |= vChanges::eVoxelAO;
    }
    return false;
}

bool CompareHQAO(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurHQAOData* const before = previous.GetGlobalLighting()->GetHQAOData();
    const KelRurHQAOData* const after = current.GetGlobalLighting()->GetHQAOData();
    if (!before || !after) {
        return before != after;
    }
    // There is no structural part here: while the effect stays on, a difference in its record
    // leads to a refresh and not to new passes.
    if (*before != *after) {
        sets |= vChanges::eHQAO;
    }
    return false;
}

bool CompareReflections(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurSSRData* const before = previous.GetGlobalLighting()->GetSSRData();
    const KelRurSSRData* const after = current.GetGlobalLighting()->GetSSRData();
    if (!before || !after) {
        return before != after;
    }
    // The ray bias, marching precision and depth discontinuity are left out, as FillSSRParameters
    // writes them and DoValuesDiffer finds their changes.
    const auto structure = [](const KelRurSSRData& data) {
        return std::tuple(data.m_Enable, data.m_Objects, data.m_Ground, data.m_Mirror, data.m_Blur,
                          data.m_MaxBlurLevels, data.m_MaxRayCastWidth, data.m_MaxRayCastHeight,
                          data.m_LowResolutionDivisor, data.m_Hierarchy, data.m_Temporal,
                          data.m_RayBasedReprojection, data.m_ResolveJitter);
    };
    if (structure(*before) != structure(*after)) {
        return true;
    }
    const auto fill = [](KelRurParameters& parameters, std::string& name, const KelRurSSRData& data) {
        vSets::FillSSRParameters(parameters, name, data, vSets::eStatic);
    };
    if (DoValuesDiffer(*before, *after, fill)) {
        sets |= vChanges::eSSR;
    }
    return false;
}

// The sample counts and the source of the procedural lighting only restart its filtering; that is the
// updater's.
bool CompareSkyLighting(const vEnvironment& previous, const vEnvironment& current) {
    const KelRurGlobalLightingEnvExtendedData& before = *previous.GetGlobalLighting();
    const KelRurGlobalLightingEnvExtendedData& after = *current.GetGlobalLighting();
    // Equal types are what allows the code below to test only the current record for null and then
    // dereference the previous one of the same type.
    if (before.GetSkyLightingType() != after.GetSkyLightingType()) {
        return true;
    }
    if (after.GetIBLData()) {
        // The orientation counts only as identity or not. Turning an already rotated environment
        // further asks for no new passes, but the first rotation away from identity does.
        const auto structure = [](const KelRurIBLData& data) {
            return std::tuple(data.m_DiffuseFileName, data.m_SpecularFileName, data.m_DiffuseTexture,
                              data.m_SpecularTexture, data.m_DefaultCorrection,
                              data.m_Orientation.IsIdentity());
        };
        return structure(*before.GetIBLData()) != structure(*after.GetIBLData());
    }
    if (after.GetProceduralIBLData()) {
        const auto structure = [](const KelRurProceduralIBLData& data) {
            return std::tuple(data.m_SourceKind, data.m_DiffuseMapSize, data.m_SpecularMapSize,
                              data.m_Filtered, data.m_DefaultCorrection, data.m_Orientation.IsIdentity());
        };
        // The position stands in the cameras.
        return structure(*before.GetProceduralIBLData()) != structure(*after.GetProceduralIBLData()) ||
               vChanges::IsCapturedElsewhere(*before.GetProceduralIBLData(), *after.GetProceduralIBLData());
    }
    return false;
}

bool CompareBloom(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurBloomBasicData* const before = previous.GetEffects()->GetBloomBasicData();
    const KelRurBloomBasicData* const after = current.GetEffects()->GetBloomBasicData();
    if (!before || !after) {
        return before != after;
    }
    // The threshold is reduced to whether it is 0, because FillBloomPreProcessParameters declares
    // its parameter only for a positive one. Going from 0.5 to 0.8 is a mere change of value.
    const auto structure = [](const KelRurBloomBasicData& data) {
        return std::tuple(data.m_Threshold == 0, data.m_FireflyFilter, data.m_LevelCount, data.m_MaxQuality,
                          data.m_BlurIterations, data.m_BlurSize, data.m_GaussianLevel);
    };
    if (structure(*before) != structure(*after)) {
        return true;
    }
    // The threshold belongs to the bloom set and the intensity to the tone mapper's, where it is
    // divided by the level count plus one. Both bits are raised for either change.
    if (before->m_Threshold != after->m_Threshold || before->m_Intensity != after->m_Intensity) {
        sets |= vChanges::eBloom | vChanges::eToneMapper;
    }
    return false;
}

bool CompareDepthOfField(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurEffectsEnvExtendedData& before = *previous.GetEffects();
    const KelRurEffectsEnvExtendedData& after = *current.GetEffects();
    if (before.GetDOFType() != after.GetDOFType()) {
        return true;
    }
    if (after.GetDOFBokehData()) {
        if (DoValuesDiffer(*before.GetDOFBokehData(), *after.GetDOFBokehData(),
                           vSets::FillDOFBokehParameters)) {
            sets |= vChanges::eDepthOfField;
        }
    } else if (after.GetDOFShaderData()) {
        const KelRurDOFShaderData& beforeShader = *before.GetDOFShaderData();
        const KelRurDOFShaderData& afterShader = *after.GetDOFShaderData();
        // Other effect names or other options and constants mean another shader, so they are
        // settled before the parameter values, which can be refreshed, are looked at.
        if (beforeShader.m_EffectName != afterShader.m_EffectName ||
            beforeShader.m_SecondEffectName != afterShader.m_SecondEffectName ||
            !HaveSamePasses(beforeShader.m_Parameters, afterShader.m_Parameters)) {
            return true;
        }
        if (beforeShader.m_Parameters != afterShader.m_Parameters) {
            sets |= vChanges::eDepthOfField;
        }
    }
    return false;
}

bool CompareCustomEffects(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const auto& before = previous.GetEffects()->m_CustomEffects;
    const auto& after = current.GetEffects()->m_CustomEffects;
    if (before.size() != after.size()) {
        return true;
    }
    const auto structure = [](const KelRurEffectData& effect) {
        // std::tie holds references, so file names and layouts are compared without being copied.
        // This works because the effects outlive the comparison and the members are named
        // directly, not returned by getters.
        return std::tie(effect.m_Enabled, effect.m_MaterialFile, effect.m_SecondMaterialFile,
                        effect.m_InstanceTechnique, effect.m_Placement, effect.m_RepeatCount,
                        effect.m_Layouts);
    };
    for (size_t i = 0; i < after.size(); ++i) {
        if (structure(before[i]) != structure(after[i]) ||
            !HaveSamePasses(before[i].m_Parameters, after[i].m_Parameters)) {
            return true;
        }
        // The loop goes on after raising the bit, since a later effect may still differ in
        // structure. Effects are paired by position, so swapping two different ones counts as a
        // change.
        if (before[i].m_Parameters != after[i].m_Parameters) {
            sets |= vChanges::eCustomEffects;
        }
    }
    return false;
}

bool CompareExposure(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurEffectsEnvExtendedData& before = *previous.GetEffects();
    const KelRurEffectsEnvExtendedData& after = *current.GetEffects();
    if (before.GetExposureType() != after.GetExposureType()) {
        return true;
    }
    if (const auto* const fixed = after.GetExposureFixData()) {
        // A new fixed exposure value asks for new passes, unlike the other values of this record,
        // which merely mark the tone mapper's set.
        if (before.GetExposureFixData()->m_Exposure != fixed->m_Exposure) {
            return true;
        }
        if (*before.GetExposureFixData() != *fixed) {
            sets |= vChanges::eToneMapper;
        }
    } else if (const auto* const basic = after.GetExposureAutomaticBasicData()) {
        const KelRurExposureAutomaticBasicData& old = *before.GetExposureAutomaticBasicData();
        // These two settings of the basic variant need new passes; a remaining difference, such as
        // the compensation or the adaptation speeds, goes to the exposure set. The histogram
        // variant below treats its bin count the same way.
        if (old.m_EyeAdaptation != basic->m_EyeAdaptation ||
            old.m_LuminanceMapExponent != basic->m_LuminanceMapExponent) {
            return true;
        }
        if (old != *basic) {
            sets |= vChanges::eExposure;
        }
    } else if (const auto* const histogram = after.GetExposureAutomaticHistoData()) {
        const KelRurExposureAutomaticHistogramData& old = *before.GetExposureAutomaticHistoData();
        if (old.m_EyeAdaptation != histogram->m_EyeAdaptation || old.m_BinCount != histogram->m_BinCount) {
            return true;
        }
        if (old != *histogram) {
            sets |= vChanges::eExposure;
        }
    }
    return false;
}

bool CompareToneMapping(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurEffectsEnvExtendedData& before = *previous.GetEffects();
    const KelRurEffectsEnvExtendedData& after = *current.GetEffects();
    if (before.GetToneMappingType() != after.GetToneMappingType()) {
        return true;
    }
    const auto* const filmic = after.GetToneMappingFilmicData();
    const auto* const photographic = after.GetToneMappingPhotographicData();
    // The types are equal here, so a non-null current record has a previous counterpart. With
    // neither kind of tone mapping both pointers are null and no bit is raised.
    if ((filmic && *before.GetToneMappingFilmicData() != *filmic) ||
        (photographic && *before.GetToneMappingPhotographicData() != *photographic)) {
        sets |= vChanges::eToneMapper;
    }
    return false;
}

bool CompareColorGrading(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurEffectsEnvExtendedData& before = *previous.GetEffects();
    const KelRurEffectsEnvExtendedData& after = *current.GetEffects();
    if (before.GetColorGradingType() != after.GetColorGradingType()) {
        return true;
    }
    if (const auto* const colors = after.GetColorGradingSMHData()) {
        if (*before.GetColorGradingSMHData() != *colors) {
            sets |= vChanges::eColorGrading;
        }
    }
    const auto* const table = after.GetColorGradingLUTData();
    // Unlike the shadow, midtone and highlight colours, a lookup table has no set to refresh, so a
    // difference in its record needs new passes.
    return table && *before.GetColorGradingLUTData() != *table;
}

bool CompareMedia(const vEnvironment& previous, const vEnvironment& current, uint32_t& sets) {
    const KelRurMediaSkyScatteringData* const before = previous.GetMediaSkyScatteringData();
    const KelRurMediaSkyScatteringData* const after = current.GetMediaSkyScatteringData();
    if (!before || !after) {
        return before != after;
    }
    // FillMediaSkyScatteringParameters doesn't write this attenuation, so the value comparison
    // below wouldn't notice a change of it.
    if (before->m_ReflectedLightAttenuation != after->m_ReflectedLightAttenuation) {
        return true;
    }
    if (DoValuesDiffer(*before, *after, vSets::FillMediaSkyScatteringParameters)) {
        sets |= vChanges::eSkyScattering;
    }
    return false;
}

// What has no values of its own in the parameter sets.
bool CompareSwitches(const vEnvironment& previous, const vEnvironment& current) {
    // Only these flags take part. The mask drops the other bits of m_Flags, so a change in those
    // asks for nothing here.
    constexpr uint32_t flags =
        vEnvironment::eBackgroundKind | vEnvironment::eSunShadow | vEnvironment::eNoGroundPolygonOffset;
    const auto switches = [](const vEnvironment& environment) {
        return std::tuple(environment.GetEffects()->m_CameraMotion, environment.m_ColorProcessing,
                          environment.IsRefractionEnabled(), environment.m_Flags & flags,
                          environment.m_HDRMode, environment.m_GammaCorrection, environment.m_SunShadowMode,
                          environment.m_ReferentialMode);
    };
    return switches(previous) != switches(current) ||
           previous.GetEffects()->m_Vignetting != current.GetEffects()->m_Vignetting;
}

// Mobile frames draw a sky or a picture in the background by passes of their own, and nothing refreshes the
// values of those.
bool CompareMobileBackground(const vEnvironment& previous, const vEnvironment& current) {
    // Only the background at index 0 is looked at, and it may be absent in either environment.
    const KelRurBackgroundEnvExtendedData* const before = previous.Background(0);
    const KelRurBackgroundEnvExtendedData* const after = current.Background(0);
    if (!before || !after) {
        return before != after;
    }
    if (before->GetType() != after->GetType()) {
        return true;
    }
    if (after->GetSkyData()) {
        return before->m_Direction != after->m_Direction || *before->GetSkyData() != *after->GetSkyData();
    }
    // For a background that is neither sky nor picture the equal type settles the matter and the
    // result is false.
    return after->GetTextured2DData() && *before->GetTextured2DData() != *after->GetTextured2DData();
}

}  // namespace

bool vNEPassSystemEnvironmentChanges::IsCapturedElsewhere(const KelRurProceduralIBLData& previous,
                                                          const KelRurProceduralIBLData& current) {
    constexpr uint32_t background = 2;
    // The capture position matters only while the current source is the background; for other
    // sources it may move freely without new passes.
    return current.m_SourceKind == background && previous.m_CapturePosition != current.m_CapturePosition;
}

vNEPassSystemEnvironmentChanges vNEPassSystemEnvironmentChanges::Compare(const vEnvironment* previous,
                                                                         const vEnvironment* current,
                                                                         bool isMobile) {
    vNEPassSystemEnvironmentChanges changes;
    if (!previous || !current) {
        // Two missing environments count as unchanged, while one appearing or vanishing needs new
        // passes. No set is compared in either case.
        changes.m_Regenerate = previous != current;
        return changes;
    }
    uint32_t& sets = changes.m_Sets;
    // The chain stops at the first function that returns true, so the set bits are complete only
    // when m_Regenerate ends up false. With it true, bits of later features may be missing and
    // shouldn't be relied on. A new comparison belongs in this chain, and must return true only
    // for differences that a refresh can't deliver.
    changes.m_Regenerate =
        ComparePlanes(*previous, *current) || CompareLights(*previous, *current) ||
        CompareSSAO(*previous, *current, sets) || CompareVoxelAO(*previous, *current, sets) ||
        CompareHQAO(*previous, *current, sets) || CompareReflections(*previous, *current, sets) ||
        CompareSkyLighting(*previous, *current) || CompareBloom(*previous, *current, sets) ||
        CompareDepthOfField(*previous, *current, sets) || CompareCustomEffects(*previous, *current, sets) ||
        CompareExposure(*previous, *current, sets) || CompareToneMapping(*previous, *current, sets) ||
        CompareColorGrading(*previous, *current, sets) || CompareMedia(*previous, *current, sets) ||
        CompareSwitches(*previous, *current) || (isMobile && CompareMobileBackground(*previous, *current));
    return changes;
}
