/*
 * Computes three lookup tables for light below a surface. The constructor turns absorption,
 * scattering and refraction into four coefficients per channel, which stay fixed afterwards;
 * Profile evaluates them at one distance. SlabTransmittance and _RingScatter integrate that
 * profile numerically over a plane and around a circle. GenerateTables prepares the lighting once,
 * then fills the tables column by column in parallel, with the image-based table summed up from
 * the ring values just computed.
 */
#include "materials/vMaterialSubsurfaceGenerator.h"

#include <OndixMath/vTConstants.h>
#include <oneapi/tbb/parallel_for.h>

#include <algorithm>
#include <cmath>

// The formulas mix single and double precision on purpose: the tables are fixed to the last digits.

namespace {

constexpr float kPI = ONK::vTConstants<float>::kPI;

// Both ends are included, so count must be at least 2. For 128 values from 0.5 to 16 the step is
// 15.5 / 127, about 0.122.
template <size_t count>
std::array<float, count> Linspace(float start, float end) {
    const float step = (end - start) / static_cast<float>(count - 1);
    std::array<float, count> values;
    for (size_t i = 0; i < count; ++i) {
        values[i] = start + static_cast<float>(i) * step;
    }
    return values;
}

// The trapezoidal rule from the samples' sum. The step is one of `count` intervals, although there is one
// less between the samples.
float FinishIntegral(float sum, float first, float last, float range, size_t count) {
    // For a range of 64 and 96 samples this is 64 * 0.5 / 96, a third.
    const auto halfStep = static_cast<float>(range * 0.5 / static_cast<double>(count));
    // Inner samples count twice and the two ends once, hence one subtraction of each end.
    return static_cast<float>((2.0 * sum - last - first) * halfStep);
}

template <size_t count, class Function>
float Integrate(Function function, float start, float end) {
    // The array holds the positions first; the loop replaces each with the function's value there.
    std::array<float, count> samples = Linspace<count>(start, end);
    float sum = 0;
    for (float& sample : samples) {
        sample = function(sample);
        sum += sample;
    }
    return FinishIntegral(sum, samples.front(), samples.back(), end - start, count);
}

}  // namespace

vMaterialSubsurfaceGenerator::vMaterialSubsurfaceGenerator(const Input& input) {
    const float ior = input.m_Ior;
    // Fits the diffuse reflection inside the surface to the index of refraction. An index of 1.3
    // gives about 0.445.
    const auto reflectance = static_cast<float>(0.71 / ior - 1.44 / (ior * ior) + 0.668 + 0.0636 * ior);
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        const float extinction = input.m_Absorption[c] + input.m_Scattering[c];
        const auto diffusion = static_cast<float>(0.333333 / extinction);
        m_Extinction[c] = extinction;
        m_Transport[c] = static_cast<float>(std::sqrt(3.0 * (input.m_Absorption[c] * extinction)));
        m_RealSourceDepth[c] = static_cast<float>(1.0 / extinction);
        // Places the dipole's mirrored source. With an extinction of 1 and an index of 1.3, the
        // real source lies at 1 and this one at about 1 + 4 * 2.6 / 3 = 4.47.
        m_VirtualSourceDepth[c] =
            m_RealSourceDepth[c] + 4.0f * (1.0f + reflectance) / (1.0f - reflectance) * diffusion;
    }
}

float vMaterialSubsurfaceGenerator::Profile(uint32_t channel, float distance) const {
    // Dividing by the extinction equals multiplying by the real source's depth, its reciprocal.
    // Only the virtual term is multiplied by its own depth afterwards.
    const auto getTerm = [&](float depth) {
        const float toSource = std::sqrt(depth * depth + distance * distance);
        const float attenuation = m_Transport[channel] * toSource;
        return static_cast<float>(std::exp(-attenuation) * (attenuation + 1.0) /
                                  (toSource * toSource * toSource * m_Extinction[channel]));
    };
    const float virtualDepth = m_VirtualSourceDepth[channel];
    const float virtualTerm = getTerm(virtualDepth) * virtualDepth;
    return static_cast<float>((virtualTerm + getTerm(m_RealSourceDepth[channel])) * 0.25 / kPI);
}

