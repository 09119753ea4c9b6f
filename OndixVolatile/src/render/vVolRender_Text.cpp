// Annotation texts: strings at a point of the model, always upright and in pixels of the picture.
#include <Abacus/KelMathPlane.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vDisplayList.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vRenderMatrix.h>

#include <algorithm>
#include <cmath>

#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "text/vVolCharacterFont.h"
#include "vNEMath.h"
#include "vNEScope.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// What is drawn around a text.
enum TextStyle : int {
    // 2D and 3D read these numbers differently. In 3D only eFilled, eFilledUnderlined and eLabel
    // get a box, eFramed merely changes the colour of the letters, and nothing is underlined.
    eFilled = 1,
    eUnderlined = 2,
    eFilledUnderlined = 3,
    eFramed = 4,  // in 3D: in the colour of the attributes
    eFramedUnderlined = 5,
    eOpen = 6,
    eOpenUnderlined = 7,
    eLabel = 8,  // 3D only: in black or white, with a margin
};

// True for 1, 3, 4 and 5. The style 2 in between has a line but no box.
bool HasBackground2D(int style) {
    return style == eFilled || (style >= eFilledUnderlined && style <= eFramedUnderlined);
}
bool IsUnderlined2D(int style) {
    return style == eUnderlined || style == eFilledUnderlined || style == eFramedUnderlined ||
           style == eOpenUnderlined;
}

// An anchor point is three times its row plus its column: 5 is row 1 and column 2, the right end
// of the pen line.
enum Column { eLeft = 0, eCenter = 1, eRight = 2 };
enum Row { eBottom = 0, ePenLine = 1, eTop = 2 };

// From the anchor up to the pen line.
double GetPenHeight(KelAnchorPoint anchor, double height, double descent) {
    // With a height of 12 and a descent of 3, the pen stands 3 above a bottom anchor and 9 below a
    // top one, so that the edge of the box meets the anchor in both cases.
    switch (anchor / 3) {
        case eBottom:
            return descent;
        case eTop:
            return descent - height;
        default:
            return 0;
    }
}

// From the anchor right to the first character. Whole pixels are centred between two of them.
double GetPenStart(KelAnchorPoint anchor, double width, double halfPixel) {
    // With a width of 10 and half a pixel of 0.5, a centred text begins 5.5 left of its anchor.
    switch (anchor % 3) {
        case eCenter:
            return -(width / 2 + halfPixel);
        case eRight:
            return -width;
        default:
            return 0;
    }
}

// A text begins at a whole pixel: otherwise its letters, which are drawn at whole pixels each, would move
// against each other and in their box with every movement of the view. What lies between two pixels, as a
// label in the middle of the picture may, stays at the same one.
double GetPixelStart(double place) {
    // Keeps a place that is whole but for a rounding error at its pixel: 41.995 gives 42, where a
    // bare floor would give 41.
    constexpr double kRounding = 0.01;
    return std::floor(place + kRounding);
}

// Rectangles that only touch don't meet, so texts set edge to edge count as separate.
bool Meet(const KelViewportRectangle& a, const KelViewportRectangle& b) {
    return a.m_X < b.m_X + b.m_Width && b.m_X < a.m_X + a.m_Width && a.m_Y < b.m_Y + b.m_Height &&
           b.m_Y < a.m_Y + a.m_Height;
}

KelMathPoint Transform(const vVolRender::vMatrix& matrix, const KelMathPoint& point) {
    const auto placed = matrix.TransformPoint({point.x, point.y, point.z});
    return {placed.x, placed.y, placed.z};
}

std::array<float, 3> ToFloats(const KelMathPoint& point) {
    return {static_cast<float>(point.x), static_cast<float>(point.y), static_cast<float>(point.z)};
}

// Black or white, whichever stands out.
vVolColor GetForeground(const KelColorMap& colors, vVolColor background) {
    // The colour map overwrites the three components it is given, which is why the background
    // comes in as a copy.
    colors.GetForegroundColor(background[0], background[1], background[2]);
    return {background[0], background[1], background[2], 1};
}

vVolColor GetOpaque(vVolColor color) {
    color[3] = 1;
    return color;
}

vVolColor GetAttributeColor(const KelColorMap& colors, const KelGraphicAttributeSet& attributes) {
    vVolColor color = {0, 0, 0, 1};
    if (attributes.m_ColorIndex != KelGraphicAttributeSet::kUseRGB) {
        colors.GetColor(attributes.m_ColorIndex, &color[0], &color[1], &color[2]);
    } else {
        // Bytes become fractions, so 51 gives 0.2. Alpha isn't part of the attributes and keeps
        // its 1.
        std::transform(attributes.m_RGB.begin(), attributes.m_RGB.end(), color.begin(),
                       [](uint8_t value) { return static_cast<float>(value) / 255.0f; });
    }
    return color;
}

