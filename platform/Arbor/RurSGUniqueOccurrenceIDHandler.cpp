/*
 * Numbers occurrences from 1 upwards and keeps two maps in step, so a number can be withdrawn
 * without its occurrence.
 */
#include <Arbor/RurSGOccurrenceNode.h>
#include <Arbor/RurSGUniqueOccurrenceIDHandler.h>

uint32_t RurSGUniqueOccurrenceIDHandler::Push(RurSGOccurrenceObserver* /*observer*/,
                                              RurSGOccurrenceNode* occurrence) {
    const auto [entry, isNew] = m_Ids.try_emplace(occurrence->GetIdentifier(), m_LastId + 1);
    if (isNew) {
        m_Identifiers[++m_LastId] = entry->first;
    }
    return entry->second;
}

void RurSGUniqueOccurrenceIDHandler::Remove(uint32_t id) {
    if (const auto found = m_Identifiers.find(id); found != m_Identifiers.end()) {
        // Goes first, since it takes its key from the entry that the next erase destroys.
        m_Ids.erase(found->second);
        m_Identifiers.erase(found);
    }
}
