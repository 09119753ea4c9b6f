#pragma once
#include <Plinth/RurSparseManager.h>

// The host's view of the rasterizer's sparse textures. The rasterizer's manager is looked up at every call
// and is missing on most machines; every answer is then neutral.
class vNESparseManager final : public RurSparseManager {
public:
    std::uint32_t NextIdentifier() override { return m_NextIdentifier++; }
    // True when the question could be asked; the sizes are empty when the rasterizer has no answer.
    bool GetCommonSparseTextureInfo(const IRurSparseQuery& query,
                                    std::vector<ONK::vTVec3<std::uint32_t>>& sizes) override;
    std::uint32_t GetSparseCapability() override;
    std::uint32_t GetLastFeedbackElementCount(const std::uint32_t& identifier) override;
    std::pair<vFeedbackLayout*, std::uint64_t> GetLastFeedbackElements(
        const std::uint32_t& identifier) override;
    void GetLastFeedbackElements(const std::uint32_t& identifier, vFeedbackLayout* destination,
                                 std::uint32_t first, std::uint32_t capacity, std::uint32_t* count) override;

private:
    std::uint32_t m_NextIdentifier = 0;
};
