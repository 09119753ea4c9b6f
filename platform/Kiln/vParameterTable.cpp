/*
 * Keeps hashes and entries in two parallel arrays sorted by hash, while entries point by offset
 * into shared arrays of names and words. Find and Set both go through _Search, which gives either
 * the entry's index or the place to insert it; they tell the two apart by the hash that stands
 * there.
 */
#include <Kiln/vParameterTable.h>
#include <OndixKernel/vHash.h>

#include <algorithm>

vParameterTable::Key::Key(Slot slot, std::string_view name)
    : m_Name(name),
      m_Hash(ONK::MurmurHash3_x86_32(name.data(), name.size(), 0) + static_cast<uint32_t>(slot)),
      m_Slot(slot) {}

bool vParameterTable::_IsAt(size_t index, const Key& key) const {
    const Entry& entry = m_Entries[index];
    return entry.m_Slot == key.m_Slot &&
           std::string_view(m_Names).substr(entry.m_NameOffset, entry.m_NameLength) == key.m_Name;
}

size_t vParameterTable::_Search(const Key& key) const {
    const auto first = std::lower_bound(m_Hashes.begin(), m_Hashes.end(), key.m_Hash);
    size_t index = static_cast<size_t>(first - m_Hashes.begin());
    // Different keys may share a hash, so all equal ones are compared in full. With hashes 5, 7,
    // 7, 9 and an unknown key of hash 7 the result is 3, and inserting there keeps the order.
    while (index < m_Hashes.size() && m_Hashes[index] == key.m_Hash && !_IsAt(index, key)) {
        ++index;
    }
    return index;
}

const vParameterTable::Entry* vParameterTable::Find(const Key& key) const {
    const size_t index = _Search(key);
    return index < m_Hashes.size() && m_Hashes[index] == key.m_Hash ? &m_Entries[index] : nullptr;
}

void vParameterTable::Set(const Key& key, Type type, std::span<const uint32_t> words) {
    const size_t index = _Search(key);
    if (index == m_Hashes.size() || m_Hashes[index] != key.m_Hash) {
        Entry entry;
        entry.m_NameOffset = static_cast<uint32_t>(m_Names.size());
        entry.m_NameLength = static_cast<uint32_t>(key.m_Name.size());
        entry.m_Slot = key.m_Slot;
        m_Names += key.m_Name;
        m_Hashes.insert(m_Hashes.begin() + static_cast<std::ptrdiff_t>(index), key.m_Hash);
        m_Entries.insert(m_Entries.begin() + static_cast<std::ptrdiff_t>(index), entry);
    }

    Entry& entry = m_Entries[index];
    entry.m_Type = type;
    entry.m_Count = static_cast<uint32_t>(words.size());
    // Room never shrinks: an entry set to 16 words and then to 4 still has a capacity of 16, so 16
    // words fit in place again.
    if (entry.m_Count > entry.m_Capacity) {
        // The old room stays unused: values hardly ever grow.
        entry.m_First = static_cast<uint32_t>(m_Words.size());
        entry.m_Capacity = entry.m_Count;
        m_Words.resize(m_Words.size() + entry.m_Count);
    }
    std::copy(words.begin(), words.end(), m_Words.begin() + entry.m_First);
}

void vParameterTable::Clear() {
    m_Hashes.clear();
    m_Entries.clear();
    m_Words.clear();
    m_Names.clear();
}

// Entries are mixed in the order of their hashes, so the order in which names were first set
// matters only among equal hashes. Types aren't mixed in.
uint64_t vParameterTable::GetHash() const {
    uint64_t hash = 0;
    for (size_t i = 0; i < m_Entries.size(); ++i) {
        hash = ONK::Mix(hash, m_Hashes[i]);
        for (const uint32_t word : GetWords(m_Entries[i])) {
            hash = ONK::Mix(hash, word);
        }
    }
    return hash;
}

uint64_t vParameterTable::GetSizeInBytes() const {
    return m_Hashes.capacity() * sizeof(uint32_t) + m_Entries.capacity() * sizeof(Entry) +
           m_Words.capacity() * sizeof(uint32_t) + m_Names.capacity();
}
