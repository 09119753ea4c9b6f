#pragma once
#include <Anvil/vSampler.h>
#include <Anvil/vTexture.h>
#include <OndixBase/Export.h>
#include <OndixKernel/vPointers.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

class KelTexturePixelImage;
class vNETexture;
class vNETextureUpdateQueue;
class vTextureResource;
struct vResourceBatch;
enum KelTextureFilter : uint32_t;
enum KelTextureWrapping : uint32_t;

// Engine-wide owner of the textures made from the host's images and of the samplers, and the one way by which
// the contents of engine textures change. Main thread only.
class ONDIXBASE_API vNETextureManager {
public:
    static HRESULT CreateInstance();
    static void DestroyInstance();
    static vNETextureManager* GetInstance();
    // Resets the instance; S_FALSE when there is none.
    static HRESULT Clean();

    // The texture of an image, made or brought up to date when the image's storage identifier is 0. Null for
    // formats that can't be shown and when the texture can't be made. The manager keeps it alive until
    // RemoveTexture. `updated` tells whether new pixels went into a texture that was there before.
    vTextureResource* GetTexture(KelTexturePixelImage* image, bool mipmaps, bool powerOfTwo, bool* updated);
    // The same for an image of fixed size that changes many times before it is drawn. New pixels go into the
    // texture with UpdateChangingTextures, or when it is removed, which has to happen before the image dies.
    vTextureResource* GetChangingTexture(KelTexturePixelImage* image);
    void UpdateChangingTextures();
    // Forgets the texture made from an image; false when there is none.
    bool RemoveTexture(const KelTexturePixelImage* image);
    // One sampler for equal descriptions, alive until the reset.
    handletd<vSampler> GetSampler(const vSampler::Desc& desc);

    // A mip filter of vFilter::None samples level 0 alone.
    static void GetTextureFilter(KelTextureFilter hostFilter, vFilter::Type& filter,
                                 vFilter::Type& mipFilter);
    static vWrapMode::Type GetRurWrapMode(KelTextureWrapping wrapping);

    // Keeps a texture alive until the next frame.
    void AddVolatileTexture(vTextureResource* texture);
    void NotifyNewFrame();
    // Releases all textures and samplers. Queued updates stay: they belong to textures of the host.
    void Reset();

    // Updates of engine textures. With the variable RurTexturePipelinedUpdate set to 1 they queue up between
    // frames, while other threads prepare their data; the frame applies them between Begin and End.
    // Otherwise, when immediate, and between Begin and End each is applied at once.
    struct UpdateRecord;
    static void PushPipelinedUpdate(vNETexture* texture, UpdateRecord&& record, bool immediate);
    static void BeginPipelinedUpdates();
    static void EndPipelinedUpdates();
    // Applies a prepared record at once.
    static void UpdateTexture(vResourceBatch* batch, vNETexture* texture, UpdateRecord& record);
    // Those of one texture, before the frame.
    static void ApplyQueuedUpdates(const vNETexture& texture);
    // What the texture, which has a renderer's one, will be like after the updates that are queued for it.
    static vTexture::ResourceDesc GetUpdatedDesc(const vNETexture& texture);

private:
    struct Image {
        ONK::vSmartPtr<vTextureResource> m_Texture;  // empty when it couldn't be made
        vTexture::ResourceDesc m_Desc;
    };
    struct SamplerOrder {
        bool operator()(const vSampler::Desc& a, const vSampler::Desc& b) const;
    };

    vNETextureManager();
    ~vNETextureManager();

    // False when the image has another size or format than the texture.
    static bool _UpdateTexture(const KelTexturePixelImage& image, vTextureResource& texture,
                               const vTexture::ResourceDesc& desc);
    vTextureResource* _CreateTexture(KelTexturePixelImage& image, bool mipmaps, bool powerOfTwo);

    std::map<const KelTexturePixelImage*, Image> m_Images;
    std::set<KelTexturePixelImage*> m_ChangingImages;  // whose textures may lack new pixels
    std::map<vSampler::Desc, handletd<vSampler>, SamplerOrder> m_Samplers;
    std::vector<ONK::vSmartPtr<vTextureResource>> m_VolatileTextures;
    std::unique_ptr<vNETextureUpdateQueue> m_Updates;
    bool m_IsApplying = false;
};
