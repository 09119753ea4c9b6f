#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <Anvil/vMemoryBlock.h>
#include <Anvil/vParallel.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <new>
#include <numbers>
#include <vector>

using namespace vProgramMath;

namespace {

using Texels = vDrawProgram::Texels;

// Occlusion goes into a map, or darkens the picture. Only what is drawn has a colour other than black.
struct Output {
    explicit Output(const vProgramInputs& inputs)
        : m_Color(inputs.GetFloats<4>("u_Color", {-1, 0, 0, 0})),
          m_IsMap(m_Color[0] < 0 && inputs.GetTechnique() == "PostProcess") {}

    void Set(Texels& texels, const Texels::Each<float>& occlusion) const {
        auto& colors = texels.m_Colors[0];
        if (m_IsMap) {
            colors = {occlusion};
            colors[3].fill(1);
            return;
        }
        for (size_t c = 0; c < 3; ++c) {
            colors[c].fill(std::max(m_Color[c], 0.0f));
        }
        colors[3] = occlusion;
        std::ranges::transform(occlusion, texels.m_IsDrawn.begin(), [](float value) { return value > 0; });
    }

    Float4 m_Color;
    bool m_IsMap;
};

struct MapConstants : vPictureConstants {
    explicit MapConstants(const vProgramInputs& inputs)
        : vPictureConstants(inputs), m_Map(inputs.GetTexture("s_AoMap", "s_AoMap")), m_Output(inputs) {}

    void Draw(Texels& texels) const {
        Texels::Each<float> occlusion = {};
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            occlusion[i] = m_Map.Sample({texels.m_Varyings[0][i], texels.m_Varyings[1][i]})[0];
        }
        m_Output.Set(texels, occlusion);
    }

    vTextureSampler m_Map;
    Output m_Output;
};

// What a camera sees. A depth d lies (p + q d) / (r + s d) before the eye.
struct View {
    explicit View(const vProgramInputs& inputs)
        : m_Perspective(inputs.GetVariable<uint32_t>("ProjectionMode") != 0 ? 1.0f : 0.0f),
          m_Section(inputs.GetVariable<Float4>("BufferToViewUnitPlane", {-1, -1, 2, 2})) {
        const auto [near, far, a, b] = inputs.GetVariable<Float4>("NearFarExtended", {0, 1, 1, 1});
        m_Depths = m_Perspective != 0 ? Float4{b, 0, a, -1} : Float4{near, far - near, 1, 0};
    }

    float GetDistance(float depth) const {
        return (m_Depths[0] + m_Depths[1] * depth) / (m_Depths[2] + m_Depths[3] * depth);
    }
    // By how much the depth changes with the distance.
    float GetSlope(float depth) const {
        const float divisor = m_Depths[2] + m_Depths[3] * depth;
        return divisor * divisor / (m_Depths[1] * m_Depths[2] - m_Depths[0] * m_Depths[3]);
    }
    // How large something is in that distance that looks as large as 1 in the distance 1.
    float GetScale(float distance) const { return 1 + m_Perspective * (distance - 1); }
    // x, y: in the distance 1
    Float3 GetPlace(float x, float y, float distance) const {
        const float scale = GetScale(distance);
        return {x * scale, y * scale, distance};
    }

    float m_Perspective;  // 0 or 1
    Float4 m_Section;     // what is seen in the distance 1: left, bottom, width, height
    Float4 m_Depths;
};

// Values with a margin around them.
class Grid {
public:
    static constexpr uint32_t kMargin = 2;

    Grid(uint32_t width, uint32_t height, float margin) : m_Stride(width + 2 * kMargin) {
        const uint64_t count = uint64_t{m_Stride} * (height + 2 * kMargin);
        m_Memory = AllocatePictureMemory(count * sizeof(float));
        if (!m_Memory) {
            throw std::bad_alloc();
        }
        m_Values = reinterpret_cast<float*>(m_Memory.get());
        if (margin != 0) {
            std::fill_n(m_Values, count, margin);
        }
    }

