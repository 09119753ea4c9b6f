#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <Anvil/vParallel.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <array>
#include <cstddef>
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
                row.front().data(), &m_Colors[_GetPlace(0, y)].m_Red, row.size() * sizeof(Color));
        });
        vParallel::RunRows(m_Width, m_Height + 1, [this](uint32_t first, uint32_t end) {
            const size_t place = size_t{first} * m_Width;
            const size_t count = size_t{end - first} * m_Width;
            _FindContrasts(&m_Colors[place], 1, count, &m_ToRight[place]);
            _FindContrasts(&m_Colors[place], m_Width, count, &m_ToNext[place]);
        });
    }

    void Draw(vDrawProgram::Texels& texels) const {
        const auto drawPart = [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
            uint8_t* const isDrawn = &texels.m_IsDrawn[first];
            const size_t place = _GetPlace(x, y);
            KelRunWideLoop(
                [](const uint8_t* left, const uint8_t* right, const uint8_t* above, const uint8_t* below,
                   uint32_t end, uint8_t* __restrict isEdge) {
                    for (uint32_t i = 0; i < end; ++i) {
                        isEdge[i] = std::max(std::max(left[i], right[i]), std::max(above[i], below[i])) >=
                                    kLeastContrast;
                    }
                },
                &m_ToRight[place - 1], &m_ToRight[place], &m_ToNext[place - m_Width], &m_ToNext[place], count,
                isDrawn);
            for (uint32_t i = 0; i < count; ++i) {
                isDrawn[i] = isDrawn[i] != 0 && _Smooth(x + i, y, first + i, texels);
            }
        };
        texels.m_IsDrawn = {};
        if (m_Map.HasTexture()) {
            vDrawProgram::RunRowsOfTexture(texels, m_Width, m_Height, drawPart);
        }
    }

private:
    static constexpr uint32_t kLeastReach = 16;
    static constexpr uint8_t kLeastContrast = 16;

    struct Color {
        uint8_t m_Red;
        uint8_t m_Green;
        uint8_t m_Blue;
        uint8_t m_Alpha;  // isn't looked at
    };

    // How much two colours differ, by the channel that does most.
    static uint8_t _GetContrast(const Color& a, const Color& b) {
        const auto get = [](uint8_t first, uint8_t second) {
            return static_cast<uint8_t>(std::max(first, second) - std::min(first, second));
        };
        return std::max({get(a.m_Red, b.m_Red), get(a.m_Green, b.m_Green), get(a.m_Blue, b.m_Blue)});
    }
    // From each texel to the one that many further.
    static void _FindContrasts(const Color* colors, size_t step, size_t count, uint8_t* contrasts) {
        KelRunWideLoop(
            [](const Color* from, const Color* to, size_t end, uint8_t* __restrict found) {
                for (size_t i = 0; i < end; ++i) {
                    found[i] = _GetContrast(from[i], to[i]);
                }
            },
            colors, colors + step, count, contrasts);
    }

    size_t _GetPlace(uint32_t x, uint32_t y) const { return (size_t{y} + 1) * m_Width + x; }

    // From a texel to one of the four beside it
    struct Way {
        const uint8_t* FindContrast(size_t place) const {
            return &m_Contrasts[m_Step < 0 ? place + m_Step : place];
        }

        ptrdiff_t m_Step;
        uint32_t m_Room;             // texels up to the border of the picture
        const uint8_t* m_Contrasts;  // m_ToRight or m_ToNext
    };

    // False: the texel stays as it is.
    bool _Smooth(uint32_t x, uint32_t y, uint32_t number, vDrawProgram::Texels& texels) const {
        const size_t place = _GetPlace(x, y);
        const auto width = static_cast<ptrdiff_t>(m_Width);
        const std::array<Way, 2> level = {Way{-1, x, m_ToRight.get()},
                                          Way{1, m_Width - 1 - x, m_ToRight.get()}};
        const std::array<Way, 2> upright = {Way{-width, y, m_ToNext.get()},
                                            Way{width, m_Height - 1 - y, m_ToNext.get()}};
        // At a slope of 45 degrees both find the same step.
        const std::array<float, 2> ofLevelEdge = _GetShares(place, level, upright);
        const std::array<float, 2> ofUprightEdge = _GetShares(place, upright, level);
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
    std::array<float, 2> _GetShares(size_t place, const std::array<Way, 2>& along,
                                    const std::array<Way, 2>& across) const {
        return {_GetShare(place, along, across[0], across[1]), _GetShare(place, along, across[1], across[0])};
    }

    // The same for one side. along: the ways that an edge there runs
    float _GetShare(size_t place, const std::array<Way, 2>& along, const Way& across, const Way& back) const {
        const uint8_t contrast = *across.FindContrast(place);
        if (contrast < kLeastContrast || across.m_Room == 0 || back.m_Room == 0) {
            return 0;
        }
        const auto isAlike = [contrast](uint8_t other) { return other * 4 < contrast; };
        std::array<uint32_t, 2> lengths;  // of the edge to both sides, from the texel on
        std::array<bool, 2> steps;        // whether it steps over to the texel's own side there
        for (size_t i = 0; i < along.size(); ++i) {
            const ptrdiff_t step = along[i].m_Step;
            const uint32_t most = std::min(along[i].m_Room, m_Reach);
            const uint8_t* next = along[i].FindContrast(place);
            const Color* end = &m_Colors[place];
            uint32_t& length = lengths[i] = 1;
            while (length <= most && isAlike(next[0]) && isAlike(next[across.m_Step])) {
                next += step;
                end += step;
                ++length;
            }
            steps[i] = length <= most && isAlike(_GetContrast(end[across.m_Step], end[step])) &&
                       isAlike(_GetContrast(end[0], end[step + back.m_Step]));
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
    size_t m_Size = size_t{m_Width} * (size_t{m_Height} + 2);
    std::unique_ptr<Color[]> m_Colors = std::make_unique_for_overwrite<Color[]>(m_Size);
    // Of each texel with the ones to the right and in the next row
    std::unique_ptr<uint8_t[]> m_ToRight = std::make_unique_for_overwrite<uint8_t[]>(m_Size);
    std::unique_ptr<uint8_t[]> m_ToNext = std::make_unique_for_overwrite<uint8_t[]>(m_Size);
};

}  // namespace

const vMaterialProgram& GetSmoothEdgesProgram() {
    static const vPictureProgram<Constants> s_Program;
    return s_Program;
}
