/*
 * Brings what a pass's text says about parameters and textures to its material. SetPassParameters
 * walks the parameters, and ReadPassParameter gets each one either from the frame's render data or
 * from the text itself. Numbers go straight into the material, while textures are gathered in a
 * list for the caller to bind. A texture name is looked up among the pass system's targets first
 * and in the resource manager after that.
 */
#include "Kiln/vPassParameters.h"

#include "Kiln/vMaterial.h"
#include "Kiln/vPassDesc.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vResourceManager.h"
#include "Kiln/vTextureResource.h"

#include <OndixKernel/vHash.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <string>

namespace {

// False when the value isn't there or is of another type.
bool ReadDataSource(const vRenderDataReader* renderData, const vPassParameter& parameter,
                    std::array<uint32_t, 4>& words) {
    // A row is found by the enumerator's value, so a type that is added or moved there needs the
    // same change here.
    struct Stored {
        uint32_t m_Type;
        // Bytes to copy. The texture row has 0 because its handle comes from the texture object
        // instead.
        size_t m_Size;
    };
    // In the order of vPassParameter::Type.
    static constexpr Stored kStored[] = {{2, 4}, {3, 8}, {4, 12}, {5, 16}, {0, 4}, {1, 1}, {8, 0}};

    const Stored& expected = kStored[static_cast<size_t>(parameter.m_Type)];
    const std::string_view name = parameter.m_DataSource;
    uint32_t type = 0;
    const void* value = nullptr;
    vTextureResource* texture = nullptr;
    // A missing reader ends the test before anything is called on it.
    if (renderData == nullptr ||
        !renderData->FindDataSource(ONK::MurmurHash3_x86_32(name.data(), name.size(), 0), type, value,
                                    texture) ||
        type != expected.m_Type) {
        return false;
    }
    if (parameter.m_Type == vPassParameter::Type::Texture) {
        words[0] = texture != nullptr ? texture->GetHandle() : 0;
    } else if (value != nullptr) {
        // Writes no more than the type's size. For the row {1, 1} that is one byte, so the other
        // three of the word keep what the caller put there.
        std::memcpy(words.data(), value, expected.m_Size);
    }
    return true;
}

// A target of the pass system or a view of one, else what the resource manager knows by that name.
vTexturePart FindTexture(vPushContext& context, std::string_view name) {
    // Handle 0 means that no target has this name.
    const vTexturePart target = context.GetRuntime()->FindTarget(name, vPassSystemRuntime::Use::Color);
    if (target.m_Texture != 0) {
        return target;
    }
    vResourceManager* const manager = vResourceManager::GetInstance();
    auto* const texture = manager != nullptr
                              ? dynamic_cast<vTextureResource*>(manager->Access("Texture", name.data()))
                              : nullptr;
    return texture != nullptr ? vTexturePart::GetWhole(texture->GetHandle()) : vTexturePart();
}

}  // namespace

// A parameter with a data source never falls back to a value in the text: when the source fails,
// the material keeps its default.
bool ReadPassParameter(vPushContext& context, const vPassParameter& parameter,
                       std::array<uint32_t, 4>& words) {
    if (!parameter.m_DataSource.empty()) {
        return ReadDataSource(context.m_RenderData.GetReader(), parameter, words);
    }
    if (parameter.m_HasValue) {
        words = parameter.m_Type == vPassParameter::Type::Texture
                    ? std::array<uint32_t, 4>{FindTexture(context, parameter.m_Texture).m_Texture}
                    : parameter.m_Words;
    }
    return parameter.m_HasValue;
}

std::vector<vProgramInputs::Texture> SetPassParameters(vPushContext& context, const vPassDesc& desc,
                                                       vMaterial& material) {
    std::vector<vProgramInputs::Texture> textures;
    for (uint32_t i = 0; i < desc.GetCount(vPassKey::MaterialParameters); ++i) {
        const vPassParameter parameter = desc.GetParameter(i);
        // Zeroed anew for each parameter, since reading may fill fewer than four words and the
        // rest would come from the one before.
        std::array<uint32_t, 4> words = {};
        if (!ReadPassParameter(context, parameter, words)) {
            continue;
        }
        const char* const name = parameter.m_Name.data();
        // The same 16 bytes seen as floats: the word 0x3F800000 is 1.0. Integers are taken from
        // the words themselves.
        const auto numbers = std::bit_cast<std::array<float, 4>>(words);
        switch (parameter.m_Type) {
            case vPassParameter::Type::Float:
                material.SetParameterFloat(name, numbers[0]);
                break;
            case vPassParameter::Type::Float2:
                material.SetParameterFloat2(name, numbers.data());
                break;
            case vPassParameter::Type::Float3:
                material.SetParameterFloat3(name, numbers.data());
                break;
            case vPassParameter::Type::Float4:
                material.SetParameterFloat4(name, numbers.data());
                break;
            case vPassParameter::Type::Texture:
                // The words hold just a handle, which can't say which part of a texture a view
                // covers. A texture named in the text is therefore looked up again as a part.
                textures.push_back({parameter.m_Name, parameter.m_DataSource.empty()
                                                          ? FindTexture(context, parameter.m_Texture)
                                                          : vTexturePart::GetWhole(words[0])});
                break;
            default:
                material.SetParameterInt(name, static_cast<int32_t>(words[0]));
        }
    }
    // The shaders know these by their position.
    const std::vector<std::string>& names = material.GetSamplerNames();
    // The shorter list decides: three inputs and two sampler names give two textures, and the
    // third input is dropped.
    for (uint32_t i = 0; i < std::min<size_t>(desc.GetCount(vPassKey::Inputs), names.size()); ++i) {
        textures.push_back({names[i], FindTexture(context, desc.GetText(vPassKey::Inputs, i))});
    }
    return textures;
}

// The slot's number comes from the runtime's description, what lies in it from the pass. An
// unknown slot or an empty one gives an empty part without any search.
vTexturePart FindBoundTexture(vPushContext& context, const vPassDesc& desc, std::string_view name) {
    const std::optional<uint32_t> slot = context.GetRuntime()->GetDesc().GetPassSlot(name);
    const std::string_view resource = slot ? desc.GetBoundResource(*slot) : std::string_view();
    return resource.empty() ? vTexturePart() : FindTexture(context, resource);
}
