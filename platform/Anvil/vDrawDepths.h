#pragma once
#include <Anvil/vDrawMesh.h>
#include <Anvil/vDrawProgram.h>
#include <Anvil/vDrawTargets.h>
#include <Anvil/vRenderStates.h>
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vSurfaceTexel.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <optional>

// Which texels of one draw are seen: depth and stencil tests, and the depths that they leave. Each tile has a
// copy of its own, which knows the surfaces there and the line that is drawn.
class vDrawDepths {
public:
    // By how much of their slope faces are usually pushed back.
    static constexpr float kUsualSlopeBias = 1.1f;

    // What a draw's texels are compared with.
    enum class Rule : uint8_t {
        Stored,  // the depth in the texture, as the state says
        // Where the surface in the texture lies. Of surfaces in one plane the later one is seen,
        Surface,
        BackSurface,  // but for this, which is a cap or pushed back further than others,
        BareSurface,  // and this, which isn't pushed back by its slope, and so lies over those that are.
        // The same for what isn't a surface, but may lie on one
        Glass,        // exactly, but for rounding
        Edge,         // exactly, be it on that of a texel beside
        NearSurface,  // up to the distance that surfaces are pushed back: all else
    };

    // What a draw has. A point has one depth, but reaches where the face that it lies on is nearer or
    // farther: there the lines on that face don't hide it.
    enum class Shape : uint8_t { Face, Line, Point };

    struct Depth {
        float m_Stored = 0;    // as the texture gets it
        double m_Place = 0;    // where the texel lies, or is pulled forward to
        double m_Nearest = 0;  // nothing in a plane with the texel can lie behind this
        // Of a line or point: from the texel's centre to where it passes, in texels
        float m_AcrossX = 0;
        float m_AcrossY = 0;
        vSurfaceTexel::Slopes m_Slopes;    // of a surface
        bool m_MayBeSeenAtMiddle = false;  // a wide line or point, on the surface there
    };

    // A wide line that may lie on a round face.
    struct Curve {
        struct End {
            int32_t m_X;  // texel
            int32_t m_Y;
            double m_AcrossX;  // from its centre, in texels
            double m_AcrossY;
            double m_Depth;
            double m_Tolerance;
        };
        std::array<End, 2> m_Ends;
    };

    vDrawDepths() = default;
    // samples: as vSoftwareDevice::Output has it
    vDrawDepths(const vDrawTargets& targets, const vSoftwareDevice::Draw& draw, const vDrawMesh& mesh,
                int32_t samples);
    vDrawDepths(const vDrawDepths& ofDraw, const vSurfaceTexels& surfaces) : vDrawDepths(ofDraw) {
        m_Surfaces = surfaces;
    }

    // Opaque faces that aren't pulled forward. Most are pushed back, so that lines on them are seen.
    static bool DrawsSurface(const vSoftwareDevice::Draw& draw);

    // Wide lines that may lie on round faces.
    bool HasCurves() const { return m_Shape == Shape::Line && m_RoundSlopeBias > 0; }
    void SetCurve(const Curve& curve) { m_Curve = curve; }
    // Of the line that is drawn, from one texel to the next. A scaled depth of a line in its place is that of
    // up to half a texel further. isParallel: the view
    void SetLineSlope(double slope, bool isParallel) {
        m_LineBias = m_HasScaledDepths ? slope / 2 : 0;
        m_IsParallel = isParallel;
    }
    Rule GetRule() const { return m_Rule; }
    bool IsPushedSurface() const { return m_Rule == Rule::Surface || m_Rule == Rule::BackSurface; }
    bool IsSurface() const { return IsPushedSurface() || m_Rule == Rule::BareSurface; }
    bool MayLieOnSurfaces() const { return m_Rule != Rule::Stored && !IsSurface(); }
    // Texels are compared with the surfaces in others, too, which must have been drawn before.
    bool LooksAround() const { return m_Rule == Rule::Edge || m_IsWide; }

    // Size of the smallest step between depths near `depth`.
    float GetDepthStep(float depth) const;
    // That a surface may have: beyond it, its texel would look cleared.
    float GetFarthestDepth() const { return m_FarthestDepth; }

