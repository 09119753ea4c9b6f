/*
 * Turns the sample counts and specular map size of procedural lighting into frame counts and a
 * number of roughness levels.
 */
#include <Arbor/KelRurGlobalLightingData.h>

#include <algorithm>
#include <bit>

namespace {

// What one frame can filter beside its ordinary work.
constexpr uint32_t kDiffuseSamplesPerStep = 128;
constexpr uint32_t kSpecularSamplesPerStep = 4;

constexpr uint32_t StepCount(uint32_t samples, uint32_t samplesPerStep) {
    // Rounds down, so 300 samples at 128 give 2 steps; 0 samples still give 1.
    return std::max(samples / samplesPerStep, 1u);
}

}  // namespace

uint32_t KelRurProceduralIBLData::ComputeDiffuseDeferredNumStep() const {
    return StepCount(m_DiffuseSampleCount, kDiffuseSamplesPerStep);
}

uint32_t KelRurProceduralIBLData::ComputeSpecularDeferredNumStep() const {
    return StepCount(m_SpecularSampleCount, kSpecularSamplesPerStep);
}

uint32_t KelRurProceduralIBLData::ComputeSpecularMipLevel() const {
    // A size of 8 gives 4; 0 is raised to 2, and 16 or more ends at 5.
    return std::clamp(static_cast<uint32_t>(std::bit_width(m_SpecularMapSize)), 2u, 5u);
}
