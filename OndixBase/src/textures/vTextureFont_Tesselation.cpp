// How texture fonts turn texts into quads.
#include <Arbor/l_KelVisuVIDBuffer.h>
#include <Arbor/l_KelVisuVIDDirectRenderer.h>
#include <OndixBase/vTextureFont.h>
#include <Trowel/KelChecks.h>
#include <Trowel/KelPool.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

namespace {

// 26.6 fixed point; places that it can't hold go to its ends.
int64_t ToFixedPoint(double pixels) {
    constexpr std::numeric_limits<int32_t> kLimits;
    // NaN has to be caught first, as clamp lets it through and the cast would be undefined. 1.5
    // pixels give 96. The value is held to 32 bits but returned in 64, which leaves room for
    // adding a pen offset.
    return std::isnan(pixels)
               ? 0
               : static_cast<int64_t>(std::clamp<double>(pixels * 64.0, kLimits.min(), kLimits.max()));
}

// Takes the states of one kind out of the list and gives them back to their pool. Calls `use` with each.
template <class Use>
void TakeStates(std::vector<KelVIDDrawState*>& states, KelVIDDrawState::Kind kind, Use&& use) {
    std::erase_if(states, [&](KelVIDDrawState* state) {
        if (state == nullptr || state->m_Kind != kind) {
            return false;
        }
        // The state is read before its release, since it belongs to the pool afterwards. Null
        // entries stay in the list.
        use(*state);
        KelPoolRelease(state);
        return true;
    });
}

// Where the corners of a text's quads go.
class VIDPlacement {
public:
    VIDPlacement(const KelVIDTransformation& transformation, const KelVIDRendererMatrices& matrices)
        : m_Transformation(transformation) {
        double values[16];
        matrices.m_Matrix.GetMatrix(values);
        m_Renderer = ONK::vTMatrix44<double>(values);
        transformation.m_Matrix.GetMatrix(values);
        m_Matrix = ONK::vTMatrix44<double>(values);
    }

    std::array<float, 3> Apply(double x, double y) const {
        ONK::vTVec3<double> place;
        // A plain translation needs no matrix products. With x 10, y 5, a translation of 100 and
        // 20, and 0 and 600 in m_Renderer[12] and m_Renderer[13], the place is 110, 575. Otherwise
        // the text's own matrix applies first and the renderer's second.
        if (m_Transformation.m_IsTranslation) {
            // The renderer's origin is at the top.
            place = {x + m_Transformation.m_X + m_Renderer[12], m_Renderer[13] - (y + m_Transformation.m_Y),
                     0.0};
        } else {
            place = m_Renderer.TransformPoint(m_Matrix.TransformPoint({x, y, 0.0}));
        }
        return {static_cast<float>(place.x), static_cast<float>(place.y), static_cast<float>(place.z)};
    }

private:
    const KelVIDTransformation& m_Transformation;
    ONK::vTMatrix44<double> m_Renderer;
    ONK::vTMatrix44<double> m_Matrix;
};

}  // namespace

// Two opposite corners are enough for an upright rectangle. From the ends (0, 0) and (8, 10),
// GetCorners makes (0, 10), (0, 0), (8, 10) and (8, 0).
struct vTextureFont::Quad {
    struct Corner {
        double m_X;
        double m_Y;
        float m_U;
        float m_V;
    };

    // The first belongs to the glyph's lower left pixel, the second to its upper right one.
    std::array<Corner, 2> m_Ends;

    // In the order of a triangle strip.
    std::array<Corner, 4> GetCorners() const {
        const auto& [low, high] = m_Ends;
        return {{{low.m_X, high.m_Y, low.m_U, high.m_V}, low, high, {high.m_X, low.m_Y, high.m_U, low.m_V}}};
    }
};

