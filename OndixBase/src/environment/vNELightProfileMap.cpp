/*
 * Gathers light profiles into one texture and tells the slice of each. Added images and textures
 * only wait until Update, which first builds a new map when the images differ and then places the
 * textures in the slices after them. A new map holds only the images' data, so the textures must
 * be copied again even if they didn't change. Images are written by the CPU, textures by the
 * copier on the GPU. A failed placing leaves the dirty flag set, and the next Update repeats it.
 */
#include "environment/vNELightProfileMap.h"

#include <OndixKernel/vLog.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "environment/vNELightProfileCopier.h"

namespace {

using vTexturePtr = ONK::vSmartPtr<vTextureResource>;

struct Size {
    void Include(uint32_t width, uint32_t height) {
        m_Width = std::max(m_Width, width);
        m_Height = std::max(m_Height, height);
    }

    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
};

// Of the largest of them.
template <class Textures>
Size GetSize(const Textures& textures) {
    // Stays 0 by 0 without textures, so it can serve as a start to which the images' sizes are
    // added.
    Size size;
    for (const auto& [profile, entry] : textures) {
        size.Include(entry.m_Texture->GetDesc().m_Width, entry.m_Texture->GetDesc().m_Height);
    }
    return size;
}

// Null when there is no such texture.
vTexturePtr CreateMap(Size size, size_t sliceCount) {
    return vTextureResource::CreateInstance({vTexture::Type2D, vTextureFormat::R32F, vTexture::UsageDefault,
                                             size.m_Width, size.m_Height, static_cast<uint32_t>(sliceCount),
                                             1, false});
}

void ReportUnsupported(const KelTexturePixelImage& image) {
    ONK::LogDefault(4, "Light profile map generation: texture type is unsupported!");
    if (image.GetPath()) {
        ONK::LogDefault(4, " => Texture path: %s", image.GetPath());
    }
    ONK::LogDefault(4, " => Please use a simple 2D texture (no mipmap, no cube map)");
}

// Fills a slice of that size; leaves it as it is when the image can't be read.
void WriteSlice(const KelTexturePixelImage& source, Size size, float* slice) {
    if (source.IsUnsupportedType()) {
        ReportUnsupported(source);
        return;
    }
    const int width = static_cast<int>(size.m_Width);
    const int height = static_cast<int>(size.m_Height);
    // Both paths below write this many floats, which is why the image must have exactly the size
    // of the slice by then.
    const size_t count = size_t{size.m_Width} * size.m_Height;
    int sourceWidth = 0;
    int sourceHeight = 0;
    source.GetSize(sourceWidth, sourceHeight);
    constexpr int kFilter = 3;
    // Always a copy: the conversion below must not change the host's image.
    const auto image = KelReference<KelPixelImage>::Adopt(
        sourceWidth == width && sourceHeight == height ? new KelPixelImage(source)
                                                       : source.CreateZoomedImage(width, height, kFilter));
    if (!image) {
        return;
    }
    if (image->GetFormat() == R_FLOAT) {
        std::memcpy(slice, image->GetFloatPixels(), count * sizeof(float));
    } else if (image->GetFormat() == R_8BIT || image->ConvertTo(R_8BIT) >= 0) {
        // Brings bytes into the range from 0 to 1: 255 becomes 1 and 51 becomes 0.2. Float images
        // are copied above without such scaling.
        std::transform(image->GetPixels(), image->GetPixels() + count, slice,
                       [](uint8_t value) { return static_cast<float>(value / 255.0); });
    }
}

}  // namespace

vNELightProfileMap::vNELightProfileMap() : m_Copier(std::make_unique<vNELightProfileCopier>()) {}

vNELightProfileMap::~vNELightProfileMap() = default;

void vNELightProfileMap::AddProfile(KelTexturePixelImage* image, uint32_t profile) {
    if (image != nullptr) {
        m_NewImages.try_emplace(profile, image);
    }
}

void vNELightProfileMap::AddGPUProfile(const vTexturePtr& texture, uint32_t profile) {
    if (!texture) {
        return;
    }
    // A new profile starts with a count of 0 and no texture, so the first call always finds a
    // different texture and sets the dirty flag. A second light with the same profile and texture
    // only raises the count and causes no copying.
    GPUProfile& entry = m_Textures[profile];
    ++entry.m_UserCount;
    if (entry.m_Texture != texture) {
        entry.m_Texture = texture;
        m_AreTexturesDirty = true;
    }
}

void vNELightProfileMap::RemoveGPUProfile(uint32_t profile) {
    const auto found = m_Textures.find(profile);
    // With two users the first removal only lowers the count to 1; the second drops the texture.
    // An unknown index is ignored.
    if (found != m_Textures.end() && --found->second.m_UserCount == 0) {
        m_Textures.erase(found);
        m_Slices.Erase(m_Slices.find(profile));
        m_AreTexturesDirty = true;
    }
}

int32_t vNELightProfileMap::GetSliceIndex(uint32_t profile) const {
    const auto found = m_Slices.find(profile);
    return found != m_Slices.end() ? static_cast<int32_t>(found->m_Value) : -1;
}

