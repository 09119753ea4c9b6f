/*
 * Stores values of mixed types in a hash table made of flat arrays. An entry holds a hash, a type
 * and a position, which counts bytes of m_Values or elements of m_Textures depending on the type.
 * Setters overwrite in place or append; nothing is taken out singly, so stored positions stay
 * valid until Clear drops everything at once.
 */
#include "model/vNEPassSystemDataSources.h"

#include <OndixKernel/vHash.h>

#include <algorithm>
#include <cstring>

namespace {

// Bytes of a value, by type; a texture has none.
constexpr size_t s_ValueSizes[] = {4, 1, 4, 8, 12, 16, 64, 0, 0};

}  // namespace

// The set "Sky" and the parameter "Color" give "Sky_Color"; a name built elsewhere must match this
// form to reach the same hash.
std::string vNEPassSystemDataSources::ComposeName(std::string_view set, std::string_view parameter) {
    std::string name;
    name.reserve(set.size() + 1 + parameter.size());
    name += set;
    name += '_';
    name += parameter;
    return name;
}

uint32_t vNEPassSystemDataSources::Hash(std::string_view name) {
    return ONK::MurmurHash3_x86_32(name.data(), name.size(), 0);
}

const vNEPassSystemDataSources::vEntry* vNEPassSystemDataSources::_Find(uint32_t hash) const {
    // The mask picks a bucket correctly only for a power of two: hash 13 falls into bucket 1 of 4,
    // and into bucket 5 of 8.
    uint32_t entry = m_Buckets[hash & (m_Buckets.size() - 1)];
    while (entry != s_None && m_Entries[entry].m_Hash != hash) {
        entry = m_Entries[entry].m_Next;
    }
    return entry == s_None ? nullptr : &m_Entries[entry];
}

void vNEPassSystemDataSources::_Link(uint32_t entry) {
    uint32_t& head = m_Buckets[m_Entries[entry].m_Hash & (m_Buckets.size() - 1)];
    m_Entries[entry].m_Next = head;
    head = entry;
}

void vNEPassSystemDataSources::_Insert(uint32_t hash, EType type, size_t offset) {
    // The fifth entry doubles the first 4 buckets to 8. The mask changes with that, so the old
    // entries are all linked anew before the new one is added.
    if (m_Entries.size() == m_Buckets.size()) {
        m_Buckets.assign(m_Buckets.size() * 2, s_None);
        for (uint32_t entry = 0; entry < m_Entries.size(); ++entry) {
            _Link(entry);
        }
    }
    m_Entries.push_back({s_None, hash, type, static_cast<uint32_t>(offset)});
    _Link(static_cast<uint32_t>(m_Entries.size() - 1));
}

void vNEPassSystemDataSources::_SetValue(uint32_t hash, EType type, const void* value) {
    const size_t size = s_ValueSizes[type];
    vEntry* const entry = _Find(hash);
    size_t offset = entry ? entry->m_Offset : 0;
    // A value of another type may need more room than the first one has.
    if (!entry || size > s_ValueSizes[entry->m_Type]) {
        if (entry && entry->m_Type == eTexture) {
            // Emptied rather than erased, since other texture entries refer to their slots by
            // index.
            m_Textures[offset].Reset();
        }
        offset = m_Values.size();
        // Rounded up to a multiple of 4: a bool takes 4 bytes, a float3 its 12.
        m_Values.resize(offset + (size + 3) / 4 * 4);
    }
    std::memcpy(&m_Values[offset], value, size);
    if (entry) {
        entry->m_Type = type;
        entry->m_Offset = static_cast<uint32_t>(offset);
    } else {
        _Insert(hash, type, offset);
    }
}

void vNEPassSystemDataSources::SetTexture(uint32_t hash, const ONK::vSmartPtr<vTextureResource>& texture) {
    vEntry* const entry = _Find(hash);
    if (entry && entry->m_Type == eTexture) {
        m_Textures[entry->m_Offset] = texture;
        return;
    }
    const size_t index = m_Textures.size();
    m_Textures.push_back(texture);
    if (entry) {
        // The bytes of the former value stay behind unused until Clear.
        entry->m_Type = eTexture;
        entry->m_Offset = static_cast<uint32_t>(index);
    } else {
        _Insert(hash, eTexture, index);
    }
}

void vNEPassSystemDataSources::TakeFrom(const vNEPassSystemDataSources& other, uint32_t hash) {
    const vEntry* const entry = other._Find(hash);
    if (!entry) {
        return;
    }
    if (entry->m_Type == eTexture) {
        SetTexture(hash, other.m_Textures[entry->m_Offset]);
    } else {
        _SetValue(hash, entry->m_Type, &other.m_Values[entry->m_Offset]);
    }
}

bool vNEPassSystemDataSources::Find(uint32_t hash, uint32_t& type, const void*& value,
                                    vTextureResource*& texture) const {
    const vEntry* const entry = _Find(hash);
    if (!entry) {
        // The outputs are left as they were.
        return false;
    }
    const bool isTexture = entry->m_Type == eTexture;
    type = entry->m_Type;
    value = isTexture ? nullptr : &m_Values[entry->m_Offset];
    texture = isTexture ? m_Textures[entry->m_Offset].Get() : nullptr;
    return true;
}

void vNEPassSystemDataSources::Clear() {
    // The buckets must be reset along with the entries, or they would point past the end of the
    // emptied list.
    std::fill(m_Buckets.begin(), m_Buckets.end(), s_None);
    m_Entries.clear();
    m_Values.clear();
    m_Textures.clear();
}
