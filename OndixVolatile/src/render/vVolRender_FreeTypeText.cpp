// Texts that the host lays out itself, and the glyphs of all texts.
#include <Arbor/KelColorMap.h>
#include <Arbor/KelFreeTypeFontManager.h>
#include <Arbor/KelSupport.h>
#include <OndixBase/vNETextureManager.h>

#include <algorithm>

#include "engine/vNEDefaultResources.h"
#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "text/vVolCharacterFont.h"
#include "text/vVolLCDFilter.h"

namespace {

using Effect = vNEDefaultResources::Effect;
using FontManager = vVolTextureFontManager;

// Subpixels of a glyph are blended each for itself.
void ApplySubpixelBlending(vVolStateTracker& tracker) {
    tracker.SetBlendEnable(true);
    tracker.SetColorBlendOp(0);
    // Source and picture get complementary weights per channel, taken from the second colour. With
    // a weight of 0.25 in red, the picture keeps 0.75 of its red, whatever the weights of green
    // and blue are; one alpha for all three channels couldn't do that.
    tracker.SetSrcColorBlend(vBlendFactor::SecondColor);
    tracker.SetDstColorBlend(vBlendFactor::InverseSecondColor);
    tracker.SetAlphaBlendOp(0);
    tracker.SetSrcAlphaBlend(vBlendFactor::One);
    tracker.SetDstAlphaBlend(15);
}

vVolColor ToColor(const KelRurColorf& color) {
    return {std::clamp(color.m_Red, 0.0f, 1.0f), std::clamp(color.m_Green, 0.0f, 1.0f),
            std::clamp(color.m_Blue, 0.0f, 1.0f), std::clamp(color.m_Alpha, 0.0f, 1.0f)};
}

}  // namespace

// Brings the glyphs of the text into the font's atlas and returns the texture of that atlas. This
// has to come before the quads are written, as their texture coordinates point into the atlas.
// Null means that the manager is missing, the caching failed or the atlas has no image, and the
// caller then draws nothing.
vTextureResource* vVolRender::_CacheGlyphs(vTextureFont& font, const KelUnicodeString& text) {
    vNETextureManager* const textures = vNETextureManager::GetInstance();
    if (!textures || (!font.Cached(text) && FAILED(font.CacheString(text)))) {
        return nullptr;
    }
    KelTexturePixelImage* const image = font.GetAtlas()->Texture();
    return image ? textures->GetChangingTexture(image) : nullptr;
}

// Writes six vertices for each character, so the cursor must be open for six times the length of
// the text. The font computes corners and texture coordinates; its indices are not used, as the
// corners are written out as plain triangles.
void vVolRender::_WriteGlyphQuads(vTextureFont& font, const KelUnicodeString& text, float x, float y, float z,
                                  std::span<const KelFreeTypeTextGP::PenPoint> basePoints, bool flip,
                                  vVolVertexCursor& cursor) {
    // The font gives the upper left corner of a character, then lower left, upper right and lower right.
    constexpr size_t kOrder[] = {1, 3, 2, 2, 0, 1};
    // Four corners with three floats each. Texture coordinates are spaced the same way, though
    // just two of their three floats are read.
    constexpr size_t kFloatsPerCharacter = 4 * 3;
    const auto count = static_cast<size_t>(text.GetLengthInChar());
    std::vector<float> positions;
    std::vector<float> uvs;
    std::vector<uint32_t> indices;
    if (basePoints.empty() || basePoints.size() >= count) {
        font.TesselateStringWithStripsInBuffer(text, x, y, basePoints, flip, positions, uvs, indices);
    } else {
        // Fewer places than characters: the font gets a copy cut to the number of places, so that
        // it isn't asked for characters without one. With 5 characters and 3 places it lays out 3.
        KelUnicodeString placed = text;
        placed.Resize(static_cast<int>(basePoints.size()));
        font.TesselateStringWithStripsInBuffer(placed, x, y, basePoints, flip, positions, uvs, indices);
    }
    // The draw takes all characters: those without a place become triangles without area.
    positions.resize(count * kFloatsPerCharacter);
    // In the example of 5 characters and 3 places, 36 floats come from the font and resizing to 60
    // appends 24 zeros, so the loop below can read all characters without a check.
    uvs.resize(count * kFloatsPerCharacter);
    for (size_t character = 0; character < count; ++character) {
        // Corners 1, 3, 2 make the lower right triangle and 2, 0, 1 the upper left one; both turn
        // the same way, so culling treats them alike.
        for (const size_t corner : kOrder) {
            // Corner 3 of character 2 starts at 2 * 12 + 3 * 3 = 33.
            const size_t first = character * kFloatsPerCharacter + 3 * corner;
            cursor.SetPosition(positions[first], positions[first + 1], z);
            cursor.SetTexCoord(uvs[first], uvs[first + 1]);
            cursor.Next();
        }
    }
    cursor.Unlock();
}