// Widens a span of subpixels to whole pixels, n to a pixel, and tells how far the texture
// coordinates must move with it. With n 3, start 7 and length 5, before is 1 and after is 0; both
// are below 2, so each side gets one more pixel. That gives start 1, length 4 and corrections of
// -4 and 3 times scale: 4 + 5 + 3 subpixels fill the 4 pixels.
void vTextureFont::SnapSubpixelQuadToPixels(int n, int& start, int& length, float scale,
                                            float& startCorrection, float& endCorrection) {
    const int firstPixel = start / n;
    int before = start - firstPixel * n;
    const int end = length + before;
    start = firstPixel;
    length = (n - 1 + end) / n;
    int after = length * n - end;
    // A negative start divides towards zero: -4 with n 3 gives firstPixel -1 and before -1. This
    // step then makes start -2 and before 2.
    if (before < 2) {
        --start;
        ++length;
        before += n;
    }
    if (after < 2) {
        ++length;
        after += n;
    }
    startCorrection = static_cast<float>(-before) * scale;
    endCorrection = static_cast<float>(after) * scale;
}

// Has to succeed before _VisitQuads, which uses the face and the glyph records unchecked. Pen
// points may be left out; otherwise each character needs one. The tests of the arguments come
// first, as CacheString may renew the atlas.
bool vTextureFont::_CanTesselate(const KelUnicodeString& text, std::span<const PenPoint> penPoints) {
    const auto length = static_cast<size_t>(text.GetLengthInChar());
    return m_Face != nullptr && (penPoints.empty() || penPoints.size() >= length) &&
           (Cached(text) || SUCCEEDED(CacheString(text)));
}

vTextureFont::Quad vTextureFont::_ComputeQuad(const Image& image, int64_t penX, int64_t penY,
                                              bool flip) const {
    // The shift rounds down: 96 gives 1, -32 gives -1. With the pen at 0, a top bearing of 10 and
    // a height of 13, the glyph reaches from -3 to 10, or from -10 to 3 when flipped.
    int x = static_cast<int>(penX >> 6) + image.m_LeftBearing;
    int width = static_cast<int>(image.m_Width);
    int height = static_cast<int>(image.m_Height);
    // The glyph's lower end, or its upper one when flipped.
    int y = static_cast<int>(penY >> 6) + (flip ? -image.m_TopBearing : image.m_TopBearing - height);

    float left = 0.0f;
    float right = 0.0f;
    float before = 0.0f;
    float after = 0.0f;
    // This turns x and width from subpixels into pixels, while the corrections come out as
    // fractions of the atlas.
    if (const int n = m_Face->GetHorizontalSubpixels(); m_Face->GetSubpixel() && n > 1) {
        SnapSubpixelQuadToPixels(n, x, width, 1.0f / m_Atlas->Width(), left, right);
    }
    if (const int n = m_Face->GetVerticalSubpixels(); m_Face->GetSubpixel() && n > 1) {
        SnapSubpixelQuadToPixels(n, y, height, 1.0f / m_Atlas->Height(), before, after);
    }
    const auto& [u0, v0, u1, v1] = image.m_UV;
    Quad::Corner low = {double(x), double(y), u0 + left, v0 + before};
    Quad::Corner high = {double(x + width), double(y + height), u1 + right, v1 + after};
    // low stays the glyph's lower end, which now has the greater y. The margins change ends and
    // signs: with before at -4/256 and after at 3/256, low gets v0 - 3/256 and high gets v1 +
    // 4/256.
    if (flip) {
        std::swap(low.m_Y, high.m_Y);
        low.m_V = v0 - after;
        high.m_V = v1 - before;
    }
    return {{low, high}};
}

// Calls visit with the quad of one character after another until it returns false. Without pen
// points, a pen lays the text out.
template <class Visitor>
void vTextureFont::_VisitQuads(const KelUnicodeString& text, float x, float y,
                               std::span<const PenPoint> penPoints, bool flip, Visitor&& visit) {
    // The origin is scaled to subpixels like the pen: 2.5 pixels of 3 subpixels each are 7.5, or
    // 480 in fixed point.
    const int64_t originX = ToFixedPoint(double{x} * m_Face->GetHorizontalSubpixels());
    const int64_t originY = ToFixedPoint(double{y} * m_Face->GetVerticalSubpixels());
    KelFreeTypePen pen(m_Face, text);
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        PenPoint point;
        if (penPoints.empty()) {
            pen.Next(0);
            point = {pen.X(), pen.Y()};
        } else {
            point = penPoints[i];
        }
        const Image* const image = FindImage(text[i].ConvertToUC2Bytes());
        if (!visit(_ComputeQuad(*image, originX + point.x, originY + point.y, flip))) {
            return;
        }
    }
}

