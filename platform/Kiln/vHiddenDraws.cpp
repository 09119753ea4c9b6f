#include "Kiln/vHiddenDraws.h"

#include "Kiln/programs/vPrograms.h"
#include "Kiln/vClipBox.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vGraphicsMesh.h>
#include <Anvil/vParallel.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>
#include <optional>
#include <span>

namespace {

using Device = vSoftwareDevice;
using Draw = Device::Draw;
using Rectangle = Device::Rectangle;

// Below, looking for them takes longer than drawing them. Marks that hide others needn't be drawn twice.
constexpr size_t kFewestDraws = 500;
constexpr size_t kFewestMarks = 300;

// What a draw reaches at most.
struct Reach {
    Rectangle m_Texels;
    float m_Nearest = 0;     // depth, as the targets have it
    bool m_IsWhole = false;  // a surface without holes
    bool m_IsDone = false;   // drawn already, or hidden
};

// Places surfaces as their own program does, to the bit, and gives no colours.
class DepthProgram final : public vDrawProgram {
public:
    const std::vector<std::string_view>& GetAttributes() const override { return m_Program.GetAttributes(); }
    uint32_t GetVaryingCount(const void*) const override { return 0; }
    uint32_t GetClipDistanceCount(const void* constants) const override {
        return m_Program.GetClipDistanceCount(constants);
    }
    bool HasHoles(const void*) const override { return false; }
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override {
        m_Program.RunVertex(constants, input, output);
    }
    void RunTexels(const void*, Texels&) const override {}

private:
    const vDrawProgram& m_Program = GetSurfaceProgram();
};

// Of surfaces, in the map of highlighted elements.
bool IsMark(const Draw& draw) {
    return draw.m_Program == &GetSurfaceProgram().GetMarking();
}

const vMark& GetMark(const Draw& draw) {
    return vDrawValues::Of(draw.m_Constants.get()).m_Mark;
}

// In one colour. Those of one part all leave the same, so that it doesn't matter which lies before the
// others.
bool AreMarks(std::span<const Draw> draws) {
    return !draws.empty() && IsMark(draws[0]) &&
           std::ranges::all_of(draws, [](const Draw& draw) { return GetMark(draw).m_Color == 0; });
}
bool AreOfOnePart(std::span<const Draw> marks) {
    return std::ranges::all_of(
        marks, [&](const Draw& draw) { return GetMark(draw).m_Outline == GetMark(marks[0]).m_Outline; });
}

// Where the marks of two parts begin: of the nearest one, and of the nearest other one.
struct NearestParts {
    void Add(uint8_t part, float depth) {
        if (part == m_Part) {
            m_First = std::min(m_First, depth);
        } else if (depth < m_First) {
            m_Second = m_First;
            m_First = depth;
            m_Part = part;
        } else {
            m_Second = std::min(m_Second, depth);
        }
    }

    uint8_t m_Part = 0;
    float m_First = 1;
    float m_Second = 1;
};

// The largest depth of each square of texels.
class FarthestDepths {
public:
    // Hides nothing when the target's format isn't one of the usual ones.
    explicit FarthestDepths(const Device::Target& target) {
        const vTexture::ResourceDesc* const texture = vGraphicsCore::GetTextureDesc(target.m_Texture);
        const uint8_t* const texels =
            vGraphicsCore::GetTextureData(target.m_Texture, target.m_Level, target.m_Layer);
        if (texture == nullptr || texels == nullptr) {
            return;
        }
        const vTexture::LevelExtent extent = vTexture::GetLevelExtent(*texture, target.m_Level);
        m_Width = static_cast<int32_t>(extent.m_Width);
        m_Height = static_cast<int32_t>(extent.m_Height);
        switch (texture->m_Format) {
            case vTextureFormat::D24_S8:
                _Measure<4>(texels,
                            [](uint32_t bits) { return static_cast<float>(bits & 0xFFFFFF) / 0xFFFFFF; });
                break;
            case vTextureFormat::D32F:
                _Measure<4>(texels, [](uint32_t bits) { return std::bit_cast<float>(bits); });
                break;
            case vTextureFormat::D32F_S8:
                _Measure<8>(texels, [](uint32_t bits) { return std::bit_cast<float>(bits); });
                break;
            default:
                break;
        }
    }

