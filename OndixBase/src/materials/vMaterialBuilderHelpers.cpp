/*
 * Carries parameters, samplers and texture coordinate mappings from host materials to renderer
 * materials, as building blocks for material builders. The functions that copy a single value
 * share one rule: when the host can't deliver it, the target is left untouched. CopyParameter
 * picks among them by kind and component count and leaves textures to its caller, who has
 * FindTexture and ExportSampler for them. ExportMappings works on a material application instead
 * and condenses its texture coordinate slots into a short list of distinct mappings. Nothing is
 * kept between calls.
 */
#include "materials/vMaterialBuilderHelpers.h"

#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vNETextureManager.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <array>
#include <set>
#include <string>
#include <vector>

#include "vMaterialSamplers.h"

namespace {

constexpr uint32_t kSlotCount = 8;

// The slots of texture coordinates that the material's colours and textures read, in ascending order.
std::set<RurMaterialEnum::UVSlot> CollectSlots(const RurMaterialApplication& application,
                                               const RurMaterialModel& model) {
    // Several parameters may read the same slot; the set keeps it once.
    std::set<RurMaterialEnum::UVSlot> slots;
    RurMaterialParameter parameter;
    // Indices run from 0 until the model refuses one, so a failure here is the normal end of the
    // walk and isn't reported.
    for (int i = 0; SUCCEEDED(model.GetParameter(i, parameter)); ++i) {
        // The kind is compared after masking, so other bits in m_Kind don't hide a colour or a
        // texture.
        const uint32_t kind = parameter.m_Kind & RurMaterialParameter::eKindMask;
        if (kind != RurMaterialParameter::eColor && kind != RurMaterialParameter::eTexture) {
            continue;
        }
        const RurMaterialEnum::UVSlot slot = application.GetParameterUVSlot(i, false);
        // Slots count from 1, and ExportMappings indexes arrays of kSlotCount elements by slot -
        // 1. A slot of 0 or above 8 would fall outside them and is left out.
        if (slot >= 1 && slot <= kSlotCount) {
            slots.insert(slot);
        }
    }
    return slots;
}

void ExportModifiedSlots(const RurMaterialApplication& application, const RurMaterialModel& model,
                         vMaterial& target) {
    for (const int index : application.GetParameterListWithModifiedUVSlot(false)) {
        const RurMaterialEnum::UVSlot slot = application.GetParameterUVSlot(index, false);
        RurMaterialParameter parameter;
        // The target counts slots from 0, as slot_to_mapping does: slot 3 of a parameter named X
        // is written as X_slot = 2. Slot 0 is passed over, as it would become -1.
        if (slot != 0 && SUCCEEDED(model.GetParameter(index, parameter))) {
            target.SetParameterInt((parameter.m_Name.ToUtf8() + "_slot").c_str(),
                                   static_cast<int32_t>(slot) - 1);
        }
    }
}

}  // namespace

