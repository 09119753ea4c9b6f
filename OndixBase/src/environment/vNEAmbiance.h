#pragma once
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "environment/vNEAmbianceIBL.h"
#include "environment/vNEGround.h"
#include "environment/vNELightRecord.h"

class KelSupport;
class KelViewpoint;
class vNEPassSystemUpdater;
class vNEShadows;
class vNEViewpointRenderData;
class vNode3D;
class vNullCS;

// Brings the environment that the host gave to a support into the frames of its main viewpoint, which owns
// this and calls both entries in each frame: backgrounds, grounds, image-based lighting and the environment's
// own lights. Between frames the outside only marks what is out of date. Main thread.
class vNEAmbiance {
public:
    vNEAmbiance();
    vNEAmbiance(const vNEAmbiance&) = delete;
    vNEAmbiance& operator=(const vNEAmbiance&) = delete;
    virtual ~vNEAmbiance();

    // Null when the support has none.
    static KelRurInfiniteEnvironmentExtendedData* FindEnvironment(const KelSupport& support);

    // Early in the refresh: after the shadows, before the pass system. The shadows may be null.
    void SaveSupportAmbiance(const KelSupport& support, const vNEShadows* shadows,
                             vNEViewpointRenderData& data, vNEPassSystemUpdater& updater,
                             bool approximatesSky);
    // The end of the refresh: what is drawn behind and below the scene, into the system that draws without
    // culling.
    void RefreshBackgroundAndGround(const KelSupport& support, const KelViewpoint& viewpoint,
                                    const vNEShadows* shadows, vNEViewpointRenderData& data,
                                    uint32_t directMode, vNullCS& nodes);

    // The host has changed the environment.
    void Dirtify();
    void DirtifyGroundColor();
    void DirtifyGroundShadows();
    void DirtifyGroundLighting();
    void DirtifyGroundPosition();

    // Appends a pointer to each of the environment's lights. They hold until the next frame.
    void GetLightRecords(std::vector<vNELightRecord*>& records);
    // Whether the environment's sun takes the place of the scene's.
    bool GetSunShadowSwitch() const { return m_SunShadowSwitch; }

private:
    using Environment = KelRurInfiniteEnvironmentExtendedData;
    struct EnvironmentRelease {
        void operator()(Environment* environment) const { environment->Release(); }
    };

    // Steps of a frame; the environment may be null in all of them.
    void CheckAmbiance(const Environment* environment);
    void _RefreshGroundPlacementAndAO(const Environment* environment, const vNEShadows* shadows,
                                      const KelSupport& support, vNEViewpointRenderData& data);
    void RefreshLighting(const Environment* environment, const KelSupport& support,
                         vNEViewpointRenderData& data);
    void _ConvertLights(const Environment* environment);
    void RefreshBackgrounds(const KelSupport& support, const Environment* environment, uint32_t directMode,
                            vNullCS& nodes);

    // The backgrounds are drawn by rising order. All three give null when there is nothing to draw.
    static ONK::vRefPtr<vNode3D> _BuildBackground(const KelRurBackgroundEnvExtendedData& background,
                                                  uint64_t order);
    static ONK::vRefPtr<vNode3D> _BuildGroundBackground(const KelRurPlaneEnvExtendedData& plane,
                                                        uint64_t order);
    static ONK::vRefPtr<vNode3D> _CreateBackgroundPrimitive(const char* effect,
                                                            const KelRurParameters& parameters,
                                                            uint64_t order, const char* technique);

    bool m_AreBackgroundsDirty = true;
    bool m_IsLightingDirty = true;
    bool m_IsQualityDirty = true;
    bool m_IsSaveDirty = true;
    bool m_NeedsCheck = false;  // the environment may have changed; what of it, a comparison tells
    std::unique_ptr<Environment, EnvironmentRelease> m_Saved;  // as of the last change
    std::array<vNEGround, 2> m_Grounds;
    vNEAmbianceIBL m_IBL;
    std::vector<vNELightRecord> m_LightRecords;
    bool m_SunShadowSwitch = false;
    std::vector<ONK::vRefPtr<vNode3D>> m_Backgrounds;  // null where a background draws nothing
};
