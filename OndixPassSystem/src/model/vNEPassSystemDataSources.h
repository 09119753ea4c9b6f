#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class vTextureResource;

// The values that the passes of a frame read by name while it runs, found by the hash of "set_parameter".
// The pass-system updater owns one and writes it anew between generations; each render data holds a copy.
class vNEPassSystemDataSources {
public:
    enum EType : uint32_t { eInt, eBool, eFloat, eFloat2, eFloat3, eFloat4, eMatrix, eTexture = 8 };

    static std::string ComposeName(std::string_view set, std::string_view parameter);
    static uint32_t Hash(std::string_view name);
    static uint32_t Hash(std::string_view set, std::string_view parameter) {
        return Hash(ComposeName(set, parameter));
    }

    vNEPassSystemDataSources() : m_Buckets(4, s_None) {}

    // Each replaces the value under the hash, whatever its type was.
    void SetInt(uint32_t hash, int value) { _SetValue(hash, eInt, &value); }
    void SetBool(uint32_t hash, bool value) { _SetValue(hash, eBool, &value); }
    void SetFloat(uint32_t hash, float value) { _SetValue(hash, eFloat, &value); }
    void SetFloat2(uint32_t hash, const float* value) { _SetValue(hash, eFloat2, value); }
    void SetFloat3(uint32_t hash, const float* value) { _SetValue(hash, eFloat3, value); }
    void SetFloat4(uint32_t hash, const float* value) { _SetValue(hash, eFloat4, value); }
    void SetMatrix(uint32_t hash, const float* value) { _SetValue(hash, eMatrix, value); }
    void SetTexture(uint32_t hash, const ONK::vSmartPtr<vTextureResource>& texture);
    // Leaves the value as it is when the other store has none.
    void TakeFrom(const vNEPassSystemDataSources& other, uint32_t hash);

    // False for an unknown hash. Gives the bytes of a value or the texture, the other one null; both are
    // valid until the next change.
    bool Find(uint32_t hash, uint32_t& type, const void*& value, vTextureResource*& texture) const;

    // Releases everything and keeps the storage.
    void Clear();

private:
    static constexpr uint32_t s_None = UINT32_MAX;

    // Linked by index, so that a copied store needs no relinking: every frame of the volatile path copies
    // one.
    struct vEntry {
        uint32_t m_Next;
        uint32_t m_Hash;
        EType m_Type;
        uint32_t m_Offset;  // in bytes of the values; for textures the index
    };

    const vEntry* _Find(uint32_t hash) const;
    vEntry* _Find(uint32_t hash) { return const_cast<vEntry*>(std::as_const(*this)._Find(hash)); }
    void _Insert(uint32_t hash, EType type, size_t offset);
    void _Link(uint32_t entry);
    void _SetValue(uint32_t hash, EType type, const void* value);

    std::vector<uint32_t> m_Buckets;  // a power of two
    std::vector<vEntry> m_Entries;
    std::vector<uint8_t> m_Values;  // each at a multiple of 4
    std::vector<ONK::vSmartPtr<vTextureResource>> m_Textures;
};
