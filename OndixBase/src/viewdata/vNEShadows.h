#pragma once
#include <Abacus/KelMathTypes.h>
#include <Arbor/RurShadowSettings.h>
#include <Kiln/vLight.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTVec.h>

#include <cstdint>
#include <string>
#include <vector>

class KelRurInfiniteEnvironmentExtendedData;
class KelSupport;
class KelViewpoint;
class l_KelSupport;

// One shadow-casting light of a support.
struct vNEShadowLight {
    enum EKind : uint32_t { eDirectional, eSpot, eOmni };  // omni: six layers, the faces of a cube

    uint32_t GetLayerCount() const { return m_Kind == eOmni ? 6 : m_CascadeCount; }

    // A Kel3DLightSourceRep or a KelRurLightEnvData; only compared, never followed.
    const void* m_HostLight = nullptr;
    ONK::vSmartPtr<vLight> m_RenderLight;  // attached by the scene's light system
    uint32_t m_Kind = eDirectional;
    uint32_t m_CascadeCount = 1;
    uint8_t m_MainView = 0;  // casts onto the scene
    uint32_t m_FirstLayer = 0;
    uint8_t m_DualQualityExcluded = 0;
    ONK::vTVec3<double> m_Position;
    uint8_t m_Ground = 0;  // casts onto the ground
    float m_GroundBlurRatio = 0;
    float m_Intensity = 1.0f;       // its share of the ground's shadow
    uint32_t m_GroundBlurMode = 0;  // 1 linear, 2 quadratic
};

// The shadow casters of a support, at most eight, and the layout of its shadow maps.
struct vNEShadowLayout {
    // Lights of the main view's cascades and cones come first, omni lights last.
    std::vector<vNEShadowLight> m_Lights;
    uint32_t m_NonPointLayerCount = 0;
    uint32_t m_TotalLayerCount = 0;
    uint32_t m_PointLightCount = 0;
    uint32_t m_SkippedPointLightCount = 0;  // host lights of a kind that casts no shadow here
    uint32_t m_MainViewLightCount = 0;
    int32_t m_CascadedLightIndex = -1;  // first light with several cascades
    uint32_t m_GroundShadowCount = 0;
    uint32_t m_GroundPointLightCount = 0;
    uint32_t m_FirstGroundLightIndex = 0;
    uint32_t m_ShadowMapSize = 0;  // texels
    uint32_t m_GroundShadowMapSize = 0;
};

// Describes the shadows of a support. Owned by the viewpoint of the main 3D view. Shadow cameras, passes and
// the light system go by it.
class vNEShadows : public vNEShadowLayout {
public:
    // Takes over the support's shadow settings and, after Invalidate or when it asks for other shadows,
    // collects the lights again that the viewpoint sees. Tells whether the passes must follow.
    bool Update(const KelSupport& support, const KelViewpoint* viewpoint);
    void Invalidate() { m_Dirty = 1; }

    // The records of the shadow cameras, which own them, and the buffer they go to.
    const void* m_MatrixBufferData = nullptr;
    std::string m_MatrixBufferName;
    uint64_t m_MatrixBufferOffset = 0;
    uint64_t m_MatrixBufferSize = 0;
    std::string m_ShadowBufferName;  // given by the pass-system factory

    RurShadowSettings m_Settings;
    uint8_t m_Dirty = 1;

private:
    // What the support asks for.
    struct vRequest {
        bool operator==(const vRequest&) const = default;

        bool m_Scene = false;
        bool m_Ground = false;
        bool m_DualQuality = false;
        uint32_t m_MaxMapSize = 0;
        uint32_t m_CascadeCount = 0;
        uint32_t m_Technique = 0;
        const KelRurInfiniteEnvironmentExtendedData* m_Environment = nullptr;
        KelMathDirectionf m_Sun;
    };

    static vRequest _GetRequest(const l_KelSupport& support);
    static uint32_t _GetSortKey(const vNEShadowLight& light);

    bool _Collect(const KelSupport& support, const KelViewpoint* viewpoint, const vRequest& request);
    // Both give the number of lights that count for the ground.
    uint32_t _AddHostLights(const KelViewpoint* viewpoint, const vRequest& request);
    uint32_t _AddEnvironmentLights(const vRequest& request);
    void _CountLayers();
    bool _HasChanged(const vNEShadowLayout& before) const;

    vRequest m_Request;  // that the lights were collected for
};