    // Whether texels are tested before the program runs for them, or after it; neither where all are drawn.
    bool IsTestedFirst() const { return m_DepthComparison != vComparison::Always && !m_IsTestedLast; }
    bool IsTestedLast() const { return m_IsTestedLast; }
    // For speed alone: whether nothing was drawn in a row of texels, so that all of a face there is seen,
    // whether a face lies behind even the place that the surface in a texel was pushed back to, and whether
    // it lies before that surface or in one place with it.
    bool IsClear(int32_t x, int32_t y, int32_t count) const;
    bool IsFarBehind(int32_t x, int32_t y, double nearest) const {
        const uint32_t stored = _LoadDepth(m_Depth.GetTexel(x, y));
        const double behind = nearest - _ToDepth(stored);
        const vSurfaceTexel* const surface = m_Surfaces.Get(x, y);
        return behind > 0 && _IsSurfaceSeen(surface, stored) &&
               (m_Rule == Rule::BareSurface || !surface->m_Slopes.IsBare());
    }
    bool IsBefore(int32_t x, int32_t y, double place) const {
        const uint32_t stored = _LoadDepth(m_Depth.GetTexel(x, y));
        const vSurfaceTexel* const surface = m_Surfaces.Get(x, y);
        return m_Rule != Rule::BackSurface && _IsSurfaceSeen(surface, stored) &&
               (m_Rule == Rule::BareSurface || !surface->m_Slopes.IsBare()) &&
               vSurfaceTexel::ToPlace(place) <= surface->m_Place;
    }
    // Where nothing is known of a surface, depths are compared as they are stored. There the later one of
    // lines in one place is seen, and a point on a line goes by the surface under that. All else goes by the
    // surface in the texel (_IsBehind). A line or point that lies behind it is still seen
    // - on its plane, where it passes beside the texel's centre: any (_IsOnSurface);
    // - on the surface in the next texel: edges (vSurfaceTexels::IsOnNext);
    // - along the border of a cap that covers some of its texels: edges in parallel views (_IsBesideCap);
    // - between two corners on a round face: wide lines that aren't edges (_IsOnRoundFace);
    // - where its middle is seen: all that is wide (_IsSeenAtMiddle).
    // getTolerance(): how far rounding may have moved the texel's depth.
    template <class GetTolerance>
    [[gnu::always_inline]] bool IsHidden(int32_t x, int32_t y, const Depth& depth,
                                         const GetTolerance& getTolerance) const {
        const uint32_t stored = _LoadDepth(m_Depth.GetTexel(x, y));
        const vSurfaceTexel* const surface = m_Surfaces.Get(x, y);
        if (!_IsSurfaceSeen(surface, stored)) {
            const bool mayLieUnderLine = m_Rule == Rule::Glass && stored != m_ClearedDepth;
            const float step = mayLieUnderLine ? _GetStepToMiddle(x, y, stored, depth) : 0;
            if (_Compares(m_DepthComparison, _ToCode(depth.m_Stored + step), stored)) {
                return false;
            }
            if (_IsPointOverLine(surface, stored)) [[unlikely]] {
                return _IsBehind(x, y, stored, depth, getTolerance);
            }
            // Of lines in one place the later one is seen, however their depths were rounded.
            const double place = _ToDepth(stored) + m_LineBias;
            return !m_MayLieOnLines || depth.m_Nearest > place || depth.m_Place - place > getTolerance();
        }
        return (!depth.m_MayBeSeenAtMiddle &&
                _IsFarBehind(*surface, depth.m_Nearest - _ToDepth(stored),
                             std::fabs(depth.m_AcrossX) + std::fabs(depth.m_AcrossY)) &&
                !_MayLieAtCap(*surface)) ||
               _IsBehind(x, y, stored, depth, getTolerance);
    }
    // For speed alone: whether a wide line or point may lie on the surface at its middle, which is given in
    // texels from the centre of the first one of all.
    bool MayBeSeenAtMiddle(float x, float y, double nearest) const {
        return m_IsWide && _MayBeSeenAtMiddle(x, y, nearest);
    }
    bool IsWide() const { return m_IsWide; }
    bool WritesNothing() const { return !m_WritesDepth && m_Stencil == nullptr; }
    // Depth and stencil, for texels that are tested last. tolerance: of the depth
    bool Test(int32_t x, int32_t y, bool isFrontFace, const Depth& depth, double tolerance) const;
    // Of the group's texels that are drawn, from the first one on.
    void WriteDepths(const vDrawProgram::Texels& texels, uint32_t first) const;
    bool WritesDepth() const { return m_WritesDepth; }
    void WriteDepth(int32_t x, int32_t y, float depth, double place,
                    const vSurfaceTexel::Slopes& slopes) const;
    // Whether nothing is asked of faces but where the nearest ones lie, as in shadow maps.
    bool FindsNearest() const { return m_Rule == Rule::BareSurface && m_WritesDepth && !m_IsTestedLast; }
    // Of a face, for texels side by side: writes those that aren't hidden. step: from one to the next
    void WriteNearest(int32_t x, int32_t y, int32_t count, double place, double step,
                      const vSurfaceTexel::Slopes& slopes) const;

private:
    void _ChooseRule(const vSoftwareDevice::Draw& draw, const vDrawMesh& mesh, int32_t samples,
                     bool areTexelsMoved);
    static bool _Compares(uint32_t comparison, uint32_t value, uint32_t stored);