    float* Get(uint32_t x, uint32_t y) { return &m_Values[size_t{y + kMargin} * m_Stride + x + kMargin]; }
    const float* Get(uint32_t x, uint32_t y) const { return const_cast<Grid*>(this)->Get(x, y); }
    int32_t GetStride() const { return static_cast<int32_t>(m_Stride); }

private:
    uint32_t m_Stride;
    vPictureMemory m_Memory;  // what a frame leaves, the next one takes
    float* m_Values;
};

// Darkens corners, gaps and holes, as less light comes into them. It looks at pairs of places to both sides
// of a texel. The more the surface is folded towards the viewer there, the darker it is. On a plane the three
// lie in one line, so that open faces stay exactly as they are, however they lean. All of it happens for one
// texel in four.
class Constants : public vPictureConstants {
public:
    explicit Constants(const vProgramInputs& inputs);
    void Draw(Texels& texels) const;

private:
    static constexpr uint32_t kBlock = 64;  // texels side by side that fill wide registers
    using Each = std::array<float, kBlock>;
    using EachInteger = std::array<int32_t, kBlock>;

    // Rows differ in the directions that they look in, columns in the distances.
    static constexpr uint32_t kPattern = 4;
    static constexpr int32_t kReach = kPattern / 2;  // of smoothing
    static constexpr uint32_t kDirections = 4;
    static constexpr uint32_t kSteps = 4;

    // Texels side by side, and what is seen in them. Places are those in the distance 1.
    struct Block {
        uint32_t m_Count;
        const float* m_AllDistances;  // of the first one and those around it
        float m_PlaceY;
        Each m_PlacesX;
        Each m_Distances;
        Each m_Radii;        // in texels
        Each m_Reciprocals;  // 1 over the radius
        // How far a pair may reach, as both places must lie in the picture.
        EachInteger m_MostX;
        int32_t m_MostY;
        Each m_Sums = {};
    };
    static constexpr int32_t kFarthest = 1 << 13;  // texels
    static constexpr float kLeastRadius = 0.01f;
    // In place of 1: the far plane may lie close behind a part.
    static constexpr float kBackground = 2;

    void _ReadDepths();
    template <class Run>
    void _RunBlocks(const Run& run);
    void _LookAround(uint32_t x, uint32_t y, uint32_t count);
    void _AddPair(const std::array<float, 2>& direction, const Each& shares, Block& block) const;
    bool _HasFolds(uint32_t x, uint32_t y, uint32_t count) const;
    void _Smooth(uint32_t x, uint32_t y, uint32_t count);
    bool _IsOpen(uint32_t x, uint32_t y, uint32_t count) const;
    void _Spread(uint32_t x, uint32_t y, uint32_t count, const Float4* depths, float* occlusion) const;

    vTextureSampler m_Map;
    Output m_Output;
    View m_View;
    uint32_t m_Width = (m_Map.GetWidth() + 1) / 2;
    uint32_t m_Height = (m_Map.GetHeight() + 1) / 2;
    float m_TexelX = m_View.m_Section[2] / static_cast<float>(m_Width);  // its size in the distance 1
    float m_TexelY = m_View.m_Section[3] / static_cast<float>(m_Height);
    float m_Radius;
    bool m_IsRelative;  // the radius, to what is seen in the distance of a texel
    float m_Contrast;
    float m_Power;
    float m_Attenuation;
    float m_LeastFold;
    std::array<std::array<float, 2>, kDirections * kPattern> m_Directions;
    std::array<Each, kSteps> m_Shares;  // of the radius

    Grid m_Depths{m_Width, m_Height, -1};
    Grid m_Distances{m_Width, m_Height, 0};
    Grid m_SlopesX{m_Width, m_Height, 0};  // of depths, from texel to texel
    Grid m_SlopesY{m_Width, m_Height, 0};
    Grid m_Folds{m_Width, m_Height, 0};
    Grid m_Occlusion{m_Width, m_Height, 0};
};