float vMaterialSubsurfaceGenerator::SlabTransmittance(uint32_t channel, float thickness) const {
    // Sums up circles of radius x on the plane, each weighted by its circumference, out to a
    // radius of 64.
    const float result = Integrate<kSampleCount>(
        [&](float x) {
            const float distance = std::sqrt(thickness * thickness + x * x);
            return static_cast<float>(2.0 * kPI * x * Profile(channel, distance));
        },
        0.0f, 64.0f);
    return std::isfinite(result) ? result : 0.0f;
}

vMaterialSubsurfaceGenerator::Angles vMaterialSubsurfaceGenerator::_RingScatter(
    uint32_t channel, float radius, const Lighting& lighting) const {
    const float total = Integrate<kSampleCount>(
        [&](float x) {
            // The straight distance between two points on the circle that are x apart: half a turn
            // at radius 2 gives 4.
            return Profile(channel, static_cast<float>(std::abs(std::sin(x * 0.5) * (2.0 * radius))));
        },
        -kPI, kPI);

    // The profile doesn't depend on the light's angle. All angles are summed side by side, each in the order
    // of the samples, so that the compiler can use every lane.
    const auto samples = Linspace<kSampleCount>(-kPI, kPI);
    std::array<float, kSampleCount> profile;
    Angles sums{};
    for (uint32_t k = 0; k < kSampleCount; ++k) {
        profile[k] = Profile(channel, std::abs(2.0f * radius * std::sin(samples[k] * 0.5f)));
        for (uint32_t j = 0; j < kSize; ++j) {
            sums[j] += profile[k] * lighting[k][j];
        }
    }
    for (uint32_t j = 0; j < kSize; ++j) {
        // The same rule, range and sample count as in total, so the step length cancels out and
        // evenly lit rings come to about 1.
        sums[j] = FinishIntegral(sums[j], profile.front() * lighting.front()[j],
                                 profile.back() * lighting.back()[j], 2.0f * kPI, kSampleCount) /
                  total;
    }
    return sums;
}

vMaterialSubsurfaceGenerator::Tables vMaterialSubsurfaceGenerator::GenerateTables() const {
    // A column's radius is the reciprocal: 0.5 gives 2 and 0.0625 gives 16.
    const auto curvatures = Linspace<kSize>(0.5f, 0.0625f);
    const auto thicknesses = Linspace<kSize>(0.5f, 16.0f);
    const auto cosines = Linspace<kSize>(-1.0f, 1.0f);

    Lighting lighting;
    Angles weights;
    const auto samples = Linspace<kSampleCount>(-kPI, kPI);
    for (uint32_t j = 0; j < kSize; ++j) {
        const float angle = std::acos(cosines[j]);
        // Only light from the upper half counts, weighted by the sine of its angle.
        weights[j] = angle <= kPI * 0.5 ? std::sin(angle) : 0.0f;
        for (uint32_t k = 0; k < kSampleCount; ++k) {
            lighting[k][j] = std::max(0.0f, std::cos(samples[k] + angle));
        }
    }
    const float imageBasedScale = kPI * kPI * std::sqrt(0.31830987f) * 0.0078125f;

    // The loops below write three channels, so the fourth keeps this 1.
    constexpr Texel opaque = {0, 0, 0, 1};
    Tables tables{std::vector<Texel>(2 * kSize, opaque), std::vector<Texel>(kSize * kSize, opaque),
                  std::vector<Texel>(2 * kSize, opaque)};
    // Each task writes only column i of each table and merely reads lighting and weights, so no
    // lock is needed. The tables have to have their full size before.
    tbb::parallel_for(0u, kSize, [&](uint32_t i) {
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            const Angles ring = _RingScatter(c, 1.0f / curvatures[i], lighting);
            float sum = 0;
            for (uint32_t j = 0; j < kSize; ++j) {
                // Replaced before summing, so one bad value can't spoil the whole image-based
                // column.
                const float value = std::isfinite(ring[j]) ? ring[j] : std::max(0.0f, cosines[j]);
                tables.m_Rings[j * kSize + i][c] = value;
                sum += weights[j] * value;
            }
            const float slab = SlabTransmittance(c, thicknesses[i]);
            for (const uint32_t texel : {i, kSize + i}) {
                tables.m_Slabs[texel][c] = slab;
                tables.m_ImageBased[texel][c] = imageBasedScale * sum;
            }
        }
    });
    return tables;
}
