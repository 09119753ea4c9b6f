/*
 * Keeps the renderer's textures for the host's pixel images, shares samplers between equal
 * descriptions and directs updates of engine textures. An image's storage ID steers its uploads: 0
 * means that the texels have to be uploaded, and the manager sets 1 once it has dealt with them.
 * Updates of engine textures either wait in a queue until EndPipelinedUpdates or are applied at
 * once, after the older ones for the same texture. Many static methods accept that there is no
 * instance.
 */
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisuTexture.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vImageConverter.h>
#include <OndixBase/vNETextureManager.h>

#include <array>
#include <iterator>
#include <new>
#include <tuple>
#include <utility>

#include "textures/vNETexture.h"
#include "textures/vNETextureTables.h"
#include "textures/vNETextureUpdateQueue.h"
#include "vNEKeyOrder.h"
#include "vNESettings.h"

namespace {

vNETextureManager* s_Instance = nullptr;

// Read when the library is loaded.
const bool s_ArePipelined = vNESettings::StartsWith("RurTexturePipelinedUpdate", '1');

// Relies on the order of the enum: the block-compressed formats lie between the two ranges and are
// refused.
bool CanBeTexture(KelPixelImageFormat format) {
    return format <= RGBA_8BIT || (format >= RGB_FLOAT && format <= R_FLOAT);
}

}  // namespace

bool vNETextureManager::SamplerOrder::operator()(const vSampler::Desc& a, const vSampler::Desc& b) const {
    using Desc = vSampler::Desc;
    // A field missing from this list would make descriptions that differ only in it count as
    // equal, and GetSampler would give both the same sampler.
    return vNECompareKeys(a, b, &Desc::MagFilter, &Desc::MinFilter, &Desc::MipFilter, &Desc::WrapU,
                          &Desc::WrapV, &Desc::WrapW, &Desc::Reserved, &Desc::MaxAnisotropy,
                          &Desc::BorderColor, &Desc::LODBias, &Desc::MinLOD, &Desc::MaxLOD) < 0;
}

// --- The instance

vNETextureManager::vNETextureManager() : m_Updates(std::make_unique<vNETextureUpdateQueue>()) {}

vNETextureManager::~vNETextureManager() {
    // Samplers are bare handles that nothing else here deletes, so they need the explicit Reset.
    Reset();
}

HRESULT vNETextureManager::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNETextureManager;
    }
    // S_FALSE passes the SUCCEEDED macro, so only a comparison with S_OK tells whether there is an
    // instance.
    return s_Instance != nullptr ? S_OK : S_FALSE;
}

void vNETextureManager::DestroyInstance() {
    // The pointer is cleared before the deletion, so whoever asks for the instance meanwhile gets
    // null.
    delete std::exchange(s_Instance, nullptr);
}

vNETextureManager* vNETextureManager::GetInstance() {
    return s_Instance;
}

HRESULT vNETextureManager::Clean() {
    if (s_Instance == nullptr) {
        return S_FALSE;
    }
    s_Instance->Reset();
    return S_OK;
}

// Empties the images, samplers and volatile textures within one resource batch; queued updates
// stay. The images keep their storage IDs, but GetTexture looks into m_Images first and so makes
// new textures regardless.
void vNETextureManager::Reset() {
    vResourceBatch* const batch = vGraphicsCore::AcquireResourceBatch();
    m_Images.clear();
    m_ChangingImages.clear();
    for (const auto& [desc, sampler] : m_Samplers) {
        vGraphicsCore::DeleteSampler(batch, sampler);
    }
    m_Samplers.clear();
    m_VolatileTextures.clear();
    vGraphicsCore::ReleaseResourceBatch(batch);
}

// --- Images

