#include <Anvil/vDrawDepths.h>
#include <Anvil/vTexelCodec.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using Format = vTextureFormat;

uint8_t ChangeStencil(uint32_t operation, uint8_t stored, uint8_t reference) {
    switch (operation) {
        case vStencilOperation::Zero:
            return 0;
        case vStencilOperation::Replace:
            return reference;
        case vStencilOperation::IncrementClamped:
            return stored == 255 ? stored : stored + 1;
        case vStencilOperation::DecrementClamped:
            return stored == 0 ? stored : stored - 1;
        case vStencilOperation::Invert:
            return ~stored;
        case vStencilOperation::Increment:
            return stored + 1;
        case vStencilOperation::Decrement:
            return stored - 1;
        default:
            return stored;
    }
}

bool TestsForNearer(const vDepthStencilState::Desc& state) {
    return state.m_DepthTest != 0 &&
           (state.m_Comparison == vComparison::Less || state.m_Comparison == vComparison::LessEqual);
}

// Curves whose corners aren't those of a round face may lie so many times as far behind it as others.
constexpr float kOtherCorners = 2;

int32_t GetNearest(float texel) {
    return static_cast<int32_t>(texel < 0 ? texel - 0.5f : texel + 0.5f);
}

}  // namespace

vDrawDepths::vDrawDepths(const vDrawTargets& targets, const vSoftwareDevice::Draw& draw,
                         const vDrawMesh& mesh, int32_t samples)
    : m_Depth(targets.m_DepthStencil), m_DepthStencil(draw.m_DepthStencil) {
    const bool hasFloats = m_Depth.m_Format == Format::D32F || m_Depth.m_Format == Format::D32F_S8;
    m_StoredStep = hasFloats ? 0 : GetDepthStep(1);
    m_ClearedDepth = _ToCode(1);
    m_FarthestDepth = 1 - GetDepthStep(0.5f);
    m_SurfaceAge = targets.m_SurfaceAge;
    m_HasScaledDepths = targets.m_HasScaledDepths;
    if (m_Depth.m_Texels != nullptr) {
        // Without the test nothing is written either, as on every GPU.
        if (m_DepthStencil.m_DepthTest != 0) {
            m_DepthComparison = m_DepthStencil.m_Comparison;
            m_WritesDepth = m_DepthStencil.m_DepthWrite != 0;
        }
        const uint32_t stencilByte = vTexelCodec::GetStencilByte(m_Depth.m_Format);
        if (m_DepthStencil.m_Stencil != 0 && stencilByte != 0) {
            m_Stencil = m_Depth.m_Texels + stencilByte;
        }
    }
    const bool areTexelsMoved =
        draw.m_Program != nullptr && draw.m_Program->MovesTexels(draw.m_Constants.get());
    m_IsTestedLast = m_Stencil != nullptr || areTexelsMoved;
    _ChooseRule(draw, mesh, samples, areTexelsMoved);
    m_MayLieOnLines =
        MayLieOnSurfaces() && m_Rule != Rule::Glass && m_DepthComparison == vComparison::LessEqual;
}

bool vDrawDepths::DrawsSurface(const vSoftwareDevice::Draw& draw) {
    const vRasterizerState::Desc& rasterizer = draw.m_Rasterizer;
    const vDepthStencilState::Desc& depth = draw.m_DepthStencil;
    const bool isBare = rasterizer.m_SlopeBias == 0 && depth.m_Comparison == vComparison::LessEqual;
    return (rasterizer.m_Flags & vRasterizerState::eSolidFill) != 0 && rasterizer.m_DepthBias >= 0 &&
           (isBare || rasterizer.m_SlopeBias > 0) && depth.m_DepthWrite != 0 && TestsForNearer(depth) &&
           draw.m_Blend.m_Targets[0].m_Blend == 0;
}

