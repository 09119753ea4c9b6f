/*
 * Stores what the nodes draw as records, chains of records and pages of chains, and recycles all
 * three through free lists that live inside the freed elements. AddChain files a chain on the page
 * of its filter mask and links it in front of the node's older ones, which may lie on other pages.
 * ReleaseNodeRecords follows these links from m_ChainHeads and frees each chain with its records.
 * Indices and handles stay valid while others are freed, because live elements are never moved to
 * another index.
 */
#include "culling/vDirectCSImpl.h"

#include <Kiln/vMaterial.h>
#include <Kiln/vNEComputeTask.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "scene/vDirectNode.h"

int32_t vDirectLODChainPools::Allocate(std::span<const float> thresholds, std::span<const uint32_t> records) {
    const size_t levels = thresholds.size();
    if (levels == 0 || levels > kMaxLevels) {
        return -1;
    }
    Pool& pool = m_Pools[levels - 1];
    int32_t element = pool.m_Free;
    if (element >= 0) {
        // A free chain's first word holds the next free element; the end marker -1 survives the
        // casts to unsigned and back.
        pool.m_Free = static_cast<int32_t>(pool.m_Words[element * 2 * levels]);
    } else {
        element = static_cast<int32_t>(pool.m_Words.size() / (2 * levels));
        pool.m_Words.resize(pool.m_Words.size() + 2 * levels);
    }
    // Taken after the resize, which may move the words. With three levels a chain has six words:
    // element 2 has its thresholds in words 12 to 14 and its records in 15 to 17.
    uint32_t* const words = &pool.m_Words[element * 2 * levels];
    std::memcpy(words, thresholds.data(), levels * sizeof(float));
    std::ranges::copy(records, words + levels);
    ++pool.m_LiveCount;
    return element;
}

void vDirectLODChainPools::Free(uint32_t levels, uint32_t element) {
    Pool& pool = m_Pools[levels - 1];
    // Overwrites the chain's first threshold, so spans of this chain must no longer be read.
    pool.m_Words[size_t{element} * 2 * levels] = static_cast<uint32_t>(pool.m_Free);
    pool.m_Free = static_cast<int32_t>(element);
    --pool.m_LiveCount;
}

std::span<const float> vDirectLODChainPools::GetThresholds(uint32_t handle) const {
    const size_t levels = GetLevels(handle);
    const uint32_t* const words = &m_Pools[levels - 1].m_Words[GetElement(handle) * 2 * levels];
    return {reinterpret_cast<const float*>(words), levels};
}

std::span<const uint32_t> vDirectLODChainPools::GetRecords(uint32_t handle) const {
    const size_t levels = GetLevels(handle);
    return {&m_Pools[levels - 1].m_Words[GetElement(handle) * 2 * levels + levels], levels};
}

void vDirectRecordPage::Trim() {
    if (m_Free == kNoSlot) {
        return;
    }
    size_t size = m_Entries.size();
    // Only free entries at the end can go, since links name the others by slot.
    while (size != 0 && m_Entries[size - 1].m_NodeId == kFree) {
        --size;
    }
    m_Entries.resize(size);
    m_Links.resize(size);
    m_Free = kNoSlot;
    // Cutting may have removed slots from the free list, so it is built anew. Of five entries with
    // 1, 3 and 4 free, three remain and slot 1 heads the list.
    for (uint32_t slot = 0; slot < size; ++slot) {
        if (m_Entries[slot].m_NodeId == kFree) {
            m_Links[slot] = m_Index << 24 | m_Free;
            m_Free = slot;
        }
    }
}

void vDirectRecordPage::Free(uint32_t slot) {
    // A live slot isn't in the free list, so the last one can be dropped without mending the list.
    if (slot + size_t{1} == m_Entries.size()) {
        m_Entries.pop_back();
        m_Links.pop_back();
        return;
    }
    m_Entries[slot] = {};
    m_Links[slot] = m_Index << 24 | m_Free;
    m_Free = slot;
}

vDirectCSImpl::~vDirectCSImpl() = default;

uint32_t vDirectCSImpl::AddRecord(vDirectPrimitiveRecord&& record) {
    ++m_RecordCount;
    if (m_FreeRecord < 0) {
        m_Records.push_back(std::move(record));
        return static_cast<uint32_t>(m_Records.size() - 1);
    }
    const auto index = static_cast<uint32_t>(m_FreeRecord);
    // The link to the next free record sits in m_Matrix and has to be read before the new value
    // replaces it.
    m_FreeRecord = static_cast<int32_t>(m_Records[index].m_Matrix);
    m_Records[index] = std::move(record);
    return index;
}

