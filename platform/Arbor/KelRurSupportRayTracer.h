#pragma once
#include <Arbor/IRurTexture.h>
#include <Arbor/RurRayTracingInfo.h>

#include <array>
#include <cstdint>
#include <map>
#include <vector>

class KelSupport;
class KelViewpoint;

// The host's own ray tracer of a support, which works beside the engine and hands over finished pictures.
// Answers what the host side wrote into its public members. After a resize, ReleaseDevice or a restart of the
// engine the picture has to be handed over again.
class KelRurSupportRayTracer {
public:
    // What to do with a picture; other modes do nothing.
    enum ERefreshMode : int { ePushTexture = 1, ePushRatioZero = 2 };

    // One picture: of a viewpoint, or of one of its eyes.
    struct Result {
        IRurTexturePtr m_Texture;
        float m_WeightedRatio = 0.0f;
    };

    bool m_Activated = false;
    KelRurRayTracingProperties m_Properties;
    IRurTexturePtr m_OutputTexture;
    std::array<int, 2> m_PreviewSize = {};  // 0 none
    // The pictures that wait to be shown, left and right eye; -1 none.
    std::array<int, 2> m_IDsToRefresh = {-1, -1};
    std::array<int, 2> m_RefreshModes = {};
    std::map<int, Result> m_Results;
    std::vector<int> m_RefreshedIDs;

    void UpdateVpList(KelSupport*) {}
    void Reset() {}
    IRurTexturePtr GenerateOutputTexturePtr(KelViewpoint*, uint32_t, uint32_t) const {
        return m_OutputTexture;
    }
    void GetBatchPreviewSize(int& width, int& height) const {
        width = m_PreviewSize[0];
        height = m_PreviewSize[1];
    }

    bool IsActivated() const { return m_Activated; }
    const KelRurRayTracingProperties& GetProperties() const { return m_Properties; }
    void GiveViewpointIDToRefresh(KelViewpoint*, int ids[2], int modes[2]) const {
        for (size_t eye = 0; eye < 2; ++eye) {
            ids[eye] = m_IDsToRefresh[eye];
            modes[eye] = m_RefreshModes[eye];
        }
    }
    IRurTexturePtr GetResultTexturePtr(int id) const {
        const auto found = m_Results.find(id);
        return found == m_Results.end() ? IRurTexturePtr() : found->second.m_Texture;
    }
    float GetWeightedComputingRatio(int id) const {
        const auto found = m_Results.find(id);
        return found == m_Results.end() ? 0.0f : found->second.m_WeightedRatio;
    }
    void SetViewpointRefreshed(int id) { m_RefreshedIDs.push_back(id); }
};
