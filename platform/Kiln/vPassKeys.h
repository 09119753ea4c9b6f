#pragma once
#include <Kiln/vPassDesc.h>
#include <OndixKernel/vJSON.h>

#include <cstdint>
#include <optional>
#include <string_view>

// What the "Pass" text's grammar knows about the keys of a pass.
class vPassKeys {
public:
    static std::optional<vPassKey> Find(std::string_view name);
    static std::optional<vPassParameter::Type> FindParameterType(std::string_view name);
    // Whether the value is one that the key takes.
    static bool IsValid(vPassKey key, const ONK::vJSONParser& text, uint32_t entry);
};
