/*
 * Answers questions about sparse textures from two public members, the page sizes and the feedback
 * by id. Lookups go through find, so that asking for an unknown id gives an empty answer and adds
 * no entry.
 */
#include <Anvil/vSingletonDefinition.h>
#include <Anvil/vSparseTextureManager.h>

#include <algorithm>

template class vSingleton<vSparseTextureManager>;

bool vSparseTextureManager::GetCommonSparseTextureInfo(const vTexture::ResourceDesc&,
                                                       std::vector<ONK::vTVec3<unsigned>>& pageSizes) const {
    pageSizes = m_PageSizes;
    return !m_PageSizes.empty();
}

unsigned vSparseTextureManager::GetLastFeedbackElementCount(const unsigned& id) const {
    const auto found = m_Feedback.find(id);
    return found != m_Feedback.end() ? static_cast<unsigned>(found->second.size()) : 0;
}

// The pointer leads into the vector in m_Feedback, so it holds until that vector reallocates or
// its entry is erased.
std::pair<vFeedbackLayout*, uint64_t> vSparseTextureManager::GetLastFeedbackElements(const unsigned& id) {
    const auto found = m_Feedback.find(id);
    return found != m_Feedback.end() ? std::pair(found->second.data(), uint64_t{found->second.size()})
                                     : std::pair(nullptr, uint64_t{0});
}

void vSparseTextureManager::GetLastFeedbackElements(const unsigned& id, vFeedbackLayout* destination,
                                                    unsigned first, unsigned capacity,
                                                    unsigned* count) const {
    const auto found = m_Feedback.find(id);
    const unsigned available = GetLastFeedbackElementCount(id);
    // The comparison comes first, as the unsigned subtraction would wrap otherwise. With 10
    // elements, first 8 and capacity 5, 2 are copied.
    const unsigned copied =
        destination != nullptr && first < available ? std::min(capacity, available - first) : 0;
    // For an unknown id nothing is available, so `found` is only followed when it has an entry.
    if (copied > 0) {
        std::copy_n(found->second.begin() + first, copied, destination);
    }
    if (count != nullptr) {
        *count = copied;
    }
}