void vVolRender::ImmediateDrawFreeTypeText(const KelFreeTypeTextGP* text) {
    auto* const characterFont =
        m_Support && text ? KelSysDynamicCast<vVolCharacterFont>(m_Support->GetCharacterFont()) : nullptr;
    if (!characterFont || !m_Tracker || !m_MaterialPool || text->GetString().IsEmpty()) {
        return;
    }
    const KelFreeTypeTextFormat* const format = text->GetTextFormat();
    const FontManager::Resource resource =
        characterFont->GetTextureFontManager()->GetRenderingResource(format);
    // The atlas comes first, because both the material and the quads depend on it; without it no
    // state has been touched yet.
    vTextureResource* const atlas =
        resource.m_Font ? _CacheGlyphs(*resource.m_Font, text->GetString()) : nullptr;
    if (!atlas) {
        return;
    }

    constexpr float kScale = 1.0f / 255.0f;
    const KelGraphicAttributeSet& attributes = m_State.m_Attributes;
    // Components come as 0 to 255, so 51 becomes 0.2. The alpha filter scales the alpha: a filter
    // of 0.5 on 255 gives 0.5.
    vVolColor color = {attributes.m_RGB[0] * kScale, attributes.m_RGB[1] * kScale,
                       attributes.m_RGB[2] * kScale, GetAlphaFilterValue() * attributes.m_Alpha * kScale};
    // An indexed colour replaces the RGB value and is opaque, so the alpha filter has no effect on
    // it. Without a colour map the RGB value stays.
    if (attributes.m_ColorIndex != KelGraphicAttributeSet::kUseRGB && m_State.m_ColorMap) {
        m_State.m_ColorMap->GetColor(attributes.m_ColorIndex, &color[0], &color[1], &color[2]);
        color[3] = 1;
    }
    KelFreeTypeTextGP::Position position = text->GetPosition();
    // Tested at the place the host gave, before the depth step is added to z further down.
    const bool flip = format->GetFormatHint() == KelFreeTypeTextFormat::eScreenText &&
                      m_State.m_3DViewpoint && _IsYDownFromBehind({position.x, position.y, position.z});

    const vVolStateGuard state(*m_Tracker);
    m_Tracker->SetPolygonOffset(-1, 0);  // before the glass that it stands on, which is drawn later
    if (resource.m_Kind == FontManager::eSubpixel) {
        ApplySubpixelBlending(*m_Tracker);
    } else {
        m_Tracker->ApplyBlendPreset(vVolStateTracker::eAlphaBlend);
    }
    // Must match what _WriteGlyphQuads writes: 10 characters take 60 vertices.
    const auto vertexCount = 6 * static_cast<uint32_t>(text->GetString().GetLengthInChar());
    // The key takes up the tracker's state as it is now, so polygon offset and blending have to be
    // set before it is made.
    vVolBatchKey key = _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleList, vertexCount);
    key.m_BranchId = 0;
    key.m_Step = 1;
    // Taken once for the whole text: shadow and glyphs share this depth step and differ in z just
    // by the shadow's own offset.
    position.z += _Next2DDepth();
    const auto draw = [&](const vVolColor& runColor, const KelFreeTypeTextGP::Position& offset) {
        // The colour is part of the material, so shadow and glyphs each look up their own while
        // they share the rest of the key.
        key.m_Material = _GetFreeTypeMaterial(resource.m_Kind, *text, runColor, atlas);
        vVolVertexCursor cursor;
        // The material is tested first, so that no draw is opened that would have nothing to be
        // drawn with.
        if (key.m_Material && cursor.OpenDraw(vVolVertexLayout::PositionNormalTexCoord, key)) {
            _WriteGlyphQuads(*resource.m_Font, text->GetString(), position.x + offset.x,
                             position.y + offset.y, position.z + offset.z, text->m_BasePoints, flip, cursor);
        }
    };
    // The shadow goes first so that the glyphs come over it.
    if (text->GetShadow() == 1) {
        draw(ToColor(text->GetShadowColor()), text->GetShadowOffset());
    }
    draw(color, {});
}

