#pragma once
#include <Anvil/vSingleton.h>
#include <Anvil/vTexture.h>
#include <OndixMath/vTVec.h>

#include <array>
#include <cstdint>
#include <unordered_map>
#include <utility>
#include <vector>

// One element of the feedback of a sparse texture; passed through.
struct vFeedbackLayout {
    std::array<uint32_t, 4> m_Words = {};
};

// Answers about sparse textures. Hardware for them isn't there, so the instance is missing unless somebody
// who wants to run these branches creates it and sets the answers.
class vSparseTextureManager : public vSingleton<vSparseTextureManager> {
public:
    // False without page sizes.
    bool GetCommonSparseTextureInfo(const vTexture::ResourceDesc& desc,
                                    std::vector<ONK::vTVec3<unsigned>>& pageSizes) const;
    unsigned GetLastFeedbackElementCount(const unsigned& id) const;
    // The elements stay the manager's.
    std::pair<vFeedbackLayout*, uint64_t> GetLastFeedbackElements(const unsigned& id);
    // Copies up to `capacity` elements from `first` on; `count` tells how many.
    void GetLastFeedbackElements(const unsigned& id, vFeedbackLayout* destination, unsigned first,
                                 unsigned capacity, unsigned* count) const;

    std::vector<ONK::vTVec3<unsigned>> m_PageSizes;
    std::unordered_map<unsigned, std::vector<vFeedbackLayout>> m_Feedback;
};
