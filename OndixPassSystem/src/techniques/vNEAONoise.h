#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "generation/vNEGenerator.h"

struct KelRurSSAOData;

// The noise texture that turns the samples of ambient occlusion from pixel to pixel.
class vNEAONoise final : public vNEGenerator {
public:
    enum EKind : uint32_t { eRotations, eHorizonDirections };
    using vTexel = std::array<float, 4>;

    using vNEGenerator::vNEGenerator;

    // The name for passes. The texture has a layer for each sample of a pixel.
    std::string _GenerateAORandomTexture(const KelRurSSAOData& data, uint32_t sampleCount);
    // The same texels in every run.
    static std::vector<vTexel> _GenerateAORandomData(uint32_t kind, uint32_t directionCount, uint32_t size,
                                                     uint32_t depth);
};
