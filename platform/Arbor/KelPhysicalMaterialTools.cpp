/*
 * Sets or reads the wrap mode of one texture axis for a whole physical material. The four public
 * methods only choose the axis, as a pointer to a member of the sampling description, and hand
 * over to two shared helpers. Setting goes through the float3, float and map parameters and then
 * the sampling of the maps; reading looks at the maps alone.
 */
#include <Arbor/KelIPhysicalMaterial.h>
#include <Arbor/KelPhysicalMaterialTools.h>

#include <utility>
#include <vector>

namespace {

using WrapMember = VPM::Wrapping::Mode VPM::SamplingDesc::*;

// Changes the sampling of the parameters 0 to `last`, as far as the material has them. Reads all of them
// first: a material may copy the sampling of one parameter to the next.
template <class Type>
void SetWrap(KelIPhysicalMaterial& material, Type last, WrapMember axis, VPM::Wrapping::Mode mode,
             HRESULT (KelIPhysicalMaterial::*get)(Type, VPM::SamplingDesc&),
             HRESULT (KelIPhysicalMaterial::*set)(Type, const VPM::SamplingDesc&)) {
    std::vector<std::pair<Type, VPM::SamplingDesc>> samplings;
    // Counts through the enumerators as numbers, `last` included. A parameter whose sampling can't
    // be read is left out and not written later.
    for (int i = 0; i <= last; ++i) {
        VPM::SamplingDesc sampling;
        if (SUCCEEDED((material.*get)(static_cast<Type>(i), sampling))) {
            // Only this axis changes; the rest of the sampling goes back as it was read.
            sampling.*axis = mode;
            samplings.emplace_back(static_cast<Type>(i), sampling);
        }
    }
    for (const auto& [type, sampling] : samplings) {
        (material.*set)(type, sampling);
    }
}

int SetWrapOfAll(KelIPhysicalMaterial* material, WrapMember axis, VPM::Wrapping::Mode mode) {
    // Without a material or a sampling of its maps nothing is written at all, not even the
    // parameters.
    const VPM::SamplingDesc* const maps = material ? material->GetMapsSampling() : nullptr;
    if (!maps) {
        return 0;
    }
    using Material = KelIPhysicalMaterial;
    // The enumerator given is the upper end of the loop: parameters numbered above it keep their
    // mode, so a longer enum needs a new end here.
    SetWrap(*material, VPM::ParameterFloat3::coatingFresnelCoefficient, axis, mode,
            &Material::GetFloat3Sampling, &Material::SetFloat3Sampling);
    SetWrap(*material, VPM::ParameterFloat::coatingScale, axis, mode, &Material::GetFloatSampling,
            &Material::SetFloatSampling);
    SetWrap(*material, VPM::ParameterMap::occlusionMap, axis, mode, &Material::GetMapSampling,
            &Material::SetMapSampling);
    VPM::SamplingDesc sampling = *maps;
    sampling.*axis = mode;
    // The answer depends on the maps alone; the results of the parameter writes don't enter it.
    return SUCCEEDED(material->SetMapsSampling(sampling)) ? 1 : 0;
}

VPM::Wrapping::Mode GetWrap(KelIPhysicalMaterial* material, WrapMember axis) {
    const VPM::SamplingDesc* const maps = material ? material->GetMapsSampling() : nullptr;
    // Repeat is also the answer when there is no material or no sampling, so it doesn't prove that
    // a mode was set.
    return maps ? maps->*axis : VPM::Wrapping::eRepeat;
}

}  // namespace

int KelPhysicalMaterialTools::SetTexCoordUWrapMode(KelIPhysicalMaterial* material, VPM::Wrapping::Mode mode) {
    return SetWrapOfAll(material, &VPM::SamplingDesc::TexCoordUWrap, mode);
}
int KelPhysicalMaterialTools::SetTexCoordVWrapMode(KelIPhysicalMaterial* material, VPM::Wrapping::Mode mode) {
    return SetWrapOfAll(material, &VPM::SamplingDesc::TexCoordVWrap, mode);
}
VPM::Wrapping::Mode KelPhysicalMaterialTools::GetTexCoordUWrapMode(KelIPhysicalMaterial* material) {
    return GetWrap(material, &VPM::SamplingDesc::TexCoordUWrap);
}
VPM::Wrapping::Mode KelPhysicalMaterialTools::GetTexCoordVWrapMode(KelIPhysicalMaterial* material) {
    return GetWrap(material, &VPM::SamplingDesc::TexCoordVWrap);
}
