/*
 * Holds a texture's texels in one block, level after level and layer after layer within a level,
 * and beside it a record of drawn surfaces for layers of the first level. Create works out the
 * level offsets that GetData relies on. Upload lets FindRange check a transfer before it writes,
 * fills the levels behind it on request and then raises the version. Surface memory comes into
 * being only when GetSurfaces is asked for writing, where _MakeOwn parts it from what
 * ShareSurfaces borrowed. Nothing here locks m_Mutex: the callers hold it.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsTexture.h>
#include <Anvil/vParallel.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

namespace {

// More than any process can hold, and small enough that the levels' sizes can be added up.
constexpr uint64_t kLargestLevel = uint64_t{1} << 48;

// A 1D texture may leave its height at 0, so 16 x 0 passes for Type1D and fails for the others.
bool HasTexels(const vTexture::ResourceDesc& desc) {
    return vTextureFormat::GetInfo(desc.m_Format).m_Bytes != 0 && desc.m_Width != 0 &&
           (desc.m_Height != 0 || desc.m_Type == vTexture::Type1D) && desc.m_Type <= vTexture::Type3D;
}

// Whether the sides are what the host is told to keep to.
bool IsWithinLimit(const vTexture::ResourceDesc& desc) {
    uint32_t limit = 0;
    const auto* const capabilities = vCapabilitiesManager::GetInstance();
    // Without a manager or an answer from it there is no limit to hold the sides against, and each
    // size passes.
    if (capabilities == nullptr ||
        capabilities->GetCapability(0, vCapabilitiesManager::eMaxTextureSize, limit) < 0 ||
        std::max(desc.m_Width, desc.m_Height) <= limit) {
        return true;
    }
    ONK::LogOnce(4, "There is no texture of %u x %u texels: its sides may have %u", desc.m_Width,
                 desc.m_Height, limit);
    return false;
}

// A part of the texture's levels and layers; the layers count down from level to level in a volume.
struct Range {
    uint32_t m_FirstLevel;
    uint32_t m_LastLevel;
    uint64_t m_FirstLayer;
    uint64_t m_LayerCount;  // kAll: up to the last one of each level

    // With 6 layers and a first layer of 2, kAll gives 4 and a count of 4 gives 4, but a count of
    // 5 gives 0 instead of being cut short.
    uint64_t GetLayerCount(const vTexture::ResourceDesc& desc, uint32_t level) const {
        const uint64_t layers = vTexture::GetLevelExtent(desc, level).m_Layers;
        if (m_LayerCount == vTexture::kAll) {
            return layers > m_FirstLayer ? layers - m_FirstLayer : 0;
        }
        return m_FirstLayer + m_LayerCount <= layers ? m_LayerCount : 0;
    }

    // Bytes that the transfer must bring; 0 when a level doesn't have the layers.
    uint64_t GetSize(const vTexture::ResourceDesc& desc) const {
        uint64_t size = 0;
        for (uint32_t level = m_FirstLevel; level <= m_LastLevel; ++level) {
            const uint64_t layers = GetLayerCount(desc, level);
            // One level without the layers spoils the whole range: 5 layers of a volume with 8 and
            // then 4 fit the first level but not the second, so the size is 0.
            if (layers == 0) {
                return 0;
            }
            size += layers * vTexture::GetImageSize(desc, level);
        }
        return size;
    }
};

// What the transfer writes; none when the texture or the data don't have it.
std::optional<Range> FindRange(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer) {
    // The end is exclusive and added in 64 bits, so that a huge count can't wrap around to a small
    // level. First level 1 and count 2 give 3, which means levels 1 and 2.
    const uint64_t endLevel = transfer.m_LevelCount == vTexture::kAll
                                  ? vTexture::GetGivenLevelCount(desc)
                                  : uint64_t{transfer.m_FirstLevel} + transfer.m_LevelCount;
    if (transfer.m_FirstLevel >= endLevel || endLevel > vTexture::GetLevelCount(desc)) {
        return std::nullopt;
    }
    Range range{transfer.m_FirstLevel, static_cast<uint32_t>(endLevel - 1), transfer.m_FirstLayer,
                transfer.m_LayerCount};
    // Callers may also hand a whole volume over as one layer.
    if (desc.m_Type == vTexture::Type3D && range.m_FirstLayer == 0 && range.m_LayerCount == 1) {
        Range whole = range;
        whole.m_LayerCount = vTexture::kAll;
        // The amount of data decides: for one level of 4 layers with 64 bytes each, 256 bytes are
        // taken as the whole volume, while 64 stay its first layer.
        if (transfer.m_Data.GetSize() >= whole.GetSize(desc)) {
            range = whole;
        }
    }
    const uint64_t size = range.GetSize(desc);
    if (size == 0 || transfer.m_Data.GetSize() < size) {
        return std::nullopt;
    }
    return range;
}

}  // namespace

bool vGraphicsTexture::IsComplete(const vTexture::ResourceDesc& desc,
                                  const vTexture::TransferDesc& transfer) {
    // The order matters: sizes are only asked for once the format and sides are known to give
    // some. A transfer without data is complete, since Upload then has nothing to do.
    return HasTexels(desc) && IsWithinLimit(desc) && vTexture::GetBufferSize(desc, 0) <= kLargestLevel &&
           (transfer.m_Data.GetSize() == 0 || FindRange(desc, transfer));
}

std::shared_ptr<vGraphicsTexture> vGraphicsTexture::Create(const vTexture::ResourceDesc& desc) {
    if (!HasTexels(desc)) {
        return nullptr;
    }
    // The constructor is private, which std::make_shared couldn't reach.
    std::shared_ptr<vGraphicsTexture> texture(new vGraphicsTexture(desc));
    uint64_t size = 0;
    for (uint32_t level = 0; level < vTexture::GetLevelCount(desc); ++level) {
        const uint64_t levelSize = vTexture::GetBufferSize(desc, level);
        if (levelSize > kLargestLevel) {
            return nullptr;
        }
        // Levels lie without gaps: sizes of 64 and 16 bytes get the offsets 0 and 64. Even 32
        // levels of the largest size add up to only 2^53.
        texture->m_LevelOffsets[level] = size;
        size += levelSize;
    }
    // Whoever draws with it may read four bytes where the last texel begins.
    texture->m_Texels = AllocatePictureMemory(size + 3);
    return texture->m_Texels ? texture : nullptr;
}

// Only the texels go over. Surfaces, record, last clear and version start afresh in the copy.
std::shared_ptr<vGraphicsTexture> vGraphicsTexture::Copy() const {
    std::shared_ptr<vGraphicsTexture> copy = Create(m_Desc);
    if (copy) {
        const uint32_t last = vTexture::GetLevelCount(m_Desc) - 1;
        // The last level's offset and size together span all levels, as they are packed in order.
        std::memcpy(copy->m_Texels.get(), m_Texels.get(),
                    m_LevelOffsets[last] + vTexture::GetBufferSize(m_Desc, last));
    }
    return copy;
}

uint8_t* vGraphicsTexture::GetData(uint32_t level, uint64_t layer) const {
    if (layer >= vTexture::GetLevelExtent(m_Desc, level).m_Layers) {
        return nullptr;
    }
    return m_Texels.get() + m_LevelOffsets[level] + layer * vTexture::GetImageSize(m_Desc, level);
}

vTexelImage vGraphicsTexture::GetImage(uint32_t level, uint64_t layer) const {
    const vTexture::LevelExtent extent = vTexture::GetLevelExtent(m_Desc, level);
    return {m_Desc.m_Format, GetData(level, layer), extent.m_Width, extent.m_Height};
}

vSurfaceTexel* vGraphicsTexture::GetSurfaces(uint32_t level, uint64_t layer, bool isWritten) {
    constexpr uint64_t kMostTexels = 1 << 25;  // a window of 4K with four of them a pixel
    const vTexture::LevelExtent extent = vTexture::GetLevelExtent(m_Desc, 0);
    // Four samples at 3840 x 2160 are 33,177,600 texels, just below the limit of 33,554,432.
    if (level != 0 || layer >= extent.m_Layers || uint64_t{extent.m_Width} * extent.m_Height > kMostTexels) {
        return nullptr;
    }
    if (isWritten) {
        // Only writing makes the list grow; a reader of a layer that was never drawn gets null and
        // costs no memory.
        m_Surfaces.resize(extent.m_Layers);
        _MakeOwn(m_Surfaces[layer]);
    }
    return layer < m_Surfaces.size() ? reinterpret_cast<vSurfaceTexel*>(m_Surfaces[layer].m_Texels.get())
                                     : nullptr;
}

void vGraphicsTexture::_MakeOwn(Surfaces& surfaces) {
    surfaces.m_IsReleased = false;
    // A texture whose own memory is in use goes on writing in place, even while others share it.
    // It is the borrower that copies, on its first write.
    if (surfaces.m_Texels != nullptr && surfaces.m_Texels == surfaces.m_OwnTexels) {
        return;
    }
    const auto released = std::ranges::find_if(m_Surfaces, &Surfaces::m_IsReleased);
    if (surfaces.m_Texels == nullptr && released != m_Surfaces.end()) {
        // The exchange leaves the other layer without surfaces, so that two layers never write to
        // the same memory through this.
        surfaces = std::exchange(*released, {});
        surfaces.m_IsReleased = false;
        surfaces.Outdate();  // what they tell of the other layer
        return;
    }
    const uint64_t rowSize = m_Desc.m_Width * (sizeof(vSurfaceTexel) + sizeof(vMiddleTexel));
    const uint32_t rows = vTexture::GetLevelExtent(m_Desc, 0).m_Height;
    // What another texture shares stays as it is.
    if (surfaces.m_Texels == nullptr || surfaces.m_OwnTexels.use_count() != 1) {
        surfaces.m_OwnTexels = AllocatePictureMemory(rowSize * rows);
    }
    if (surfaces.m_OwnTexels != nullptr && surfaces.m_Texels != nullptr) {
        // The rows only divide the bytes among threads. Since all surfaces come before all
        // middles, such a slice isn't a row of the picture, but together the slices cover both.
        vParallel::RunRows(m_Desc.m_Width, rows, [&](uint32_t first, uint32_t end) {
            std::memcpy(surfaces.m_OwnTexels.get() + first * rowSize,
                        surfaces.m_Texels.get() + first * rowSize, (end - first) * rowSize);
        });
    }
    // Without memory this becomes null, and GetSurfaces passes that on.
    surfaces.m_Texels = surfaces.m_OwnTexels;
}

vMiddleTexel* vGraphicsTexture::GetMiddles(uint64_t layer) const {
    auto* const surfaces = reinterpret_cast<vSurfaceTexel*>(m_Surfaces[layer].m_Texels.get());
    // The middles begin behind width x height surfaces, the same layout for which _MakeOwn
    // reserves each row's bytes.
    return reinterpret_cast<vMiddleTexel*>(surfaces + uint64_t{m_Desc.m_Width} *
                                                          vTexture::GetLevelExtent(m_Desc, 0).m_Height);
}

void vGraphicsTexture::ShareSurfaces(const vGraphicsTexture& source) {
    const Surfaces none;
    const Surfaces& shared = source.m_Surfaces.empty() ? none : source.m_Surfaces.front();
    m_Surfaces.resize(1);
    m_Surfaces.front().m_Texels = shared.m_Texels;
    // The age goes along with the texels, because the ages stored in them only mean something
    // against it. m_OwnTexels is left alone for _MakeOwn to use later.
    m_Surfaces.front().m_Age = shared.m_Age;
    m_HasScaledDepths = source.m_HasScaledDepths;
}

bool vGraphicsTexture::Upload(const vTexture::TransferDesc& transfer) {
    if (transfer.m_Data.GetSize() == 0) {
        return true;
    }
    const std::optional<Range> range = FindRange(m_Desc, transfer);
    // Refused before the first byte is written, so a failed upload leaves texels and version as
    // they were.
    if (!range) {
        return false;
    }

    const uint8_t* data = transfer.m_Data.GetData();
    for (uint32_t level = range->m_FirstLevel; level <= range->m_LastLevel; ++level) {
        // The data is packed like the range: all chosen layers of one level, then those of the
        // next, smaller one.
        const uint64_t levelSize =
            range->GetLayerCount(m_Desc, level) * vTexture::GetImageSize(m_Desc, level);
        std::memcpy(GetData(level, range->m_FirstLayer), data, levelSize);
        data += levelSize;
    }
    if (transfer.m_GenerateMipmaps || m_Desc.m_GenerateMips) {
        GenerateMips(range->m_LastLevel);
    }
    // Needed even after GenerateMips, which returns without raising the version for formats that
    // it can't convert.
    OnTexelsChanged();
    return true;
}

void vGraphicsTexture::GenerateMips(uint32_t level) {
    if (!vTexelCodec::IsSupported(m_Desc.m_Format)) {
        return;
    }
    // Each level is made from the one just before it, so they must go upwards.
    for (uint32_t next = level + 1; next < vTexture::GetLevelCount(m_Desc); ++next) {
        _GenerateMip(next);
    }
    OnTexelsChanged();
}

std::vector<vTexelImage> vGraphicsTexture::_GetImages(uint32_t level) const {
    std::vector<vTexelImage> images;
    for (uint64_t layer = 0; layer < vTexture::GetLevelExtent(m_Desc, level).m_Layers; ++layer) {
        images.push_back(GetImage(level, layer));
    }
    return images;
}

void vGraphicsTexture::_GenerateMip(uint32_t level) {
    const std::vector<vTexelImage> source = _GetImages(level - 1);
    const std::vector<vTexelImage> target = _GetImages(level);
    const vTextureFormat::Info& format = vTextureFormat::GetInfo(m_Desc.m_Format);
    // A mean of depths or integers could be a value that none of the texels had, so these take an
    // existing one.
    if (!format.IsDepth() && !format.IsInteger()) {
        vTexelImages::CopyMean(source, target);
        return;
    }
    for (size_t i = 0; i < target.size(); ++i) {
        // Spreads the source layers evenly: from 4 layers to 2, target 1 takes source 2. With
        // equal counts each layer takes its own.
        const vTexelImage& image = source[i * source.size() / target.size()];
        vTexelImages::CopyNearest(image, {0, 0, image.m_Width, image.m_Height}, target[i],
                                  {0, 0, target[i].m_Width, target[i].m_Height});
    }
}
