#pragma once
#include <Kiln/programs/vProgramInputs.h>

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

class vMaterial;
class vPassDesc;
class vPushContext;
struct vPassParameter;

// What a pass's text gives its material.

// Gives it all numbers. The textures are the pass's own, and returned.
std::vector<vProgramInputs::Texture> SetPassParameters(vPushContext& context, const vPassDesc& desc,
                                                       vMaterial& material);

// What the pass binds to a texture of its shaders. Finding it may load a file, and one that is missing is
// logged: only for those that a program reads.
vTexturePart FindBoundTexture(vPushContext& context, const vPassDesc& desc, std::string_view name);

// Bits of the numbers, or the texture's handle. False, and nothing written, when the material's default
// stays.
bool ReadPassParameter(vPushContext& context, const vPassParameter& parameter,
                       std::array<uint32_t, 4>& words);