// In pixels, of the highest letter. The text may lie beside the picture: its letters needn't be in the atlas.
uint32_t GetGlyphHeight(vTextureFont& font, const KelUnicodeString& text) {
    uint32_t height = 0;
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        const vTextureFont::Image* const glyph = font.FindImage(text[i].ConvertToUC2Bytes());
        // A letter without an image counts as 0, so a text without any images has the height 0.
        // Callers must expect that.
        height = std::max(height, glyph ? glyph->m_Height : 0);
    }
    return height;
}

// Takes the letters out that lie beside the area, and tells where the pen stands for the others. The text
// begins at x.
std::vector<vTextureFont::PenPoint> KeepLettersInArea(KelUnicodeString& text, vTextureFont& font, double x,
                                                      const KelViewportRectangle& area) {
    constexpr double kRounding = 1;  // letters begin at whole pixels
    KelUnicodeString kept;
    std::vector<vTextureFont::PenPoint> penPoints;
    // The pen walks over the whole text, including the letters taken out, so that those kept stay
    // where they were.
    KelFreeTypePen pen(font.GetFace(), text);
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        pen.Next(0);
        const vTextureFont::Image* const glyph = font.FindImage(text[i].ConvertToUC2Bytes());
        // The pen counts in 64ths of a pixel: 640 is 10 pixels. The result is measured from the
        // left edge of the area.
        const double left = x + pen.X() / 64.0 + (glyph ? glyph->m_LeftBearing : 0) - area.m_X;
        // A character without an image, whose extent isn't known, is kept.
        if (!glyph || (left + glyph->m_Width > -kRounding && left < area.m_Width + kRounding)) {
            kept += text[i];
            penPoints.push_back({pen.X(), pen.Y()});
        }
    }
    // Text and pen points now have the same length and must stay in step, one point for each
    // character.
    text = kept;
    return penPoints;
}

}  // namespace

// --- Fonts and places ---

int vVolRender::_ChooseFont(vVolCharacterFont& font, float size, float pixelSize) const {
    const bool isTile = m_State.m_TiledMode == 1;
    const float scale = isTile ? m_State.m_TileScale : m_Support->GetPointToPixelScale();
    // Size 0 asks for the usual font. Unless the scale is 1, its height is scaled and replaces the
    // size passed in: 12 pixels at scale 2 look for a font of 24.
    if (size == 0) {
        const int usual = font.GetFontIndex(0);
        if (scale == 1) {
            return usual;
        }
        // Below the second font there is none.
        pixelSize = std::max(static_cast<float>(font.GetFontHeight(usual)) * scale,
                             static_cast<float>(font.GetFontHeight(1)));
    }
    constexpr float kTolerance = 10;
    const int index = font.GetFontIndex(pixelSize);
    // Only tiles create fonts, and only if the one found is more than 10 pixels too low: for 60
    // wanted and 48 found, one is created. If that yields no index above 0, the font found is
    // used.
    if (isTile && pixelSize > static_cast<float>(font.GetFontHeight(index)) + kTolerance) {
        const int created = font.CreateFontIndex(pixelSize);
        return created > 0 ? created : index;
    }
    // Callers take index 0 together with a size other than 0 to mean that the text is too small to
    // be read.
    return index;
}

// In pixels of the enlarged picture. Width and height can be zero or negative when the viewport
// lies outside what is shown, so callers that clamp to the area must test them first.
KelViewportRectangle vVolRender::_GetVisibleArea() const {
    if (m_State.m_TiledMode == 1) {
        // Tiles are counted from the top.
        return {m_State.m_TileXOffset,
                _GetPictureHeight() * m_State.m_TileScale - m_State.m_TileYOffset - m_State.m_TileHeight,
                m_State.m_TileWidth, m_State.m_TileHeight};
    }
    const KelViewportRectangle& viewport = m_State.m_Viewport;
    KelViewportRectangle shown;
    m_Support->GetWidthAndHeight(shown.m_Width, shown.m_Height);
    // A sub-support replaces both the size and the position, which is otherwise 0, 0.
    if (m_Support->GetLetter()->IsSubSupport()) {
        m_Support->GetLetter()->GetSubSupportPositionAndSize(shown.m_X, shown.m_Y, shown.m_Width,
                                                             shown.m_Height);
    }
    // The overlap of both rectangles: shown from 0 to 800 with a viewport from 200 to 1000 gives
    // left 200 and width 600.
    const float left = std::max(shown.m_X, viewport.m_X);
    const float bottom = std::max(shown.m_Y, viewport.m_Y);
    return {left, bottom, std::min(shown.m_X + shown.m_Width, viewport.m_X + viewport.m_Width) - left,
            std::min(shown.m_Y + shown.m_Height, viewport.m_Y + viewport.m_Height) - bottom};
}

float vVolRender::_GetPictureHeight() const {
    if (m_Support->GetLetter()->IsSubSupport()) {
        // A part doesn't know how high the whole is; most viewports are as high.
        return m_State.m_Viewport.m_Y + m_State.m_Viewport.m_Height;
    }
    float width, height;
    m_Support->GetWidthAndHeight(width, height);
    return height;
}

