#pragma once
#include <OndixMath/vTVec.h>

#include <cstdint>
#include <utility>
#include <vector>

struct IRurSparseQuery;
struct vFeedbackLayout;

// Answers the host's questions about sparse textures. The engine implements it, the host deletes it.
class RurSparseManager {
public:
    virtual std::uint32_t NextIdentifier() = 0;
    // Possible page sizes.
    virtual bool GetCommonSparseTextureInfo(const IRurSparseQuery& query,
                                            std::vector<ONK::vTVec3<std::uint32_t>>& sizes) = 0;
    virtual std::uint32_t GetSparseCapability() = 0;
    // Which pages the GPU wanted in the last frames.
    virtual std::uint32_t GetLastFeedbackElementCount(const std::uint32_t& identifier) = 0;
    virtual std::pair<vFeedbackLayout*, std::uint64_t> GetLastFeedbackElements(
        const std::uint32_t& identifier) = 0;
    virtual void GetLastFeedbackElements(const std::uint32_t& identifier, vFeedbackLayout* destination,
                                         std::uint32_t first, std::uint32_t capacity,
                                         std::uint32_t* count) = 0;
    virtual ~RurSparseManager() = default;
};
