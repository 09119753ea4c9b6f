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

// Engine-wide table of textures shared by all images with equal pixels. An image keeps the texture of the
// pixels it last came with, until the first purge after its end. Main thread only.
class vTextureResourceManager {
public:
    static bool CreateInstance();
    static void DestroyInstance();
    static vTextureResourceManager* GetInstance();

    // The texture of the image's current pixels, or null; whoever uses it takes a reference. Pixels are only
    // converted to RGBA for a new texture, and the image stays as it is.
    vTextureResource* GetTexture(const KelPixelImage* image, bool isRGBA = false);

    // Immediate drawing may show many pictures through one image, in each frame the same ones: the textures
    // that it adds stay until it has drawn others in their place, or nothing between two purges.
    void AddDrawnTexture(vTextureResource* texture) { m_DrawnTextures.emplace_back(texture); }
    void NotifyNewFrame();

    // The texture of an image that ends here goes with it.
    void ReleaseImage(KelReference<KelPixelImage> image);
    // Purges, too, but only once for many materials when there are many images to look at.
    void OnMaterialEnded();
    void Clean() { _RemoveDeadImages(); }
    void _RemoveDeadImages();

private:
    // Equal hashes of the pixels count as equal pixels.
    struct Key {
        uint32_t m_Hash;
        uint32_t m_Width;
        uint32_t m_Height;
        vTextureFormat::Type m_Format;
        bool m_IsConverted;

        bool operator==(const Key&) const = default;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const { return key.m_Hash; }
    };
    struct Image {
        KelReference<KelSysWeakRef> m_Image;  // doesn't keep it alive
        ONK::vSmartPtr<vTextureResource> m_Texture;
    };

    static ONK::vSmartPtr<vTextureResource> _CreateTexture(const KelPixelImage* image);

    std::unordered_map<Key, ONK::vWeakPtr<vTextureResource>, KeyHash> m_Textures;
    std::unordered_map<const KelSysWeakRef*, Image> m_Images;
    std::vector<ONK::vSmartPtr<vTextureResource>> m_DrawnTextures;
    std::vector<ONK::vSmartPtr<vTextureResource>> m_FormerDrawnTextures;
    bool m_HasDrawn = false;      // since the last purge
    size_t m_EndedMaterials = 0;  // since the last purge
};