// The length in the model that one pixel of the enlarged picture covers. With dimension 1, a ratio
// of 0.5 at enlargement 2 becomes 0.25; otherwise the ratio is passed through.
float vVolRender::_GetPixelLength(float ratio) const {
    int dimension = 0;
    GetDimensionAsPixel(dimension);
    return dimension == 1 ? ratio / _GetEnlargement() : ratio;
}

vVolRender::vMatrix vVolRender::_GetPlaneToWorld() const {
    vMatrix matrix = m_ModelViewMatrixStack.back().m_Matrix;
    // The third axis is replaced by the unit one. A matrix that flattens depth could not be
    // inverted otherwise, and the way back from pixels to the model needs the inverse.
    matrix[8] = matrix[9] = 0;
    matrix[10] = 1;
    return matrix;
}

// The viewpoint knows only the picture before enlargement, so the factor is applied after
// projecting. _UnprojectFromPicture divides by it first, and the two must stay inverse to each
// other.
KelMathPoint2D vVolRender::_ProjectToPicture(const KelMathPoint2D& point) const {
    const KelMathPoint2D pixels = m_State.m_2DViewpoint->ProjectToPixels(point, m_State.m_Viewport);
    return {pixels.x * _GetEnlargement(), pixels.y * _GetEnlargement()};
}

KelMathPoint2D vVolRender::_UnprojectFromPicture(const KelMathPoint2D& pixels) const {
    return m_State.m_2DViewpoint->UnprojectFromPixels(
        {pixels.x / _GetEnlargement(), pixels.y / _GetEnlargement()}, m_State.m_Viewport);
}

// The depth isn't a length in the picture and keeps its value.
KelMathPoint vVolRender::_ProjectToPicture(const KelMathPoint& point) const {
    const KelMathPoint pixels = m_State.m_3DViewpoint->ProjectToPixels(point, m_State.m_Viewport);
    return {pixels.x * _GetEnlargement(), pixels.y * _GetEnlargement(), pixels.z};
}

// --- 2D ---

