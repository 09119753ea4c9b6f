// Pictures that lie flat on the screen, at a place of the model.
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelSupport.h>
#include <Bedrock/KelSystem.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/vNETextureManager.h>
#include <Satchel/KelRecord.h>

#include "engine/vNEDefaultResources.h"
#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "vNEMath.h"
#include "vTextureResourceManager.h"

namespace {

using Effect = vNEDefaultResources::Effect;
// Of the four vertices, as a strip.
using TexCoords = std::array<std::array<float, 2>, 4>;

// Both orders cover the same quad but turn opposite ways: the first triangle is (0,0), (1,0),
// (0,1) here and (0,0), (0,1), (1,0) in the other. Swapping them at a caller changes which side
// faces the viewer.
constexpr TexCoords kRowsFirst = {{{0, 0}, {1, 0}, {0, 1}, {1, 1}}};
constexpr TexCoords kColumnsFirst = {{{0, 0}, {0, 1}, {1, 0}, {1, 1}}};

// All vertices lie at the anchor; the effect moves them apart by their texture coordinates.
void DrawQuad(const vVolBatchKey& key, float x, float y, float z, const TexCoords& texCoords) {
    vVolVertexCursor cursor;
    if (!cursor.OpenDraw(vVolVertexLayout::PositionNormalTexCoord, key)) {
        return;
    }
    for (const auto& [u, v] : texCoords) {
        cursor.SetPosition(x, y, z);
        cursor.SetTexCoord(u, v);
        cursor.Next();
    }
}

// That a side of an image takes.
float GetPixels(int size, float scale) {
    // Rounds to whole pixels but never below one, so that a small image doesn't vanish: 3 * 0.1
    // gives 1 and 5 * 1.5 gives 8.
    return std::max(std::round(static_cast<float>(size) * scale), 1.0f);
}

// Below which alpha a tested picture has holes. Recorded sessions keep the value they were captured with.
double ReadAlphaThreshold() {
    constexpr const char* kLevel = "VISU_PIXMAP_TEXT_ALPHA_TEST";
    constexpr float kThreshold = 0.1f;
    constexpr float kFormerThreshold = 0.4f;
    double threshold = kThreshold;
    if (KelRecord* const record = KelRecord::GetMain()) {
        if (record->IsCapture()) {
            // Marks the capture as made with the present threshold; the replay branch looks for
            // just this level.
            record->SetSoftwareRecordLevel(kLevel, 1);
        } else if (record->IsReplay()) {
            int level = -1;
            record->GetSoftwareRecordLevel(kLevel, level);
            // A level that stays at -1, or is anything but 1, selects 0.4, so a replay without the
            // mark looks as it did with the former limit.
            threshold = level == 1 ? kThreshold : kFormerThreshold;
        }
    }
    // Read last, so the environment overrides the default as well as what a record chose.
    if (KelUnicodeString setting; KelGetEnvValue("KEL_DRAW_PIXELIMAGE_ALPHA", setting)) {
        setting.ConvertToNum(threshold);
    }
    return threshold;
}

float GetAlphaThreshold() {
    // Read at the first use and kept for the rest of the process; a later change of the
    // environment or of the record has no effect.
    static const double s_Threshold = ReadAlphaThreshold();
    return static_cast<float>(s_Threshold);
}

// The values are those that the host passes as a plain number. Mode 4 is handled as 1 and mode 5
// as 2; a value outside the list changes neither blending nor the test.
enum AlphaMode : int {
    eTested = 1,
    eBlended = 2,
    eOpaque = 3,
    eTestedToo = 4,
    eBlendedToo = 5,
    eTestedAndBlended = 6,
};

// Codes of the effect's comparison with the limit.
enum AlphaFunction : int32_t { eGreater = 4, eGreaterOrEqual = 6, eAlways = 7 };

// Sets both parameters in every mode, so that a material which is used again can't keep the test
// of an earlier picture. The limit of 1 has no effect under eAlways.
void SetAlphaTest(vMaterial& material, int alphaMode) {
    int32_t function = eAlways;
    float limit = 1;
    if (alphaMode == eTested || alphaMode == eTestedToo) {
        function = eGreaterOrEqual;
        limit = 0.5f;
    } else if (alphaMode == eTestedAndBlended) {
        // Here a pixel whose alpha equals the limit is dropped, while in the purely tested modes
        // an alpha of exactly 0.5 still passes.
        function = eGreater;
        limit = GetAlphaThreshold();
    }
    material.SetParameterInt("Image_AlphaFunc", function);
    material.SetParameterFloat("Image_AlphaLimit", limit);
}

}  // namespace

