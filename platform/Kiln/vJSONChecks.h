#pragma once
#include <OndixKernel/vJSON.h>

#include <cmath>
#include <cstdint>
#include <optional>

// Checks of values that come from texts of others.
namespace vJSONChecks {

// Whole numbers from -2^31 to 2^32 - 1, modulo 2^32: writers print unsigned words signed.
inline std::optional<uint32_t> GetWord(const ONK::vJSONParser& text, uint32_t entry) {
    double number = 0;
    if (!text.Read(entry, number) || !(number >= -2147483648.0 && number <= 4294967295.0) ||
        number != std::floor(number)) {
        return std::nullopt;
    }
    return static_cast<uint32_t>(static_cast<int64_t>(number));
}

// An array with `minimum` to `maximum` elements that all pass the check.
template <class Check>
bool IsArray(const ONK::vJSONParser& text, uint32_t entry, uint32_t minimum, uint32_t maximum,
             const Check& check) {
    const uint32_t count = text.GetCount(entry);
    if (text.GetType(entry) != ONK::vJSONParser::eArray || count < minimum || count > maximum) {
        return false;
    }
    for (uint32_t i = 0; i < count; ++i) {
        if (!check(text.GetChild(entry, i))) {
            return false;
        }
    }
    return true;
}

}  // namespace vJSONChecks
