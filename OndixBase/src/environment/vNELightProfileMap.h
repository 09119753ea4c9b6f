#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <map>
#include <memory>

#include "vNEIndexMap.h"

class vNELightProfileCopier;

// The photometric profiles of a viewpoint's lights in one texture, a slice for each, and the slice by a
// light's profile index. The scene light system owns it. Main thread.
//
// Profiles come as images or as textures. Whoever converts lights gives all their images each time: they
// replace the former ones. Textures stay until they are removed.
class vNELightProfileMap {
public:
    vNELightProfileMap();
    ~vNELightProfileMap();
    vNELightProfileMap(const vNELightProfileMap&) = delete;
    vNELightProfileMap& operator=(const vNELightProfileMap&) = delete;

    // Ignores null and an index that was given already since the last update.
    void AddProfile(KelTexturePixelImage* image, uint32_t profile);
    // Lights may share a profile: it stays until it was removed as often as it was added.
    void AddGPUProfile(const ONK::vSmartPtr<vTextureResource>& texture, uint32_t profile);
    void RemoveGPUProfile(uint32_t profile);

    // Once per frame, when the lights are converted.
    void Update();
    // Gives the texture and the images back. The next update puts the added textures into a new map.
    void Clear();

    // -1 for an unknown profile.
    int32_t GetSliceIndex(uint32_t profile) const;
    // Null before the first profile.
    const ONK::vSmartPtr<vTextureResource>& GetTexture() const { return m_Texture; }

private:
    using vTexturePtr = ONK::vSmartPtr<vTextureResource>;
    // By profile index; the slices lie in the same order.
    using vImages = std::map<uint32_t, KelReference<KelTexturePixelImage>>;
    struct GPUProfile {
        vTexturePtr m_Texture;
        uint32_t m_UserCount = 0;
    };

    bool _IsMapOf(const vImages& images) const;
    // False when the map stays as it is.
    bool _BuildFromImages();
    // False when it must be tried again.
    bool _PlaceTextures(bool isMapNew);
    bool _MakeRoomForTextures();

    vImages m_NewImages;  // for the next update
    // Those of the first slices. Held because a profile is known by its address, which must not go to
    // another.
    vImages m_Images;
    std::map<uint32_t, GPUProfile> m_Textures;  // of the slices after them
    bool m_AreTexturesDirty = false;

    vTexturePtr m_Texture;
    vNEIndexMap<uint32_t> m_Slices;
    const std::unique_ptr<vNELightProfileCopier> m_Copier;
};