bool AreZero(const float* values, uint32_t count) {
    uint32_t others = 0;  // without a way out, as wide registers are faster
    for (uint32_t i = 0; i < count; ++i) {
        others |= values[i] != 0 ? 1 : 0;
    }
    return others == 0;
}

// By how much depths change with a step, on the side where they go on straighter: on the other one, another
// surface may begin. Also finds how deep gaps are that are as narrow as a texel.
void FindSlopes(const float* depths, int32_t step, uint32_t count, float* slopes, float* gaps) {
    for (int32_t i = 0; i < static_cast<int32_t>(count); ++i) {
        const float* const own = depths + i;
        const float before = own[0] - own[-step];
        const float after = own[step] - own[0];
        const float bendBefore = std::fabs(before - (own[-step] - own[-2 * step]));
        const float bendAfter = std::fabs(after - (own[2 * step] - own[step]));
        const float slope = bendBefore < bendAfter ? before : after;
        slopes[i] = own[0] < 1 ? slope : 0;  // no surface reaches into the background
        const float gap = std::min(std::fabs(before), std::fabs(after));
        gaps[i] = std::max(gaps[i], std::min(gap, std::min(bendBefore, bendAfter)));
    }
}

}  // namespace

Constants::Constants(const vProgramInputs& inputs)
    : vPictureConstants(inputs),
      m_Map(inputs.GetTexture("s_ZMap", "s_ZMap")),
      m_Output(inputs),
      m_View(inputs),
      m_Radius(inputs.GetFloat("u_Radius")),
      m_IsRelative(inputs.HasOption("DYNAMIC_RADIUS")),
      m_Contrast(inputs.GetFloat("u_Contrast")),
      m_Power(inputs.GetFloat("u_Power", 1)),
      m_Attenuation(inputs.GetFloat("u_Attenuation")) {
    if (m_IsRelative) {  // to the whole picture, of which this may be a tile
        m_Radius *= m_View.m_Section[3] *
                    inputs.GetVariable<std::array<float, 2>>("ViewpointToViewportRatio", {1, 1})[1];
    }
    if (inputs.HasOption("COMPUTEAO_LINEAR")) {  // both values were scaled for another formula
        m_Contrast /= 2;
        m_Attenuation *= 2;
    }
    // Rounded depths fold a plane, too. It is the sine of an angle.
    const float slot = std::clamp(inputs.GetFloat("u_SlotAngle"), 0.08f, 1.0f);
    m_LeastFold = (1 - std::sqrt(1 - slot * slot)) / 2;
    for (uint32_t i = 0; i < m_Directions.size(); ++i) {
        const float angle = static_cast<float>(i) * std::numbers::pi_v<float> / m_Directions.size();
        m_Directions[i] = {std::cos(angle), std::sin(angle)};
    }
    for (uint32_t i = 0; i < kSteps * kBlock; ++i) {
        const uint32_t step = i / kBlock * kPattern + i % kPattern + 1;
        const float share = static_cast<float>(step) / (kSteps * kPattern);
        m_Shares[i / kBlock][i % kBlock] = share * share;
    }
    _ReadDepths();
    _RunBlocks([](Constants* c, uint32_t x, uint32_t y, uint32_t count) { c->_LookAround(x, y, count); });
    _RunBlocks([](Constants* c, uint32_t x, uint32_t y, uint32_t count) { c->_Smooth(x, y, count); });
}

