/*
 * Turns a material's attenuation and subsurface colours into absorption and scattering per
 * channel, has lookup tables generated from them, and binds these to the target as float textures.
 * The tables go through a list shared by all calls and ordered by last use, so that equal inputs
 * cost one generation while they stay in it. Nothing locks that list.
 */
#include "materials/vSubsurfaceTables.h"

#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialStrings.h>
#include <Arbor/RurTextureFactory.h>
#include <Kiln/vMaterial.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <list>

#include "materials/vMaterialSubsurfaceGenerator.h"
#include "textures/vNETexture.h"

namespace {

using Generator = vMaterialSubsurfaceGenerator;

Generator::Channels ReadColor(const RurMaterial& material, const char* name) {
    Generator::Channels color{};
    material.GetParameterValue3f(material.GetParameterIndex(name), color[0], color[1], color[2]);
    return color;
}

float ReadFloat(const RurMaterial& material, const char* name) {
    float value = 0;
    material.GetParameterValue1f(material.GetParameterIndex(name), value);
    return value;
}

Generator::Input ReadInput(const RurMaterial& material) {
    const float distance = ReadFloat(material, g_attenuationDistance);
    const Generator::Channels attenuation = ReadColor(material, g_attenuationColor);
    const Generator::Channels subsurface = ReadColor(material, g_subsurfaceColor);

    Generator::Input input{.m_Ior = ReadFloat(material, g_ior)};
    for (uint32_t c = 0; c < Generator::kChannelCount; ++c) {
        // The attenuation colour is the share of light left after the distance, so extinction is
        // its negative logarithm per unit: 0.5 left after 2 units gives 0.693 / 2 = 0.347. White
        // gives 0.
        const float extinction = -std::log(attenuation[c]) / distance;
        const float color = subsurface[c];
        // Goes back from the colour seen after many scatterings to the albedo of a single one.
        // Colour 0 gives root 1 and albedo 0, colour 0.5 gives root 0.297 and albedo 0.912, and
        // colour 1 gives a root of about 0 and albedo 1.
        const float root =
            4.09712f + 4.20863f * color - std::sqrt(9.59217f + 41.6808f * color + 17.7126f * color * color);
        const float albedo = 1.0f - root * root;
        input.m_Absorption[c] = (1.0f - albedo) * extinction;
        input.m_Scattering[c] = albedo * extinction;
    }
    return input;
}

// Materials are built anew whenever the view's appearance changes, mostly from the values they had before.
// The most recently used tables are kept, and come first. They stay below ten megabytes.
const Generator::Tables& GetTables(const Generator::Input& input) {
    using Key = std::array<uint32_t, sizeof(Generator::Input) / sizeof(uint32_t)>;
    struct Entry {
        Key m_Key;  // as bits, so that values that are no numbers are found again
        Generator::Tables m_Tables;
    };
    constexpr size_t kMaxCount = 32;
    static std::list<Entry> s_Entries;

    // Compiles only while the input is trivially copyable and its size a multiple of four bytes.
    const auto key = std::bit_cast<Key>(input);
    const auto found = std::ranges::find(s_Entries, key, &Entry::m_Key);
    if (found != s_Entries.end()) {
        // Moves the list node itself, so the tables are neither copied nor moved in memory.
        s_Entries.splice(s_Entries.begin(), s_Entries, found);
    } else {
        s_Entries.push_front({key, Generator(input).GenerateTables()});
        if (s_Entries.size() > kMaxCount) {
            s_Entries.pop_back();
        }
    }
    // The reference holds until the entry drops off the end of the list, so use it before asking
    // for many others.
    return s_Entries.front().m_Tables;
}

void BindTable(vMaterial& target, const char* name, const std::vector<Generator::Texel>& texels) {
    constexpr IRurTextureFormat::Type format = IRurTextureFormat::eRGBA32F;
    // Rows are kSize texels wide; the height follows from the length of the table.
    const auto height = static_cast<uint32_t>(texels.size() / Generator::kSize);
    const IRurTexturePtr texture =
        RurTextureFactory::CreateTextureGPUOnly(format, Generator::kSize, height, 0);
    if (!texture) {
        return;
    }
    // The texture copies the texels.
    texture->Update(const_cast<Generator::Texel*>(texels.data()), format, Generator::kSize, height, 0, 0,
                    false, false);
    target.SetParameterTexture(name, vNETexture_GetResource(texture).Get());
}

}  // namespace

void vSubsurfaceTables::_SetupSubsurface(const RurMaterial* material, vMaterial* target) {
    if (!material || !target || !material->GetMaterialModel()) {
        return;
    }
    const Generator::Tables& tables = GetTables(ReadInput(*material));
    BindTable(*target, "translucency_sss_map", tables.m_Slabs);
    BindTable(*target, "sss_map", tables.m_Rings);
    BindTable(*target, "sssIBL_map", tables.m_ImageBased);
}