namespace vMaterialBuilderHelpers {

void CopyParameterInt(int index, const char* name, const RurMaterial& material, vMaterial& target) {
    int32_t value = 0;
    if (SUCCEEDED(material.GetParameterValue1i(index, value))) {
        target.SetParameterInt(name, value);
    }
}

void CopyParameterInts(int index, const char* name, const RurMaterial& material, vMaterial& target) {
    // All 64 entries go to the target however many the parameter has, so the zeros stand in for
    // those that the host doesn't write.
    int32_t values[64] = {};
    if (SUCCEEDED(material.GetParameterValuesi(index, values))) {
        target.SetParameterIntv(name, values, 64);
    }
}

void CopyParameterFloat(int index, const char* name, const RurMaterial& material, vMaterial& target) {
    float value = 0;
    if (SUCCEEDED(material.GetParameterValue1f(index, value))) {
        target.SetParameterFloat(name, value);
    }
}

void CopyParameterFloat2(int index, const char* name, const RurMaterial& material, vMaterial& target) {
    float v[2] = {};
    if (SUCCEEDED(material.GetParameterValue2f(index, v[0], v[1]))) {
        target.SetParameterFloat2(name, v);
    }
}

void CopyParameterFloat3(int index, const char* name, const RurMaterial& material, vMaterial& target) {
    float v[3] = {};
    if (SUCCEEDED(material.GetParameterValue3f(index, v[0], v[1], v[2]))) {
        target.SetParameterFloat3(name, v);
    }
}

void CopyParameterFloat4(int index, const char* name, const RurMaterial& material, vMaterial& target) {
    float v[4] = {};
    if (SUCCEEDED(material.GetParameterValue4f(index, v[0], v[1], v[2], v[3]))) {
        target.SetParameterFloat4(name, v);
    }
}

void CopyParameterMatrix(int index, const char* name, const RurMaterial& material, vMaterial& target) {
    float values[16] = {};
    if (SUCCEEDED(material.GetParameterValuesf(index, values))) {
        target.SetParameterMatrix(name, values);
    }
}

// For indices that ought to exist: unlike the end of the walk in CollectSlots, a refusal is
// reported here.
bool ReadParameter(const RurMaterialModel& model, int index, RurMaterialParameter& parameter) {
    if (FAILED(model.GetParameter(index, parameter))) {
        Check_TRUE_Failed__("SUCCEEDED(pModel->GetParameter(i, parameter))");
        return false;
    }
    return true;
}

// False is returned only for an unknown kind. True doesn't mean that something was written:
// textures, failed reads and unsupported component counts give it too.
bool CopyParameter(int index, const RurMaterialParameter& parameter, const RurMaterial& material,
                   vMaterial& target) {
    // Ordered by component count, so that count - 1 selects the function: a colour with 3
    // components goes to CopyParameterFloat3. isVector keeps that index within 0 to 3.
    constexpr decltype(&CopyParameterFloat) copyFloats[] = {CopyParameterFloat, CopyParameterFloat2,
                                                            CopyParameterFloat3, CopyParameterFloat4};
    const std::string name = parameter.m_Name.ToUtf8();
    const uint32_t count = parameter.m_ComponentCount;
    const bool isVector = count >= 1 && count <= 4;
    switch (parameter.m_Kind & RurMaterialParameter::eKindMask) {
        case RurMaterialParameter::eFloat:
        case RurMaterialParameter::eColor:
            if (isVector) {
                copyFloats[count - 1](index, name.c_str(), material, target);
            }
            return true;
        case RurMaterialParameter::eTexture:
            return true;
        case RurMaterialParameter::eInteger:
            // Integers with 2 to 4 components are reported; a count of 0 or above 4 is passed over
            // silently, as it is for floats.
            if (count == 1) {
                CopyParameterInt(index, name.c_str(), material, target);
            } else if (isVector) {
                CheckFailure__("Unsupported combination of parameter type and size");
            }
            return true;
        default:
            CheckFailure__("Unknown parameter type");
            return false;
    }
}

bool IsIdentifier(const RurMaterialParameter& parameter) {
    return parameter.m_Name == "MaterialUID" || parameter.m_Name == "PLMID";
}

IRurTexturePtr FindTexture(const RurMaterial& material, int index) {
    IRurTexturePtr texture;
    // The performance texture has precedence. The plain one is asked for when that call fails and
    // also when it succeeds with null, and the result can still be null after both.
    if (FAILED(material.GetParameterPerformanceTexture(index, texture)) || !texture) {
        material.GetParameterTexture(index, texture);
    }
    return texture;
}

// Fails only without a texture manager, and then leaves handle as it was. A mode that can't be
// converted is reported but doesn't stop the sampler from being made, so S_OK doesn't prove that
// every mode was translated.
HRESULT _ConvertSampler(const RurMaterialTextureSampler& sampler, float bias, handletd<vSampler>& handle) {
    auto* const textures = vNETextureManager::GetInstance();
    if (textures == nullptr) {
        return E_FAIL;
    }
    constexpr int32_t maxAnisotropy = 16;
    vSampler::Desc desc = vMaterialSamplers::MakeDefault(maxAnisotropy, bias);
    std::ranges::copy(sampler._border, desc.BorderColor.begin());

    const auto check = [](bool converted, const char* expression) {
        if (!converted) {
            Check_TRUE_Failed__(expression);
        }
    };
    using vMaterialSamplers::ConvertFiltering;
    using vMaterialSamplers::ConvertWrapping;
    check(ConvertWrapping(sampler._u, desc.WrapU), "SUCCEEDED(_ConvertWrapping(iFrom._u, desc.WrapU))");
    check(ConvertWrapping(sampler._v, desc.WrapV), "SUCCEEDED(_ConvertWrapping(iFrom._v, desc.WrapV))");
    check(ConvertWrapping(sampler._w, desc.WrapW), "SUCCEEDED(_ConvertWrapping(iFrom._w, desc.WrapW))");
    check(ConvertFiltering(sampler._min, desc.MinFilter),
          "SUCCEEDED(_ConvertFiltering(iFrom._min, desc.MinFilter))");
    check(ConvertFiltering(sampler._mag, desc.MagFilter),
          "SUCCEEDED(_ConvertFiltering(iFrom._mag, desc.MagFilter))");
    check(ConvertFiltering(sampler._mip, desc.MipFilter),
          "SUCCEEDED(_ConvertFiltering(iFrom._mip, desc.MipFilter))");

    handle = textures->GetSampler(desc);
    return S_OK;
}

// The host's sampler comes back whenever it could be read, even if no renderer sampler was made
// from it; in that case the target's parameter isn't touched. An empty result means that the read
// failed.
std::optional<RurMaterialTextureSampler> ExportSampler(int index, const char* name,
                                                       const RurMaterial& material, vMaterial& target,
                                                       float bias) {
    RurMaterialTextureSampler sampler;
    if (FAILED(material.GetParameterSampler(index, sampler))) {
        return {};
    }
    handletd<vSampler> handle;
    if (SUCCEEDED(_ConvertSampler(sampler, bias, handle))) {
        target.SetParameterSampler(name, handle);
    }
    return sampler;
}

vMaterialMatrix::Values ConvertUVMatrix(const Kel3x3Matrix& matrix) {
    return vMaterialMatrix::FromUvTransform(matrix, {0, 0, 0, 0});
}

vMaterialMatrix::Values ConvertObjectMatrix(const Kel4x4Matrix& matrix) {
    return vMaterialMatrix::FromObjectTransform(matrix);
}

uint32_t ExportMappings(const RurMaterialApplication& application, vMaterial& target,
                        const char* countOption) {
    const RurMaterial* const material = application.GetPerformanceMaterial();
    const RurMaterialModel* const model = material != nullptr ? material->GetMaterialModel() : nullptr;

    std::array<int32_t, kSlotCount> mappingOfSlot = {};
    std::vector<int> mappings;
    if (model != nullptr) {
        for (const RurMaterialEnum::UVSlot slot : CollectSlots(application, *model)) {
            const int mapping = application.GetMappingOnUVSlot(slot);
            // A slot with mapping -1 takes no place in the list and keeps the index 0.
            if (mapping == -1) {
                continue;
            }
            // Slots with the same mapping share one entry: slots 1, 2 and 5 with mappings 7, 3 and
            // 7 give the list {7, 3} and the indices 0, 1 and 0. For a new mapping the search ends
            // at the end of the list, whose distance is the index that push_back is about to fill.
            // It has to be taken first, since push_back can invalidate the iterator.
            const auto known = std::ranges::find(mappings, mapping);
            mappingOfSlot[slot - 1] = static_cast<int32_t>(known - mappings.begin());
            if (known == mappings.end()) {
                mappings.push_back(mapping);
            }
        }
    }

    // At most kSlotCount, as each slot adds no more than one mapping, so the arrays below are long
    // enough.
    const auto count = static_cast<uint32_t>(mappings.size());
    std::array<int32_t, kSlotCount> projections = {};
    std::array<vMaterialMatrix::Values, kSlotCount> transforms = {};
    std::array<vMaterialMatrix::Values, kSlotCount> objectTransforms = {};
    for (uint32_t i = 0; i < count; ++i) {
        const RurMappingOperatorInfo* const found = application.GetMapping(mappings[i]);
        // A mapping that the host can't find gets a default-constructed description instead of
        // being dropped, as dropping it would shift the indices already stored in mappingOfSlot.
        const RurMappingOperatorInfo mapping = found != nullptr ? *found : RurMappingOperatorInfo{};
        projections[i] = mapping.m_Projection;
        transforms[i] = ConvertUVMatrix(mapping.m_UVMatrix);
        objectTransforms[i] = ConvertObjectMatrix(mapping.m_ObjectMatrix);
    }
    // slot_to_mapping is written in full, the other arrays only up to count. With a count of 0,
    // taking element 0 is still valid, because the arrays have a fixed size.
    target.SetParameterIntv("slot_to_mapping", mappingOfSlot.data(), kSlotCount);
    target.SetParameterIntv("projection", projections.data(), count);
    target.SetParameterMatrixv("transform", transforms[0].data(), count);
    target.SetParameterMatrixv("object_transform", objectTransforms[0].data(), count);
    target.EnableOption(countOption, static_cast<uint16_t>(count));

    // Reported only after the writes above, so that without a material or model the target still
    // gets a mapping count of 0 rather than keeping that of an earlier application.
    if (material == nullptr) {
        Check_Pointer_Failed__("pRurMat");
    } else if (model == nullptr) {
        Check_Pointer_Failed__("pModel");
    } else {
        ExportModifiedSlots(application, *model, target);
    }
    return count;
}

// Null without a resource manager, when the lookup gives null, and when the resource found isn't
// an effect. Only the first case is reported.
vEffect* FindEffect(const char* name) {
    auto* const resources = vResourceManager::GetInstance();
    if (resources == nullptr) {
        Check_Pointer_Failed__("inst");
        return nullptr;
    }
    return dynamic_cast<vEffect*>(resources->Get("PZEFX_1", name));
}

}  // namespace vMaterialBuilderHelpers