void vVolRender::ImmediateDraw2DAnnotationText(const float* xy, const KelUnicodeString& text,
                                               KelAnchorPoint anchor, float size, int style,
                                               const KelGraphicAttributeSet* light,
                                               const KelGraphicAttributeSet* dark) {
    if (!xy || !m_State.m_Viewpoint || !m_State.m_ColorMap) {
        return;
    }
    // In a 3D view the text is drawn at depth 0 of the model by the 3D method, which knows no
    // bevel, so light and dark have no effect there.
    if (m_State.m_3DViewpoint) {
        const float xyz[3] = {xy[0], xy[1], 0};
        ImmediateDraw3DAnnotationText(xyz, text, anchor, size, style);
        return;
    }
    auto* const font = KelSysDynamicCast<vVolCharacterFont>(m_State.m_CharacterFont);
    const vMatrix toWorld = _GetPlaneToWorld();
    vMatrix toModel;
    if (!font || !m_Tracker || !m_State.m_2DViewpoint || text.IsEmpty() ||
        !InvertAffineMatrix4d(toWorld.Data(), toModel.Data())) {
        return;
    }

    const double volume = m_ModelViewMatrixStack.back().m_Matrix.Determinant();
    // The cube root of the volume is the mean growth of a length: a matrix that doubles all three
    // axes has the determinant 8 and gives 2. If depth is flattened the determinant is 0, and that
    // of the plane matrix stands in.
    const double growth = std::cbrt(std::abs(volume != 0 ? volume : toWorld.Determinant()));
    const auto pixelSize = static_cast<float>(size * growth / _GetPixelLength(GetPixelFromModelRatio()));
    // A pixel length of 0 would end up here as infinity or as not a number, for which no font can
    // be chosen.
    if (!std::isfinite(pixelSize)) {
        return;
    }
    MeasuredText measured{font, _ChooseFont(*font, size, pixelSize), 0, 0, 0};
    // Too small to be read: a box shows where the text is.
    const bool isPlaceholder = size != 0 && measured.m_FontIndex == 0;
    if (isPlaceholder) {
        const bool isDot = pixelSize < 1;
        style = eFilled;
        // Below one pixel the box is a single dot. Otherwise it has one pixel for each character
        // and is three high: 20 characters give 20 by 3. The descent stays 0.
        measured.m_Width = isDot ? 1 : text.GetLengthInChar();
        measured.m_Height = isDot ? 1 : 3;
    } else {
        font->GetStringSize(text, measured.m_Width, measured.m_Height, measured.m_Descent,
                            measured.m_FontIndex);
        if (measured.m_Width == 0) {
            return;
        }
        font->GenerateChar(text);
    }

    // The box in pixels. It's cut so far beside the picture that no line along a cut shows.
    const KelMathPoint world = Transform(toWorld, {xy[0], xy[1], 0});
    const KelMathPoint2D pixel = _ProjectToPicture({world.x, world.y});
    // A left-anchored text projected to 100.5 begins at pixel 100. With a width of 10 it begins at
    // 90 if anchored right, and at 94 if centred.
    const double penX = GetPixelStart(pixel.x + GetPenStart(anchor, measured.m_Width, 0.5) - 0.5);
    const double penY =
        GetPixelStart(pixel.y + GetPenHeight(anchor, measured.m_Height, measured.m_Descent) - 0.5);
    const KelViewportRectangle area = _GetVisibleArea();
    // Written as a negation so that values that are not numbers are refused as well. The clamping
    // below relies on it, since std::clamp needs a lower limit that isn't above the upper one.
    if (!(area.m_Width > 0 && area.m_Height > 0)) {
        return;
    }
    // One pixel more than the line is wide, so that a line along a cut edge lies wholly outside: a
    // width of 3 gives 4.
    const double margin = std::max(1.0f, m_Tracker->GetLineWidth()) + 1;
    const auto clampX = [&](double x) {
        return std::clamp(x, area.m_X - margin, area.m_X + area.m_Width + margin);
    };
    const auto clampY = [&](double y) {
        return std::clamp(y, area.m_Y - margin, area.m_Y + area.m_Height + margin);
    };
    // Only the box is cut. The pen keeps its true place, or the letters of a text that begins
    // beside the picture would shift.
    const double left = clampX(penX);
    const double right = clampX(penX + measured.m_Width);
    const double bottom = clampY(penY - measured.m_Descent);
    const double top = clampY(penY - measured.m_Descent + measured.m_Height);
    // Both ends of a text wholly beside the area are clamped to the same value. For an area from 0
    // to 800 and a margin of 2, a text from 900 to 950 becomes 802 to 802 and ends here.
    if (!(left < right && bottom < top)) {
        return;
    }
    constexpr double kMiddleOfPixel = 0.5;  // where lines run
    // The corners run from the lower left to the lower right, upper right and upper left. The
    // bevel and the underline pick theirs by this order. The pixels are taken back through the
    // world into the model, since the drawing methods expect model coordinates.
    const auto getCorners = [&](double shift) {
        const auto toCorner = [&](double x, double y) {
            const KelMathPoint2D point = _UnprojectFromPicture({x + shift, y + shift});
            return Transform(toModel, {point.x, point.y, 0});
        };
        return std::array{toCorner(left, bottom), toCorner(right, bottom), toCorner(right, top),
                          toCorner(left, top)};
    };

    // Later things lie over earlier texts, but texts beside each other share draws.
    const bool isPlain = !light && !dark && !IsUnderlined2D(style);
    const vVolGroupingGuard grouping(_Has2DDepth() && isPlain);
    if (grouping.IsNew()) {
        _SeparateTexts({static_cast<float>(left), static_cast<float>(bottom),
                        static_cast<float>(right - left), static_cast<float>(top - bottom)});
    }
    // A copy, because the bevel below sets other attributes and these have to be put back.
    const KelGraphicAttributeSet attributes = m_State.m_Attributes;
    vVolColor color = m_Color;
    PushColor();
    if (HasBackground2D(style)) {
        if (isPlaceholder && attributes.m_ColorIndex == KelColorMap::eBlanking) {
            // In the colour of the paper it couldn't be seen.
            m_Color = GetForeground(*m_State.m_ColorMap, GetAttributeColor(*m_State.m_ColorMap, attributes));
            MarkMaterialDirty();
        }
        std::array<KelMathPoint, 4> box = getCorners(0);
        // Box, bevel and letters each ask for a depth of their own, in the order in which they
        // have to cover each other.
        const double depth = _Next2DDepth();
        std::for_each(box.begin(), box.end(), [depth](KelMathPoint& corner) { corner.z = depth; });
        _DrawTextBox(box, m_ModelViewMatrix);
        // Letters on a box take black or white, judged against the colour the box was really drawn
        // in.
        color = GetForeground(*m_State.m_ColorMap, m_Color);
    }
    if (light || dark) {
        const float depth = _Next2DDepth();
        const std::array<KelMathPoint, 4> corners = getCorners(kMiddleOfPixel);
        // The letters stay in the text's layer, whatever that of these attributes.
        const vNESavedValue layer(m_LayerKey);
        const vNESavedValue layerDepth(m_2DDepth);
        const vNESavedValue nextLayer(m_2DDepthReference);
        // Light runs up the left side and along the top, dark along the bottom and up the right
        // side. Together they close the frame.
        _DrawBevel(light, {corners[0], corners[3], corners[2]}, depth);
        _DrawBevel(dark, {corners[0], corners[1], corners[2]}, depth);
        // Has to stay within this block: the saved layer values return at its end, after whatever
        // this call does to them.
        SetCurrentAttribute(attributes);
    }
    // Set only after the bevel, whose attributes may bring a colour of their own.
    m_Color = color;
    MarkMaterialDirty();
    // The order of the conditions carries the flow: a placeholder has no letters, and the
    // underline is drawn only if _DrawGlyphs reports success.
    if (!isPlaceholder &&
        _DrawGlyphs(measured, text, {{penX, penY, _Next2DDepth()}, GetOpaque(color), {}, false}) &&
        IsUnderlined2D(style)) {
        const std::array<KelMathPoint, 4> corners = getCorners(kMiddleOfPixel);
        const float line[4] = {static_cast<float>(corners[0].x), static_cast<float>(corners[0].y),
                               static_cast<float>(corners[1].x), static_cast<float>(corners[1].y)};
        ImmediateDraw2DLine(line, 2, 0, eTessNone);
    }
    // No path returns between PushColor and here. A new early return in that stretch would have to
    // pop the colour as well.
    PopColor();
}

