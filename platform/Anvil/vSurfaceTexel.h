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
                return static_cast<uint32_t>(static_cast<int32_t>(depth * double{0xFFFF} + 0.5));
            case vTextureFormat::D24:
            case vTextureFormat::D24_S8:
                return static_cast<uint32_t>(static_cast<int32_t>(depth * double{0xFFFFFF} + 0.5));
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
    // last bit of the second one tells that the surface isn't pushed back by its slope.
    struct Slopes {
        Slopes() = default;
        Slopes(float x, float y, bool isBare = false)
            : m_X(static_cast<uint16_t>(_Round(x))),
              m_Y(static_cast<uint16_t>(_Round(y) | uint32_t{isBare})) {}

        float GetX() const { return std::bit_cast<float>(m_X << 16); }
        float GetY() const { return std::bit_cast<float>((m_Y & ~1u) << 16); }
        // As far as triangles can tell, whose corners are rounded. tolerance: of their depths
        bool IsParallelTo(const Slopes& other, float tolerance) const {
            constexpr float kShare = 1.0f / 32;
            const float x = GetX();
            const float y = GetY();
            return std::max(std::fabs(x - other.GetX()), std::fabs(y - other.GetY())) <=
                   kShare * std::max(std::fabs(x), std::fabs(y)) + tolerance;
        }
        float GetLarger() const { return std::max(std::fabs(GetX()), std::fabs(GetY())); }
        bool IsBare() const { return (m_Y & 1) != 0; }

        uint16_t m_X = 0;
        uint16_t m_Y = 0;

    private:
        // To an even number, whose last bit is free.
        static uint32_t _Round(float value) { return (std::bit_cast<uint32_t>(value) + 0x10000) >> 16 & ~1u; }
    };

    // Of its plane, so many texels from its centre.
    double GetDepth(double acrossX, double acrossY) const {
        return ToDepth(m_Place) + acrossX * m_Slopes.GetX() + acrossY * m_Slopes.GetY();
    }
    // Beside another depth in the texture than its own it is outdated, and after a clear.
    bool BelongsTo(uint32_t stored, uint8_t age) const { return m_Stored == Shorten(stored) && m_Age == age; }
    // A line that lies on the surface puts its own depth into the texture. Kept inverted, that depth is found
    // only by those who ask for such a line.
    void PutUnderLine(uint32_t stored) { m_Stored = Shorten(stored) ^ 0xFFFFFF; }
    bool IsUnderLine(uint32_t stored, uint8_t age) const {
        return (m_Stored ^ Shorten(stored)) == 0xFFFFFF && m_Age == age;
    }
    // To 24 bits: all that the depth formats of integers have, and of floats the exponent is mixed in.
    static uint32_t Shorten(uint32_t stored) { return (stored ^ stored >> 24) & 0xFFFFFF; }

    uint32_t m_Stored : 24 = 0;
    // Of the texture when it was drawn. No bit field: lines change m_Stored while other threads read this.
    uint8_t m_Age = 0;
    uint32_t m_Place : 31 = 0;
    uint32_t m_IsBack : 1 = 0;  // it lies behind others in its plane
    Slopes m_Slopes;

private:
    static constexpr uint32_t kMiddle = std::bit_cast<uint32_t>(0.5f);
};

// Beside the depth of a wide line or point, which is that of its middle in the whole width: where the middle
// lies. A face there is compared with it as it would be at the middle. Scans fill pictures with these, so
// that their size decides how fast they are.
class vMiddleTexel {
public:
    vMiddleTexel(uint32_t stored, uint8_t age, float acrossX, float acrossY)
        : m_Mark(_GetMark(stored, age)), m_AcrossX(_ToSteps(acrossX)), m_AcrossY(_ToSteps(acrossY)) {}

