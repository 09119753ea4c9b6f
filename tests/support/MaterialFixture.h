#pragma once
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReference.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>

#include <initializer_list>
#include <utility>
#include <vector>

#include "textures/vNETextureFactory.h"

// The host's materials, made in one expression. What isn't offered here is a public member of the object.

// A parameter of a scene material's model together with the material's value.
struct HostParameter {
    HostParameter(const char* name, uint32_t kind, uint32_t componentCount)
        : m_Description{name, componentCount, kind} {}

    static HostParameter Floats(const char* name, std::vector<float> values) {
        HostParameter parameter(name, RurMaterialParameter::eFloat, static_cast<uint32_t>(values.size()));
        parameter.m_Value.m_Floats = std::move(values);
        return parameter;
    }
    static HostParameter Integers(const char* name, std::vector<int32_t> values) {
        HostParameter parameter(name, RurMaterialParameter::eInteger, static_cast<uint32_t>(values.size()));
        parameter.m_Value.m_Integers = std::move(values);
        return parameter;
    }
    static HostParameter Texture(const char* name, const IRurTexturePtr& texture) {
        return HostParameter(name, RurMaterialParameter::eTexture, 1).Textured(texture);
    }

    // Has no performance texture.
    HostParameter Textured(const IRurTexturePtr& texture,
                           const RurMaterialTextureSampler& sampler = {}) const {
        HostParameter parameter = *this;
        parameter.m_Value.m_Texture = texture;
        parameter.m_Value.m_Sampler = sampler;
        return parameter;
    }
    // The same multiplier and addend for all components.
    HostParameter Modified(float multiplier, float addend) const {
        HostParameter parameter = *this;
        parameter.m_Description.m_Kind |= RurMaterialParameter::eMultiplyAdd;
        parameter.m_Value.m_MultiplyAdd = {{multiplier, multiplier, multiplier}, {addend, addend, addend}};
        return parameter;
    }

    RurMaterialParameter m_Description;
    RurMaterial::Value m_Value;
};

// A scene material with a model of its own. In a model with a shader the first parameter stands for that.
class HostMaterial : public RurMaterial {
public:
    HostMaterial(RurMaterialTypeDesc type, const std::vector<HostParameter>& parameters)
        : RurMaterial(&m_Model), m_Model(type, GetDescriptions(parameters)) {
        for (size_t i = 0; i < parameters.size(); ++i) {
            EditValue(static_cast<int>(i)) = parameters[i].m_Value;
        }
    }
    HostMaterial(const HostMaterial&) = delete;
    HostMaterial& operator=(const HostMaterial&) = delete;

    RurMaterialModel m_Model;

private:
    static std::vector<RurMaterialParameter> GetDescriptions(const std::vector<HostParameter>& parameters) {
        std::vector<RurMaterialParameter> descriptions;
        for (const HostParameter& parameter : parameters) {
            descriptions.push_back(parameter.m_Description);
        }
        return descriptions;
    }
};

// A scene material on geometry. Its first parameter uses the first slot given, the second one the next, and
// so on; each slot has the mapping of that id.
inline KelReference<RurMaterialApplication> MakeHostApplication(
    RurMaterial* performance,
    std::initializer_list<std::pair<RurMaterialEnum::UVSlot, int>> mappingsOfSlots = {}) {
    auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    application->m_PerformanceMaterial = performance;
    int parameter = 0;
    for (const auto& [slot, mapping] : mappingsOfSlots) {
        application->m_SlotOfParameter[parameter++] = slot;
        application->m_MappingOfSlot[slot] = mapping;
        application->m_Mappings[mapping];
    }
    return application;
}

// A graphic material that holds scene materials.
inline KelReference<KelGraphicMaterial> MakeMaterialHolder(RurMaterial* performance,
                                                           RurMaterial* nonPerformance = nullptr) {
    auto holder = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    holder->m_MatType = KelGraphicMaterial::eSceneMaterialHolder;
    holder->m_PerformanceMaterial = performance;
    holder->m_NonPerformanceMaterial = nonPerformance;
    return holder;
}

// An engine texture with a renderer's texture behind it (vNETexture_GetResource).
inline IRurTexturePtr MakeHostTexture(uint32_t width, uint32_t height,
                                      IRurTextureFormat::Type format = IRurTextureFormat::eRGBA8) {
    return vNETextureFactory().CreateTextureGPUOnly(format, width, height, 1);
}

// A renderer's material that takes every name, to be filled.
inline ONK::vSmartPtr<vMaterial> MakeOpenMaterial() {
    return vMaterial::CreateInstance(vEffect::CreateInstance());
}
