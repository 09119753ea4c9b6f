#pragma once
#include <Arbor/KelRurBackgroundEnvData.h>
#include <Arbor/KelRurEffectData.h>
#include <Arbor/KelRurGlobalLightingData.h>
#include <Arbor/KelRurLightEnvData.h>
#include <Arbor/KelRurParameters.h>
#include <Arbor/KelRurPlaneEnvData.h>
#include <Spindle/KelString.h>
#include <Windows/HResult.h>

#include <array>
#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

// The types of the environment's features are the positions of their records in these members, so that type
// and record always agree; the getters of absent records give null. One line switches a feature on:
//
//     environment.m_Data->m_Effects.m_Exposure = KelRurExposureFixData{1.5f};

// Occlusion, reflections and light of the sky. Only m_SSAO is seen.
class KelRurGlobalLightingEnvExtendedData {
public:
    std::optional<KelRurSSAOData> m_SSAO;
    std::optional<KelRurVoxelAOData> m_VoxelAO;
    std::optional<KelRurHQAOData> m_HQAO;
    std::optional<KelRurSSRData> m_SSR;
    std::variant<std::monostate, KelRurIBLData, KelRurProceduralIBLData> m_SkyLighting;

    const KelRurSSAOData* GetSSAOData() const { return m_SSAO ? &*m_SSAO : nullptr; }
    const KelRurVoxelAOData* GetVoxelAOData() const { return m_VoxelAO ? &*m_VoxelAO : nullptr; }
    const KelRurHQAOData* GetHQAOData() const { return m_HQAO ? &*m_HQAO : nullptr; }
    const KelRurSSRData* GetSSRData() const { return m_SSR ? &*m_SSR : nullptr; }
    const KelRurIBLData* GetIBLData() const { return std::get_if<KelRurIBLData>(&m_SkyLighting); }
    const KelRurProceduralIBLData* GetProceduralIBLData() const {
        return std::get_if<KelRurProceduralIBLData>(&m_SkyLighting);
    }
    KelRurProceduralIBLData* GetProceduralIBLData() {
        return std::get_if<KelRurProceduralIBLData>(&m_SkyLighting);
    }

    // 1 screen space
    uint32_t GetReflectedLightingType() const { return m_SSR ? 1 : 0; }
    // 1 image-based textures, 2 procedural
    uint32_t GetSkyLightingType() const { return static_cast<uint32_t>(m_SkyLighting.index()); }
};

// Post effects. Bloom, motion blur, bokehs, automatic exposures and lookup tables aren't seen.
class KelRurEffectsEnvExtendedData {
public:
    std::vector<KelRurEffectData> m_CustomEffects;
    std::optional<KelRurBloomBasicData> m_Bloom;
    std::optional<float> m_CameraMotion;  // shutter speed
    std::optional<KelRurVignettingPhotographicData> m_Vignetting;
    std::variant<std::monostate, KelRurDOFBokehData, KelRurDOFShaderData> m_DOF;
    std::variant<std::monostate, KelRurExposureFixData, KelRurExposureAutomaticBasicData,
                 KelRurExposureAutomaticHistogramData>
        m_Exposure;
    std::variant<std::monostate, KelRurToneMappingReinhardData, KelRurToneMappingFilmicALUData,
                 KelRurToneMappingPhotographicData>
        m_ToneMapping;
    std::variant<std::monostate, KelRurColorGradingLUTData, KelRurColorGradingSMHData> m_ColorGrading;

    // Null past the end.
    const KelRurEffectData* CustomEffect(uint32_t index) const {
        return index < m_CustomEffects.size() ? &m_CustomEffects[index] : nullptr;
    }