// Draws an image of fixed pixel size at a point of the model. The order is: enlarge for tiles, get
// texture and material, capture the state in a key, place the anchor, then fill in the effect's
// parameters and draw. If a step fails, nothing is drawn.
void vVolRender::ImmediateDraw2DImagePixel(const float* xy, const KelPixelImage* source, int alphaMode,
                                           int xOffset, int yOffset) {
    if (!xy || !source || !m_Tracker || !m_MaterialPool || !m_State.m_Viewpoint) {
        return;
    }
    KelReference<KelPixelImage> image(const_cast<KelPixelImage*>(source));
    int width = 0;
    int height = 0;
    image->GetSize(width, height);
    const bool isTile = m_State.m_TiledMode == 1;
    int isInPixels = 0;
    GetDimensionAsPixel(isInPixels);
    // In a tiled picture, an image measured in pixels has to grow with the tile: 16 by 16 at a
    // scale of 4 becomes 64 by 64, and the offsets grow alike. The scale is cut to a whole number
    // first. The local reference is swapped, the caller's image stays as it is.
    if (isTile && isInPixels == 1) {
        const int scale = static_cast<int>(m_State.m_TileScale);
        image =
            KelReference<KelPixelImage>::Adopt(image->CreateZoomedImage(width * scale, height * scale, 2));
        if (!image) {
            return;
        }
        // Read back from the enlarged image, since the size handed to the effect further down
        // comes from these two.
        image->GetSize(width, height);
        xOffset *= scale;
        yOffset *= scale;
    }
    vTextureResourceManager* const textures = vTextureResourceManager::GetInstance();
    vTextureResource* const texture = textures ? textures->GetTexture(image.Get(), true) : nullptr;
    vMaterial* const material =
        texture ? m_MaterialPool->GetMaterial(vNEDefaultResources::FindEffect(Effect::Image2D)) : nullptr;
    if (!material) {
        return;
    }
    textures->AddDrawnTexture(texture);
    // The reference is given away here, so the image can't be used below; its size was read
    // before.
    textures->ReleaseImage(std::move(image));

    const bool isBlended =
        alphaMode == eBlended || alphaMode == eBlendedToo || alphaMode == eTestedAndBlended;
    vVolBatchKey key;
    {
        // The guard covers just the making of the key, which holds on to the blend state. The
        // tracker is back to its former state before the early return below can happen.
        const vVolStateGuard state(*m_Tracker);
        if (isBlended) {
            m_Tracker->ApplyBlendPreset(vVolStateTracker::eAlphaBlend);
        } else if (alphaMode == eOpaque) {
            m_Tracker->ApplyBlendPreset(vVolStateTracker::eOpaque);
            m_Tracker->SetLineAntialiasing(false);
        }
        key = _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleStrip, 4);
    }
    key.m_Material = material;

    // Tiles have a scale of their own.
    const float scale = isTile ? 1 : m_Support->GetPointToPixelScale();
    std::array<float, 2> anchor = {xy[0], xy[1]};
    std::array<float, 2> offset = {static_cast<float>(xOffset) * scale, static_cast<float>(yOffset) * scale};
    // With a 2D viewpoint the offset is worked into the anchor: model to world, to the picture,
    // shifted there, and the same way back. The y of the offset runs against the picture's: pixel
    // (100, 50) with an offset of (8, 4) becomes (108, 46).
    if (m_State.m_2DViewpoint) {
        const vMatrix toWorld = _GetPlaneToWorld();
        vMatrix toModel;
        // The moved point has to return to model coordinates, because the draw applies the
        // placement again. A placement that can't be inverted leaves no way back, so nothing is
        // drawn.
        if (!InvertAffineMatrix4d(toWorld.Data(), toModel.Data())) {
            return;
        }
        const auto world = toWorld.TransformPoint({anchor[0], anchor[1], 0});
        const KelMathPoint2D pixels = _ProjectToPicture(KelMathPoint2D(world.x, world.y));
        const KelMathPoint2D moved = _UnprojectFromPicture({pixels.x + offset[0], pixels.y - offset[1]});
        const auto model = toModel.TransformPoint({moved.x, moved.y, 0});
        anchor = {static_cast<float>(model.x), static_cast<float>(model.y)};
        // The anchor holds the offset already; passing it on to the effect as well would move the
        // image twice.
        offset = {0, 0};
    }
    SetAlphaTest(*material, alphaMode);
    material->SetParameterTexture("imageTexture", texture);
    const KelViewportRectangle area = _GetVisibleArea();
    material->SetParameterFloat2("Image_Viewport", area.m_Width, area.m_Height);
    material->SetParameterFloat2("Image_Size", GetPixels(width, scale), GetPixels(height, scale));
    material->SetParameterFloat2("Image_Offset", offset.data());

    // What is blended depends on what lies below, so the order is advanced before and after, which
    // keeps this draw apart from its neighbours.
    if (isBlended) {
        _AdvanceLayeredDraws();
    }
    DrawQuad(key, anchor[0], anchor[1], _Next2DDepth(), m_State.m_2DViewpoint ? kRowsFirst : kColumnsFirst);
    if (isBlended) {
        _AdvanceLayeredDraws();
    }
}

