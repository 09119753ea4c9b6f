#pragma once
#include <Arbor/KelRurInfiniteEnvironment.h>

#include <cstdint>
#include <optional>

class KelSupport;
class KelViewpoint;
class vNEPassSystemUpdater;
class vNESceneLightSystem;
class vNEShadows;
class vNEViewpointRenderData;
class vNullCS;

// Brings the environment that the host gave to a support into the frames of its main viewpoint, which owns
// this and calls both steps of each frame. Main thread. Draws neither ground nor background.
class vNEAmbiance {
public:
    // Null when the support has none.
    static KelRurInfiniteEnvironmentExtendedData* FindEnvironment(const KelSupport& support);

    // Early in the refresh: after the shadows, before the pass system.
    void SaveSupportAmbiance(const KelSupport& support, const vNEShadows* shadows,
                             vNEViewpointRenderData& data, vNEPassSystemUpdater& updater,
                             bool approximatesSky);
    // The end of the refresh.
    void RefreshBackgroundAndGround(KelSupport&, KelViewpoint&, vNESceneLightSystem&, const vNEShadows*,
                                    vNEViewpointRenderData&, uint32_t /*directMode*/, vNullCS&) {}

    // The host has changed the environment.
    void Dirtify() { m_IsChanged = true; }
    void DirtifyGroundColor() {}
    void DirtifyGroundShadows() {}
    void DirtifyGroundLighting() {}
    void DirtifyGroundPosition() {}

private:
    bool m_IsChanged = true;
    std::optional<KelRurInfiniteEnvironmentExtendedData> m_Saved;  // as of the last change
};