    // As a surface does, but for one depth in 65,536.
    bool BelongsTo(uint32_t stored, uint8_t age) const { return m_Mark == _GetMark(stored, age); }
    // By how much the depth of a face changes from the texel to the middle.
    float GetStep(const vSurfaceTexel::Slopes& slopes) const {
        return (slopes.GetX() * m_AcrossX + slopes.GetY() * m_AcrossY) / kSteps;
    }

private:
    static constexpr float kSteps = 2;  // of a texel: faces are pushed back by more than the rest
    static int8_t _ToSteps(float across) {
        constexpr int32_t kMost = 127;
        // Rounded without looking at the sign, which the processor couldn't foresee.
        const auto steps = static_cast<int32_t>(across * kSteps + (kMost + 0.5f)) - kMost;
        return static_cast<int8_t>(std::clamp(steps, -kMost, kMost));
    }
    static uint16_t _GetMark(uint32_t stored, uint8_t age) {
        return static_cast<uint16_t>(stored ^ stored >> 16 ^ uint32_t{age} << 8);
    }

    uint16_t m_Mark;
    int8_t m_AcrossX;
    int8_t m_AcrossY;
};

// What is known of the surfaces in a part of the screen.
struct vSurfaceTexels {
    // Null when nothing is.
    vSurfaceTexel* Get(int32_t x, int32_t y) const {
        return m_First != nullptr ? m_First + int64_t{y - m_Top} * m_Width + (x - m_Left) : nullptr;
    }

    vMiddleTexel& GetMiddle(int32_t x, int32_t y) const {
        return m_Middles[int64_t{y - m_Top} * m_Width + (x - m_Left)];
    }

    // The surface in a texel that may lie outside.
    const vSurfaceTexel* Find(int32_t x, int32_t y) const {
        const int32_t column = x - m_Left;
        const int32_t row = y - m_Top;
        return column >= 0 && row >= 0 && column < m_Width && row < m_Height ? Get(x, y) : nullptr;
    }

    // Whether a line that passes a texel, so far from its centre, lies on another surface in one of the four
    // beside it. tolerance: of the depths
    bool IsOnNext(int32_t x, int32_t y, double depth, float acrossX, float acrossY, double tolerance) const {
        constexpr double kShare = 1.0 / 32;
        const vSurfaceTexel& texel = *Get(x, y);
        const vSurfaceTexel::Slopes& slopes = texel.m_Slopes;
        const auto isOn = [&](int32_t wayX, int32_t wayY) {
            const vSurfaceTexel* const found = Find(x + wayX, y + wayY);
            if (found == nullptr) {
                return false;
            }
            const vSurfaceTexel& next = *found;
            const double step = vSurfaceTexel::ToDepth(next.m_Place) - texel.GetDepth(wayX, wayY);
            const bool isInPlane = next.m_Slopes.IsParallelTo(slopes, static_cast<float>(tolerance)) &&
                                   std::fabs(step) <= kShare * slopes.GetLarger() + tolerance;
            // Towards an outline, round surfaces bend more and more, and the part with the line may cover no
            // texel. Corners bend by more than the slope.
            constexpr double kBends = 3;
            const double bend = std::max(std::fabs(next.m_Slopes.GetX() - slopes.GetX()),
                                         std::fabs(next.m_Slopes.GetY() - slopes.GetY()));
            const double hidden = bend <= slopes.GetLarger() ? kBends * bend : 0;
            return next.m_Age == texel.m_Age && !isInPlane &&
                   std::fabs(depth - next.GetDepth(acrossX - wayX, acrossY - wayY)) <=
                       kShare * next.m_Slopes.GetLarger() + hidden + tolerance;
        };
        return isOn(-1, 0) || isOn(1, 0) || isOn(0, -1) || isOn(0, 1);
    }

    vSurfaceTexel* m_First = nullptr;
    int32_t m_Left = 0;
    int32_t m_Top = 0;
    int32_t m_Width = 0;
    int32_t m_Height = 0;
    vMiddleTexel* m_Middles = nullptr;  // of the same texels; null before there are any
};
