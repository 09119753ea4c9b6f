#pragma once
#include <Kiln/programs/vMaterialProgram.h>

#include <array>
#include <cstdint>
#include <vector>

class vMaterial;
class vPassDesc;
class vPushContext;
struct vPassParameter;

// What a pass's text gives its material.

// Gives it all numbers. The textures are the pass's own, and returned.
std::vector<vProgramInputs::Texture> SetPassParameters(vPushContext& context, const vPassDesc& desc,
                                                       vMaterial& material);

// Bits of the numbers, or the texture's handle. False, and nothing written, when the material's default
// stays.
bool ReadPassParameter(vPushContext& context, const vPassParameter& parameter,
                       std::array<uint32_t, 4>& words);
