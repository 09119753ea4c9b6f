#pragma once
#include <Anvil/vTextureFormat.h>
#include <Arbor/KelReference.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

class KelPixelImage;

// Engine-wide table of textures shared by all images with equal pixels. A texture stays until the first purge
// after the last of its images is gone. Main thread only.
class vTextureResourceManager {
public:
    static bool CreateInstance();
    static void DestroyInstance();
    static vTextureResourceManager* GetInstance();

    // The texture of the image's current pixels, or null; whoever uses it takes a reference. `update` tells
    // that the image may be known under other pixels, which it no longer has.
    vTextureResource* GetTexture(const KelPixelImage* image, bool update);

    void Clean() { _RemoveDeadImages(); }
    void _RemoveDeadImages();

private:
    // Equal hashes of the pixels count as equal pixels.
    struct Key {
        uint32_t m_Hash;
        uint32_t m_Width;
        uint32_t m_Height;
        vTextureFormat::Type m_Format;

        bool operator==(const Key&) const = default;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const { return key.m_Hash; }
    };
    // Knows an image without keeping it alive.
    using ImageHolder = KelReference<KelSysWeakRef>;
    struct Entry {
        Key m_Key;
        ONK::vSmartPtr<vTextureResource> m_Texture;  // empty after a failed creation
        std::vector<ImageHolder> m_Images;
    };

    static ONK::vSmartPtr<vTextureResource> _CreateTexture(const KelPixelImage* image);
    void _ForgetImage(const ImageHolder& image);
    // The last entry takes the place of the erased one.
    void _Erase(size_t index);

    std::vector<Entry> m_Entries;
    std::unordered_map<Key, size_t, KeyHash> m_Places;
};
