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
    virtual uint32_t NextIdentifier() = 0;
    // Possible page sizes.
    virtual bool GetCommonSparseTextureInfo(const IRurSparseQuery& query,
                                            std::vector<ONK::vTVec3<uint32_t>>& sizes) = 0;
    virtual uint32_t GetSparseCapability() = 0;
    // Which pages the GPU wanted in the last frames.
    virtual uint32_t GetLastFeedbackElementCount(const uint32_t& identifier) = 0;
    virtual std::pair<vFeedbackLayout*, uint64_t> GetLastFeedbackElements(const uint32_t& identifier) = 0;
    virtual void GetLastFeedbackElements(const uint32_t& identifier, vFeedbackLayout* destination,
                                         uint32_t first, uint32_t capacity, uint32_t* count) = 0;
    virtual ~RurSparseManager() = default;
};
