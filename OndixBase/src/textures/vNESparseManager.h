#pragma once
#include <Plinth/RurSparseManager.h>

// The host's view of the rasterizer's sparse textures. The rasterizer's manager is looked up at every call
// and is missing on most machines; every answer is then neutral.
class vNESparseManager final : public RurSparseManager {
public:
    uint32_t NextIdentifier() override { return m_NextIdentifier++; }
    // True when the question could be asked; the sizes are empty when the rasterizer has no answer.
    bool GetCommonSparseTextureInfo(const IRurSparseQuery& query,
                                    std::vector<ONK::vTVec3<uint32_t>>& sizes) override;
    uint32_t GetSparseCapability() override;
    uint32_t GetLastFeedbackElementCount(const uint32_t& identifier) override;
    std::pair<vFeedbackLayout*, uint64_t> GetLastFeedbackElements(const uint32_t& identifier) override;
    void GetLastFeedbackElements(const uint32_t& identifier, vFeedbackLayout* destination, uint32_t first,
                                 uint32_t capacity, uint32_t* count) override;

private:
    uint32_t m_NextIdentifier = 0;
};