void vNELightProfileMap::Clear() {
    m_NewImages.clear();
    m_Images.clear();
    m_Texture.Reset();
    m_Slices.Reset();
    // The added textures outlive the clearing, but their slices are gone. The flag makes the next
    // update place them again.
    m_AreTexturesDirty = !m_Textures.empty();
}

void vNELightProfileMap::Update() {
    const bool isMapNew = _BuildFromImages();
    if (isMapNew || m_AreTexturesDirty) {
        m_AreTexturesDirty = !_PlaceTextures(isMapNew);
    }
}

// Compares profile indices and image addresses, not pixels. It also answers false when a single
// profile is left in an array, for example after the only texture beside one image was removed, so
// that a plain texture is built.
bool vNELightProfileMap::_IsMapOf(const vImages& images) const {
    // Materials don't read a single profile from an array.
    const bool isNeedlessArray =
        images.size() + m_Textures.size() == 1 && m_Texture && m_Texture->GetDesc().m_Depth > 1;
    return !isNeedlessArray && std::ranges::equal(images, m_Images, [](const auto& a, const auto& b) {
        return a.first == b.first && a.second.Get() == b.second.Get();
    });
}

bool vNELightProfileMap::_BuildFromImages() {
    // Takes the waiting images, so each update starts a new collection. When none were given, the
    // former images and their slices stay.
    vImages images = std::exchange(m_NewImages, {});
    if (images.empty() || _IsMapOf(images)) {
        return false;
    }
    Size size = GetSize(m_Textures);
    for (const auto& [profile, image] : images) {
        int width = 0;
        int height = 0;
        image->GetSize(width, height);
        size.Include(width, height);
    }
    // Leaves room for the textures: 2 images and 3 textures make 5 slices, of which only the first
    // 2 are filled here. The size includes the textures' too, so _PlaceTextures needs no other map
    // afterwards.
    const vTexturePtr map = CreateMap(size, images.size() + m_Textures.size());
    if (!map) {
        return false;
    }

    const size_t sliceSize = size_t{size.m_Width} * size.m_Height;
    vTexture::TransferDesc transfer;
    transfer.m_Data = vDataBlob(images.size() * sliceSize * sizeof(float));
    transfer.m_LayerCount = static_cast<uint32_t>(images.size());
    auto* slice = reinterpret_cast<float*>(transfer.m_Data.GetData());
    // This also forgets the slices of the textures; _PlaceTextures enters them again.
    m_Slices.Reset();
    for (const auto& [profile, image] : images) {
        m_Slices.Insert(profile, static_cast<uint32_t>(m_Slices.size()));
        WriteSlice(*image, size, slice);
        slice += sliceSize;
    }
    map->Update(transfer, nullptr);
    m_Texture = map;
    m_Images = std::move(images);
    return true;
}

bool vNELightProfileMap::_PlaceTextures(bool isMapNew) {
    if (m_Textures.empty()) {
        return true;
    }
    auto slice = static_cast<uint32_t>(m_Images.size());
    // A lone texture serves as the map itself, without a copy and without needing the copier.
    if (slice == 0 && m_Textures.size() == 1) {
        m_Texture = m_Textures.begin()->second.m_Texture;
    } else {
        // A map just built from images already has the room, so it is made only for an older one.
        if (!m_Copier->Prepare() || (!isMapNew && !_MakeRoomForTextures())) {
            return false;
        }
        std::vector<vTexturePtr> textures;
        // This loop and the one that numbers the slices walk the same ordered map, so copies and
        // numbers agree. After 2 images, profiles 4 and 9 get slices 2 and 3. The numbers are
        // entered only once the copy succeeded.
        for (const auto& [profile, entry] : m_Textures) {
            textures.push_back(entry.m_Texture);
        }
        if (!m_Copier->CopyTextures(textures, *m_Texture, slice)) {
            return false;
        }
    }
    for (const auto& [profile, entry] : m_Textures) {
        m_Slices.FindOrInsert(profile).m_Value = slice++;
    }
    return true;
}

bool vNELightProfileMap::_MakeRoomForTextures() {
    Size size = GetSize(m_Textures);
    const size_t sliceCount = m_Images.size() + m_Textures.size();
    // Without images a new map is made each time: the current texture may be a light's own, used
    // directly by _PlaceTextures, and must not be written to.
    if (!m_Images.empty()) {
        const vTexture::ResourceDesc& desc = m_Texture->GetDesc();
        size.Include(desc.m_Width, desc.m_Height);
        if (size.m_Width == desc.m_Width && size.m_Height == desc.m_Height && sliceCount <= desc.m_Depth) {
            return true;
        }
    }
    // The images' slices are carried over on the GPU instead of being read and scaled again. The
    // old map is replaced only after that worked, so a failure leaves it in use.
    const vTexturePtr map = CreateMap(size, sliceCount);
    if (!map || (!m_Images.empty() &&
                 !m_Copier->CopySlices(*m_Texture, *map, static_cast<uint32_t>(m_Images.size())))) {
        return false;
    }
    m_Texture = map;
    return true;
}
