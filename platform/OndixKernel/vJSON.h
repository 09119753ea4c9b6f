#pragma once
// JSON texts: a reader for files and texts from outside, and a small writer. No locale touches their numbers.
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace ONK {

// Reads one text into a flat list of entries; entry 0 is the root. Document order and repeated keys are
// kept. Malformed texts, more than 256 levels and texts above 2 GiB are refused; only std::bad_alloc is
// thrown.
//
// Keys and texts are views into the parser's own copy of the text: zero-terminated, and valid until the next
// read or the parser's end. A backslash that begins no escape stands for itself, as in paths that were never
// escaped.
class vJSONParser {
public:
    enum EType : uint32_t { eNone, eNull, eObject, eArray, eString, eNumber, eBoolean };

    explicit vJSONParser(int = 0) {}
    vJSONParser(const vJSONParser&) = delete;
    vJSONParser& operator=(const vJSONParser&) = delete;

    // After a failure there is no entry.
    bool ReadFile(const char* path);
    bool ReadBuffer(std::string_view text);

    // `eNone` also for an entry that doesn't exist; every function below takes such an entry.
    EType GetType(uint32_t entry) const { return entry < m_Entries.size() ? m_Entries[entry].m_Type : eNone; }
    // Members of an object or elements of an array, else 0.
    uint32_t GetCount(uint32_t entry) const { return _IsContainer(entry) ? m_Entries[entry].m_Size : 0; }
    uint32_t GetChild(uint32_t entry, uint32_t index) const {
        return index < GetCount(entry) ? m_Entries[entry].m_First + index : s_NoEntry;
    }
    // Empty for elements of arrays and the root.
    std::string_view GetKey(uint32_t entry) const;
    // First member of that key.
    uint32_t Find(uint32_t object, std::string_view key) const;

    // False for a missing entry or a wrong type; `out` then stays as it was. An int takes only whole numbers
    // in range, an array only exactly `count` numbers.
    bool Read(uint32_t entry, bool& out) const;
    bool Read(uint32_t entry, int& out) const;
    bool Read(uint32_t entry, float& out) const;
    bool Read(uint32_t entry, double& out) const;
    bool Read(uint32_t entry, std::string& out) const;
    bool Read(uint32_t entry, std::string_view& out) const;
    bool Read(uint32_t entry, float* out, uint32_t count) const;
    bool Read(uint32_t entry, double* out, uint32_t count) const;

private:
    friend class vJSONReader;

    static constexpr uint32_t s_NoEntry = UINT32_MAX;

    // The children of a container lie side by side, after those of the containers inside it.
    struct vEntry {
        uint32_t m_Key;      // offset in the text
        uint32_t m_KeySize;  // 0 without a key
        EType m_Type;
        uint32_t m_Size;  // children, or bytes of a text
        union {
            double m_Number;
            uint32_t m_First;  // first child
            uint32_t m_Text;   // offset in the text
            bool m_Boolean;
        };
    };

    bool _IsContainer(uint32_t entry) const {
        const EType type = GetType(entry);
        return type == eObject || type == eArray;
    }
    bool _Parse();
    template <typename T>
    bool _CopyNumbers(uint32_t first, T* out, uint32_t count) const;

    std::string m_Text;
    std::vector<vEntry> m_Entries;
};

// Appends a text as the inside of a JSON string: quotes, backslashes and control characters are escaped.
void AppendJSONText(std::string& out, std::string_view text);

// An array of numbers to be written.
class vJSONArray {
public:
    void Push(float value);
    void Push(double value);

private:
    friend class vJSONObject;
    std::string m_Elements;
};

// An object to be written; members keep the order in which they were pushed. Numbers read back to the same
// value, one that is no number or infinite is written as 0.
class vJSONObject {
public:
    void Push(std::string_view key, const vJSONObject& value);
    void Push(std::string_view key, const vJSONArray& value);
    void Push(std::string_view key, std::string_view value);
    void Push(std::string_view key, const char* value) { Push(key, std::string_view(value)); }
    void Push(std::string_view key, bool value);
    void Push(std::string_view key, int value);
    void Push(std::string_view key, float value);
    void Push(std::string_view key, double value);

    // Replaces `out` by the text.
    void Serialize(std::string& out) const;

private:
    void _PushKey(std::string_view key);

    std::string m_Members;
};

}  // namespace ONK