void Constants::_ReadDepths() {
    vParallel::RunRows(m_Map.GetWidth(), m_Height, [this](uint32_t first, uint32_t end) {
        std::vector<Float4> texels(m_Map.GetWidth());
        for (uint32_t y = first; y < end; ++y) {
            m_Map.LoadRow(0, 2 * y, texels.size(), texels.data());
            float* const depths = m_Depths.Get(0, y);
            float* const distances = m_Distances.Get(0, y);
            for (uint32_t x = 0; x < m_Width; ++x) {
                const float depth = texels[size_t{2} * x][0];
                depths[x] = depth < 1 ? depth : kBackground;
                distances[x] = m_View.GetDistance(std::min(depth, 1.0f));
            }
        }
    });
}

template <class Run>
void Constants::_RunBlocks(const Run& run) {
    constexpr uint32_t kEffort = 16;  // of a texel, over that of reading one
    vParallel::RunRows(m_Width * kEffort, m_Height, [&](uint32_t first, uint32_t end) {
        for (uint32_t y = first; y < end; ++y) {
            for (uint32_t x = 0; x < m_Width; x += kBlock) {
                const uint32_t count = std::min(kBlock, m_Width - x);
                const float* const depths = m_Depths.Get(x, y);
                if (std::any_of(depths, depths + count, [](float depth) { return depth < 1; })) {
                    KelRunWideLoop(run, this, x, y, count);
                }
            }
        }
    });
}

void Constants::_LookAround(uint32_t x, uint32_t y, uint32_t count) {
    const float* const depths = m_Depths.Get(x, y);
    Each gaps = {};
    FindSlopes(depths, 1, count, m_SlopesX.Get(x, y), gaps.data());
    FindSlopes(depths, m_Depths.GetStride(), count, m_SlopesY.Get(x, y), gaps.data());
    Block block;
    block.m_Count = count;
    block.m_AllDistances = m_Distances.Get(x, y);
    block.m_PlaceY = m_View.m_Section[1] + m_TexelY * static_cast<float>(y);
    block.m_MostY = static_cast<int32_t>(std::min(y, m_Height - 1 - y));
    for (uint32_t i = 0; i < count; ++i) {
        block.m_PlacesX[i] = m_View.m_Section[0] + m_TexelX * static_cast<float>(x + i);
        block.m_MostX[i] = static_cast<int32_t>(std::min(x + i, m_Width - 1 - x - i));
        // Gaps as narrow as a texel count as closed: they would be dark in one texel, and not in the next.
        block.m_Distances[i] = m_View.GetDistance(depths[i] - gaps[i]);
        const float scale = m_IsRelative ? 1 : m_View.GetScale(block.m_Distances[i]);
        block.m_Radii[i] = std::max(std::min(float{kFarthest}, m_Radius / (m_TexelY * scale)), kLeastRadius);
        block.m_Reciprocals[i] = 1 / (block.m_Radii[i] * m_TexelY * m_View.GetScale(block.m_Distances[i]));
    }
    for (uint32_t i = y % kPattern; i < m_Directions.size(); i += kPattern) {
        for (const Each& shares : m_Shares) {
            _AddPair(m_Directions[i], shares, block);
        }
    }
    float* const folds = m_Folds.Get(x, y);
    for (uint32_t i = 0; i < count; ++i) {
        folds[i] = depths[i] < 1 ? block.m_Sums[i] / (kDirections * kSteps) : 0;
    }
}

