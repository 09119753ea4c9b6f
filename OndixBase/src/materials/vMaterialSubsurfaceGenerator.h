#pragma once
#include <array>
#include <cstdint>
#include <vector>

// Computes how light spreads below a surface: the dipole model's diffusion profile per colour channel,
// integrated around rings, with and without image-based lighting, and through slabs. Needs no engine.
class vMaterialSubsurfaceGenerator {
public:
    static constexpr uint32_t kChannelCount = 3;
    static constexpr uint32_t kSize = 128;
    using Channels = std::array<float, kChannelCount>;
    using Texel = std::array<float, 4>;

    struct Input {
        Channels m_Absorption{};
        Channels m_Scattering{};
        float m_Ior = 0;  // index of refraction
    };

    // Rows of kSize texels. Columns of the rings stand for their curvature, 1/2 to 1/16; the others repeat
    // one row.
    struct Tables {
        std::vector<Texel> m_Slabs;       // 2 rows; columns: thickness, 0.5 to 16
        std::vector<Texel> m_Rings;       // kSize rows: cosine of the light's angle, -1 to 1
        std::vector<Texel> m_ImageBased;  // 2 rows: rings under light from everywhere
    };

    explicit vMaterialSubsurfaceGenerator(const Input& input);

    // Every texel is finite: where the profile leaves the range of numbers, the rings are lit as if nothing
    // scattered, and slabs let no light through.
    Tables GenerateTables() const;

    // What returns to the surface in that distance from where the light entered.
    float Profile(uint32_t channel, float distance) const;
    float SlabTransmittance(uint32_t channel, float thickness) const;

private:
    // The light that reaches a ring's samples (outer) from each of the angles (inner).
    static constexpr uint32_t kSampleCount = 96;
    using Angles = std::array<float, kSize>;
    using Lighting = std::array<Angles, kSampleCount>;

    Angles _RingScatter(uint32_t channel, float radius, const Lighting& lighting) const;

    Channels m_Extinction;
    Channels m_Transport;
    Channels m_RealSourceDepth;
    Channels m_VirtualSourceDepth;
};