    // 1 basic
    uint32_t GetBloomType() const { return m_Bloom ? 1 : 0; }
    const KelRurBloomBasicData* GetBloomBasicData() const { return m_Bloom ? &*m_Bloom : nullptr; }
    // 1 camera
    uint32_t GetMotionBlurType() const { return m_CameraMotion ? 1 : 0; }
    const float* GetCameraMotionData() const { return m_CameraMotion ? &*m_CameraMotion : nullptr; }
    // 1 photographic
    uint32_t GetVignettingType() const { return m_Vignetting ? 1 : 0; }
    const KelRurVignettingPhotographicData* GetVignettingPhotographicData() const {
        return m_Vignetting ? &*m_Vignetting : nullptr;
    }
    // 1 bokeh, 2 custom shader
    uint32_t GetDOFType() const { return static_cast<uint32_t>(m_DOF.index()); }
    const KelRurDOFBokehData* GetDOFBokehData() const { return std::get_if<KelRurDOFBokehData>(&m_DOF); }
    const KelRurDOFShaderData* GetDOFShaderData() const { return std::get_if<KelRurDOFShaderData>(&m_DOF); }
    // 1 fixed, 2 automatic basic, 3 automatic histogram
    uint32_t GetExposureType() const { return static_cast<uint32_t>(m_Exposure.index()); }
    const KelRurExposureFixData* GetExposureFixData() const {
        return std::get_if<KelRurExposureFixData>(&m_Exposure);
    }
    const KelRurExposureAutomaticBasicData* GetExposureAutomaticBasicData() const {
        return std::get_if<KelRurExposureAutomaticBasicData>(&m_Exposure);
    }
    const KelRurExposureAutomaticHistogramData* GetExposureAutomaticHistoData() const {
        return std::get_if<KelRurExposureAutomaticHistogramData>(&m_Exposure);
    }
    // 1 Reinhard, 2 filmic, 3 photographic
    uint32_t GetToneMappingType() const { return static_cast<uint32_t>(m_ToneMapping.index()); }
    const KelRurToneMappingFilmicALUData* GetToneMappingFilmicData() const {
        return std::get_if<KelRurToneMappingFilmicALUData>(&m_ToneMapping);
    }
    const KelRurToneMappingPhotographicData* GetToneMappingPhotographicData() const {
        return std::get_if<KelRurToneMappingPhotographicData>(&m_ToneMapping);
    }
    // 1 lookup table, 2 shadows-midtones-highlights
    uint32_t GetColorGradingType() const { return static_cast<uint32_t>(m_ColorGrading.index()); }
    const KelRurColorGradingLUTData* GetColorGradingLUTData() const {
        return std::get_if<KelRurColorGradingLUTData>(&m_ColorGrading);
    }
    const KelRurColorGradingSMHData* GetColorGradingSMHData() const {
        return std::get_if<KelRurColorGradingSMHData>(&m_ColorGrading);
    }
};

// Everything that the environment of a support consists of. A plain value. Pictures don't follow
// m_SkyScattering, m_UnitRatio, m_Gamma, m_ReferentialMode, m_ColorProcessing, m_GammaCorrection and
// m_Refraction.
class KelRurInfiniteEnvironmentExtendedData {
public:
    enum Flags : uint32_t {
        eBackgroundKind = 3u << 1,  // 2 in these two bits: transparent viewer
        eSunShadow = 1u << 3,
        eNoGroundPolygonOffset = 1u << 8,
    };

    KelString m_ID;
    std::vector<KelRurLightEnvExtendedData> m_Lights;
    std::vector<KelRurBackgroundEnvExtendedData> m_Backgrounds;
    std::array<KelRurPlaneEnvExtendedData, 2> m_Planes;
    KelRurGlobalLightingEnvExtendedData m_GlobalLighting;
    KelRurEffectsEnvExtendedData m_Effects;
    std::optional<KelRurMediaSkyScatteringData> m_SkyScattering;

    float m_UnitRatio = 1.0f;
    float m_Gamma = 1.0f;
    KelMathDirectionf m_SunDirection;  // as the sun shines
    uint32_t m_ReferentialMode = 0;    // 1 Earth
    // Shadows on the ground, where RurQualityData::m_GroundShadowsAllowed is on. 0: none, 1: those that parts
    // have, too, 2: of lamps that shine as m_SunDirection says, also where parts have none; this needs
    // m_SecondSunShadow and the flag eSunShadow, with which lamps of the m_ApplicativeMode 1 don't shine
    uint32_t m_SunShadowMode = 0;
    uint32_t m_SecondSunShadow = 0;
    uint32_t m_HDRMode = 0;  // 2, 3: exposure and tones also get what is brighter than white
    uint32_t m_ColorProcessing = 0;
    uint32_t m_GammaCorrection = 0;
    uint32_t m_Flags = 0;
    bool m_Refraction = false;

    virtual ~KelRurInfiniteEnvironmentExtendedData() = default;

    // An independent copy, which the caller ends with Release.
    KelRurInfiniteEnvironmentExtendedData* Clone() const {
        return new KelRurInfiniteEnvironmentExtendedData(*this);
    }
    virtual void Release() { delete this; }

    KelString GetID(int) const { return m_ID; }
    uint32_t GetLightCount() const { return static_cast<uint32_t>(m_Lights.size()); }
    uint32_t GetBackgroundCount() const { return static_cast<uint32_t>(m_Backgrounds.size()); }
    // Null past the end.
    const KelRurLightEnvExtendedData* Light(uint32_t index) const {
        return index < m_Lights.size() ? &m_Lights[index] : nullptr;
    }
    const KelRurBackgroundEnvExtendedData* Background(uint32_t index) const {
        return index < m_Backgrounds.size() ? &m_Backgrounds[index] : nullptr;
    }
    const KelRurPlaneEnvExtendedData* GetPlane(uint32_t index) const {
        return index < m_Planes.size() ? &m_Planes[index] : nullptr;
    }