void Constants::_AddPair(const std::array<float, 2>& direction, const Each& shares, Block& block) const {
    EachInteger waysX;
    EachInteger waysY;
    for (uint32_t i = 0; i < block.m_Count; ++i) {
        constexpr float kNearest = 1.5f;
        const float length = kNearest + (block.m_Radii[i] - kNearest) * shares[i];
        const auto getWay = [length](float part, int32_t most) {
            const auto way = static_cast<int32_t>(part * length + (kFarthest + 0.5f)) - kFarthest;
            return std::max(std::min(way, most), -most);
        };
        waysX[i] = getWay(direction[0], block.m_MostX[i]);
        waysY[i] = getWay(direction[1], block.m_MostY);
    }
    Each before;
    Each after;
    for (int32_t i = 0; i < static_cast<int32_t>(block.m_Count); ++i) {
        const int32_t way = waysY[i] * m_Distances.GetStride() + waysX[i];
        before[i] = block.m_AllDistances[i - way];
        after[i] = block.m_AllDistances[i + way];
    }
    // Members that the loop writes beside would be read anew each time.
    const View view = m_View;
    const float texelX = m_TexelX;
    const float texelY = m_TexelY;
    const float leastFold = m_LeastFold;
    const float attenuation = m_Attenuation;
    for (uint32_t i = 0; i < block.m_Count; ++i) {
        constexpr float kTiny = 1e-30f;
        const Float3 place = view.GetPlace(block.m_PlacesX[i], block.m_PlaceY, block.m_Distances[i]);
        // In radii
        const auto getWay = [&](float distance, float sign) {
            const Float3 end =
                view.GetPlace(block.m_PlacesX[i] + sign * texelX * static_cast<float>(waysX[i]),
                              block.m_PlaceY + sign * texelY * static_cast<float>(waysY[i]), distance);
            return Scale(Subtract(end, place), block.m_Reciprocals[i]);
        };
        const Float3 a = getWay(before[i], -1);
        const Float3 b = getWay(after[i], 1);
        const float squareA = Dot(a, a);
        const float squareB = Dot(b, b);
        const float cosine = Dot(a, b) / std::sqrt(squareA * squareB + kTiny);
        // Whether both, made equally long, lead towards the eye together. Without roots, as the sign is
        // enough.
        const Float3 fromEye = {view.m_Perspective * block.m_PlacesX[i], view.m_Perspective * block.m_PlaceY,
                                1};
        const float awayA = Dot(a, fromEye);
        const float awayB = Dot(b, fromEye);
        const float away = awayA * std::fabs(awayA) * squareB + awayB * std::fabs(awayB) * squareA;
        const float size = away < 0 ? std::max((1 + cosine) / 2 - leastFold, 0.0f) : 0;
        // What lies far before a surface doesn't belong to it.
        const Float3 rise = Add(a, b);
        const float far = Dot(rise, rise) / 4;
        const float near = std::max(1 - far, 0.0f);
        block.m_Sums[i] += size * (2 - size) * near * near / (1 + attenuation * far);
    }
}

// Whether anything is folded that texels side by side are smoothed with.
bool Constants::_HasFolds(uint32_t x, uint32_t y, uint32_t count) const {
    for (int32_t way = -kReach; way <= kReach; ++way) {
        if (!AreZero(m_Folds.Get(x, y) + way * m_Folds.GetStride() - kReach, count + 2 * kReach)) {
            return true;
        }
    }
    return false;
}