void vDrawDepths::_ChooseRule(const vSoftwareDevice::Draw& draw, const vDrawMesh& mesh, int32_t samples,
                              bool areTexelsMoved) {
    if (!TestsForNearer(draw.m_DepthStencil)) {
        return;
    }
    const vRasterizerState::Desc& rasterizer = draw.m_Rasterizer;
    const bool isWireframe = (rasterizer.m_Flags & vRasterizerState::eSolidFill) == 0;
    const bool hasFaces = vGeometryTopology::HasTriangles(mesh.GetTopology());
    if (mesh.GetTopology() == vGeometryTopology::Points) {
        m_Shape = Shape::Point;
    } else if (!hasFaces || isWireframe) {
        m_Shape = Shape::Line;
    }
    if (hasFaces && DrawsSurface(draw)) {
        m_Rule = rasterizer.m_SlopeBias > kUsualSlopeBias || areTexelsMoved ? Rule::BackSurface
                 : rasterizer.m_SlopeBias > 0                               ? Rule::Surface
                                                                            : Rule::BareSurface;
    } else if (areTexelsMoved && rasterizer.m_DepthBias == 0 && rasterizer.m_SlopeBias == 0) {
        // The glass of a large assembly, drawn as one rectangle: only the texture with its depths tells where
        // it lies.
        return;
    } else if (m_Shape == Shape::Face) {
        m_Rule = draw.m_Blend.m_Targets[0].m_Blend != 0 ? Rule::Glass : Rule::NearSurface;
    } else {
        // Other lines than edges have points of their own, and cut corners that the faces don't.
        const bool isEdge = hasFaces || mesh.LiesOnFaces();
        constexpr float kWide = 1.5f;  // from here on lines cover two pixels
        m_Rule = isEdge ? Rule::Edge : Rule::NearSurface;
        m_IsWide = m_Shape == Shape::Point || rasterizer.m_LineWidth >= kWide || (!isEdge && samples > 1);
        m_RoundSlopeBias = m_IsWide && !isEdge ? kUsualSlopeBias * static_cast<float>(samples) : 0;
    }
}

float vDrawDepths::GetDepthStep(float depth) const {
    switch (m_Depth.m_Format) {
        case Format::D16:
            return 1.0f / 0xFFFF;
        case Format::D24:
        case Format::D24_S8:
            return 1.0f / 0xFFFFFF;
        default:
            return depth > 0 ? std::ldexp(1.0f, std::ilogb(depth) - 23) : 0.0f;
    }
}

void vDrawDepths::_StoreDepth(int32_t x, int32_t y, uint32_t code) const {
    uint8_t* const texel = m_Depth.GetTexel(x, y);
    switch (m_Depth.m_Format) {
        case Format::D16:
            std::memcpy(texel, &code, 2);
            break;
        case Format::D24:
        case Format::D24_S8:
            std::memcpy(texel, &code, 3);
            break;
        default:
            std::memcpy(texel, &code, 4);
    }
}

bool vDrawDepths::_TestStencil(int32_t x, int32_t y, bool isFrontFace, bool isNear) const {
    const vDepthStencilState::Face& face = isFrontFace ? m_DepthStencil.m_Front : m_DepthStencil.m_Back;
    const uint8_t mask = m_DepthStencil.m_StencilMask;
    const uint8_t reference = m_DepthStencil.m_StencilReference;
    uint8_t& stored = m_Stencil[m_Depth.GetTexel(x, y) - m_Depth.m_Texels];
    const bool passes = _Compares(face.m_Comparison, reference & mask, stored & mask);
    const uint32_t operation = !passes ? face.m_Fail : !isNear ? face.m_DepthFail : face.m_Pass;
    const uint8_t changed = ChangeStencil(operation, stored, reference);
    stored = static_cast<uint8_t>((stored & ~mask) | (changed & mask));
    return passes;
}

bool vDrawDepths::Test(int32_t x, int32_t y, bool isFrontFace, const Depth& depth, double tolerance) const {
    if (m_Depth.m_Texels == nullptr) {
        return true;
    }
    const bool isNear =
        m_DepthComparison == vComparison::Always || !IsHidden(x, y, depth, [&] { return tolerance; });
    const bool isMarked = m_Stencil == nullptr || _TestStencil(x, y, isFrontFace, isNear);
    return isNear && isMarked;
}

float vDrawDepths::_GetStepToMiddle(int32_t x, int32_t y, uint32_t stored, const Depth& depth) const {
    if (m_Surfaces.m_Middles == nullptr || !m_Surfaces.GetMiddle(x, y).BelongsTo(stored, m_SurfaceAge)) {
        return 0;
    }
    const float step = m_Surfaces.GetMiddle(x, y).GetStep(depth.m_Slopes);
    return std::clamp(step, -depth.m_Stored, 1 - depth.m_Stored);
}