// Grouped texts are drawn all boxes first, then all letters.
void vVolRender::_SeparateTexts(const KelViewportRectangle& box) {
    constexpr size_t kMaxCount = 100;  // all are compared with each
    const auto meets = [&](const KelViewportRectangle& other) { return Meet(box, other); };
    // Once the sort has moved on, the boxes of before no longer matter, so the list starts again
    // with this text alone. The limit keeps the comparing cheap.
    if (m_GroupedTexts.size() == kMaxCount || std::ranges::any_of(m_GroupedTexts, meets)) {
        vVolBatcher::GetInstance()->m_Sort.Advance();
        m_GroupedTexts.clear();
    }
    m_GroupedTexts.push_back(box);
}

// Leaves its attributes set; the caller has to restore its own. Without attributes that side of
// the frame is left out.
void vVolRender::_DrawBevel(const KelGraphicAttributeSet* attributes,
                            const std::array<KelMathPoint, 3>& points, float depth) {
    if (!attributes) {
        return;
    }
    constexpr int kStrip = 1;
    SetCurrentAttribute(*attributes);
    std::array<float, 9> xyz;
    for (size_t i = 0; i < points.size(); ++i) {
        xyz[3 * i] = static_cast<float>(points[i].x);
        xyz[3 * i + 1] = static_cast<float>(points[i].y);
        xyz[3 * i + 2] = depth;
    }
    ImmediateDraw3DLine(xyz.data(), 3, kStrip, eTessNone);
}

// --- 3D ---

void vVolRender::ImmediateDraw3DAnnotationText(const float* xyz, const KelUnicodeString& text,
                                               KelAnchorPoint anchorPoint, float size, int style) {
    auto* const font = KelSysDynamicCast<vVolCharacterFont>(m_State.m_CharacterFont);
    if (!xyz || !m_Tracker || !m_State.m_3DViewpoint || !m_State.m_3DViewpoint->Is3D() ||
        !m_State.m_ColorMap || !font || text.IsEmpty() || _IsMirrored()) {
        return;
    }
    const KelMathPoint anchor(xyz[0], xyz[1], xyz[2]);
    // The whole text goes by its anchor.
    const bool isClipped = (m_ShaderFlags & eVolClipPlanes) != 0;
    if (isClipped) {
        const vNEViewpointRenderData* const data = _GetRenderData();
        if (!data || m_Clip.IsCutByPlanes(Transform(m_ModelViewMatrixStack.back().m_Matrix, anchor), *data)) {
            return;
        }
    }

    // In perspective a pixel covers more of the model the farther away it lies, so the ratio is
    // taken at the anchor and used for the whole text.
    const float ratio = _GetPixelLength(GetPixelFromModelRatio(_GetViewedPlace(anchor)));
    // A size of 3 in the model at a ratio of 0.25 gives 12 pixels.
    float pixelSize = size / ratio;
    if (m_State.m_TiledMode == 1 && size != 0) {
        // Rather the next smaller font than one more.
        constexpr float kTolerance = 3;
        // Compared without the tile scale. For 56 pixels at scale 4, 14 are wanted; if the font
        // found has 12, the excess of 2 is within the tolerance and 56 is lowered to 48.
        const float untiled = pixelSize / m_State.m_TileScale;
        const float excess = untiled - static_cast<float>(font->GetFontHeight(font->GetFontIndex(untiled)));
        if (excess > 0 && excess < kTolerance) {
            pixelSize -= excess * m_State.m_TileScale;
        }
    }
    if (!std::isfinite(pixelSize)) {
        return;
    }
    MeasuredText measured{font, _ChooseFont(*font, size, pixelSize), 0, 0, 0};
    // Unlike in 2D, no box takes the place of a text that is too small. With size 0 the index 0 is
    // still drawn.
    if (size != 0 && measured.m_FontIndex == 0) {
        return;
    }
    font->GetStringSize(text, measured.m_Width, measured.m_Height, measured.m_Descent, measured.m_FontIndex);
    if (measured.m_Width == 0) {
        return;
    }
    font->GenerateChar(text);

    if (isClipped) {
        // The anchor has already decided, so the planes must not cut single letters.
        // _DrawAnnotation3D returns early in several cases, which is why the flag is switched
        // here, around the call.
        _SetShaderFlag(eVolClipPlanes, false);
        MarkMaterialDirty();
    }
    _DrawAnnotation3D(anchor, text, anchorPoint, measured, ratio, style);
    if (isClipped) {
        _SetShaderFlag(eVolClipPlanes, true);
        MarkMaterialDirty();
    }
}