    // Where the marks of one part cover a square before those of others begin, nothing else matters there,
    // not even what comes before them. Of draws without a reach nobody knows where they are.
    void HideMarks(std::span<const Draw> marks, std::span<const std::optional<Reach>> reaches) {
        const bool areOfOnePart = AreOfOnePart(marks);
        _ForEachRow([&](int32_t row) {
            std::vector<NearestParts> squares(m_Columns);
            for (size_t i = 0; i < marks.size() && !areOfOnePart; ++i) {
                const Reach reach =
                    i < reaches.size() && reaches[i] ? *reaches[i] : Reach{{0, 0, m_Width, m_Height}, -1};
                if (reach.m_Texels.m_Top < (row + 1) * kSide && reach.m_Texels.m_Bottom > row * kSide) {
                    const int32_t right = std::min(reach.m_Texels.m_Right, m_Width);
                    for (int32_t x = std::max(reach.m_Texels.m_Left, 0) / kSide; x * kSide < right; ++x) {
                        squares[x].Add(GetMark(marks[i]).m_Outline, reach.m_Nearest);
                    }
                }
            }
            for (size_t x = 0; x < m_Columns; ++x) {
                float& depth = m_Depths[row * m_Columns + x];
                if (depth + kMargin < squares[x].m_Second) {
                    depth = -std::numeric_limits<float>::infinity();
                }
            }
        });
    }

    // What begins at the depth `nearest`
    bool Hide(const Rectangle& texels, float nearest) const {
        const int32_t right = std::min(texels.m_Right, m_Width);
        const int32_t bottom = std::min(texels.m_Bottom, m_Height);
        if (m_Depths.empty()) {
            return false;
        }
        for (int32_t y = std::max(texels.m_Top, 0) / kSide; y * kSide < bottom; ++y) {
            for (int32_t x = std::max(texels.m_Left, 0) / kSide; x * kSide < right; ++x) {
                if (!(m_Depths[static_cast<size_t>(y) * m_Columns + x] + kMargin < nearest)) {
                    return false;
                }
            }
        }
        return true;
    }

private:
    static constexpr int32_t kSide = 8;
    // More than the steps of the formats, and than what rounding moves on the way to them
    static constexpr float kMargin = 1.0f / (1 << 20);

    template <class Function>
    void _ForEachRow(const Function& function) const {
        vParallel::RunIsolated([&] {
            vParallel::RunAll(m_Depths.size() / std::max<size_t>(m_Columns, 1),
                              [&](size_t row) { function(static_cast<int32_t>(row)); });
        });
    }

    template <size_t texelSize, class ToDepth>
    void _Measure(const uint8_t* texels, const ToDepth& toDepth) {
        m_Columns = static_cast<size_t>((m_Width + kSide - 1) / kSide);
        m_Depths.resize(m_Columns * static_cast<size_t>((m_Height + kSide - 1) / kSide));
        _ForEachRow([&](int32_t row) {
            for (int32_t y = row * kSide; y < std::min((row + 1) * kSide, m_Height); ++y) {
                const uint8_t* texel = texels + static_cast<size_t>(y) * m_Width * texelSize;
                for (int32_t x = 0; x < m_Width; ++x, texel += texelSize) {
                    uint32_t bits;
                    std::memcpy(&bits, texel, sizeof(bits));
                    float& farthest = m_Depths[row * m_Columns + x / kSide];
                    farthest = std::max(farthest, toDepth(bits));
                }
            }
        });
    }

