#pragma once
#include <Arbor/KelRep.h>
#include <Kiln/vLight.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <memory>
#include <optional>

class Kel3DLightSourceRep;
class KelRurLight;
class vNELightCallback;
class vNELightProfileMap;

// One light of the host and the renderer's light that follows it. Owned by who gathers the lights: the light
// system, its observer of the visualization scene, or the ambiance. vNESceneLightSystem converts it. Main
// thread.
class vNELightRecord {
public:
    using Float3 = ONK::vTVec3<float>;
    using Matrix = ONK::vTMatrix44<double>;

    vNELightRecord();
    // Follows every change of a light of the visualization scene. Must stay where it is; the map must outlive
    // it.
    vNELightRecord(KelRurLight& light, vNELightProfileMap& profiles);
    // Shares the renderer's light. A copy doesn't follow the changes of a scene's light.
    vNELightRecord(const vNELightRecord& other);
    vNELightRecord& operator=(const vNELightRecord&) = delete;
    ~vNELightRecord();

    // The light source to follow, which may die before the record does.
    void SetRep(const Kel3DLightSourceRep& rep);
    const Kel3DLightSourceRep* GetRep() const;

    void MarkDirty() { m_IsDirty = true; }
    // Where the light's own frame lies in the world.
    void SetMatrix(const Matrix& matrix);
    void ClearMatrix();

    bool IsSunShadowCaster() const;
    bool IsMainLightCandidate() const;
    // Made on first use.
    vLight& MakeLight();

    bool m_IsDirty = true;
    bool m_MovesWithViewer = false;
    ONK::vSmartPtr<vLight> m_Light;  // null before the first conversion

    // In the light's own frame. Directions of directional lights and spots point towards the light.
    Float3 m_Position;
    Float3 m_Direction{1, 0, 0};
    Float3 m_Up{0, 1, 0};
    std::optional<Matrix> m_Matrix;  // none: the identity

    const void* m_HostLight = nullptr;  // only compared

private:
    vCycleBreakerWeakRefPointer m_Rep;
    std::unique_ptr<vNELightCallback> m_Callback;
};