// Draws an image centred at a place in 3D. It makes a texture for this one call and takes its z
// from the caller, without the steps of the 2D depth.
void vVolRender::ImmediateDraw3DImagePixel(const float* xyz, const KelPixelImage* image, int xOffset,
                                           int yOffset, int alpha) {
    vNETextureManager* const textures = vNETextureManager::GetInstance();
    if (!xyz || !image || !m_Tracker || !m_MaterialPool || !m_State.m_Viewpoint || !m_Support || !textures ||
        _IsMirrored()) {
        return;
    }
    // The conversion to RGBA works in place, so it is done on a copy and the host's image keeps
    // its format.
    const auto copy = KelReference<KelPixelImage>::Adopt(new KelPixelImage(*image));
    if (copy->ConvertTo(RGBA_8BIT) != 0 || !copy->GetPixels()) {
        return;
    }
    int width = 0;
    int height = 0;
    copy->GetSize(width, height);
    const vTexture::ResourceDesc desc(vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault,
                                      static_cast<uint32_t>(width), static_cast<uint32_t>(height), 1, 1,
                                      false);
    vTexture::TransferDesc transfer;
    // Four bytes a pixel, so 64 by 32 takes 8192 bytes. Starting with a 64-bit factor keeps the
    // product from overflowing 32 bits.
    transfer.m_Data = vDataBlob(copy->GetPixels(), uint64_t{4} * desc.m_Width * desc.m_Height);
    vTextureResource* const texture = vTextureResource::CreateInstance(desc, transfer);
    if (!texture) {
        return;
    }
    textures->AddVolatileTexture(texture);

    const float scale = m_Support->GetPointToPixelScale();
    vVolImageMaterialParams params;
    params.m_Texture = texture;
    params.m_Color = m_Color;
    params.m_Size = {GetPixels(width, scale), GetPixels(height, scale)};
    // Half the size plus half a pixel is taken off to centre the image, so m_Size has to be set
    // before. A width of 32 with an offset of 4 at scale 1 gives 4 - 16.5 = -12.5.
    params.m_Offset = {static_cast<float>(xOffset) * scale - (params.m_Size[0] * 0.5f + 0.5f),
                       static_cast<float>(yOffset) * scale - (params.m_Size[1] * 0.5f + 0.5f)};
    params.m_Alpha = alpha;
    // Clears what earlier draws enabled before the material is looked up.
    m_MaterialPool->m_Options.Clear();
    vMaterial* const material = vVolImageMaterialCache::GetMaterial(
        params, vNEDefaultResources::FindEffect(Effect::ImagePixelPipeline));
    if (!material) {
        return;
    }
    vVolBatchKey key = _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleStrip, 4);
    key.m_Material = material;
    DrawQuad(key, xyz[0], xyz[1], xyz[2], kRowsFirst);
}