// Means over texels of the same surface and of those that it meets in a corner, in which all parts of the
// pattern count alike.
void Constants::_Smooth(uint32_t x, uint32_t y, uint32_t count) {
    if (!_HasFolds(x, y, count)) {
        return;
    }
    const int32_t stride = m_Depths.GetStride();
    const float* const depths = m_Depths.Get(x, y);
    const float* const slopesX = m_SlopesX.Get(x, y);
    const float* const slopesY = m_SlopesY.Get(x, y);
    const float* const distances = m_Distances.Get(x, y);
    const float* const folds = m_Folds.Get(x, y);
    Each sizes;  // of a texel, as depths
    for (uint32_t i = 0; i < count; ++i) {
        sizes[i] = m_TexelY * m_View.GetScale(distances[i]) * m_View.GetSlope(depths[i]);
    }
    Each sums = {};
    Each weights = {};
    for (int32_t wayY = -kReach; wayY <= kReach; ++wayY) {
        for (int32_t wayX = -kReach; wayX <= kReach; ++wayX) {
            const float weight =
                (std::abs(wayX) == kReach ? 0.5f : 1.0f) * (std::abs(wayY) == kReach ? 0.5f : 1.0f);
            const int32_t way = wayY * stride + wayX;
            for (int32_t i = 0; i < static_cast<int32_t>(count); ++i) {
                const float difference = depths[i + way] - depths[i];
                const auto isInPlaneOf = [&](int32_t texel) {
                    const float slopeX = slopesX[texel];
                    const float slopeY = slopesY[texel];
                    const float expected =
                        static_cast<float>(wayX) * slopeX + static_cast<float>(wayY) * slopeY;
                    // Round surfaces bend more and more towards their outline, and the texture has surfaces
                    // pushed back by half their slope.
                    constexpr float kSlopes = 1.5f;
                    return std::fabs(difference - expected) <=
                           sizes[i] + kSlopes * (std::fabs(slopeX) + std::fabs(slopeY));
                };
                // In a corner, often only one of them lies in the other's plane.
                const float used = isInPlaneOf(i) | isInPlaneOf(i + way) ? weight : 0.0f;
                sums[i] += used * folds[i + way];
                weights[i] += used;
            }
        }
    }
    float* const occlusion = m_Occlusion.Get(x, y);
    for (uint32_t i = 0; i < count; ++i) {
        constexpr float kStrength = 2.5f;  // with it, a contrast of 1 halves the light in a corner
        const float open = std::max(1 - kStrength * m_Contrast * sums[i] / std::max(weights[i], 1.0f), 0.0f);
        occlusion[i] = 1 - (m_Power == 1 ? open : std::pow(open, m_Power));
    }
}

// Whether nothing darkens texels side by side.
bool Constants::_IsOpen(uint32_t x, uint32_t y, uint32_t count) const {
    const auto isOpen = [&](uint32_t row) { return AreZero(m_Occlusion.Get(x / 2, row), count / 2 + 2); };
    return isOpen(y / 2) && isOpen((y + 1) / 2);
}

// Of the texels around that are known, those count most that lie as far away.
void Constants::_Spread(uint32_t x, uint32_t y, uint32_t count, const Float4* depths,
                        float* occlusion) const {
    Texels::Each<float> sums = {};
    Texels::Each<float> weights = {};
    const auto first = static_cast<int32_t>(x);
    for (const uint32_t row : {y / 2, (y + 1) / 2}) {
        const float* const knownDepths = m_Depths.Get(0, row);
        const float* const known = m_Occlusion.Get(0, row);
        for (int32_t i = 0; i < static_cast<int32_t>(count); ++i) {
            const auto add = [&](int32_t column) {
                const float weight = 1 / (std::fabs(knownDepths[column] - depths[i][0]) + 1e-7f);
                sums[i] += weight * known[column];
                weights[i] += weight;
            };
            add((first + i) / 2);
            add((first + i + 1) / 2);
        }
    }
    for (uint32_t i = 0; i < count; ++i) {
        occlusion[i] = depths[i][0] < 1 ? sums[i] / weights[i] : 0;
    }
}

void Constants::Draw(Texels& texels) const {
    Texels::Each<float> occlusion = {};
    const auto findPart = [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
        if (!m_Map.HasTexture() || _IsOpen(x, y, count)) {
            return;
        }
        std::array<Float4, Texels::kMost> depths;
        m_Map.LoadRow(x, y, count, depths.data());
        KelRunWideLoop([](const Constants* c, auto... arguments) { c->_Spread(arguments...); }, this, x, y,
                       count, depths.data(), occlusion.data() + first);
    };
    vDrawProgram::RunRowsOfTexture(texels, m_Map.GetWidth(), m_Map.GetHeight(), findPart);
    m_Output.Set(texels, occlusion);
}

const vMaterialProgram& GetOcclusionProgram() {
    static const vPictureProgram<Constants> s_Program;
    return s_Program;
}

const vMaterialProgram& GetOcclusionMapProgram() {
    static const vPictureProgram<MapConstants> s_Program;
    return s_Program;
}