Kel4x4Matrix vVolRender::_GetViewedSpace() const {
    Kel4x4Matrix space;
    // The first matrix of the stack stands leftmost in the product, so the last one is applied to
    // a point first.
    for (const Kel4x4Matrix& matrix : m_KelDynGPMatrixStack) {
        space = space * matrix;
    }
    return space;
}

// The place as the viewpoint sees it. The matrices on the stack apply to the drawing but not to
// the viewpoint, so their effect is taken out of the world point; with an empty stack both are the
// same.
KelMathPoint vVolRender::_GetViewedPlace(const KelMathPoint& anchor) const {
    const KelMathPoint world = Transform(m_ModelViewMatrixStack.back().m_Matrix, anchor);
    return m_KelDynGPMatrixStack.empty() ? world
                                         : KelProjection::Transform(_GetViewedSpace().GetInverse(), world);
}

void vVolRender::_DrawAnnotation3D(const KelMathPoint& anchor, const KelUnicodeString& text,
                                   KelAnchorPoint anchorPoint, const MeasuredText& measured, float ratio,
                                   int style) {
    const Kel3DViewpoint& viewpoint = *m_State.m_3DViewpoint;
    const KelMathPoint world = Transform(m_ModelViewMatrixStack.back().m_Matrix, anchor);
    // Two places are kept: this one for everything measured along the axes of the viewpoint, and
    // the world point for the depth and for the anchor of the letters.
    const KelMathPoint place = _GetViewedPlace(anchor);
    constexpr uint32_t kPerspective = 1;
    // Only perspective has an eye to be behind. The negation also refuses a product that isn't a
    // number.
    if (viewpoint.GetProjectionType() == kPerspective &&
        !(viewpoint.GetSightDirection().Dot(KelMathDirection(place - viewpoint.GetOrigin())) > 0)) {
        return;  // behind the eye
    }

    // Sizes in the model at the anchor
    const double verticalRatio = ratio / viewpoint.GetRatioWH();
    double width = ratio * measured.m_Width;
    double height = verticalRatio * measured.m_Height;
    const double descent = verticalRatio * measured.m_Descent;
    double margin = 0;
    if (style == eLabel) {
        vVolTextureFont* const font =
            measured.m_Font->TextureFont(static_cast<uint32_t>(measured.m_FontIndex));
        if (font) {
            const double glyphHeight = verticalRatio * GetGlyphHeight(*font, text);
            // A fifth of the highest letter. Letters of height 10 get a margin of 2, which makes
            // the box 4 wider and 14 high plus the descent.
            margin = glyphHeight / 100 * 20;
            width += 2 * margin;
            // Without any letter images the margin is 0 and the measured height stays.
            height = glyphHeight > 0 ? glyphHeight + 2 * margin + descent : height;
        }
    }
    const KelMathPoint right(viewpoint.GetRight());
    const KelMathPoint up(viewpoint.GetUp());
    // No half pixel here, since these are lengths in the model. The snapping to pixels follows
    // below.
    KelMathPoint pen =
        place + right * GetPenStart(anchorPoint, width, 0) + up * GetPenHeight(anchorPoint, height, descent);
    const KelMathPoint start = _ProjectToPicture(pen);
    KelMathPoint position(GetPixelStart(start.x), GetPixelStart(start.y), 0);
    // The pen moves in the model by as much as its pixel was moved, so that box and letters begin
    // together. From 41.6 to 41 at a ratio of 0.5, that is 0.3 to the left.
    pen = pen + right * (ratio * (position.x - start.x)) + up * (verticalRatio * (position.y - start.y));
    KelUnicodeString shown = text;
    // Shortens only the copy that is drawn. Width and box keep the measured length.
    _TruncateLongText3D(shown, pen, viewpoint.GetRight(), width);

    // Back in pixels, as the visible area is; a label's margin is included by now.
    const KelViewportRectangle box = {
        static_cast<float>(position.x), static_cast<float>(position.y - measured.m_Descent),
        static_cast<float>(width / ratio), static_cast<float>(height / verticalRatio)};
    // Tested before grouping, so that texts outside the picture don't take up places in the list
    // of grouped texts.
    if (!Meet(box, _GetVisibleArea())) {
        return;
    }
    const vVolGroupingGuard grouping(m_State.m_MayGroupDraws && m_IsNotAnQTS);
    if (grouping.IsNew()) {
        _SeparateTexts(box);
    }

    vVolColor color = m_Color;
    if (style == eFilled || style == eFilledUnderlined || style == eLabel) {
        constexpr uint32_t kAnyHighlight = eVolDrawHighlight | eVolDrawHighlightViewpoint |
                                           eVolDrawHighlightVariant | eVolDrawHighlightSecondVariant;
        // A highlighted label shows only the outline of its box; its letters aren't drawn again.
        const bool isOutlined = style == eLabel && !m_DrawsOnTop && (m_DrawListMask & kAnyHighlight);
        // In a space of its own: in floats of the world, it would lose its shape far from the origin, and be
        // neither flat nor as deep as the letters.
        const Kel4x4Matrix space =
            _GetViewedSpace() *
            Kel4x4Matrix(viewpoint.GetRight(), viewpoint.GetUp(), viewpoint.GetNormal(), pen - up * descent);
        double values[16];
        space.GetMatrix(values);
        // Ends with this block, so the offset applies to the box and not to the letters drawn
        // afterwards.
        const vVolStateGuard state(*m_Tracker);
        m_Tracker->SetPolygonOffsetMode(vVolStateTracker::eTextBoxOffset);
        if (!isOutlined) {
            // The box begins at a whole pixel. Where the picture is smoothed, a part of one at its end would
            // be a pale rim.
            width = ratio * std::round(width / ratio);
            height = verticalRatio * std::round(height / verticalRatio);
        }
        _DrawTextBox({{{0, 0, 0}, {width, 0, 0}, {width, height, 0}, {0, height, 0}}},
                     vRenderMatrix::CreateVolatile(values), isOutlined);
        if (isOutlined) {
            return;
        }
        if (style == eLabel) {
            // The box begins at the pen, so the letters of a label move in by the margin. Rounding
            // keeps them at whole pixels: 2.4 gives 2.
            position.x += std::round(margin / ratio);
            position.y += std::round(margin / verticalRatio);
        }
        // The box was drawn in the current colour, and the letters have to stand out against it.
        color = GetForeground(*m_State.m_ColorMap, color);
    } else if (style == eFramed) {
        color = GetAttributeColor(*m_State.m_ColorMap, m_State.m_Attributes);
    }

    const vDisplayList* const pass = _GetPass();
    // Without projected depths the letters keep the depth 0. With them, the depth of the anchor
    // holds for the whole text.
    if (m_PushContext && m_PushContext->m_ProjectedDepths && pass && pass->m_Camera) {
        position.z = KelProjection::Transform(Kel4x4Matrix(pass->m_Camera->m_ViewProjection.Data()), world).z;
    }
    _DrawGlyphs(measured, shown, {position, color, world, (m_ShaderFlags & eVolZTestAnnotation) != 0});
}

