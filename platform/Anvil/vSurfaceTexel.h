#pragma once
#include <Anvil/vTextureFormat.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

// Where the surface in a texel of a depth texture lies. The texture itself has it pushed back by its slope,
// so that whoever knows nothing of this finds the lines on a face before it.
struct vSurfaceTexel {
    // As a texture of the format stores a depth: an integer in the order of the depths.
    static uint32_t ToStored(vTextureFormat::Type format, float depth) {
        switch (format) {
            case vTextureFormat::D16:
                return static_cast<uint32_t>(depth * double{0xFFFF} + 0.5);
            case vTextureFormat::D24:
            case vTextureFormat::D24_S8:
                return static_cast<uint32_t>(depth * double{0xFFFFFF} + 0.5);
            default:
                return std::bit_cast<uint32_t>(depth);  // of floats that aren't negative
        }
    }

    // An integer in the order of the depths, too. Their floats are fine near 0 alone; here they are near 1,
    // too, which is where most of a perspective view lies.
    static uint32_t ToPlace(double depth) {
        const double limited = depth > 0 ? std::min(depth, 1.0) : 0.0;  // 0 for a NaN
        const auto distance = static_cast<float>(limited < 0.5 ? limited : 1 - limited);
        const auto bits = std::bit_cast<uint32_t>(distance);
        return limited < 0.5 ? bits : 2 * kMiddle - bits;
    }
    static double ToDepth(uint32_t place) {
        return place < kMiddle ? double{std::bit_cast<float>(place)}
                               : 1 - double{std::bit_cast<float>(2 * kMiddle - place)};
    }

    // How far apart things may lie that are meant to lie in one place: a hundredth of a millimetre ten metres
    // away. In a parallel view all depths have the same steps, so that only their rounding counts.
    static double GetUnseenWay(double depth, bool isParallel) {
        return std::min(depth, 1 - depth) / (1 << (isParallel ? 23 : 20));
    }

    // By how much the depth changes to the next texels; the upper halves of two floats are exact enough. The
    // last bit of the first one tells whether the triangle ends within half a texel: behind its end another
    // one may go on in another direction. That of the second one tells that it isn't pushed back.
    struct Slopes {
        Slopes() = default;
        Slopes(float x, float y, bool endsHere, bool isBare = false)
            : m_X(static_cast<uint16_t>(_Round(x) | uint32_t{endsHere})),
              m_Y(static_cast<uint16_t>(_Round(y) | uint32_t{isBare})) {}

        float GetX() const { return std::bit_cast<float>((m_X & ~1u) << 16); }
        float GetY() const { return std::bit_cast<float>((m_Y & ~1u) << 16); }
        // As far as triangles can tell, whose corners are rounded. tolerance: of their depths
        bool IsParallelTo(const Slopes& other, float tolerance) const {
            constexpr float kShare = 1.0f / 32;
            const float x = GetX();
            const float y = GetY();
            return std::max(std::fabs(x - other.GetX()), std::fabs(y - other.GetY())) <=
                   kShare * std::max(std::fabs(x), std::fabs(y)) + tolerance;
        }
        bool EndsHere() const { return (m_X & 1) != 0; }
        bool IsBare() const { return (m_Y & 1) != 0; }

        uint16_t m_X = 0;
        uint16_t m_Y = 0;

    private:
        // To an even number, whose last bit is free.
        static uint32_t _Round(float value) { return (std::bit_cast<uint32_t>(value) + 0x10000) >> 16 & ~1u; }
    };

    // The depth in the texture that this belongs to: beside another one it is outdated.
    uint32_t m_Stored = 0;
    uint32_t m_Place : 31 = 0;
    uint32_t m_IsBack : 1 = 0;  // it lies behind others in its plane
    Slopes m_Slopes;

private:
    static constexpr uint32_t kMiddle = std::bit_cast<uint32_t>(0.5f);
};
