#pragma once
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

// Hash map from an integer key to a small value. Its entries lie densely in a vector, for walking them and
// for using an entry's position as an index; chains of them hang from a power-of-two number of buckets,
// never more entries than buckets. Inserting and erasing move entries: pointers to them hold until the next
// change.
template <typename Value>
class vNEIndexMap {
public:
    struct Entry {
        Entry* m_Next;
        uint64_t m_Key;
        Value m_Value;
    };
    using iterator = Entry*;
    using const_iterator = const Entry*;

    vNEIndexMap() { Reset(); }
    // The chains point into the entry vector, so a copy links its own and a move takes the vector along.
    vNEIndexMap(const vNEIndexMap& other) : m_Entries(other.m_Entries) { Rehash(other.GetBucketCount()); }
    vNEIndexMap(vNEIndexMap&& other) : vNEIndexMap() { swap(other); }
    vNEIndexMap& operator=(vNEIndexMap other) {
        swap(other);
        return *this;
    }
    void swap(vNEIndexMap& other) {
        m_Buckets.swap(other.m_Buckets);
        m_Entries.swap(other.m_Entries);
    }

    iterator begin() { return m_Entries.data(); }
    iterator end() { return m_Entries.data() + m_Entries.size(); }
    const_iterator begin() const { return m_Entries.data(); }
    const_iterator end() const { return m_Entries.data() + m_Entries.size(); }
    size_t size() const { return m_Entries.size(); }
    bool empty() const { return m_Entries.empty(); }
    size_t GetBucketCount() const { return m_Buckets.size(); }

    // end() when the key isn't there.
    iterator find(uint64_t key) {
        for (Entry* entry = m_Buckets[_GetBucket(key)]; entry; entry = entry->m_Next)
            if (entry->m_Key == key)
                return entry;
        return end();
    }
    const_iterator find(uint64_t key) const { return const_cast<vNEIndexMap*>(this)->find(key); }

    // A key that is there keeps its value. Returns its entry and whether it is new.
    std::pair<iterator, bool> Insert(uint64_t key, Value value) {
        if (const iterator found = find(key); found != end())
            return {found, false};
        if (m_Entries.size() == m_Buckets.size())
            Rehash(m_Buckets.size() * 2);
        m_Entries.push_back({nullptr, key, std::move(value)});
        _Link(m_Entries.back());
        return {&m_Entries.back(), true};
    }

    // The key's entry; a new one has the value Value().
    Entry& FindOrInsert(uint64_t key) { return *Insert(key, Value()).first; }

    // Changes the number of buckets, a power of two that is at least the number of entries. Positions stay.
    void Rehash(size_t bucketCount) {
        m_Entries.reserve(bucketCount);
        m_Buckets.assign(bucketCount, nullptr);
        for (Entry& entry : m_Entries)
            _Link(entry);
    }

    // Moves the last entry into the erased place and returns that place: the next entry of a walk. An entry
    // that isn't in the map, end() for one, changes nothing.
    iterator Erase(iterator entry) {
        if (entry == end())
            return entry;
        Entry** const link = _FindLink(entry);
        if (!*link)
            return entry;
        *link = entry->m_Next;
        Entry* const last = &m_Entries.back();
        if (entry != last) {
            *_FindLink(last) = entry;
            *entry = std::move(*last);
        }
        m_Entries.pop_back();
        return entry;
    }

    // Empty, with as many buckets as a new map.
    void Reset() {
        m_Entries.clear();
        Rehash(kFirstBucketCount);
    }

private:
    static constexpr size_t kFirstBucketCount = 4;

    // Keys may differ in their high half alone.
    size_t _GetBucket(uint64_t key) const {
        return (key * 0xD6E8FEB86659FD93 >> 32) & (m_Buckets.size() - 1);
    }
    void _Link(Entry& entry) {
        Entry*& head = m_Buckets[_GetBucket(entry.m_Key)];
        entry.m_Next = std::exchange(head, &entry);
    }
    // The pointer that leads to the entry: its bucket's head or its predecessor's link.
    Entry** _FindLink(const Entry* entry) {
        Entry** link = &m_Buckets[_GetBucket(entry->m_Key)];
        while (*link && *link != entry)
            link = &(*link)->m_Next;
        return link;
    }

    std::vector<Entry*> m_Buckets;
    std::vector<Entry> m_Entries;
};