// Cuts a very long text roughly where it reaches a side of the model's box. Shorter texts, and
// models whose box has all corners in one place, are left alone.
void vVolRender::_TruncateLongText3D(KelUnicodeString& text, const KelMathPoint& origin,
                                     const KelMathDirection& direction, double length) const {
    constexpr int kLongText = 300;
    constexpr int kReserve = 10;
    const std::array<KelMathPointf, 8>& box = m_State.m_Box;
    const int count = text.GetLengthInChar();
    if (count <= kLongText || std::all_of(box.begin(), box.end(), [&](const KelMathPointf& corner) {
            return corner == box.front();
        })) {
        return;
    }
    const auto toWorld = [&](const KelMathPointf& corner) {
        return Transform(m_ModelViewMatrixStack.back().m_Matrix, KelMathPoint(corner));
    };
    const KelMathPlane plane(toWorld(box[2]), toWorld(box[3]), toWorld(box[6]));
    // Three corners in one line, as in a box without extent, span no plane to measure against.
    if (plane.GetNormal().Length() == 0) {
        return;
    }
    const double cosine = std::abs(plane.GetNormal().Dot(direction));
    // The way to the plane along the text is longer than the straight distance: 10 at a cosine of
    // 0.5 makes 20. If the text runs parallel to the plane, the straight distance is used to avoid
    // dividing by 0.
    const double distance = std::abs(plane.Distance(origin)) / (cosine != 0 ? cosine : 1);
    if (length > distance) {
        // Of 1000 characters with a length of 500, a distance of 200 keeps 400 and the reserve of
        // 10. The minimum prevents Resize from lengthening the text.
        text.Resize(std::min(static_cast<int>(count * distance / length) + kReserve, count));
    }
}

// --- Both ---