void vDrawDepths::WriteDepth(int32_t x, int32_t y, float depth, double place,
                             const vSurfaceTexel::Slopes& slopes) const {
    if (!m_WritesDepth) {
        return;
    }
    vSurfaceTexel* const surface = m_Surfaces.Get(x, y);
    uint32_t code = _ToCode(depth);
    if (MayLieOnSurfaces() && surface != nullptr) {
        code = std::min(code, _LoadDepth(m_Depth.GetTexel(x, y)));
    }
    _StoreDepth(x, y, code);
    if (IsSurface() && surface != nullptr) {
        *surface = {vSurfaceTexel::Shorten(code), m_SurfaceAge, vSurfaceTexel::ToPlace(place),
                    m_Rule == Rule::BackSurface, slopes};
    }
}

void vDrawDepths::WriteNearest(int32_t x, int32_t y, int32_t count, double place, double step,
                               const vSurfaceTexel::Slopes& slopes) const {
    for (int32_t i = 0; i < count; ++i) {
        const double here = place + step * i;
        const float depth = std::clamp(static_cast<float>(here), 0.0f, m_FarthestDepth);
        const uint32_t stored = _LoadDepth(m_Depth.GetTexel(x + i, y));
        const vSurfaceTexel* const surface = m_Surfaces.Get(x + i, y);
        if (_IsSurfaceSeen(surface, stored) ? vSurfaceTexel::ToPlace(here) < surface->m_Place
                                            : _Compares(m_DepthComparison, _ToCode(depth), stored)) {
            WriteDepth(x + i, y, depth, here, slopes);
        }
    }
}

// A line or point, as far as its rule asks.
bool vDrawDepths::_IsOnSurface(int32_t x, int32_t y, const Depth& depth, double tolerance) const {
    const vSurfaceTexel& surface = *m_Surfaces.Get(x, y);
    const auto isBehind = [&](float slopeBias) {
        return _GetDepthBehind(surface, depth, slopeBias) > tolerance;
    };
    if (_MayLieAtCap(surface) && _IsBesideCap(x, y, depth, tolerance)) {
        return true;
    }
    if (m_Rule == Rule::Edge) {
        return !isBehind(kUsualSlopeBias) &&
               (!isBehind(0) ||
                m_Surfaces.IsOnNext(x, y, depth.m_Place, depth.m_AcrossX, depth.m_AcrossY, tolerance));
    }
    return !isBehind(kUsualSlopeBias) ||
           (m_Curve && !isBehind(kOtherCorners * m_RoundSlopeBias) && _IsOnRoundFace(surface));
}

// The border covers some texels of the edge and not others, so that it would come and go while the view
// moves. What is seen beyond the edge decides for all.
bool vDrawDepths::_IsBesideCap(int32_t x, int32_t y, const Depth& depth, double tolerance) const {
    constexpr float kRounded = 1.0f / 32;
    const bool isAtCentre = std::fabs(depth.m_AcrossX) + std::fabs(depth.m_AcrossY) <= kRounded;
    const auto isSeen = [&](int32_t directionX, int32_t directionY) {
        const float across = depth.m_AcrossX * static_cast<float>(directionX) +
                             depth.m_AcrossY * static_cast<float>(directionY);
        if (!isAtCentre && across <= kRounded) {
            return false;
        }
        // To the first texel behind the edge's middle: further away, edges inside the border would be seen.
        const int32_t way = 1 + static_cast<int32_t>(across + kRounded);
        const int32_t wayX = directionX * way;
        const int32_t wayY = directionY * way;
        const vSurfaceTexel* const next = m_Surfaces.Find(x + wayX, y + wayY);
        Depth there = depth;
        there.m_AcrossX -= static_cast<float>(wayX);
        there.m_AcrossY -= static_cast<float>(wayY);
        return next != nullptr &&
               (next->m_Age != m_SurfaceAge || !(_GetDepthBehind(*next, there, 0) > tolerance));
    };
    return isSeen(-1, 0) || isSeen(1, 0) || isSeen(0, -1) || isSeen(0, 1);
}