// Projects the place and one unit step along x and y, and compares the steps in the picture. With
// right = (1, 0) and up = (0, -1), y points down and the cross product is -1, so the plane is seen
// from behind: true. With right = (-1, 0) and up = (0, -1) the product is 1: the text is just
// turned by half a circle and stays as it is.
bool vVolRender::_IsYDownFromBehind(const KelMathPoint& place) const {
    const auto project = [&](double x, double y) {
        return _ProjectToPicture(_GetViewedPlace({place.x + x, place.y + y, place.z}));
    };
    const KelMathPoint start = project(0, 0);
    const KelMathPoint right = project(1, 0) - start;
    const KelMathPoint up = project(0, 1) - start;
    return up.y < 0 && right.x * up.y < right.y * up.x;
}

// Each kind of font resource has its own effect and parameters. The result is null without the
// default resources, and for subpixel glyphs also without the font manager, since their filter
// comes from it; the caller then skips the run.
vMaterial* vVolRender::_GetFreeTypeMaterial(uint32_t kind, const KelFreeTypeTextGP& text,
                                            const vVolColor& color, vTextureResource* atlas) const {
    const vNEDefaultResources* const resources = vNEDefaultResources::GetInstance();
    if (!resources) {
        return nullptr;
    }
    const KelFreeTypeFontManager* const desktop = KelFreeTypeFontManager::Get();
    const float gamma = desktop ? desktop->GetFontGamma() : 1;
    vMaterial* material = nullptr;
    switch (kind) {
        case FontManager::eGamma:
            material = vVolTextGammaMaterialCache::GetMaterial(
                {.m_Atlas = atlas, .m_Color = color, .m_Gamma = gamma}, resources->GetEffect(Effect::Text2D));
            break;
        case FontManager::eSubpixel:
            if (desktop) {
                material = vVolTextMaterialCache::GetMaterial({.m_Atlas = atlas,
                                                               .m_Filter = vVolGetLCDFilter(*desktop),
                                                               .m_Color = color,
                                                               .m_Gamma = gamma},
                                                              resources->GetEffect(Effect::Text2DSubpixel));
            }
            break;
        case FontManager::eColor:
            material = vVolTextColorMaterialCache::GetMaterial({.m_Atlas = atlas, .m_Color = color},
                                                               resources->GetEffect(Effect::Text3D));
            break;
        case FontManager::eOutline: {
            vVolTextOutlineMaterialParams params{.m_Atlas = atlas, .m_Color = color};
            // Without an outline the parameters keep their defaults. A radius of 10 gives a
            // threshold of 10 * 0.25 * 0.02 = 0.05.
            if (text.GetOutline()) {
                params.m_OutlineColor = ToColor(text.GetOutlineColor());
                params.m_OutlineThreshold = text.GetOutlineRadius() * 0.25f * 0.02f;
            }
            material = vVolTextOutlineMaterialCache::GetMaterial(
                params, resources->GetEffect(Effect::Text3DAntialiased));
            break;
        }
        default:
            material = vVolText3DMaterialCache::GetMaterial(
                {.m_Atlas = atlas, .m_Color = color, .m_AmbientColor = color},
                resources->GetEffect(Effect::TextDefault));
            break;
    }
    // Options left over from this draw must not shape the next material that is set up.
    m_MaterialPool->m_Options.Clear();
    return material;
}
