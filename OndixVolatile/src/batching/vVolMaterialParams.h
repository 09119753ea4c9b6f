/*
 * Describes the look of a volatile draw as plain values. The material cache takes a record's bytes
 * together with effect, technique and options as the key, and calls Apply only when it has no
 * material for that key in the frame. A field therefore separates materials even if Apply doesn't
 * read it, and values that mean the same but differ in their bits, such as 0.0 and -0.0, get two
 * materials. Eight-byte fields, where there are any, come first, so that the four-byte ones behind
 * them leave no gaps.
 */
#pragma once
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>

class KelGraphicMaterial;
class vMaterial;

// The values of one volatile draw's material, one record for each look. They are compared and hashed byte for
// byte, so none of them has padding; what they point to lives for the frame.

// A clipping volume is the draw's to bind; its placement keeps the materials of two volumes apart.

using vVolColor = std::array<float, 4>;
// Ends at the first -1.
using vVolClipIndices = std::array<int32_t, 6>;
constexpr vVolClipIndices kVolNoClipIndices = {-1, -1, -1, -1, -1, -1};

struct vVolGeometryMaterialParams {
    vTextureResource* m_LightMap = nullptr;
    vVolColor m_Color = {};
    int32_t m_LightChannels = -1;
    int32_t m_SectionMap = -1;
    int32_t m_ClipVolumeMap = -1;
    int32_t m_ClipVolumeMatrix = -1;
    int32_t m_CCID = 0;
    int32_t m_CurveClippingIds = 0;
    // Fill the places behind the first -1 with -1 too: {3, -1, 5, ...} and {3, -1, -1, ...} clip
    // alike but compare as different looks.
    vVolClipIndices m_ClipPlanes = kVolNoClipIndices;
    vVolClipIndices m_ClipSpheres = kVolNoClipIndices;
    vVolColor m_CappingColor = {};
    std::array<float, 3> m_SectionProfileColor = {};
    float m_Shininess = 0;
    float m_Specular = 0;
    uint32_t m_BoneTransformationBuffer = 0;
    uint32_t m_BonePositionBuffer = 0;
    uint32_t m_BoneCount = 0;
    // Apply only tests it against zero. As m_Color is still compared, draws with a global colour
    // share a material only if they agree in m_Color as well.
    uint32_t m_GlobalColor = 0;  // comes with each packet: the colour above doesn't count
    float m_VertexColorFactor = 1;

    void Apply(vMaterial* material) const;
};
// One pointer and 36 fields of four bytes. Behind a pointer their number has to stay even: an odd
// one would bring four bytes of padding at the end, whose content nobody sets but the comparison
// would read.
static_assert(sizeof(vVolGeometryMaterialParams) == 8 + 36 * 4);

struct vVolTexturedMaterialParams {
    KelGraphicMaterial* m_GraphicMaterial = nullptr;
    uint64_t m_Version = 0;  // its own: another one may follow at its address within the frame
    vTextureResource* m_LightMap = nullptr;
    vVolColor m_Color = {};
    int32_t m_LightChannels = -1;
    float m_OpacityFactor = 1;
    float m_ColorFactor = 1;
    uint32_t m_TextureMatrix = 0;  // render matrix
    int32_t m_SectionMap = -1;
    int32_t m_ClipVolumeMap = -1;
    int32_t m_ClipVolumeMatrix = -1;
    uint32_t m_BoneTransformationBuffer = 0;
    uint32_t m_BonePositionBuffer = 0;
    uint32_t m_BoneCount = 0;
    vVolClipIndices m_ClipPlanes = kVolNoClipIndices;
    vVolClipIndices m_ClipSpheres = kVolNoClipIndices;

    void Apply(vMaterial* material) const;
};
static_assert(sizeof(vVolTexturedMaterialParams) == 3 * 8 + 26 * 4);

struct vVolMarkerMaterialParams {
    uint32_t m_MarkerType = 0;
    float m_PointSize = 0;
    vVolColor m_Color = {};
    int32_t m_SectionMap = -1;
    int32_t m_ClipVolumeMap = -1;
    int32_t m_ClipVolumeMatrix = -1;
    vVolClipIndices m_ClipPlanes = kVolNoClipIndices;
    vVolClipIndices m_ClipSpheres = kVolNoClipIndices;

    void Apply(vMaterial* material) const;
};
// Without a pointer the record is aligned to four bytes, so the odd count of 21 leaves no padding.
static_assert(sizeof(vVolMarkerMaterialParams) == 21 * 4);

struct vVolText3DMaterialParams {
    vTextureResource* m_Atlas = nullptr;
    vVolColor m_Color = {};
    vVolColor m_AmbientColor = {};
    std::array<float, 3> m_AnchorPoint = {};
    int32_t m_SectionMap = -1;
    int32_t m_ClipVolumeMap = -1;
    int32_t m_ClipVolumeMatrix = -1;
    vVolClipIndices m_ClipPlanes = kVolNoClipIndices;
    vVolClipIndices m_ClipSpheres = kVolNoClipIndices;

    void Apply(vMaterial* material) const;
};
static_assert(sizeof(vVolText3DMaterialParams) == 8 + 26 * 4);

struct vVolImageMaterialParams {
    vTextureResource* m_Texture = nullptr;
    vVolColor m_Color = {};
    std::array<float, 2> m_Size = {};
    std::array<float, 2> m_Offset = {};
    int32_t m_Alpha = 0;
    // Makes the number of four-byte fields even: with 9 of them the values would end at byte 44
    // and the record be padded to 48. Leave it zero, since it is compared too.
    int32_t m_Reserved = 0;

    void Apply(vMaterial* material) const;
};
static_assert(sizeof(vVolImageMaterialParams) == 8 + 10 * 4);

struct vVolTextMaterialParams {
    vTextureResource* m_Atlas = nullptr;
    std::array<float, 16> m_Filter = {};
    vVolColor m_Color = {};
    float m_Gamma = 1;
    uint32_t m_Reserved = 0;

    void Apply(vMaterial* material) const;
};
static_assert(sizeof(vVolTextMaterialParams) == 8 + 22 * 4);

struct vVolTextGammaMaterialParams {
    vTextureResource* m_Atlas = nullptr;
    vVolColor m_Color = {};
    float m_Gamma = 1;
    uint32_t m_Reserved = 0;

    void Apply(vMaterial* material) const;
};
static_assert(sizeof(vVolTextGammaMaterialParams) == 8 + 6 * 4);

struct vVolTextOutlineMaterialParams {
    vTextureResource* m_Atlas = nullptr;
    vVolColor m_Color = {};
    vVolColor m_OutlineColor = {};
    float m_OutlineThreshold = 0;
    uint32_t m_Reserved = 0;

    void Apply(vMaterial* material) const;
};
static_assert(sizeof(vVolTextOutlineMaterialParams) == 8 + 10 * 4);

struct vVolTextColorMaterialParams {
    vTextureResource* m_Atlas = nullptr;
    vVolColor m_Color = {};

    void Apply(vMaterial* material) const;
};
// Four floats behind the pointer make 24 bytes, so this record needs no filler.
static_assert(sizeof(vVolTextColorMaterialParams) == 8 + 4 * 4);
