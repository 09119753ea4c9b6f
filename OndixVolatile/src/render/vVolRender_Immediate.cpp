// Points, lines and polygons that the host hands over as plain coordinates.
#include <Arbor/KelColorMap.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Kiln/vDisplayList.h>

#include <algorithm>
#include <bit>

#include "engine/vNEDefaultResources.h"
#include "render/vVolInfiniteLine.h"
#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "vNEScope.h"

namespace {

enum LineKind : int { eSegments = 0, eStrip = 1, eLoop = 2 };

// A loop is drawn as a strip that comes back to its start: the callers count one vertex more and
// wrap the index to the first point.
vGeometryTopology::Type GetLineTopology(int kind) {
    switch (kind) {
        case eSegments:
            return vGeometryTopology::LineList;
        case eStrip:
        case eLoop:
            return vGeometryTopology::LineStrip;
        default:
            return vGeometryTopology::TriangleList;
    }
}

// Passed by the host as plain numbers. A mode without a name here, such as 1, fills the polygon
// with the current colour and blending.
enum PolygonMode : int {
    eOutline = 0,
    eHalfTransparent = 2,
    eInvisible = 3,
    eBlanking = 4,  // hides what lies below
    eBlended = 5,
    eBlendedFlag26 = 6,
};

// Symbols of two colours: one marker over another.
struct OutlinedSymbol {
    int m_Symbol;
    // Drawn first, in red.
    KelSymbolType m_Outline;
    // Drawn second, over the outline, in the current colour.
    KelSymbolType m_Inside;
    // Used for both markers; 0 is also what symbols outside the table are drawn with.
    float m_Size;
};
constexpr OutlinedSymbol kOutlinedSymbols[] = {
    {33, KelSymbolType(17), KelSymbolType(18), 15},
    {34, KelSymbolType(19), KelSymbolType(20), 15},
    {35, KelSymbolType(21), KelSymbolType(22), 15},
    {36, KelSymbolType(3), KelSymbolType(16), 0},
};

// Numbers of the points, three a triangle. The host counts points from 1; primitives with a point that
// doesn't exist are left out.
std::vector<uint32_t> Triangulate(int pointCount, int primitiveCount, const int* types, const int* lengths,
                                  const int* indices) {
    constexpr vVolIndexRule kFromOne = {false, 0xFFFFFFFF};
    std::vector<uint32_t> corners;
    for (int i = 0; i < primitiveCount; ++i) {
        const int* const first = indices;
        // A negative length counts as 0, so the walk through the indices never goes backwards.
        const auto length = static_cast<size_t>(std::max(lengths[i], 0));
        // Moves on before the check, so that a primitive which is left out still uses up its
        // indices and the next one starts at the right place.
        indices += length;
        // _Draw2DTriangles reads the coordinates by these numbers without a check of its own, so
        // this is what keeps it inside the points. With 4 points, the indices 1 to 4 pass while 0
        // and 5 don't.
        if (!std::all_of(first, indices, [=](int index) { return index >= 1 && index <= pointCount; })) {
            continue;
        }
        const size_t start = corners.size();
        // A type other than these three adds no corners.
        switch (types[i]) {
            case vGeometryTopology::TriangleList:
                // An incomplete triangle would take its corners from the next primitive.
                corners.resize(start + length / 3 * 3);
                // Of 7 indices 6 are copied, two triangles; the seventh is dropped.
                vVolCopyIndices(first, length / 3 * 3, kFromOne, corners.data() + start);
                break;
            case vGeometryTopology::TriangleStrip:
                corners.resize(start + vVolGetTriangleIndexCount(length));
                vVolTriangulateStrip(first, length, kFromOne, corners.data() + start);
                break;
            case vGeometryTopology::TriangleFan:
                corners.resize(start + vVolGetTriangleIndexCount(length));
                vVolTriangulateFan(first, length, kFromOne, corners.data() + start);
                break;
        }
    }
    return corners;
}

// Writes the points of a strip; as segments, those between two of them twice.
template <class SetPoint>
void WriteStrip(vVolVertexCursor& cursor, uint32_t vertexCount, bool isSplit, const SetPoint& setPoint) {
    for (uint32_t i = 0; i < vertexCount; ++i) {
        // The inner points end one segment and begin the next. Four points give 0, 1, 1, 2, 2, 3:
        // six vertices, which is the 2 * 4 - 2 that the callers open the draw for. Change both
        // together, or the draw gets too many or too few vertices.
        const bool isShared = isSplit && i > 0 && i + 1 < vertexCount;
        for (int copy = 0; copy < (isShared ? 2 : 1); ++copy) {
            setPoint(i);
            cursor.Next();
        }
    }
}

}  // namespace

