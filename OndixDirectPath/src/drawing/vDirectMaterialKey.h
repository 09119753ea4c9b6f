#pragma once
#include <Arbor/KelDrawnLook.h>
#include <Kiln/vShaderOptions.h>

#include <array>
#include <cstdint>

class KelGraphicMaterial;
class RurMaterialApplication;
class vTextureResource;

using vDirectDrawKind = KelDrawnKind;

// What one draw of the retained scene needs of its renderer material. Draws with equal keys share one. A
// plain value; nothing in it is owned.
struct vDirectMaterialKey {
    // Ends at the first -1; the last place is always the end.
    using ClipIds = std::array<int32_t, 7>;

    enum EFlag : uint8_t {
        eDecal = 1,
        eLightMapFlag = 2,
        eClipVolumeDebug = 4,
        // The draw's vertices ask for a material of their own kind.
        eFixedSize = 8,
        eCameraFacingArrow = 16,
        eText = 32,
        eReferencePlane = 64,
        eVertexFlag11 = 128,
    };

    // The order of the map of materials.
    bool operator<(const vDirectMaterialKey& other) const;

    RurMaterialApplication* m_MaterialApplication = nullptr;
    ClipIds m_ClipPlanes = {-1, 0, 0, 0, 0, 0, -1};
    ClipIds m_ClipSpheres = {-1, 0, 0, 0, 0, 0, -1};
    uint32_t m_CurveClippingIds = 0xFFFFFFFF;
    uint64_t m_ClipVolume = 0;  // the host's id
    uint32_t m_ClipVolumeUniqueId = 0;
    uint32_t m_ClipVolumeMatrixIndex = 0;
    uint8_t m_ClipVolumeDistanceMode = 0;
    int8_t m_ClipVolumeValue = -1;

    uint32_t m_MarkerType = 0;
    float m_PointSize = 0;
    vDirectDrawKind m_Kind = vDirectDrawKind::Face;
    uint32_t m_Attributes = vGfxAttrib::kDefaultAttributes;  // as vGfxAttrib
    uint32_t m_Color = 255;
    vShaderOptions::Options m_ShaderOptions;
    vShaderOptions::Options m_ViewpointOptions;  // not compared

    vTextureResource* m_LightMap = nullptr;
    uint32_t m_LightChannels = 0xFFFFFFFF;
    uint32_t m_InstanceBuffer = 0;
    const float* m_TextureMatrix = nullptr;  // 16 values; compared by address

    // Slots of the light-probe records, -1 for none.
    int32_t m_IBLLocalIndex = -1;
    uint32_t m_IBLLocalTransformed = 0;
    uint32_t m_IBLCorrection = 0;
    int32_t m_IBLCorrectionIndex = -1;

    uint32_t m_ProjectorMode = 1;
    uint32_t m_DecalId = 0;
    uint8_t m_Flags = 0;
    bool m_IsOpaque = false;  // says a material of the host's, also when the draw can't be shown with it

    uint32_t m_BoneTransformationBuffer = 0;
    uint32_t m_BonePositionBuffer = 0;
    uint32_t m_BoneCount = 0;

    std::array<float, 4> m_CappingColor = {0, 0, 0, 1};
    uint32_t m_CappingValue = 0xFFFFFFFF;  // 2 * index + 1, 0 without capping
    std::array<float, 3> m_SectionProfileColor = {1, 1, 1};
    uint16_t m_Topology = 3;        // vDrawDescription::Topology
    uint8_t m_NoPick = 0;           // not compared: it is an option
    uint32_t m_RenderingStyle = 0;  // not compared: it chooses a material of the host
    // That material, and the application that it is of: found with the renderer material, not compared.
    KelGraphicMaterial* m_ShownMaterial = nullptr;
    RurMaterialApplication* m_ShownApplication = nullptr;
};
