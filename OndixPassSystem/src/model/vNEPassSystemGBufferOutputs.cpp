/*
 * Looks up the target name and shader option for an output location in a constant table indexed by
 * that location.
 */
#include "model/vNEPassSystemGBufferOutputs.h"

#include <array>

const vNEPassSystemGBufferOutputs::vOutput& vNEPassSystemGBufferOutputs::Get(uint32_t location) {
    static constexpr std::array<vOutput, 20> outputs = {{
        {},
        {},
        {},
        {},
        {},
        {"FRAGNORMAL", "OutputNormalMap"},
        {},
        {"FRAGUV", "OutputUVMap"},
        {"GPUPICKINGMAP", "OutputGPUPicking"},
        {"FRAGIBLREFL", "OutputIBLReflMap"},
        {"FRAGF0ROUGH", "OutputF0RoughMap"},
        {},
        {"FRAGMOTIONVECTOR", "OutputMotionVectorMap"},
        {"FRAGWORLDPOS", "OutputWorldPos"},
        {"FRAGWORLDPOSTRANSP", {}},
        {"FRAGDEPTHWA", {}},
        {"MATERIALINFO1", {}},
        {"MATERIALINFO2", {}},
        {"GBUFFERADDITIONALDATA", {}},
        {"GBUFFERADDITIONALDATATRANSP", {}},
    }};
    // Entry 0 is empty, so a location of 20 or more yields two empty names instead of reading past
    // the table.
    return outputs[location < outputs.size() ? location : 0];
}
