#pragma once
#include <Kiln/vPassResourceDesc.h>
#include <OndixKernel/vJSON.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// Names of resources are the same whichever separator their paths use.
struct vResourceNameHash {
    size_t operator()(std::string_view name) const;
};
struct vResourceNameEqual {
    bool operator()(std::string_view first, std::string_view second) const;
};

// One "Textures" text with everything that was read from it: neither moves nor changes once it is read.
class vResourceTexts {
public:
    // How many textures may take their size, or their texels, from one another.
    static constexpr uint32_t kMaxReferences = 64;

    vResourceTexts() = default;
    vResourceTexts(const vResourceTexts&) = delete;
    vResourceTexts& operator=(const vResourceTexts&) = delete;

    // False with a reason for a text that breaks the grammar.
    bool Read(std::string_view text, std::string& error);

    const std::vector<vPassResourceDesc>& GetResources() const { return m_Resources; }
    // Index of the first resource of that name.
    std::optional<uint32_t> Find(std::string_view name) const;
    std::optional<uint32_t> FindSlot(std::string_view name) const;

private:
    bool _ReadResource(uint32_t entry, std::string& error);
    bool _ReadSlot(uint32_t entry);
    bool _CheckReferences(std::string& error) const;

    using Names = std::unordered_map<std::string_view, uint32_t, vResourceNameHash, vResourceNameEqual>;

    ONK::vJSONParser m_Text;
    std::vector<vPassResourceDesc> m_Resources;
    Names m_Indices;
    Names m_Slots;
};