void vVolRender::_DrawTextBox(const std::array<KelMathPoint, 4>& corners, uint32_t matrix, bool asLines) {
    // Serves both topologies. As a list it is two triangles sharing the diagonal from 0 to 2; as a
    // strip it runs once around the box, where the doubled corner is merely a line without length.
    constexpr size_t kOrder[] = {0, 1, 2, 2, 3, 0};
    SetupMaterial(vVolMaterialKind::Text, vVolMaterialSlot::Geometry, eVolSetupPlain);
    vVolBatchKey key =
        _MakeBatchKey(asLines ? vVolStateKind::Lines : vVolStateKind::Triangles,
                      asLines ? vGeometryTopology::LineStrip : vGeometryTopology::TriangleList, 6);
    // The caller's matrix replaces the one in the key, because the corners may be in a space of
    // their own, as they are in 3D.
    key.m_Matrix = matrix;
    key.m_BranchId = 0;
    vVolVertexCursor cursor;
    if (!key.m_Material || !cursor.OpenDraw(vVolVertexLayout::PositionNormalTexCoord, key)) {
        return;
    }
    for (const size_t i : kOrder) {
        const KelMathPointf corner(corners[i]);
        cursor.SetPosition(corner.x, corner.y, corner.z);
        cursor.SetNormal(0, 0, 1);
        cursor.SetTexCoord(0, 0);
        cursor.Next();
    }
}

// Takes the text by value, since it may be shortened here. False means that no letters could be
// drawn.
bool vVolRender::_DrawGlyphs(const MeasuredText& measured, KelUnicodeString text, const GlyphRun& run) {
    // Choosing the size may have dropped the texture fonts of before.
    vVolTextureFont* const font =
        measured.m_Font->GetFontOffset(measured.m_FontIndex) != 0
            ? measured.m_Font->TextureFont(static_cast<uint32_t>(measured.m_FontIndex))
            : nullptr;
    const KelViewportRectangle area = _GetVisibleArea();
    // Small letters all fit into the atlas. Large ones fill it, though few of a text are in the picture.
    constexpr int kLargeHeight = 100;
    std::vector<vTextureFont::PenPoint> penPoints;
    // Only large texts are thinned out. For the others the pen points stay empty when they reach
    // _WriteGlyphQuads.
    if (font && measured.m_Height > kLargeHeight) {
        penPoints = KeepLettersInArea(text, *font, run.m_Position.x, area);
        if (text.IsEmpty()) {
            // All letters lie beside the picture, which isn't a failure: an underline may still be
            // drawn.
            return true;
        }
    }
    vTextureResource* const atlas = font ? _CacheGlyphs(*font, text) : nullptr;
    if (!atlas) {
        return false;
    }
    const std::array<float, 3> anchor = ToFloats(run.m_Anchor);
    {
        const Text3DData data{atlas, run.m_Color, anchor};
        // The member points to the local data only while the material is set up. The saved value
        // is declared after the data and so is undone first, which leaves no pointer to something
        // that is gone.
        const vNESavedValue current(m_Text3DData, &data);
        MarkMaterialDirty(eVolSlotText3D);
        SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Text3D, eVolSetupPlain);
    }
    // Two triangles for each letter that is left, so 12 letters need 72 vertices. Counted after
    // the text was shortened, or the draw would be opened too large.
    const auto vertexCount = 6 * static_cast<uint32_t>(text.GetLengthInChar());
    vVolBatchKey key;
    {
        const vVolStateGuard state(*m_Tracker);
        m_Tracker->ApplyBlendPreset(vVolStateTracker::eAlphaBlend);
        // The key has to be made while the blending is set, because the guard takes the state back
        // at the end of the block.
        key = _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleList, vertexCount);
    }
    // The letters are written in pixels, so the projection of the viewport takes the place of the
    // model's matrix.
    key.m_Matrix = _GetViewportProjection();
    key.m_BranchId = 0;
    key.m_Step = 1;
    const uint32_t layout = run.m_IsAnchored ? vVolVertexLayout::PositionNormalTexAnchor
                                             : vVolVertexLayout::PositionNormalTexCoord;
    vVolVertexCursor cursor;
    if (!key.m_Material || vertexCount == 0 || !cursor.OpenDraw(layout, key)) {
        return false;
    }
    if (run.m_IsAnchored) {
        // The normals hold what these floats leave out, which is metres far from the origin.
        const auto rest = ToFloats(run.m_Anchor - KelMathPoint(anchor[0], anchor[1], anchor[2]));
        // Every vertex carries the same anchor. At 10000000.4 a float holds only 10000000, and the
        // normals carry the remaining 0.4.
        cursor.FillExtra(anchor.data(), vertexCount);
        cursor.FillNormals(rest.data(), vertexCount);
    }
    // The projection of a tile begins at the tile.
    const KelViewportRectangle origin = m_State.m_TiledMode == 1 ? area : KelViewportRectangle();
    // For a tile whose area begins at 2000, a pen at 2100 is written as 100. Outside tiles nothing
    // is taken off.
    _WriteGlyphQuads(*font, text, static_cast<float>(run.m_Position.x - origin.m_X),
                     static_cast<float>(run.m_Position.y - origin.m_Y), static_cast<float>(run.m_Position.z),
                     penPoints, false, cursor);
    return true;
}
