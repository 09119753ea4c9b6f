#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelRurColor.h>
#include <Arbor/RurAppearance.h>
#include <OndixMath/vTVec.h>

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "cameras/vNESharedRenderMatrix.h"

class KelColorMap;
class KelGraphicMaterial;
class KelRurRenderingStyleSet;
class KelVizDisplayContext;
class RurMaterialApplication;
struct CustomPassFilter;
struct KelPartView;

// The display settings of a support and its host viewpoint in one comparable value. The viewpoint gathers
// one per frame to see what changed; its render data and the retained scene keep copies.
class vNEAppearance {
public:
    vNEAppearance();
    // Without the host's appearance: a scene starts with the default one.
    vNEAppearance(const vNEAppearance& other);
    vNEAppearance& operator=(const vNEAppearance& other);
    ~vNEAppearance();

    // Whether the two ask for different pictures. A NaN always counts as changed.
    static bool HasChanged(const vNEAppearance& a, const vNEAppearance& b);
    // Both show the same version of the support's rendering style, or neither shows one.
    bool HasSameStyle(const vNEAppearance& other) const;

    // Derives the mask from m_ViewMode.
    void ComputeViewModeMask();
    int32_t GetViewModeMask() const { return m_ViewModeMask; }

    void SetDefaultMaterialApplication(RurMaterialApplication* application);
    void SetGASLookMaterial(KelGraphicMaterial* material);
    // Keeps a copy, so that an edit of the styles is a change, too, and their materials, so that a new one
    // can't take the address of an old one.
    void SetCustomRenderingStyle(const KelRurRenderingStyleSet* styles);
    // Takes the border edges of the user's display settings.
    void ReadBorderEdges();
    // Writes the world scale into the shared matrix.
    void UpdateRenderMatrix();
    // (1, 1, 1) for a viewpoint without a world scale, which has zeros.
    ONK::vTVec3<double> GetWorldScale() const;
    KelPartView GetPartView() const;
    // The number of known filters for an unknown one.
    int32_t GetCustomPassFilterIndex(const CustomPassFilter& filter) const;

    uint32_t m_ViewMode = 0;
    int32_t m_PLMViewMode = -1;
    uint32_t m_ShowSpace = 1;
    uint32_t m_Background3DViewMode = 0;
    uint32_t m_TransparencyMode = 0;
    RurAppearance m_HostAppearance;
    std::array<float, 3> m_DefaultMaterialValues = {1, 0, 0};  // lighting scale, specular, shininess
    uint32_t m_AmbientActivated = 1;
    float m_CullingPrecision = 0;
    int32_t m_PixelCullingPrecision = 0;
    uint32_t m_DisplayLayerType = 31;
    KelRurColorf m_BackgroundColor{1, 1, 1, 1};
    uint32_t m_FogOn = 0;
    uint8_t m_HybridDiffVisu = 0;
    bool m_GraduatedBackground = false;
    uint32_t m_JitterSampleCount = 1;
    int32_t m_AntiAliasingMode = 0;
    float m_AntiAliasingOffset = 0;
    uint32_t m_AAMode = 2;
    uint32_t m_SampleCount = 1;  // by that mode and the support's factor
    uint32_t m_BorderEdgesMode = 0;
    uint32_t m_BorderEdgesColor = 0;  // red in the lowest byte, then green, blue
    uint32_t m_BorderEdgesThickness = 0;
    KelVizDisplayContext* m_DisplayContext = nullptr;
    KelColorMap* m_ColorMap = nullptr;
    uint64_t m_ColorMapVersion = 0;
    uint32_t m_ProjectionType = 1;
    int32_t m_StereoMode = 0;
    float m_StereoValue = 0;
    uint8_t m_MultiColorCapping = 0;
    ONK::vTVec3<double> m_WorldScale;
    uint8_t m_DecalsPresent = 0;
    float m_PointToPixelScale = 1.0f;
    vNESharedRenderMatrix m_RenderMatrix;  // the world scale
    std::array<int32_t, 6> m_ClippingPlaneIds = {-1, -1, -1, -1, -1, -1};
    uint32_t m_ClippingPlaneMode = 0;
    std::vector<float> m_ClippingPlanes;  // all points, then all normals
    std::array<float, 3> m_GlobalAmbientLight = {};
    uint8_t m_RayTracingInCurrentMode = 0;
    KelReference<KelRurRenderingStyleSet> m_CustomRenderingStyle;
    uint8_t m_GPUSectionProfileActive = 0;
    KelRurColorf m_GPUSectionProfileColor{1, 1, 1, 1};
    uint8_t m_AllZBufferElements = 0;
    uint32_t m_TwoSideLightingMode = 1;
    uint8_t m_QualityFlag = 0;
    uint8_t m_AlternateRepVisu = 0;
    std::map<uint32_t, uint32_t> m_CustomFilters;  // filter value -> index
    float m_TextureLodBias = 0;
    int32_t m_ViewModeMask = 0;
    KelReference<RurMaterialApplication> m_DefaultMaterialApplication;
    KelReference<KelGraphicMaterial> m_GASLookMaterial;

private:
    std::vector<KelReference<KelGraphicMaterial>> m_StyleMaterials;
};
