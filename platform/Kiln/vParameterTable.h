#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Named values in flat arrays, found by binary search over 32-bit hashes: materials are asked for parameters
// at every draw. A material keeps what was set in one, an effect what it declares and the defaults.
class vParameterTable {
public:
    // The same name may stand once in every slot: a colour and the texture that replaces it share theirs.
    enum class Slot : uint8_t { Value, Texture, Sampler, Image, Buffer, UnorderedBuffer };
    enum class Type : uint8_t { Any, Int, Float, Float2, Float3, Float4, Matrix, Handle };

    // A name with its hash, so that several tables are searched for the price of one.
    class Key {
    public:
        Key(Slot slot, std::string_view name);

    private:
        friend class vParameterTable;
        std::string_view m_Name;
        uint32_t m_Hash;
        Slot m_Slot;
    };

    struct Entry {
        uint32_t m_NameOffset = 0;
        uint32_t m_NameLength = 0;
        uint32_t m_First = 0;  // of its words
        uint32_t m_Count = 0;
        uint32_t m_Capacity = 0;
        Slot m_Slot = Slot::Value;
        Type m_Type = Type::Any;
    };

    const Entry* Find(const Key& key) const;  // null when absent; valid until the next Set
    std::span<const uint32_t> GetWords(const Entry& entry) const {
        return {m_Words.data() + entry.m_First, entry.m_Count};
    }

    // Adds or replaces. The words may not lie in this table.
    void Set(const Key& key, Type type, std::span<const uint32_t> words);
    void Clear();

    bool IsEmpty() const { return m_Entries.empty(); }
    uint64_t GetHash() const;         // of names and values
    uint64_t GetSizeInBytes() const;  // of the arrays

private:
    size_t _Search(const Key& key) const;  // index of the entry, or of the place where it belongs
    bool _IsAt(size_t index, const Key& key) const;

    std::vector<uint32_t> m_Hashes;  // ascending, one per entry
    std::vector<Entry> m_Entries;
    std::vector<uint32_t> m_Words;
    std::string m_Names;
};