void vDirectCSImpl::_FreeChain(uint32_t chain) {
    // A record belongs to one chain only; a shared one would enter the free list twice. The span
    // points into the chain's words, so the chain itself is freed last.
    for (const uint32_t index : m_Chains.GetRecords(chain)) {
        if (index == vDirectLODChainPools::kNoRecord) {
            continue;
        }
        // Assigning an empty record lets go of the material.
        m_Records[index] = {};
        m_Records[index].m_Matrix = static_cast<uint32_t>(m_FreeRecord);
        m_FreeRecord = static_cast<int32_t>(index);
        --m_RecordCount;
    }
    m_Chains.Free(vDirectLODChainPools::GetLevels(chain), vDirectLODChainPools::GetElement(chain));
}

vDirectRecordPage* vDirectCSImpl::_FindOrAddPage(uint64_t mask) {
    if (const auto found = m_PageOfMask.find(mask); found != m_PageOfMask.end()) {
        return m_Pages[found->second].Get();
    }
    vDirectRecordPage* page = nullptr;
    if (m_Pages.size() < kMaxPages) {
        page = m_Pages.emplace_back(new vDirectRecordPage(static_cast<uint32_t>(m_Pages.size()))).Get();
    } else {
        // Masks come and go; take over a page that nobody uses any more.
        const auto unused = std::ranges::find_if(m_Pages, [](const auto& candidate) {
            // Trim also shortens pages that are still in use, up to the first one that turns out
            // empty.
            candidate->Trim();
            return candidate->m_Entries.empty();
        });
        if (unused == m_Pages.end()) {
            return nullptr;
        }
        page = unused->Get();
        // The page keeps its index, but must no longer be found by its old mask.
        m_PageOfMask.erase(page->m_Mask);
    }
    page->m_Mask = mask;
    m_PageOfMask.emplace(mask, page->m_Index);
    return page;
}

bool vDirectCSImpl::AddChain(uint32_t nodeId, uint64_t mask, uint32_t chain) {
    vDirectRecordPage* const page = _FindOrAddPage(mask);
    // Slots end at 0xFFFFFE, so kNoSlot never names an entry, and even on page 255 no link equals
    // kNoChain.
    if (page == nullptr || (page->m_Free == vDirectRecordPage::kNoSlot &&
                            page->m_Entries.size() == vDirectRecordPage::kNoSlot)) {
        _FreeChain(chain);
        return false;
    }
    uint32_t slot = page->m_Free;
    if (slot != vDirectRecordPage::kNoSlot) {
        page->m_Free = page->m_Links[slot] & vDirectRecordPage::kNoSlot;
    } else {
        slot = static_cast<uint32_t>(page->m_Entries.size());
        page->m_Entries.emplace_back();
        page->m_Links.emplace_back();
    }
    if (nodeId >= m_ChainHeads.size()) {
        m_ChainHeads.resize(nodeId + size_t{1}, kNoChain);
    }
    page->m_Entries[slot] = {nodeId, chain};
    // The former head becomes this entry's link: slot 5 on page 2 is stored as 0x02000005, and a
    // node's first chain links to kNoChain.
    page->m_Links[slot] = std::exchange(m_ChainHeads[nodeId], page->m_Index << 24 | slot);
    return true;
}

void vDirectCSImpl::ReleaseNodeRecords(const vDirectNode& node) {
    if (node.m_Id < m_ChainHeads.size()) {
        uint32_t link = std::exchange(m_ChainHeads[node.m_Id], kNoChain);
        while (link != kNoChain) {
            vDirectRecordPage& page = *m_Pages[link >> 24];
            const uint32_t slot = link & vDirectRecordPage::kNoSlot;
            // Link and chain must be read before page.Free, which drops the entry or puts its slot
            // on the free list.
            link = page.m_Links[slot];
            _FreeChain(page.m_Entries[slot].m_Chain);
            page.Free(slot);
        }
    }
    // Runs for nodes without chains too, as compute work isn't linked to them.
    std::erase_if(m_AuxItems, [&node](const vDirectAuxItem& item) { return item.m_NodeId == node.m_Id; });
}