    // Whether texels are compared with the surface rather than with the depth in the texture.
    bool _IsSurfaceSeen(const vSurfaceTexel* surface, uint32_t stored) const {
        return m_Rule != Rule::Stored && surface != nullptr && stored != m_ClearedDepth &&
               surface->BelongsTo(stored, m_SurfaceAge);
    }
    // behind: the depth in the texture. Of wide lines and points the middle counts, `across` texels away,
    // where the surface may lie further behind.
    static bool _IsFarBehind(const vSurfaceTexel& surface, double behind, float across) {
        constexpr float kRounded = 1.02f;
        return behind > 0 && !surface.m_Slopes.IsBare() &&
               (across == 0 || behind > kRounded * surface.m_Slopes.GetLarger() * across);
    }
    // Whether a point is drawn where a line lies on a surface.
    bool _IsPointOverLine(const vSurfaceTexel* surface, uint32_t stored) const {
        return m_Shape == Shape::Point && surface != nullptr && surface->IsUnderLine(stored, m_SurfaceAge);
    }
    // By how much the depth of a face changes up to the middle of the line or point in the texel.
    float _GetStepToMiddle(int32_t x, int32_t y, uint32_t stored, const Depth& depth) const;
    template <class GetTolerance>
    bool _IsBehind(int32_t x, int32_t y, uint32_t stored, const Depth& depth,
                   const GetTolerance& getTolerance) const;
    static double _GetDepthBehind(const vSurfaceTexel& surface, const Depth& depth, float slopeBias);
    bool _IsOnSurface(int32_t x, int32_t y, const Depth& depth, double tolerance) const;
    // Where a parallel view looks straight at a section, the cut faces are seen from their side, and their
    // edges below run along the border of the cap. In a perspective they lead away from it.
    bool _MayLieAtCap(const vSurfaceTexel& surface) const {
        return m_Rule == Rule::Edge && m_IsParallel && surface.m_IsBack &&
               surface.m_Slopes.GetLarger() <=
                   vSurfaceTexel::GetUnseenWay(vSurfaceTexel::ToDepth(surface.m_Place), true);
    }
    bool _IsBesideCap(int32_t x, int32_t y, const Depth& depth, double tolerance) const;
    bool _IsOnRoundFace(const vSurfaceTexel& surface) const;
    bool _MayBeSeenAtMiddle(float x, float y, double nearest) const;
    bool _IsSeenAtMiddle(int32_t x, int32_t y, const Depth& depth, double tolerance) const;
    double _ToDepth(uint32_t stored) const {
        return m_StoredStep != 0 ? stored * m_StoredStep : std::bit_cast<float>(stored);
    }
    // Depths are compared as they are stored, so that equal ones stay equal.
    uint32_t _ToCode(float depth) const { return vSurfaceTexel::ToStored(m_Depth.m_Format, depth); }
    uint32_t _LoadDepth(const uint8_t* texel) const;
    void _StoreDepth(int32_t x, int32_t y, uint32_t code) const;
    void _WriteSurfaces(const vDrawProgram::Texels& texels, uint32_t first) const;
    void _WriteLineDepth(const vDrawProgram::Texels& texels, uint32_t number) const;
    bool _TestStencil(int32_t x, int32_t y, bool isFrontFace, bool isNear) const;

    vDrawTargets::Image m_Depth;
    vSurfaceTexels m_Surfaces;
    std::optional<Curve> m_Curve;
    double m_LineBias = 0;
    float m_RoundSlopeBias = 0;  // by how much of its slope a round face may lie before lines and points
    bool m_IsWide = false;       // lines and points also cover texels beside those where they pass
    bool m_IsParallel = false;   // the view, where a line is drawn
    bool m_HasScaledDepths = false;
    bool m_MayLieOnLines = false;  // and is seen on those that were drawn before in the same place
    uint32_t m_DepthComparison = vComparison::Always;
    Rule m_Rule = Rule::Stored;
    Shape m_Shape = Shape::Face;
    double m_StoredStep = 0;  // of the texture's depths; 0: they are floats
    uint32_t m_ClearedDepth = 0;
    float m_FarthestDepth = 1;
    uint8_t m_SurfaceAge = 0;
    bool m_IsTestedLast = false;
    bool m_WritesDepth = false;
    uint8_t* m_Stencil = nullptr;  // of the first texel; null: no stencil test
    vDepthStencilState::Desc m_DepthStencil;
};