    int32_t m_Width = 0;
    int32_t m_Height = 0;
    size_t m_Columns = 0;
    std::vector<float> m_Depths;
};

// Whether the nearest of such draws is what a texel shows in the end, whatever their order.
bool IsPlain(const Draw& draw) {
    const vBlendState::Desc& blend = draw.m_Blend;
    const auto replaces = [](const vBlendState::Target& target) {
        return target.m_Blend == 0 && target.m_Logic == 0 && (target.m_WriteMask & 15) == 15;
    };
    const vDepthStencilState::Desc& depth = draw.m_DepthStencil;
    return depth.m_DepthTest != 0 && depth.m_DepthWrite != 0 &&
           depth.m_Comparison == vComparison::LessEqual && depth.m_Stencil == 0 &&
           (blend.m_IndependentBlend != 0 ? std::ranges::all_of(blend.m_Targets, replaces)
                                          : replaces(blend.m_Targets[0]));
}

// Whether something that lay behind others may be seen after such a draw.
bool MovesDepthsBack(const Draw& draw) {
    const vDepthStencilState::Desc& depth = draw.m_DepthStencil;
    return depth.m_DepthTest != 0 && depth.m_DepthWrite != 0 && depth.m_Comparison != vComparison::Less &&
           depth.m_Comparison != vComparison::LessEqual;
}

// None where it can't be told. Other programs may place vertices elsewhere, and a bias may bring them nearer.
std::optional<Reach> FindReach(const Draw& draw, const vDrawViewport& viewport, int32_t samples) {
    const vRasterizerState::Desc& rasterizer = draw.m_Rasterizer;
    if ((draw.m_Program != &GetSurfaceProgram() && !IsMark(draw)) || draw.m_Commands == nullptr ||
        !(rasterizer.m_DepthBias >= 0 && rasterizer.m_SlopeBias >= 0)) {
        return std::nullopt;
    }
    const vGraphicsMesh::Box box = vGraphicsMesh::FindBox(draw.m_Mesh, *draw.m_Commands);
    const vDrawValues& values = vDrawValues::Of(draw.m_Constants.get());
    const auto place = box.IsEmpty() ? std::nullopt : vClipBox::Find(box, values.m_WorldViewProjection);
    if (!place) {
        return std::nullopt;
    }
    const bool hasFaces = draw.HasFaces();
    // Seen wherever their middle lies before a surface, even when the surface's texels beside it lie nearer:
    // in lines of up to two texels by less than surfaces are pushed back.
    if (!hasFaces && rasterizer.m_LineWidth * static_cast<float>(samples) > 2) {
        return std::nullopt;
    }
    Reach reach;
    reach.m_Texels = place->GetTexels(viewport, hasFaces ? 1.0 / 64 : 2.5);
    // What lies in one plane with a surface is seen as far as the rounding of both goes.
    reach.m_Nearest = static_cast<float>(
        viewport.m_DepthCenter + viewport.m_DepthHalfSize * place->m_Least[2] - 2 * place->m_Rounding);
    reach.m_IsWhole = hasFaces && !GetSurfaceProgram().HasHoles(values, IsMark(draw));
    return reach;
}

// The draws that may hide others: for each square of the screen the nearest ones that cover its middle. It
// takes several, as parts don't fill their boxes. Of marks it takes one, which hides those before it, too.
class HidingDraws {
public:
    explicit HidingDraws(const vDrawViewport& viewport)
        : m_Columns(_Count(viewport, 0)),
          m_Rows(_Count(viewport, 1)),
          m_Squares(static_cast<size_t>(m_Columns) * m_Rows) {}

    void Add(std::span<const std::optional<Reach>> reaches) {
        vParallel::RunIsolated([&] {
            vParallel::RunAll(static_cast<size_t>(m_Rows), [&](size_t row) {
                for (uint32_t i = 0; i < reaches.size(); ++i) {
                    if (reaches[i] && reaches[i]->m_IsWhole && !reaches[i]->m_IsDone) {
                        _Add(static_cast<int32_t>(row), i, *reaches[i]);
                    }
                }
            });
        });
    }

    std::vector<uint32_t> Get(bool areMarks) const {
        std::vector<uint32_t> numbers;
        for (const Square& square : m_Squares) {
            if (!areMarks && square.m_Count < kFewestInSquare && square.m_NearerCount < kFewestNearer) {
                continue;
            }
            for (const Entry& entry : square.m_Nearest) {
                if (entry.m_Number != kNone) {
                    numbers.push_back(entry.m_Number);
                }
                if (areMarks) {
                    break;
                }
            }
        }
        std::ranges::sort(numbers);
        numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
        return numbers;
    }

private:
    static constexpr int32_t kSide = 16;
    // Where fewer parts lie behind each other, drawing their depths costs more than it saves.
    static constexpr uint32_t kFewestInSquare = 12;
    // Unless they come from the back to the front: then each would be lit, for the next one to cover it.
    static constexpr uint32_t kFewestNearer = 5;
    static constexpr uint32_t kNone = std::numeric_limits<uint32_t>::max();

    struct Entry {
        float m_Depth = std::numeric_limits<float>::infinity();
        uint32_t m_Number = kNone;
    };
    struct Square {
        uint32_t m_Count = 0;
        uint32_t m_NearerCount = 0;           // that begin before all earlier ones
        std::array<Entry, 6> m_Nearest = {};  // the first one begins before the others
    };