// --- Depth and order in 2D ---

float vVolRender::_Next2DDepth() {
    // Without depth in 2D, draws share one depth, no count is kept and the order of drawing
    // decides.
    if (!_Has2DDepth()) {
        return m_2DDepth;
    }
    // Around zero, units in the last place are far too small to tell depths apart, so a fixed step
    // is used there: with a count of 2 the depth is 8e-6.
    constexpr float kStepAtZero = 4e-6f;
    constexpr uint32_t kStep = 128;  // units in the last place
    // Counted for each layer by itself, so draws in one layer don't use up the steps of another.
    // It is a reference: the increment below is kept for the next call.
    uint32_t& drawCount = m_LayerDrawCounts[m_LayerKey];
    float depth = static_cast<float>(drawCount) * kStepAtZero;
    if (m_2DDepth != 0) {
        const auto bits = std::bit_cast<uint32_t>(m_2DDepth);
        // Stepping the bits of a float scales the step with its size. Bits of a negative number
        // grow away from zero, so they are lowered to make the depth rise too. After one draw, 1
        // becomes about 1.0000153 and -1 about -0.9999924.
        depth = std::bit_cast<float>(m_2DDepth < 0 ? bits - kStep * drawCount : bits + kStep * drawCount);
    }
    // Depths rise until they would reach the reference. From then on the draws of the layer share
    // the reference itself and the count stands still.
    if (m_2DDepthReference > depth) {
        ++drawCount;
        return depth;
    }
    return m_2DDepthReference;
}

void vVolRender::_AdvanceLayeredDraws() {
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    // Without depth in 2D this does nothing. Blended draws call it on both sides, so a new early
    // return between the two calls would leave out the second.
    if (_Has2DDepth() && batcher) {
        batcher->m_Sort.Advance();
    }
}

// --- Markers ---

bool vVolRender::_OpenMarkers(int count, KelSymbolType symbol, float size, vVolVertexCursor& cursor) {
    // A count of zero or less is turned away here, before it is converted to an unsigned number.
    if (!vNEDefaultResources::GetInstance() || !m_MaterialPool || !m_Tracker || count <= 0) {
        return false;
    }
    const auto type = static_cast<uint32_t>(symbol);
    // Type and size go into the marker material, so it is marked only when one of them changes; a
    // row of equal markers causes no new setup.
    if (m_State.m_PointType != type || m_State.m_PointSize != size) {
        m_State.m_PointType = type;
        m_State.m_PointSize = size;
        MarkMaterialDirty(eVolSlotMarker);
    }
    // Both values are put back on return, so the changes below reach just the setup of this
    // material and not the draws after it.
    const vNESavedValue options(m_MaterialPool->m_Options);
    const vNESavedValue flags(m_ShaderFlags);
    m_MaterialPool->m_Options.Enable(vShaderOptions::eVertexFlag1);
    uint32_t setup = eVolSetupPlain;
    if (m_State.m_ElementType == eDLEdge || m_State.m_ElementType == kVolTransparentDialogType) {
        m_ShaderFlags &= ~eVolTwoSided;
        setup = eVolSetupUnlitPrimitive;
    }
    SetupMaterial(vVolMaterialKind::Points, vVolMaterialSlot::Marker, setup);
    // When this succeeds, the caller has to write exactly count vertices.
    return cursor.OpenDraw(
        vVolVertexLayout::Position,
        _MakeBatchKey(vVolStateKind::Points, vGeometryTopology::Points, static_cast<uint32_t>(count)));
}

