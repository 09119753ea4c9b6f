#pragma once
#include <Anvil/vSampler.h>

#include <cstdint>

// Sampler descriptions for the textures of materials.
namespace vMaterialSamplers {

// Linear and clamped to the edge, with all mip levels.
inline vSampler::Desc MakeDefault(int32_t maxAnisotropy = 1, float lodBias = 0.0f) {
    vSampler::Desc desc;
    desc.MaxAnisotropy = maxAnisotropy;
    desc.LODBias = lodBias;
    return desc;
}

// The host counts wrap modes and filters as the renderer does. These answer false, and leave the output as it
// was, for a number that is neither.
inline bool ConvertWrapping(uint32_t wrapping, vWrapMode::Type& out) {
    if (wrapping > vWrapMode::MirrorOnce) {
        return false;
    }
    out = static_cast<vWrapMode::Type>(wrapping);
    return true;
}

inline bool ConvertFiltering(uint32_t filter, vFilter::Type& out) {
    if (filter > vFilter::None) {
        return false;
    }
    out = static_cast<vFilter::Type>(filter);
    return true;
}

}  // namespace vMaterialSamplers
