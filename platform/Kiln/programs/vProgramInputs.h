#pragma once
#include <Anvil/vTextureSampler.h>
#include <Kiln/vEffect.h>
#include <Kiln/vHighlightMap.h>
#include <Kiln/vShaderOptions.h>
#include <OndixKernel/vPointers.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class vConstantBuffers;
class vDecal;
class vLampShadow;
class vMaterial;

// What a program may read besides a draw's own values: the material, its options together with those of the
// pass, the pass's textures, and the constant buffers that the effect declares.
class vProgramInputs {
public:
    struct Texture {
        std::string_view m_Name;
        vTexturePart m_Part;
    };

    vProgramInputs(const vMaterial& material, vShaderOptions::Options passOptions,
                   const vConstantBuffers& constantBuffers, uint32_t pass, uint32_t view);

    std::string_view GetTechnique() const;
    // Of a pass that draws several at once, else 0.
    uint32_t GetView() const { return m_View; }
    // -1 for an option that isn't set.
    template <class Option>
    int32_t GetOption(Option option) const {
        return vShaderOptions::GetValue(m_Options, option);
    }
    template <class Option>
    bool HasOption(Option option) const {
        return GetOption(option) > 0;
    }

    // Parameters of the material; without one, the given value.
    float GetFloat(const char* name, float missing = 0) const;
    int32_t GetInt(const char* name, int32_t missing = 0) const;
    template <size_t Count>
    std::array<float, Count> GetFloats(const char* name, std::array<float, Count> missing = {}) const {
        _GetFloats(name, missing);
        return missing;
    }
    // Those that the effect declares.
    const std::vector<std::string>& GetTextureNames() const;
    // The pass's own textures come first, then the material's, then what the pass binds for all its draws.
    vTexturePart FindTexture(const char* name) const;
    // Without a sampler of that name, the given one counts.
    vTextureSampler GetTexture(const char* name, const char* sampler,
                               const vSampler::Desc& missing = {}) const;

    // The bytes of a declared variable; empty when no declared buffer has it.
    std::span<const uint8_t> FindVariable(std::string_view name) const;
    template <class Value>
    Value GetVariable(std::string_view name, Value missing = {}) const {
        if (const std::span<const uint8_t> bytes = FindVariable(name); bytes.size() >= sizeof(Value)) {
            std::memcpy(&missing, bytes.data(), sizeof(Value));
        }
        return missing;
    }
    // As many records as the variable has room for. Each begins at a multiple of 16 bytes.
    template <class Record>
    std::vector<Record> GetRecords(std::string_view name, uint32_t count) const {
        constexpr size_t kStride = (sizeof(Record) + 15) / 16 * 16;
        const std::span<const uint8_t> bytes = FindVariable(name);
        std::vector<Record> records(std::min<size_t>(count, bytes.size() / kStride));
        for (size_t i = 0; i < records.size(); ++i) {
            std::memcpy(&records[i], bytes.data() + i * kStride, sizeof(Record));
        }
        return records;
    }

    // Whole texels, up to `most`, for a length in pixels of the screen. A broken one would cover one texel
    // more at some places than at others.
    uint32_t GetTexels(float length, uint32_t most) const;

    std::vector<Texture> m_PassTextures;
    // These two may be empty.
    std::function<vTexturePart(std::string_view)> m_FindBound;
    std::function<vLampShadow(int32_t)> m_FindShadow;    // of the lamp whose maps begin with this one
    std::vector<uint32_t> m_Targets;                     // textures that the pass draws into
    std::span<const std::array<float, 4>> m_MarkColors;  // these three as vPushContext has them
    std::span<const vGlassMark> m_GlassMarks;
    uint32_t m_GlassBits = 0;
    const std::vector<vDecal>* m_Decals = nullptr;  // of the pass; null for parts without
    float m_PointScale = 1;                         // texels of them that a pixel of the screen becomes
    float m_PixelScale = 1;                         // and one of the picture, which may be larger
    int32_t m_Samples = 1;                          // as vSoftwareDevice::Output has them
    bool m_IsMirrorImage = false;                   // of the scene, in a ground

private:
    void _GetFloats(const char* name, std::array<float, 2>& values) const;
    void _GetFloats(const char* name, std::array<float, 3>& values) const;
    void _GetFloats(const char* name, std::array<float, 4>& values) const;
    void _GetFloats(const char* name, std::array<float, 16>& values) const;

    struct Buffer {
        ONK::vSmartPtr<vConstantBufferDesc> m_Desc;
        const uint8_t* m_Values;
    };

    const vMaterial& m_Material;
    vShaderOptions::Options m_Options;
    uint32_t m_View;
    std::vector<Buffer> m_Buffers;  // those that are filled
};