// Curves have their corners on a face and cut the way between them, so that they lie behind the face where it
// is round. What lies behind a flat face does so at its ends, too.
bool vDrawDepths::_IsOnRoundFace(const vSurfaceTexel& surface) const {
    bool isRound = false;
    for (const Curve::End& end : m_Curve->m_Ends) {
        const vSurfaceTexel* const other = m_Surfaces.Find(end.m_X, end.m_Y);
        if (other == nullptr || other->m_Age != surface.m_Age) {
            continue;  // beside the picture or the part
        }
        const double behind = end.m_Depth - other->GetDepth(end.m_AcrossX, end.m_AcrossY);
        if (behind > kUsualSlopeBias * other->m_Slopes.GetLarger() + end.m_Tolerance) {
            return false;
        }
        isRound |= !other->m_Slopes.IsParallelTo(surface.m_Slopes, static_cast<float>(end.m_Tolerance));
    }
    return isRound;
}

bool vDrawDepths::_MayBeSeenAtMiddle(float x, float y, double nearest) const {
    const vSurfaceTexel* const surface = m_Surfaces.Find(GetNearest(x), GetNearest(y));
    return surface != nullptr && surface->m_Age == m_SurfaceAge &&
           nearest - vSurfaceTexel::ToDepth(surface->m_Place) <=
               std::max(kUsualSlopeBias, kOtherCorners * m_RoundSlopeBias) * surface->m_Slopes.GetLarger();
}

// A wide line or point has the depth of its middle in its whole width, and a round face bends away beside it.
// What lies on the face at its middle is seen there, too, unless something else rises from the plane that the
// face has at the middle.
bool vDrawDepths::_IsSeenAtMiddle(int32_t x, int32_t y, const Depth& depth, double tolerance) const {
    const int32_t wayX = GetNearest(depth.m_AcrossX);
    const int32_t wayY = GetNearest(depth.m_AcrossY);
    const vSurfaceTexel& surface = *m_Surfaces.Get(x, y);
    const vSurfaceTexel* const middle = m_Surfaces.Find(x + wayX, y + wayY);
    if (middle == nullptr || middle == &surface || middle->m_Age != surface.m_Age) {
        return false;
    }
    const double rise = middle->GetDepth(-wayX, -wayY) - vSurfaceTexel::ToDepth(surface.m_Place);
    const double most = m_RoundSlopeBias * surface.m_Slopes.GetLarger() + tolerance;
    if (rise > most) {
        return false;
    }
    Depth there = depth;
    there.m_AcrossX -= static_cast<float>(wayX);
    there.m_AcrossY -= static_cast<float>(wayY);
    // What hovers before the face doesn't lie on it.
    if (_GetDepthBehind(*middle, there, 0) <
        -2 * kUsualSlopeBias * middle->m_Slopes.GetLarger() - tolerance) {
        return false;
    }
    // At an outline a face bends away at once, and is so steep that what passes behind the part would count
    // as lying on it. Of an edge that is sunk a little, only some texels would lie on the faces beside it.
    const bool isAtOutline = rise < -most;
    return !((isAtOutline || m_Rule == Rule::Edge) && _GetDepthBehind(*middle, there, 0) > tolerance) &&
           _IsOnSurface(x + wayX, y + wayY, there, tolerance);
}

bool vDrawDepths::IsClear(int32_t x, int32_t y, int32_t count) const {
    const bool hasFloats = m_Depth.m_Format == Format::D32F;
    const bool isNearer = m_DepthComparison == vComparison::LessEqual ||
                          (m_DepthComparison == vComparison::Less && IsSurface());
    if (!isNearer || (!hasFloats && m_Depth.m_Format != Format::D24_S8)) {
        return false;
    }
    const uint8_t* const texels = m_Depth.GetTexel(x, y);
    uint32_t differences = 0;
    for (int32_t i = 0; i < count; ++i) {
        uint32_t stored;
        std::memcpy(&stored, texels + i * sizeof(stored), sizeof(stored));
        differences |= stored ^ m_ClearedDepth;
    }
    return (differences & (hasFloats ? 0xFFFFFFFF : 0xFFFFFF)) == 0;
}