    const KelRurGlobalLightingEnvExtendedData* GetGlobalLighting() const { return &m_GlobalLighting; }
    KelRurGlobalLightingEnvExtendedData* GetGlobalLighting() { return &m_GlobalLighting; }
    const KelRurEffectsEnvExtendedData* GetEffects() const { return &m_Effects; }
    // 1 sky scattering
    uint32_t GetMediaType() const { return m_SkyScattering ? 1 : 0; }
    const KelRurMediaSkyScatteringData* GetMediaSkyScatteringData() const {
        return m_SkyScattering ? &*m_SkyScattering : nullptr;
    }
    bool IsRefractionEnabled() const { return m_Refraction; }
};

// The environment that results for a support from what its host put together. Owned by the host side; every
// answer comes from the extended data, without which all types are 0.
class KelRurInfiniteEnvironment {
public:
    std::optional<KelRurInfiniteEnvironmentExtendedData> m_Data{std::in_place};
    KelRurParameters m_GenericParameters;  // "CloudShadowMap", which changes nothing, "GLOBE_CloudSpeed"

    const KelRurInfiniteEnvironmentExtendedData* GetData() const { return m_Data ? &*m_Data : nullptr; }
    KelRurInfiniteEnvironmentExtendedData* GetData() { return m_Data ? &*m_Data : nullptr; }
    const KelRurParameters& GetGenericParameter() const { return m_GenericParameters; }

    // The types of the extended data; 0 none.
    uint32_t GetBloomType() const { return m_Data ? m_Data->m_Effects.GetBloomType() : 0; }
    uint32_t GetExposureType() const { return m_Data ? m_Data->m_Effects.GetExposureType() : 0; }
    uint32_t GetToneMappingType() const { return m_Data ? m_Data->m_Effects.GetToneMappingType() : 0; }
    uint32_t GetVignettingType() const { return m_Data ? m_Data->m_Effects.GetVignettingType() : 0; }
    uint32_t GetMotionBlurType() const { return m_Data ? m_Data->m_Effects.GetMotionBlurType() : 0; }
    uint32_t GetDOFType() const { return m_Data ? m_Data->m_Effects.GetDOFType() : 0; }
    uint32_t GetColorGradingType() const { return m_Data ? m_Data->m_Effects.GetColorGradingType() : 0; }
    uint32_t GetSkyLightingType() const { return m_Data ? m_Data->m_GlobalLighting.GetSkyLightingType() : 0; }
    uint32_t GetReflectedLightingType() const {
        return m_Data ? m_Data->m_GlobalLighting.GetReflectedLightingType() : 0;
    }
    uint32_t GetMediaType() const { return m_Data ? m_Data->GetMediaType() : 0; }
    uint32_t GetHDRMode(int) const { return m_Data ? m_Data->m_HDRMode : 0; }
    uint32_t GetPlaneTextureType() const { return m_Data ? m_Data->m_Planes[0].GetTextureType() : 0; }
    uint32_t GetReferentialSystem() const { return m_Data ? m_Data->m_ReferentialMode : 0; }
    bool IsGammaCorrectionActivated() const { return m_Data && m_Data->m_GammaCorrection != 0; }

    // Copies of the records; negative, and nothing written, when there is none.
    HRESULT GetSkyLightingData(KelRurIBLData& data) const;
    HRESULT GetSkyLightingData(KelRurProceduralIBLData& data) const;
    HRESULT GetMediaData(KelRurMediaSkyScatteringData& data) const;
    HRESULT GetPlaneData(KelRurPlaneEnvData& data) const;
    HRESULT GetReflectedLightingData(KelRurSSRData& data) const;
    HRESULT GetAmbOcclusionData(KelRurSSAOData& data) const;
    HRESULT GetAmbOcclusionData(KelRurHQAOData& data) const;
    HRESULT GetBloomData(KelRurBloomBasicData& data) const;
    HRESULT GetExposureData(KelRurExposureAutomaticBasicData& data) const;
    HRESULT GetExposureData(KelRurExposureAutomaticHistogramData& data) const;
    HRESULT GetDOFData(KelRurDOFBokehData& data) const;
    HRESULT GetDOFData(KelRurDOFShaderData& data) const;
    HRESULT GetColorGradingData(KelRurColorGradingLUTData& data) const;
    HRESULT GetColorGradingData(KelRurColorGradingSMHData& data) const;
    HRESULT GetMotionBlurData(float& shutterSpeed) const;
    HRESULT GetEffectData(uint32_t index, KelRurEffectData& data) const;
};