void vTextureFont::ComputeVertexAttributes(const KelUnicodeString& text, std::vector<float>& positions,
                                           std::vector<float>& uvs, std::vector<uint32_t>& indices) {
    positions.clear();
    uvs.clear();
    indices.clear();
    const auto length = static_cast<size_t>(text.GetLengthInChar());
    positions.reserve(12 * length);
    uvs.reserve(12 * length);
    indices.reserve(6 * length);
    TesselateStringWithStripsInBuffer(text, 0.0f, 0.0f, {}, false, positions, uvs, indices);
}

void vTextureFont::TesselateStringWithStripsInBuffer(const KelUnicodeString& text, float x, float y,
                                                     std::span<const PenPoint> penPoints, bool flip,
                                                     std::vector<float>& positions, std::vector<float>& uvs,
                                                     std::vector<uint32_t>& indices) {
    if (!_CanTesselate(text, penPoints)) {
        return;
    }
    // Indices count from this text's first vertex, whatever the vectors held before.
    uint32_t first = 0;
    _VisitQuads(text, x, y, penPoints, flip, [&](const Quad& quad) {
        for (const Quad::Corner& corner : quad.GetCorners()) {
            positions.insert(positions.end(),
                             {static_cast<float>(corner.m_X), static_cast<float>(corner.m_Y), 0.0f});
            uvs.insert(uvs.end(), {corner.m_U, corner.m_V, 0.0f});
        }
        // Both triangles of a quad turn the same way: 0, 1, 2 and 3, 2, 1 for the first quad, then
        // 4, 5, 6 and 7, 6, 5.
        indices.insert(indices.end(), {first, first + 1, first + 2, first + 3, first + 2, first + 1});
        first += 4;
        return true;
    });
}

void vTextureFont::TesselateStringWithStripsInBuffer(const KelUnicodeString& text, float x, float y,
                                                     std::span<const PenPoint> penPoints, bool flip,
                                                     std::vector<KelVIDDrawState*>& drawStates,
                                                     l_KelVisuVIDBuffer& buffer,
                                                     const KelVIDTransformation& transformation,
                                                     const KelVIDRendererMatrices& matrices) {
    if (!_CanTesselate(text, penPoints)) {
        return;
    }
    // A text that is refused above leaves the list as it was. The color is set before the first
    // vertex is added.
    TakeStates(drawStates, KelVIDDrawState::eColor,
               [&](const KelVIDDrawState& state) { buffer.m_CurrentColor = state.m_Color; });
    if (l_KelVisuVIDDirectRenderer::GetVIDDirectRendererVersion() == 2) {
        TakeStates(drawStates, KelVIDDrawState::eThirdTexCoord,
                   [&](const KelVIDDrawState& state) { buffer.m_CurrentThirdTexCoord = state.m_Value; });
    }

    const VIDPlacement placement(transformation, matrices);
    _VisitQuads(text, x, y, penPoints, flip, [&](const Quad& quad) {
        // Four corners and two joints. A fuller buffer would stop the program when it is sent.
        if (buffer._nbVertices + 6 > static_cast<uint32_t>(l_KelVisuVIDBuffer::GetBufferSize())) {
            Check_TRUE_Failed__("TestOptimizedDimension(i_data._nbVertices)");
            return false;
        }
        const auto corners = quad.GetCorners();
        const auto addCorner = [&](const Quad::Corner& corner) {
            buffer.AddVertex(placement.Apply(corner.m_X, corner.m_Y), corner.m_U, corner.m_V);
        };
        // After a first quad at 0 to 3, the joints take 4 and 5 and the next quad starts at 6.
        // Their even number keeps its triangles turning the same way. corners[0] goes in twice,
        // here as a joint and below as a corner.
        if (const auto& primitives = buffer.m_Primitives;
            !primitives.empty() && primitives.back().m_Type == l_KelVisuVIDBuffer::eTriangleStrip &&
            primitives.back().m_CanGoOn && primitives.back().m_Count > 0) {
            // Triangles without area join the quads to one strip.
            buffer.RepeatVertex();
            addCorner(corners[0]);
        } else {
            buffer.BeginPrimitive(l_KelVisuVIDBuffer::eTriangleStrip, true);
        }
        std::for_each(corners.begin(), corners.end(), addCorner);
        return true;
    });
}
