#pragma once
#include <algorithm>
#include <cstdint>
#include <vector>

// The host's list of borrowed pointers. Entries may be null, and a null entry ends every walk: range-based
// loops see only what stands before it.
template <class T>
class list {
public:
    uint32_t GetCount() const { return static_cast<uint32_t>(m_Items.size()); }
    bool IsEmpty() const { return m_Items.empty(); }
    // Null beyond the end.
    T* operator[](uint32_t index) const { return index < m_Items.size() ? m_Items[index] : nullptr; }
    bool Contains(const T* item) const {
        return std::find(m_Items.begin(), m_Items.end(), item) != m_Items.end();
    }

    void Append(T* item) { m_Items.push_back(item); }
    // An index outside the list appends.
    void Insert(T* item, int index) {
        const bool inside = index >= 0 && static_cast<size_t>(index) < m_Items.size();
        m_Items.insert(inside ? m_Items.begin() + index : m_Items.end(), item);
    }
    // Takes out the first such entry; false when there is none.
    bool Remove(const T* item) {
        const auto found = std::find(m_Items.begin(), m_Items.end(), item);
        if (found == m_Items.end()) {
            return false;
        }
        m_Items.erase(found);
        return true;
    }
    void Clear() { m_Items.clear(); }

    T* const* begin() const { return m_Items.data(); }
    T* const* end() const { return std::find(begin(), begin() + m_Items.size(), static_cast<T*>(nullptr)); }

private:
    std::vector<T*> m_Items;
};