vTextureResource* vNETextureManager::GetTexture(KelTexturePixelImage* image, bool mipmaps, bool powerOfTwo,
                                                bool* updated) {
    if (image == nullptr || !CanBeTexture(image->GetFormat())) {
        return nullptr;
    }
    // Only an update in place reports true; a newly made texture leaves this false.
    if (updated != nullptr) {
        *updated = false;
    }
    const auto found = m_Images.find(image);
    if (found == m_Images.end()) {
        return _CreateTexture(*image, mipmaps, powerOfTwo);
    }

    auto& [texture, desc] = found->second;
    // A texture with mipmaps or power-of-two sides also serves a request without them, but not the
    // other way round: then it is made again.
    if ((!mipmaps || desc.m_GenerateMips) &&
        (!powerOfTwo || vNETextureTables::HasPowerOfTwoSides(desc.m_Width, desc.m_Height))) {
        // May return null: after a failed creation the ID is set too, so the same request doesn't
        // try again until the ID is back at 0.
        if (image->GetStorageID() != 0) {
            return texture.Get();
        }
        if (texture && _UpdateTexture(*image, *texture, desc)) {
            image->SetStorageID(1);
            if (updated != nullptr) {
                *updated = true;
            }
            return texture.Get();
        }
    }
    // Dropping this reference first lets the old memory go before the new texture is made, unless
    // someone else still holds it.
    texture.Reset();
    return _CreateTexture(*image, mipmaps, powerOfTwo);
}

bool vNETextureManager::_UpdateTexture(const KelTexturePixelImage& image, vTextureResource& texture,
                                       const vTexture::ResourceDesc& desc) {
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    // The stored description is that of the texture, not of the image. An image of 600x400 that
    // was scaled to powers of two therefore never matches and gets a new texture.
    if (static_cast<uint32_t>(width) != desc.m_Width || static_cast<uint32_t>(height) != desc.m_Height ||
        vImageConverter::ConvertFormat(image.GetFormat()) != desc.m_Format) {
        return false;
    }
    vTexture::TransferDesc transfer;
    // The byte count comes from the texture's description, which is why size and format had to
    // match the image first; otherwise the upload could read past the texels.
    transfer.m_Data = vDataBlob::Wrap(const_cast<void*>(vNETextureTables::GetTexels(image)),
                                      vTexture::GetImageSize(desc, 0));
    transfer.m_LevelCount = 1;
    transfer.m_LayerCount = 1;
    return texture.Update(transfer, nullptr);
}

vTextureResource* vNETextureManager::_CreateTexture(KelTexturePixelImage& image, bool mipmaps,
                                                    bool powerOfTwo) {
    // Starts as the image itself and may be replaced by a scaled picture, while the entry and the
    // storage ID below still belong to the original.
    KelReference<KelPixelImage> source(&image);
    if (powerOfTwo &&
        FAILED(vImageConverter::CreatePOTImage(source, image, vNETextureTables::kPOTTolerance))) {
        return nullptr;
    }

    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    vImageConverter::CreateTextureDesc(wrapper, source.Get(), mipmaps);
    Image& entry = m_Images[&image];
    entry.m_Desc = wrapper->GetDesc();
    entry.m_Texture = vTextureResource::CreateInstance(entry.m_Desc, wrapper->GetTransferDesc());
    image.SetStorageID(1);
    return entry.m_Texture.Get();
}

vTextureResource* vNETextureManager::GetChangingTexture(KelTexturePixelImage* image) {
    const auto found = m_Images.find(image);
    // An image without a texture, null included, takes the normal way through GetTexture, which
    // does the checks.
    if (found == m_Images.end() || !found->second.m_Texture) {
        return GetTexture(image, false, false, nullptr);
    }
    // The existing texture is returned with its old texels; the new ones follow in
    // UpdateChangingTextures.
    m_ChangingImages.insert(image);
    return found->second.m_Texture.Get();
}

void vNETextureManager::UpdateChangingTextures() {
    // The set is emptied before the loop. An image whose ID is no longer 0 needs no upload if its
    // texture still fits.
    for (KelTexturePixelImage* const image : std::exchange(m_ChangingImages, {})) {
        GetTexture(image, false, false, nullptr);
    }
}

// The update also empties m_ChangingImages, so no pointer to the image remains there after the
// removal.
bool vNETextureManager::RemoveTexture(const KelTexturePixelImage* image) {
    UpdateChangingTextures();  // draws that were recorded with the texture are still to come
    return m_Images.erase(image) != 0;
}

void vNETextureManager::AddVolatileTexture(vTextureResource* texture) {
    if (texture != nullptr) {
        // Holds a reference until NotifyNewFrame, so the texture outlives its other owners for the
        // rest of the frame.
        m_VolatileTextures.emplace_back(texture);
    }
}

void vNETextureManager::NotifyNewFrame() {
    m_VolatileTextures.clear();
}

