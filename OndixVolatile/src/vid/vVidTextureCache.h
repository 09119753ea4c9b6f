#pragma once
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

#include <utility>
#include <vector>

// Textures of the host's immediate 2D drawing, found by the image they were made from. Created by the
// controller of that drawing, so there may be none.
class vVidTextureCache {
public:
    static vVidTextureCache* GetInstance();

    // The place stays, without key and texture: others are known by their position.
    bool Remove(const void* key);

private:
    std::vector<std::pair<const void*, ONK::vSmartPtr<vTextureResource>>> m_Textures;
};
