#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdlib>
#include <memory>
#include <vector>

using namespace vProgramMath;

namespace {

// Smooths the edges of the picture that it is drawn over. An edge that slants runs along a row or column of
// texels for a while and then steps into the next one. The texels around a step take over as much of the
// colour beyond the edge as a straight line through the middles of the runs would give them. What has no such
// steps stays sharp, as level and upright edges, corners and most of the letters do.
struct Constants : vPictureConstants {
    explicit Constants(const vProgramInputs& inputs)
        : vPictureConstants(inputs), m_Map(inputs.GetTexture("s_EyeMap", "s_EyeMap")) {
        for (const char* const quality : {"QUALITY_EXTREME", "QUALITY_HIGH", "QUALITY_DEFAULT"}) {
            m_Reach *= inputs.HasOption(quality) || m_Reach > kLeastReach ? 2 : 1;
        }
        std::fill_n(&m_Colors[0], m_Width, Color());
        std::fill_n(&m_Colors[(size_t{m_Height} + 1) * m_Width], m_Width, Color());
        ReadRows(m_Map, [this](uint32_t y, const std::vector<Float4>& row) {
            KelRunWideLoop(
                [](const float* from, uint8_t* __restrict to, size_t count) {
                    for (size_t i = 0; i < count; ++i) {
                        to[i] = static_cast<uint8_t>(
                            static_cast<int32_t>((from[i] > 0 ? std::min(from[i], 1.0f) : 0) * 255 + 0.5f));
                    }
                },
                row.front().data(), &m_Colors[(size_t{y} + 1) * m_Width].m_Red, row.size() * sizeof(Color));
        });
    }

    void Draw(vDrawProgram::Texels& texels) const {
        const auto drawPart = [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
            std::array<Color, vDrawProgram::Texels::kMost> contrasts;
            _FindContrasts(_Get(x, y), static_cast<ptrdiff_t>(m_Width), count, contrasts.data());
            for (uint32_t i = 0; i < count; ++i) {
                texels.m_IsDrawn[first + i] = contrasts[i].IsEdge() && _Smooth(x + i, y, first + i, texels);
            }
        };
        texels.m_IsDrawn = {};
        if (m_Map.HasTexture()) {
            vDrawProgram::RunRowsOfTexture(texels, m_Width, m_Height, drawPart);
        }
    }

private:
    static constexpr uint32_t kLeastReach = 16;

    struct Color {
        // Of a difference: whether one of its parts is at least 16.
        bool IsEdge() const { return (std::bit_cast<uint32_t>(*this) & 0xF0F0F0) != 0; }
        int GetDistance(const Color& other) const {
            return std::max({std::abs(m_Red - other.m_Red), std::abs(m_Green - other.m_Green),
                             std::abs(m_Blue - other.m_Blue)});
        }
        uint8_t m_Red;
        uint8_t m_Green;
        uint8_t m_Blue;
        uint8_t m_Alpha;  // isn't looked at
    };

    const Color* _Get(uint32_t x, uint32_t y) const { return &m_Colors[(size_t{y} + 1) * m_Width + x]; }

    // How much texels side by side differ from those around them, at most.
    static void _FindContrasts(const Color* colors, ptrdiff_t width, uint32_t count, Color* contrasts) {
        const auto* const own = reinterpret_cast<const uint8_t*>(colors);
        KelRunWideLoop(
            [](const uint8_t* texels, const uint8_t* left, const uint8_t* right, const uint8_t* above,
               const uint8_t* below, uint8_t* __restrict found, uint32_t end) {
                const auto getDistance = [](uint8_t a, uint8_t b) {
                    return static_cast<uint8_t>(std::max(a, b) - std::min(a, b));
                };
                for (uint32_t i = 0; i < end; ++i) {
                    found[i] = std::max(
                        std::max(getDistance(texels[i], left[i]), getDistance(texels[i], right[i])),
                        std::max(getDistance(texels[i], above[i]), getDistance(texels[i], below[i])));
                }
            },
            own, own - sizeof(Color), own + sizeof(Color), own - width * sizeof(Color),
            own + width * sizeof(Color), reinterpret_cast<uint8_t*>(contrasts), count * sizeof(Color));
    }

    // From a texel to one of the four beside it
    struct Way {
        ptrdiff_t m_Step;
        uint32_t m_Room;  // texels up to the border of the picture
    };