// --- Samplers

handletd<vSampler> vNETextureManager::GetSampler(const vSampler::Desc& desc) {
    // One lookup both finds and inserts, and a sampler is created only for a new description. The
    // manager keeps ownership: callers must not delete the handle, and it ends with Reset.
    const auto [entry, isNew] = m_Samplers.try_emplace(desc);
    if (isNew) {
        vGraphicsCore::CreateSampler(nullptr, desc, entry->second);
    }
    return entry->second;
}

void vNETextureManager::GetTextureFilter(KelTextureFilter hostFilter, vFilter::Type& filter,
                                         vFilter::Type& mipFilter) {
    constexpr std::pair<vFilter::Type, vFilter::Type> filters[] = {
        {vFilter::Nearest, vFilter::None},    {vFilter::Linear, vFilter::None},
        {vFilter::Nearest, vFilter::Nearest}, {vFilter::Nearest, vFilter::Linear},
        {vFilter::Linear, vFilter::Nearest},  {vFilter::Linear, vFilter::Linear},
    };
    // The host's number is the index, so 4 gives linear with nearest mips. Numbers outside the
    // table count as 1, linear without mips.
    std::tie(filter, mipFilter) = filters[hostFilter < std::size(filters) ? uint32_t{hostFilter} : 1];
}

vWrapMode::Type vNETextureManager::GetRurWrapMode(KelTextureWrapping wrapping) {
    constexpr vWrapMode::Type modes[] = {vWrapMode::ClampToEdge, vWrapMode::Repeat, vWrapMode::ClampToBorder,
                                         vWrapMode::ClampToEdge};
    // Unknown numbers repeat, while 3 clamps to the edge just as 0 does.
    return wrapping < std::size(modes) ? modes[wrapping] : vWrapMode::Repeat;
}

// --- Updates of engine textures

void vNETextureManager::PushPipelinedUpdate(vNETexture* texture, UpdateRecord&& record, bool immediate) {
    if (texture == nullptr) {
        return;
    }
    // A texture that the update has to make first can't wait: later updates need to know what it is.
    if (s_ArePipelined && !immediate && s_Instance != nullptr && !s_Instance->m_IsApplying &&
        texture->GetResource()) {
        // The record is moved into the queue and applied later, so the texture's present
        // description may be out of date; GetUpdatedDesc takes the queue into account.
        s_Instance->m_Updates->Push(texture, std::move(record));
        return;
    }
    // Older data must not come after the newer ones.
    ApplyQueuedUpdates(*texture);
    record.Prepare();
    texture->ApplyUpdate(record);
}

void vNETextureManager::BeginPipelinedUpdates() {
    if (s_Instance != nullptr) {
        // From here until EndPipelinedUpdates new updates go straight to their texture instead of
        // into the queue.
        s_Instance->m_IsApplying = true;
    }
}

void vNETextureManager::EndPipelinedUpdates() {
    if (s_Instance == nullptr) {
        return;
    }
    if (!s_Instance->m_Updates->IsEmpty()) {
        vResourceBatch* const batch = vGraphicsCore::AcquireResourceBatch();
        // The flag is cleared only after this, so an update pushed meanwhile can't enter the queue
        // that is being worked off.
        s_Instance->m_Updates->ApplyAll();
        vGraphicsCore::ReleaseResourceBatch(batch);
    }
    s_Instance->m_IsApplying = false;
}

// Unlike PushPipelinedUpdate, this neither prepares the record nor applies older queued updates
// first; that is up to the caller.
void vNETextureManager::UpdateTexture(vResourceBatch*, vNETexture* texture, UpdateRecord& record) {
    if (texture != nullptr) {
        texture->ApplyUpdate(record);
    }
}

void vNETextureManager::ApplyQueuedUpdates(const vNETexture& texture) {
    if (s_Instance != nullptr) {
        s_Instance->m_Updates->Apply(texture);
    }
}

vTexture::ResourceDesc vNETextureManager::GetUpdatedDesc(const vNETexture& texture) {
    const vTexture::ResourceDesc* const queued =
        s_Instance != nullptr ? s_Instance->m_Updates->FindLastDesc(texture) : nullptr;
    // With nothing queued the texture must already have a resource, as it is used without a check.
    return queued != nullptr ? *queued : texture.GetResource()->GetDesc();
}
