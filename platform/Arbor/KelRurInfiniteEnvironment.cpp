/*
 * Answers typed queries about an environment by copying the matching record out of its optional
 * extended data into the caller's variable. Most queries hand Copy a getter and the part that
 * Lighting or Effects finds; a missing part or record travels as a null pointer and comes out as
 * E_FAIL. Where a variant holds the record, at most one overload of a query succeeds, and the
 * matching type getter tells which.
 */
#include <Arbor/KelRurInfiniteEnvironment.h>

namespace {

// T follows from the output and Part from the pointer. The getter must be a const member function
// without overloads, or Getter can't be deduced.
template <class T, class Part, class Getter>
HRESULT Copy(const Part* part, Getter getter, T& out) {
    const T* const data = part ? (part->*getter)() : nullptr;
    if (!data) {
        return E_FAIL;
    }
    out = *data;
    return S_OK;
}

const KelRurGlobalLightingEnvExtendedData* Lighting(const KelRurInfiniteEnvironment& environment) {
    return environment.m_Data ? environment.m_Data->GetGlobalLighting() : nullptr;
}

const KelRurEffectsEnvExtendedData* Effects(const KelRurInfiniteEnvironment& environment) {
    return environment.m_Data ? environment.m_Data->GetEffects() : nullptr;
}

}  // namespace

HRESULT KelRurInfiniteEnvironment::GetSkyLightingData(KelRurIBLData& data) const {
    return Copy(Lighting(*this), &KelRurGlobalLightingEnvExtendedData::GetIBLData, data);
}

// GetProceduralIBLData has a const and a non-const overload, so its bare address wouldn't tell
// Copy which is meant; calling it through a const pointer picks the const one.
HRESULT KelRurInfiniteEnvironment::GetSkyLightingData(KelRurProceduralIBLData& data) const {
    const auto* const lighting = Lighting(*this);
    const KelRurProceduralIBLData* const found = lighting ? lighting->GetProceduralIBLData() : nullptr;
    if (!found) {
        return E_FAIL;
    }
    data = *found;
    return S_OK;
}

HRESULT KelRurInfiniteEnvironment::GetMediaData(KelRurMediaSkyScatteringData& data) const {
    return Copy(GetData(), &KelRurInfiniteEnvironmentExtendedData::GetMediaSkyScatteringData, data);
}

HRESULT KelRurInfiniteEnvironment::GetPlaneData(KelRurPlaneEnvData& data) const {
    if (!m_Data) {
        return E_FAIL;
    }
    // Only the first plane is given. Planes are plain array elements, so this succeeds whenever
    // there is extended data.
    data = m_Data->m_Planes[0];
    return S_OK;
}

HRESULT KelRurInfiniteEnvironment::GetReflectedLightingData(KelRurSSRData& data) const {
    return Copy(Lighting(*this), &KelRurGlobalLightingEnvExtendedData::GetSSRData, data);
}

// Unlike the two kinds of sky lighting, both occlusion records can be present at once, and then
// both overloads succeed.
HRESULT KelRurInfiniteEnvironment::GetAmbOcclusionData(KelRurSSAOData& data) const {
    return Copy(Lighting(*this), &KelRurGlobalLightingEnvExtendedData::GetSSAOData, data);
}

HRESULT KelRurInfiniteEnvironment::GetAmbOcclusionData(KelRurHQAOData& data) const {
    return Copy(Lighting(*this), &KelRurGlobalLightingEnvExtendedData::GetHQAOData, data);
}

HRESULT KelRurInfiniteEnvironment::GetBloomData(KelRurBloomBasicData& data) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetBloomBasicData, data);
}

HRESULT KelRurInfiniteEnvironment::GetExposureData(KelRurExposureAutomaticBasicData& data) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetExposureAutomaticBasicData, data);
}

HRESULT KelRurInfiniteEnvironment::GetExposureData(KelRurExposureAutomaticHistogramData& data) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetExposureAutomaticHistoData, data);
}

HRESULT KelRurInfiniteEnvironment::GetDOFData(KelRurDOFBokehData& data) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetDOFBokehData, data);
}

HRESULT KelRurInfiniteEnvironment::GetDOFData(KelRurDOFShaderData& data) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetDOFShaderData, data);
}

HRESULT KelRurInfiniteEnvironment::GetColorGradingData(KelRurColorGradingLUTData& data) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetColorGradingLUTData, data);
}

HRESULT KelRurInfiniteEnvironment::GetColorGradingData(KelRurColorGradingSMHData& data) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetColorGradingSMHData, data);
}

// A stored shutter speed of 0 still gives S_OK, since presence counts and not the value.
HRESULT KelRurInfiniteEnvironment::GetMotionBlurData(float& shutterSpeed) const {
    return Copy(Effects(*this), &KelRurEffectsEnvExtendedData::GetCameraMotionData, shutterSpeed);
}

HRESULT KelRurInfiniteEnvironment::GetEffectData(uint32_t index, KelRurEffectData& data) const {
    const auto* const effects = Effects(*this);
    // An index past the end, such as 2 with two effects, gives null and so E_FAIL.
    const KelRurEffectData* const found = effects ? effects->CustomEffect(index) : nullptr;
    if (!found) {
        return E_FAIL;
    }
    data = *found;
    return S_OK;
}