    // False: the texel stays as it is.
    bool _Smooth(uint32_t x, uint32_t y, uint32_t number, vDrawProgram::Texels& texels) const {
        const Color* const texel = _Get(x, y);
        const auto width = static_cast<ptrdiff_t>(m_Width);
        const std::array<Way, 2> level = {Way{-1, x}, Way{1, m_Width - 1 - x}};
        const std::array<Way, 2> upright = {Way{-width, y}, Way{width, m_Height - 1 - y}};
        // At a slope of 45 degrees both find the same step.
        const std::array<float, 2> ofLevelEdge = _GetShares(texel, level, upright);
        const std::array<float, 2> ofUprightEdge = _GetShares(texel, upright, level);
        const uint32_t isUpright = ofUprightEdge[0] + ofUprightEdge[1] > ofLevelEdge[0] + ofLevelEdge[1];
        const auto [before, after] = isUpright != 0 ? ofUprightEdge : ofLevelEdge;
        if (before + after == 0) {
            return false;
        }
        Float4 color = m_Map.Load(x, y);
        const Float4 colorBefore = m_Map.Load(x - isUpright, y - 1 + isUpright);
        const Float4 colorAfter = m_Map.Load(x + isUpright, y + 1 - isUpright);
        for (size_t c = 0; c < color.size(); ++c) {
            color[c] += (colorBefore[c] - color[c]) * before + (colorAfter[c] - color[c]) * after;
        }
        texels.SetColor(number, color);
        return true;
    }

    // How much of a texel the colours on both sides of it cover.
    std::array<float, 2> _GetShares(const Color* texel, const std::array<Way, 2>& along,
                                    const std::array<Way, 2>& across) const {
        return {_GetShare(texel, along, across[0], across[1]), _GetShare(texel, along, across[1], across[0])};
    }

    // The same for one side. along: the ways that an edge there runs
    float _GetShare(const Color* texel, const std::array<Way, 2>& along, const Way& across,
                    const Way& back) const {
        const int contrast = texel->GetDistance(texel[across.m_Step]);
        if (contrast < 16 || across.m_Room == 0 || back.m_Room == 0) {
            return 0;
        }
        const auto isAlike = [contrast](const Color& a, const Color& b) {
            return std::bit_cast<uint32_t>(a) == std::bit_cast<uint32_t>(b) ||
                   a.GetDistance(b) * 4 < contrast;
        };
        std::array<uint32_t, 2> lengths;  // of the edge to both sides, from the texel on
        std::array<bool, 2> steps;        // whether it steps over to the texel's own side there
        for (size_t i = 0; i < along.size(); ++i) {
            const ptrdiff_t step = along[i].m_Step;
            const uint32_t most = std::min(along[i].m_Room, m_Reach);
            const Color* last = texel;
            uint32_t& length = lengths[i] = 1;
            while (length <= most && isAlike(last[0], last[step]) &&
                   isAlike(last[across.m_Step], last[across.m_Step + step])) {
                last += step;
                ++length;
            }
            steps[i] = length <= most && isAlike(last[across.m_Step], last[step]) &&
                       isAlike(last[0], last[step + back.m_Step]);
        }
        // The line leaves the row's border by half a texel at the step, and is back on it in the middle.
        const float half = static_cast<float>(lengths[0] + lengths[1] - 1) / 2;
        float share = 0;
        for (size_t i = 0; i < steps.size(); ++i) {
            const auto end = std::min(static_cast<float>(lengths[i]), half);
            const auto start = static_cast<float>(lengths[i] - 1);
            if (steps[i] && start < end) {
                share += (end - start) * (1 - (start + end) / 2 / half) / 2;
            }
        }
        return share;
    }

    vTextureSampler m_Map;
    uint32_t m_Width = m_Map.GetWidth();
    uint32_t m_Height = m_Map.GetHeight();
    uint32_t m_Reach = kLeastReach;  // how far it follows an edge, in texels
    // With an empty row before the first one and after the last
    std::unique_ptr<Color[]> m_Colors =
        std::make_unique_for_overwrite<Color[]>(size_t{m_Width} * (size_t{m_Height} + 2));
};

}  // namespace

const vMaterialProgram& GetSmoothEdgesProgram() {
    static const vPictureProgram<Constants> s_Program;
    return s_Program;
}