void vVolRender::ImmediateDraw3DMarker(const float* xyz, int count, KelSymbolType symbol) {
    constexpr float kSize = 9;
    vVolVertexCursor cursor;
    // The cheap checks stand before _OpenMarkers, so that no draw is opened which would then stay
    // without points.
    if (xyz && !_IsMirrored() && _OpenMarkers(count, symbol, kSize, cursor)) {
        cursor.CopyPositionsInterleaved(xyz, static_cast<uint32_t>(count));
    }
}

void vVolRender::_DrawMarkers2D(const float* xy, int count, KelSymbolType symbol, float size) {
    vVolVertexCursor cursor;
    if (!xy || !_OpenMarkers(count, symbol, size, cursor)) {
        return;
    }
    // Taken after the draw has been opened, so a failed one uses up no depth step. All markers of
    // the call lie at the same depth.
    const float depth = _Next2DDepth();
    for (int i = 0; i < count; ++i, xy += 2) {
        cursor.SetPosition(xy[0], xy[1], depth);
        cursor.Next();
    }
}

void vVolRender::ImmediateDraw2DMarker(const float* xy, int count, KelSymbolType symbol) {
    // The few symbols in the table take two passes with the same points: 33 is drawn as 17 in red
    // and then as 18 in the current colour. Others take one pass with size 0.
    const auto* const outlined = std::ranges::find(kOutlinedSymbols, symbol, &OutlinedSymbol::m_Symbol);
    if (outlined == std::end(kOutlinedSymbols)) {
        _DrawMarkers2D(xy, count, symbol, 0);
        return;
    }
    {
        constexpr vVolColor kOutlineColor = {1, 0, 0, 1};
        const vNESavedValue color(m_Color, kOutlineColor);
        // The colour was changed directly and not through SetColor, so the material has to be
        // told.
        MarkMaterialDirty(eVolSlotMarker);
        _DrawMarkers2D(xy, count, outlined->m_Outline, outlined->m_Size);
    }
    // The end of the block has put the former colour back; without this mark the inside could be
    // drawn in red too.
    MarkMaterialDirty(eVolSlotMarker);
    _DrawMarkers2D(xy, count, outlined->m_Inside, outlined->m_Size);
}

// --- Lines ---