    static int32_t _Count(const vDrawViewport& viewport, size_t axis) {
        const float end = viewport.m_Center[axis] + viewport.m_HalfSize[axis];
        return static_cast<int32_t>(std::clamp(end, 0.0f, 32768.0f)) / kSide + 1;
    }
    // The first square whose middle isn't before the texel.
    static int32_t _GetFirst(int32_t texel) { return (std::max(texel, 0) + kSide / 2 - 1) / kSide; }
    void _Add(int32_t row, uint32_t number, const Reach& reach) {
        const Rectangle& texels = reach.m_Texels;
        if (row < _GetFirst(texels.m_Top) || row >= _GetFirst(texels.m_Bottom)) {
            return;
        }
        const int32_t right = std::min(_GetFirst(texels.m_Right), m_Columns);
        for (int32_t x = _GetFirst(texels.m_Left); x < right; ++x) {
            Square& square = m_Squares[static_cast<size_t>(row) * m_Columns + x];
            ++square.m_Count;
            square.m_NearerCount += reach.m_Nearest < square.m_Nearest[0].m_Depth;
            const auto place =
                std::ranges::upper_bound(square.m_Nearest, reach.m_Nearest, {}, &Entry::m_Depth);
            if (place != square.m_Nearest.end()) {
                std::move_backward(place, square.m_Nearest.end() - 1, square.m_Nearest.end());
                *place = {reach.m_Nearest, number};
            }
        }
    }

    int32_t m_Columns;
    int32_t m_Rows;
    std::vector<Square> m_Squares;
};

// As they are to be drawn before the others: surfaces for their depths alone, marks once and for all. Of
// several marks in one place the first one is drawn first here, too, as they begin together.
std::vector<Draw> ChooseHiding(const vDrawViewport& viewport, std::span<const Draw> draws,
                               std::span<std::optional<Reach>> reaches, bool areMarks) {
    static const DepthProgram s_Program;
    HidingDraws candidates(viewport);
    candidates.Add(reaches);
    std::vector<Draw> hiding;
    for (const uint32_t i : candidates.Get(areMarks)) {
        Draw& draw = hiding.emplace_back(draws[i]);
        if (areMarks) {
            reaches[i]->m_IsDone = true;
        } else {
            draw.m_Program = &s_Program;
            draw.m_Blend = {};
        }
    }
    return hiding;
}

// Gives the number of those that are still to be drawn.
size_t TakeHidden(const FarthestDepths& depths, std::span<std::optional<Reach>> reaches) {
    size_t left = 0;
    for (std::optional<Reach>& reach : reaches) {
        if (reach && !reach->m_IsDone && depths.Hide(reach->m_Texels, reach->m_Nearest)) {
            reach->m_Texels = {};
            reach->m_IsDone = true;
        }
        left += !reach || !reach->m_IsDone;
    }
    return left;
}

}  // namespace

void vHiddenDraws::TakeOut(const Device::Output& output, const vDrawViewport& viewport,
                           std::vector<Draw>& draws, std::vector<vDrawState>& memory) {
    // Draws of other kinds may show what lies behind them: only those before the first one hide anything.
    const auto firstOther = std::ranges::find_if_not(draws, IsPlain);
    const auto end = std::find_if(firstOther, draws.end(), MovesDepthsBack);
    const auto plainCount = static_cast<size_t>(std::count_if(draws.begin(), end, IsPlain));
    const bool areMarks = AreMarks(draws);
    if (plainCount < (areMarks ? kFewestMarks : kFewestDraws) || output.m_DepthStencil.m_Texture == 0 ||
        !viewport.IsUsable() || !(viewport.m_DepthHalfSize > 0)) {
        return;
    }
    const auto count = static_cast<size_t>(end - draws.begin());
    std::vector<std::optional<Reach>> reaches(count);
    vParallel::RunIsolated([&] {
        vParallel::RunAll(count, [&](size_t i) {
            if (IsPlain(draws[i])) {
                reaches[i] = FindReach(draws[i], viewport, output.m_Samples);
            }
        });
    });

    const auto firstCount = static_cast<size_t>(firstOther - draws.begin());
    size_t left = count;
    size_t last;
    do {
        Device::Run(output, ChooseHiding(viewport, draws, std::span(reaches).first(firstCount), areMarks),
                    memory);
        FarthestDepths depths(output.m_DepthStencil);
        if (areMarks) {
            depths.HideMarks(draws, reaches);
        }
        last = std::exchange(left, TakeHidden(depths, reaches));
        // Where the first ones left gaps. Further rounds cost more than they save once few draws go.
    } while (areMarks && left < last - last / 20);
    auto seen = draws.begin();
    for (size_t i = 0; i < count; ++i) {
        if (!reaches[i] || !reaches[i]->m_IsDone) {
            *seen++ = std::move(draws[i]);
        }
    }
    draws.erase(seen, end);
}
