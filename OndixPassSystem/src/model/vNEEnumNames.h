#pragma once
#include <array>
#include <cstddef>
#include <string_view>

#include "model/vNEPassSystemJSONWriter.h"

// Prints the name of an enumerator by its value. Values without a name, or beyond the table, print nothing,
// not even the key.
template <typename E, size_t N>
void AddEnumName(vNEPassSystemJSONWriter& writer, std::string_view key,
                 const std::array<std::string_view, N>& names, E value) {
    const auto index = static_cast<size_t>(value);
    if (index < N && !names[index].empty()) {
        writer.AddString(key, names[index]);
    }
}
