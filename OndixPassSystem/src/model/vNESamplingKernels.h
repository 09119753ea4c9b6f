#pragma once
#include <array>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

// Small sets of well-spread points and directions for the noise textures of ambient occlusion. The same seed
// gives the same sets in every run.
class vNESamplingKernels {
public:
    using vPoint = std::array<float, 2>;
    using vDirection = std::array<float, 3>;

    void Seed(uint32_t seed) { m_Generator.seed(seed); }

    // Points of the unit square that keep their distance from each other.
    std::vector<vPoint> PoissonDisk2D(uint32_t count);
    // Unit vectors whose mean is close to zero. Empty for a count below 4.
    std::vector<vDirection> RelaxedDirections(uint32_t count);
    // One step of the relaxation: moves the mean to zero and makes unit vectors again. Gives the length of
    // the mean that this leaves.
    static float RelaxDirections(std::span<vDirection> directions);

private:
    // 0 to 1, in steps of 15 bits.
    float _Draw();

    std::minstd_rand m_Generator;
};
