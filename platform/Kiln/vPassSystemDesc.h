#pragma once
#include <Kiln/vPassDesc.h>
#include <Kiln/vPassResourceDesc.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

class vPassTexts;
class vResourceTexts;

// The texts that say how a viewpoint's frames are drawn, read and checked. A plain member of the viewpoint:
// copies share what was read, which stays valid while a push context still uses it.
class vPassSystemDesc {
public:
    static constexpr uint32_t kFilterCount = 64;

    // The texts "Pass", "Textures" and "Filters". A broken one gives false with one line in the log, and the
    // description stays what it was.
    static bool ReadLayersConfigFromBuffer(vPassSystemDesc& desc, const char* text);
    static bool ReadResourceSetFromBuffer(vPassSystemDesc& desc, const char* text);
    static bool ReadFiltersFromBuffer(vPassSystemDesc& desc, const char* text);

    // Index of the first group of that name, -1 without one. The hash is the name's MurmurHash3.
    int32_t FindPass(uint32_t hash, const char* name) const;

    uint32_t GetGroupCount() const;
    // Null past the end.
    std::shared_ptr<const vPassGroup> GetGroup(uint32_t index) const;

    // Null for a name that isn't listed; "\" and "/" are the same.
    const vPassResourceDesc* GetResource(std::string_view name) const;
    const std::vector<vPassResourceDesc>& GetResources() const;
    // Shader slot of a binding that only names it.
    std::optional<uint32_t> GetPassSlot(std::string_view name) const;

    // By bit of the filter masks.
    const std::vector<std::string_view>& GetFilterNames() const;
    // 0 for a name that is not listed.
    uint64_t GetFilterBit(std::string_view name) const;

private:
    struct FilterTexts;

    std::shared_ptr<const vPassTexts> m_Passes;
    std::shared_ptr<const vResourceTexts> m_Resources;
    std::shared_ptr<const FilterTexts> m_Filters;
};
