#pragma once
#include <Anvil/vTexturePart.h>

#include <array>
#include <cstdint>
#include <string_view>

class vPushContext;
struct vPassParameter;

// What a pass's text gives its material.

// A target of the pass system or a view of one, else what the resource manager knows by that name.
vTexturePart FindPassTexture(vPushContext& context, std::string_view name);

// Bits of the numbers, or the texture's handle. False, and nothing written, when the material's default
// stays.
bool ReadPassParameter(vPushContext& context, const vPassParameter& parameter,
                       std::array<uint32_t, 4>& words);
