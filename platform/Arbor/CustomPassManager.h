#pragma once
#include <Arbor/CustomPassDesc.h>

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

class Kel3DViewpoint;
class KelSupport;

// A camera of the host's passes.
class CustomPassCamera {
public:
    Kel3DViewpoint* m_Viewpoint = nullptr;  // not owned

    Kel3DViewpoint* GetViewpoint() const { return m_Viewpoint; }
};

// The passes, render targets and cameras that the host adds to the frames of one support: each support needs
// a manager of its own, because the first that has seen a change takes the mark off. Held by shared pointer;
// the descriptions stay the host's. Answers what the host side wrote into its public members.
class CustomPassManager {
public:
    // Why a custom camera is asked about.
    enum EReason : uint32_t { eViewpoint, eMirror, eLeft, eRight };

    // Entries may be null; they count in the order.
    std::array<std::vector<CustomPassDesc*>, CustomPassDesc::s_LocationCount> m_Passes;
    std::vector<CustomRenderTargetDesc> m_RenderTargets;
    std::map<uint32_t, CustomPassCamera> m_Cameras;
    std::map<uint32_t, uint32_t> m_CustomFilters;  // as of the last UpdateCustomFiltersMap
    uint32_t m_SkipFlags = 0;
    bool m_NormalMapNeeded = false;
    bool m_NeedGenerate = false;
    bool m_NeedUpdateParameters = false;
    bool m_NeedUpdateCamera = false;
    // The host's part in placing its cameras; without one nothing moves them.
    std::function<bool(uint32_t id, Kel3DViewpoint* previous, Kel3DViewpoint* current, uint32_t reason)>
        m_OnCamera;
    std::function<int(uint32_t id, const double* baseView, const double* baseProjection, double* latestView,
                      double* latestProjection)>
        m_OnCameraPassThrough;

    void Prepare() {}
    void UpdateDefaultFormats(KelSupport&, bool) {}

    bool NeedGenerate() const { return m_NeedGenerate; }
    bool NeedUpdateParameters() const { return m_NeedUpdateParameters; }
    void ResetUpdate() { m_NeedGenerate = m_NeedUpdateParameters = false; }
    bool IsNormalMapNeeded() const { return m_NormalMapNeeded; }
    uint32_t GetSkipFlags() const { return m_SkipFlags; }

    const std::vector<CustomPassDesc*>& GetPassesAtLocation(CustomPassDesc::EPassLocation location) const;
    // Null past the end.
    const CustomRenderTargetDesc* GetRenderTarget(uint32_t index) const {
        return index < m_RenderTargets.size() ? &m_RenderTargets[index] : nullptr;
    }

    // Numbers the filters that the passes use, 0 to 15 in the order of their values; further ones get none.
    void UpdateCustomFiltersMap();
    const std::map<uint32_t, uint32_t>& GetCustomFiltersMap() const { return m_CustomFilters; }

    bool NeedUpdateCamera() const { return m_NeedUpdateCamera; }
    void ResetUpdateCamera() { m_NeedUpdateCamera = false; }
    // Null for an unknown id.
    const CustomPassCamera* GetCamera(uint32_t id) const;
    bool NotifyCamera(uint32_t id, Kel3DViewpoint* previous, Kel3DViewpoint* current, uint32_t reason) const;
    // Matrices of 16 values. Non-zero when it changed the latest ones.
    int NotifyCameraPassThrough(uint32_t id, const double* baseView, const double* baseProjection,
                                double* latestView, double* latestProjection) const;
};