inline bool vDrawDepths::_Compares(uint32_t comparison, uint32_t value, uint32_t stored) {
    switch (comparison) {
        case vComparison::Never:
            return false;
        case vComparison::Equal:
            return value == stored;
        case vComparison::NotEqual:
            return value != stored;
        case vComparison::Less:
            return value < stored;
        case vComparison::LessEqual:
            return value <= stored;
        case vComparison::Greater:
            return value > stored;
        case vComparison::GreaterEqual:
            return value >= stored;
        default:
            return true;
    }
}

template <class GetTolerance>
[[gnu::noinline]] bool vDrawDepths::_IsBehind(int32_t x, int32_t y, uint32_t stored, const Depth& depth,
                                              const GetTolerance& getTolerance) const {
    const vSurfaceTexel& surface = *m_Surfaces.Get(x, y);
    const bool isBare = surface.m_Slopes.IsBare();
    // Asked for with Less: what lies on the surface isn't seen.
    const bool isStrict = m_Rule == Rule::NearSurface && m_DepthComparison == vComparison::Less;
    if (isBare && (isStrict || (IsPushedSurface() && !depth.m_Slopes.IsBare()))) {
        return !_Compares(m_DepthComparison, _ToCode(depth.m_Stored), stored);
    }
    // What may lie on the surface is seen there.
    if (!IsSurface() || (m_Rule == Rule::BareSurface && !isBare)) {
        const bool isNear = m_Rule == Rule::NearSurface || m_Rule == Rule::BareSurface;
        const double behind = _GetDepthBehind(surface, depth, isNear ? kUsualSlopeBias : 0);
        if (!(behind > 0)) {
            return false;
        }
        // The shapes of flat drawings, which have no offset, may lie closer behind each other.
        const double unseen = isBare ? 0 : vSurfaceTexel::GetUnseenWay(depth.m_Place, true);
        const double tolerance = getTolerance() + unseen;
        if (!(behind > tolerance)) {
            return false;
        }
        return m_Shape == Shape::Face || !(_IsOnSurface(x, y, depth, tolerance) ||
                                           (m_IsWide && _IsSeenAtMiddle(x, y, depth, tolerance)));
    }
    // Where faces meet that aren't parallel, the order doesn't matter.
    const bool isBehind = vSurfaceTexel::ToPlace(depth.m_Place) > surface.m_Place;
    if (!isBehind && m_Rule != Rule::BackSurface) {
        return false;
    }
    const double tolerance = getTolerance();
    const bool isInPlane = vSurfaceTexel::ToPlace(depth.m_Place - tolerance) <= surface.m_Place &&
                           vSurfaceTexel::ToPlace(depth.m_Place + tolerance) >= surface.m_Place &&
                           surface.m_Slopes.IsParallelTo(depth.m_Slopes, static_cast<float>(tolerance));
    return isInPlane ? m_Rule == Rule::BackSurface && !surface.m_IsBack : isBehind;
}

// By how much more than it may, something lies behind the surface that it should lie on. A line is compared
// with the surface's plane where it passes itself. slopeBias: unless 0, it may lie behind the texel by so
// much of the surface's slope, as surfaces are pushed back, for where they end the plane tells nothing.
inline double vDrawDepths::_GetDepthBehind(const vSurfaceTexel& surface, const Depth& depth,
                                           float slopeBias) {
    constexpr float kRoundedShare = 0.01f;
    const float slopeX = surface.m_Slopes.GetX();
    const float slopeY = surface.m_Slopes.GetY();
    const float slope = surface.m_Slopes.GetLarger();
    const float wayX = slopeX * depth.m_AcrossX;
    const float wayY = slopeY * depth.m_AcrossY;
    const float onPlane = wayX + wayY + (std::fabs(wayX) + std::fabs(wayY) + slope) * kRoundedShare;
    const float most = slopeBias > 0 ? std::max(onPlane, slope * slopeBias) : onPlane;
    return depth.m_Place - vSurfaceTexel::ToDepth(surface.m_Place) - most;
}

inline uint32_t vDrawDepths::_LoadDepth(const uint8_t* texel) const {
    uint32_t code = 0;
    switch (m_Depth.m_Format) {
        case vTextureFormat::D16:
            std::memcpy(&code, texel, 2);
            return code;
        case vTextureFormat::D24:
            std::memcpy(&code, texel, 3);
            return code;
        case vTextureFormat::D24_S8:
            std::memcpy(&code, texel, 4);
            return code & 0xFFFFFF;
        default:
            std::memcpy(&code, texel, 4);
            return code;
    }
}
