#pragma once
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <utility>
#include <vector>

class KelTexturePixelImage;
class KelVisuTexture;

// Textures of the host's immediate 2D drawing, found by the image they were made from. Created by the
// controller of that drawing, so there may be none. Ids are places plus 1; 0 is a default texture.
class vVidTextureCache {
public:
    static void Create();
    static void Destroy();
    static vVidTextureCache* GetInstance();

    // The default texture for an id that names none.
    vTextureResource* Get(uint32_t id);
    // Both give the id 0 when the texture can't be made, and tell whether it is to be bound now.
    bool AddImage(KelTexturePixelImage* image, bool mipmaps, uint32_t& id);
    bool AddVisuTexture(KelVisuTexture* texture, uint32_t& id);
    // The place stays, without key and texture: others are known by their position.
    bool Remove(const void* key);
    void Flush();

private:
    // Gives the id.
    uint32_t _Add(const void* key, vTextureResource* texture);

    std::vector<std::pair<const void*, ONK::vSmartPtr<vTextureResource>>> m_Textures;
    ONK::vSmartPtr<vTextureResource> m_Default;
};