void vDrawDepths::WriteDepths(const vDrawProgram::Texels& texels, uint32_t first) const {
    if (!m_WritesDepth) {
        return;
    }
    if (IsSurface() && m_Surfaces.m_First != nullptr && m_Depth.m_Format == Format::D24_S8) {
        _WriteSurfaces(texels, first);
        return;
    }
    const bool mayLieOnSurfaces = m_Shape != Shape::Face && m_Surfaces.m_First != nullptr;
    for (uint32_t i = first; i < texels.m_Count; ++i) {
        if (texels.m_IsDrawn[i] == 0) {
            continue;
        }
        if (mayLieOnSurfaces) {
            _WriteLineDepth(texels, i);
        } else {
            WriteDepth(texels.m_X[i], texels.m_Y[i], texels.m_Depths[i], texels.m_Places[i],
                       texels.m_Slopes[i]);
        }
    }
}

void vDrawDepths::_WriteLineDepth(const vDrawProgram::Texels& texels, uint32_t number) const {
    const int32_t x = texels.m_X[number];
    const int32_t y = texels.m_Y[number];
    const float acrossX = texels.m_AcrossX[number];
    const float acrossY = texels.m_AcrossY[number];
    const uint32_t stored = _LoadDepth(m_Depth.GetTexel(x, y));
    const uint32_t code = _ToCode(texels.m_Depths[number]);
    vSurfaceTexel& surface = *m_Surfaces.Get(x, y);
    const bool isPoint = m_Shape == Shape::Point;
    // A wide line may lie before a surface and have a greater depth beside its middle. Points take the place
    // of a line, so that those after them are compared with them.
    if (code >= stored && !(isPoint && surface.IsUnderLine(stored, m_SurfaceAge))) {
        return;
    }
    _StoreDepth(x, y, code);
    if (m_IsWide && m_Surfaces.m_Middles != nullptr) {
        m_Surfaces.GetMiddle(x, y) = {code, m_SurfaceAge, acrossX, acrossY};
    }
    if (isPoint || !(surface.BelongsTo(stored, m_SurfaceAge) || surface.IsUnderLine(stored, m_SurfaceAge))) {
        return;
    }
    // The surface that the line lies on stays known, for points.
    constexpr float kMostAbove = 0.5f;  // in texels, as the surface's slope has them
    const double place = texels.m_Places[number];
    if (std::fabs(surface.GetDepth(acrossX, acrossY) - place) <=
        kMostAbove * surface.m_Slopes.GetLarger() + vSurfaceTexel::GetUnseenWay(place, false)) {
        surface.PutUnderLine(code);
    }
}

// The same for what most texels are, in the usual format.
void vDrawDepths::_WriteSurfaces(const vDrawProgram::Texels& texels, uint32_t first) const {
    vDrawProgram::Texels::Each<uint32_t> codes;
    vDrawProgram::Texels::Each<uint32_t> places;
    const uint32_t end = texels.m_Count;
    KelRunWideLoop(
        [](const vDrawProgram::Texels* from, uint32_t begin, uint32_t last, uint32_t* toCodes,
           uint32_t* toPlaces) {
            for (uint32_t i = begin; i < last; ++i) {
                toCodes[i] = vSurfaceTexel::ToStored(Format::D24_S8, from->m_Depths[i]);
                toPlaces[i] = vSurfaceTexel::ToPlace(from->m_Places[i]);
            }
        },
        &texels, first, end, codes.data(), places.data());
    const vDrawTargets::Image depth = m_Depth;
    const vSurfaceTexels surfaces = m_Surfaces;
    const uint8_t age = m_SurfaceAge;
    const bool isBack = m_Rule == Rule::BackSurface;
    for (uint32_t i = first; i < end; ++i) {
        if (texels.m_IsDrawn[i] != 0) {
            std::memcpy(depth.GetTexel(texels.m_X[i], texels.m_Y[i]), &codes[i], 3);
            *surfaces.Get(texels.m_X[i], texels.m_Y[i]) = {vSurfaceTexel::Shorten(codes[i]), age, places[i],
                                                           isBack, texels.m_Slopes[i]};
        }
    }
}
