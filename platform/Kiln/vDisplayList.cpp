/*
 * Collects packets and the entries that rank runs of them, and sorts the entries when they are
 * asked for. Packets never move, since entries refer to them by index. Adding an entry only marks
 * the order as stale.
 */
#include "Kiln/vDisplayList.h"

#include <algorithm>

bool vDisplayList::AddPacket(const vPacket& packet) {
    if (packet.m_Material == nullptr) {
        return false;
    }
    m_Packets.push_back(packet);
    m_Packets.back().m_Mark = m_Mark;
    return true;
}

void vDisplayList::AddSortKey(const vSortKeyEntry& entry, uint32_t, vxRenderBatch&) {
    m_Entries.push_back(entry);
    m_IsSorted = false;
}

const std::vector<vSortKeyEntry>& vDisplayList::GetSorted() {
    if (!m_IsSorted) {
        for (vSortKeyEntry& entry : m_Entries) {
            // With 10 packets, first 8 and count 5 become 8 and 2, and first 12 becomes 10 with
            // count 0. Limiting the start first keeps the subtraction below from wrapping.
            entry.m_FirstPacket = std::min(entry.m_FirstPacket, GetPacketCount());
            entry.m_PacketCount = std::min(entry.m_PacketCount, GetPacketCount() - entry.m_FirstPacket);
        }
        // Packets are numbered as they were pushed, so no stable sort is needed, which would allocate.
        std::ranges::sort(m_Entries, [](const vSortKeyEntry& a, const vSortKeyEntry& b) {
            return a.m_Key != b.m_Key ? a.m_Key < b.m_Key : a.m_FirstPacket < b.m_FirstPacket;
        });
        m_IsSorted = true;
    }
    return m_Entries;
}

void vDisplayList::Clear() {
    m_Packets.clear();
    m_Entries.clear();
    m_IsSorted = true;
    m_AreEdgesDrawn = false;
    m_Mark = {};
}