void vVolRender::ImmediateDraw2DLine(const float* xy, int count, int kind, TessFlag flag) {
    if (!m_Tracker || !m_State.m_Viewpoint || !xy) {
        return;
    }
    // Segments need pairs, so of 5 points the last is dropped. The check for an empty line comes
    // after this, as a single point leaves none.
    if (kind == eSegments) {
        count -= count % 2;
    }
    if (count <= 0) {
        return;
    }
    // An infinite line is clipped in 3D, so its first two points are lifted to the depth of the 2D
    // plane and handed on; further points are ignored.
    if (flag == eTessInfiniteLine && _IsDrawing3D() && count >= 2) {
        const float lifted[] = {xy[0], xy[1], m_2DDepth, xy[2], xy[3], m_2DDepth};
        ImmediateDraw3DLine(lifted, 2, kind, flag);
        return;
    }
    SetupMaterial(vVolMaterialKind::Lines, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    // The draw of a strip takes more memory than so many points.
    constexpr uint32_t kShortStrip = 33;
    const auto pointCount = static_cast<uint32_t>(count);
    // A loop of 5 points takes 6 vertices, the sixth being the first point again.
    const uint32_t vertexCount = pointCount + (kind == eLoop ? 1 : 0);
    vVolBatchKey key = _MakeBatchKey(vVolStateKind::Lines, GetLineTopology(kind), vertexCount);
    // A short strip is turned into segments, which can share a draw with other lines: 4 vertices
    // become 6. At least 2 are required, because a single one would give a count of 2 * 1 - 2 = 0.
    // The key is made as a strip first, since the test needs the state it holds.
    const bool isSplit = key.m_Topology == vGeometryTopology::LineStrip && vertexCount > 1 &&
                         vertexCount < kShortStrip && _MayJoinLines(key.m_State->GetDesc());
    if (isSplit) {
        key.m_Topology = vGeometryTopology::LineList;
        key.m_Count = 2 * vertexCount - 2;
    }
    vVolVertexCursor cursor;
    if (!cursor.OpenDraw(vVolVertexLayout::Position, key)) {
        return;
    }
    const float depth = _Next2DDepth();
    WriteStrip(cursor, vertexCount, isSplit, [&](uint32_t i) {
        // The remainder brings the closing vertex of a loop back to point 0.
        const float* const point = xy + size_t{2} * (i % pointCount);
        cursor.SetPosition(point[0], point[1], depth);
    });
}

// Lines that share a draw are one stroke where they meet: dashes would go on, and what is mixed with the
// picture would be mixed once. Grouped draws may join any earlier one, and so come below what was drawn
// since.
bool vVolRender::_MayJoinLines(const vStateGroup::Desc& states) const {
    const vVolBatcher* const batcher = vVolBatcher::GetInstance();
    // The colour has to be fully opaque; an alpha of 0.99 already keeps the strip whole. Without a
    // batcher the answer is no.
    return m_IsNotAnQTS && m_Color[3] == 1 && states.m_Blend->GetDesc().m_Targets[0].m_Logic == 0 &&
           (states.m_Rasterizer->GetDesc().m_Flags & vRasterizerState::eLineStipple) == 0 && batcher &&
           !batcher->m_Sort.m_IsGrouping;
}

void vVolRender::ImmediateDraw3DLine(const float* xyz, int count, int kind, TessFlag flag) {
    // Checked before the colour is pushed, so that a line which isn't drawn leaves the colour
    // stack alone.
    if (!m_State.m_Viewpoint || !m_Tracker || !xyz || count < 2 || _IsMirrored()) {
        return;
    }
    // Holds until the end of the call, so the draw opened in _Draw3DLine falls under it.
    const vVolGroupingGuard grouping(m_State.m_MayGroupDraws && m_IsNotAnQTS);
    const bool becomesOpaque =
        m_State.m_OpaqueLines && m_Color[3] != 1.0f && !m_State.m_Viewpoint->IsMainDialogViewpoint();
    // The alpha is raised to 1 for this line alone. Push and pop depend on the same flag, so the
    // stack stays balanced.
    if (becomesOpaque) {
        PushColor();
        SetColor(m_Color[0], m_Color[1], m_Color[2], 1.0f);
    }
    _Draw3DLine(xyz, static_cast<uint32_t>(count), kind, flag == eTessInfiniteLine);
    if (becomesOpaque) {
        PopColor();
    }
}

// Expects at least 2 points, which ImmediateDraw3DLine has checked. Up to 8 vertices of a strip or
// loop are written as segments, at most 14 vertices; longer ones stay a strip.
void vVolRender::_Draw3DLine(const float* xyz, uint32_t count, int kind, bool isInfinite) {
    // Segments of many lines can share a draw; strips can't.
    constexpr uint32_t kShortStrip = 9;
    SetupMaterial(vVolMaterialKind::Lines, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    if (kind == eSegments) {
        count -= count % 2;
    }
    vGeometryTopology::Type topology = GetLineTopology(kind);
    uint32_t vertexCount = count + (kind == eLoop ? 1 : 0);
    // Declared out here because xyz is pointed into it below; it has to live until the last vertex
    // is written.
    std::vector<std::array<float, 3>> visible;
    if (isInfinite) {
        // Two points define an infinite line; with another count the list stays empty and nothing
        // is drawn.
        if (count == 2) {
            visible = _ClipInfiniteLine(xyz);
        }
        if (visible.empty()) {
            return;
        }
        xyz = visible.front().data();
        // Both counts are replaced, so a loop loses its closing vertex: the clipped points are
        // already the whole line.
        count = vertexCount = static_cast<uint32_t>(visible.size());
        topology = count == 2 ? vGeometryTopology::LineList : vGeometryTopology::LineStrip;
    }
    const bool isSplit = m_IsNotAnQTS && kind != eSegments && vertexCount < kShortStrip;
    vVolBatchKey key = _MakeBatchKey(vVolStateKind::Lines, isSplit ? vGeometryTopology::LineList : topology,
                                     isSplit ? 2 * vertexCount - 2 : vertexCount);
    if (isInfinite) {
        // _ClipInfiniteLine has applied the model matrix already; leaving the key's own matrix in
        // place would apply it twice.
        key.m_Matrix = 0;  // the points lie in world space
    }
    vVolVertexCursor cursor;
    if (!cursor.OpenDraw(vVolVertexLayout::Position, key)) {
        return;
    }
    WriteStrip(cursor, vertexCount, isSplit, [&](uint32_t i) {
        const float* const point = xyz + size_t{3} * (i % count);
        cursor.SetPosition(point[0], point[1], point[2]);
    });
}

std::vector<std::array<float, 3>> vVolRender::_ClipInfiniteLine(const float* xyz) const {
    const vDisplayList* const pass = _GetPass();
    if (!pass || !pass->m_Camera) {
        return {};
    }
    // The line is placed with the top of the matrix stack before clipping, as it is clipped
    // against the camera. The result is empty without a camera, which the caller takes as nothing
    // to draw.
    const vMatrix& placement = m_ModelViewMatrixStack.back().m_Matrix;
    return vVolClipInfiniteLine(*pass->m_Camera, placement.TransformPoint({xyz[0], xyz[1], xyz[2]}),
                                placement.TransformPoint({xyz[3], xyz[4], xyz[5]}));
}

// --- Polygons ---

bool vVolRender::_ShowsBlankingPolygons() const {
    // The host's switch decides first, if there is a support to ask. Drawing in 2D then always
    // shows these polygons, while in 3D the element type must be 13 to 29 or 31 to 45; type 30
    // lies in the gap and is left out.
    if (m_Support && !m_Support->GetBlankingPolygonMode()) {
        return false;
    }
    const uint32_t type = m_State.m_ElementType;
    return !_IsDrawing3D() || (type >= 13 && type <= 29) || (type >= 31 && type <= 45);
}

void vVolRender::ImmediateDraw2DPolygon(const float* xy, int count, int mode, int primitiveCount,
                                        const int* types, const int* lengths, const int* indices, TessFlag) {
    if (!m_Tracker || !m_State.m_Viewpoint || !xy || mode == eInvisible ||
        (mode == eBlanking && !_ShowsBlankingPolygons())) {
        return;
    }
    // Puts back offset, blending and flag 26 at each return below, including the one for outlines.
    const vVolStateGuard state(*m_Tracker);
    if (m_State.m_PolygonOffsetRequest == 1 || m_State.m_PolygonOffsetRequest == 2) {
        m_Tracker->SetPolygonOffsetMode(m_State.m_PolygonOffsetRequest == 1 ? vVolStateTracker::eFaceOffset
                                                                            : vVolStateTracker::eNoOffset);
    }
    // Returns before a colour is pushed, so there is nothing to pop on this path.
    if (mode == eOutline) {
        ImmediateDraw2DLine(xy, count, eLoop, eTessNone);
        return;
    }
    const bool hasOwnColor = mode == eHalfTransparent || mode == eBlanking;
    const bool isBlended = mode == eHalfTransparent || mode == eBlended || mode == eBlendedFlag26;
    if (hasOwnColor) {
        PushColor();
    }
    if (isBlended) {
        m_Tracker->ApplyBlendPreset(vVolStateTracker::eAlphaBlend);
        _AdvanceLayeredDraws();
    }
    if (mode == eHalfTransparent) {
        // Comes after the host's request above and so overrides it for half transparent polygons.
        m_Tracker->SetPolygonOffsetMode(vVolStateTracker::eFaceOffset);
        // Replaces the current alpha and isn't multiplied with it: 0.8 becomes 0.5, and so does
        // 0.2.
        SetColor(m_Color[0], m_Color[1], m_Color[2], 0.5f);
    } else if (mode == eBlanking) {
        // Black, unless the colour source is 0 and there is a map to take the blanking colour
        // from.
        float red = 0, green = 0, blue = 0;
        if (m_State.m_BlankingColorSource == 0 && m_State.m_ColorMap) {
            m_State.m_ColorMap->GetColor(KelColorMap::eBlanking, &red, &green, &blue);
        }
        SetColor(red, green, blue, 1.0f);
    } else if (mode == eBlendedFlag26) {
        m_Tracker->SetFlag26(true);
    }

    // With primitives announced but one of their arrays missing, nothing is filled. It doesn't
    // return here, since the colour may still have to be popped.
    if (primitiveCount > 0) {
        if (types && lengths && indices) {
            _Draw2DTriangles(xy, Triangulate(count, primitiveCount, types, lengths, indices), eVolSetupPlain);
        }
    } else if (count >= 3) {
        const auto pointCount = static_cast<uint32_t>(count);
        std::vector<uint32_t> corners(vVolGetTriangleIndexCount(pointCount));
        // The whole outline is filled as a fan from one point: 5 points make 3 triangles. A fan
        // covers exactly the polygon if that is convex; other shapes need primitives from the
        // host.
        vVolTriangulateFan(GetScratchIndices(pointCount), pointCount, {}, corners.data());
        _Draw2DTriangles(xy, corners, eVolSetupUnlitPrimitive);
    }

    if (isBlended) {
        _AdvanceLayeredDraws();
    }
    // Mirrors the push above. Code added between the two must not return early, or the colour
    // stack would keep an entry.
    if (hasOwnColor) {
        PopColor();
    }
}

// Writes a vertex of its own for each corner, so points shared by triangles are repeated. The
// corners count from 0 and must be smaller than the number of points in xy.
void vVolRender::_Draw2DTriangles(const float* xy, const std::vector<uint32_t>& corners,
                                  uint32_t setupFlags) {
    if (corners.empty()) {
        return;
    }
    SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Geometry, setupFlags);
    vVolVertexCursor cursor;
    if (!cursor.OpenDraw(vVolVertexLayout::PositionNormalTexCoord,
                         _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleList,
                                       static_cast<uint32_t>(corners.size())))) {
        return;
    }
    // One depth for the whole polygon, so its triangles can't hide one another and just one step
    // is used up.
    const float depth = _Next2DDepth();
    for (const uint32_t corner : corners) {
        const float* const point = xy + size_t{2} * corner;
        cursor.SetPosition(point[0], point[1], depth);
        cursor.SetNormal(0, 0, 1);
        cursor.Next();
    }
}

