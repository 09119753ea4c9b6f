#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <vector>

class KelRurClipVolOctreeDataComputer;
class vMaterial;

// GPU buffers of the closed volumes against which the host clips, by the host's id of the volume. Both
// drawing paths use them. Owned by the viewpoint; main thread.
class vNEClippingVolumeCache {
public:
    enum User : uint8_t {
        eVolatilePath,  // its volumes age
        eDirectPath,    // its volumes stay until the host releases them
    };

    vNEClippingVolumeCache() = default;
    ~vNEClippingVolumeCache() { Clear(); }
    vNEClippingVolumeCache(const vNEClippingVolumeCache&) = delete;
    vNEClippingVolumeCache& operator=(const vNEClippingVolumeCache&) = delete;

    // Let the volume's buffers hold the computer's present data. They are uploaded only when its identifier
    // has changed. Nothing for volume 0.
    void UpdateDistanceField(const KelRurClipVolOctreeDataComputer& computer, uint64_t volume, User user);
    void UpdateTriangleList(const KelRurClipVolOctreeDataComputer& computer, uint64_t volume, User user);

    // Binds the volume's buffers under the names that the clipping shaders know. False for an unknown volume.
    bool BindBuffers(vMaterial& material, uint64_t volume) const;

    // Both paths register their volumes again.
    void Clear();
    void NextFrame() { ++m_Frame; }
    // Drops the volumes that the host has released, and those that nobody has used for three frames.
    void Purge(const std::set<uint64_t>& released);

private:
    struct Buffer {
        const char* m_Name = nullptr;  // of the shader parameter
        uint32_t m_Handle = 0;
    };
    struct Item {
        const char* m_Name;
        std::span<const std::byte> m_Data;
    };
    struct Entry {
        uint32_t m_UniqueIdentifier = 0;
        uint32_t m_LastUsed = 0;  // frame
        uint8_t m_Users = 0;      // one bit each
        std::vector<Buffer> m_Buffers;
    };
    using Entries = std::map<uint64_t, Entry>;

    bool _MarkUsed(uint64_t volume, uint32_t uniqueIdentifier, User user);
    void _Upload(std::span<const Item> items, uint64_t volume, uint32_t uniqueIdentifier, User user);
    Entries::iterator _Erase(Entries::iterator entry);

    Entries m_Entries;
    uint32_t m_Frame = 0;
};