// Draws a strip with one colour for all or one for each vertex. The given colours hold 4 floats a
// vertex when withAlpha is set, else 3, and vertices then get an alpha of 1.
void vVolRender::ImmediateDraw2DQuadStrip(const float* xy, int count, const float* colors,
                                          const uint8_t& withAlpha) {
    if (!m_MaterialPool || !m_Tracker || !xy || count <= 0) {
        return;
    }
    // Puts the alpha back at the end; the other three components are not covered by it.
    const vNESavedValue alpha(m_Color[3]);
    if (colors) {
        m_Color[3] = 1;  // the given colours have their own
        // Has to be enabled before SetupMaterial, which chooses the material by the options.
        m_MaterialPool->m_Options.Enable(vShaderOptions::eVertexColors);
        MarkMaterialDirty(eVolSlotGeometry);
    }
    SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    const auto vertexCount = static_cast<uint32_t>(count);
    const size_t componentCount = withAlpha ? 4 : 3;
    vVolVertexCursor cursor;
    if (cursor.OpenDraw(
            vVolVertexLayout::PositionColor,
            _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleStrip, vertexCount))) {
        const float depth = _Next2DDepth();
        for (size_t i = 0; i < vertexCount; ++i) {
            cursor.SetPosition(xy[2 * i], xy[2 * i + 1], depth);
            if (colors) {
                const float* const color = colors + componentCount * i;
                cursor.SetColor(color[0], color[1], color[2], withAlpha ? color[3] : 1.0f, m_GammaToLinear);
            }
            cursor.Next();
        }
    }
    if (colors) {
        // The last colour given stays as the current one, even if the draw couldn't be opened.
        // Four vertices with alpha read it from float 12 on. Its alpha is not taken over, as the
        // saved one returns.
        std::copy_n(colors + componentCount * (vertexCount - 1), 3, m_Color.begin());
        MarkMaterialDirty();
    }
}
