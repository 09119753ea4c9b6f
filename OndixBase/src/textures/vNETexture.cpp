/*
 * Keeps a host texture in step with the renderer's texture behind it. The update methods turn the
 * caller's texels into an UpdateRecord, decide whether the texture needs new storage, and hand the
 * record to vNETextureManager; ApplyUpdate carries such a record out on m_Resource. The base class
 * keeps the optional copy in memory, m_CPUData, and while there is one the header describes it
 * rather than the renderer's texture. Questions are answered from that copy or from m_Resource,
 * and texels missing in memory are read back from the graphics core.
 */
#include "textures/vNETexture.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vGraphicsTexture.h>
#include <Anvil/vInteropDevice.h>
#include <Arbor/RurTextureFactory.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/vImageConverter.h>
#include <OndixKernel/vAllocators.h>
#include <OndixKernel/vLog.h>

#include <bit>
#include <cstring>
#include <memory>
#include <new>
#include <tuple>
#include <utility>

#include "textures/vNETextureTables.h"
#include "textures/vNETextureUpdateQueue.h"

using vNETextureTables::AdjustedFormat;
using UpdateRecord = vNETextureManager::UpdateRecord;

namespace {

constexpr char kUseSparseUpdate[] = "Invalid call, use \"IRurTexture::UpdateSparsely\" instead : %s\n";
constexpr char kUseSparseUpdateFromBuffer[] =
    "Invalid call, use \"IRurTexture::UpdateSparsely\" instead : %s\n ";

AdjustedFormat GetRasterFormat(IRurTextureFormat::Type format) {
    return vNETextureTables::AdjustFormat(IRurTextureUtils::ConvertFormatTo_vTexture(format));
}

AdjustedFormat GetFormatOf(const vTexture::ResourceDesc& desc) {
    return {desc.m_Format, desc.m_Swizzle};
}

// Whether the host has one name for both formats, so that a texture keeps the one it has: linear and sRGB
// blocks, or grey texels that answer in every channel and in red alone.
bool HaveSameHostFormat(const vTexture::ResourceDesc& first, const vTexture::ResourceDesc& second) {
    // Formats without a host name map to eNone, which must not count as a match between two of
    // them; they are the same only if format and swizzle are equal.
    const IRurTextureFormat::Type format = vNETextureTables::ToHostFormat(GetFormatOf(first));
    return GetFormatOf(first) == GetFormatOf(second) ||
           (format != IRurTextureFormat::eNone &&
            format == vNETextureTables::ToHostFormat(GetFormatOf(second)));
}

// The usage is part of the shape that _Update compares, so there a change of mip generation alone,
// in data with a description, asks for new storage.
uint32_t GetUsage(bool generateMipMaps) {
    return generateMipMaps ? vTexture::UsageGenerateMips : vTexture::UsageDefault;
}

vTexture::ResourceDesc MakeDesc(uint32_t width, uint32_t height, const AdjustedFormat& format,
                                bool generateMipMaps) {
    vTexture::ResourceDesc desc = vNETextureTables::MakeDesc(width, height, format);
    desc.m_Usage = GetUsage(generateMipMaps);
    return desc;
}

// Gives the texture another size or format, and keeps its layers and levels.
void Reshape(vTexture::ResourceDesc& desc, const vTexture::ResourceDesc& shape) {
    // Type, depth and mip count are left out on purpose of the copy: a 256x256 array of 6 layers
    // that gets a 512x512 shape becomes 512x512, still with 6 layers.
    desc.m_Width = shape.m_Width;
    desc.m_Height = shape.m_Height;
    desc.m_Format = shape.m_Format;
    desc.m_Swizzle = shape.m_Swizzle;
    desc.m_Usage = shape.m_Usage;
}

// One layer of one level; the host counts layers from 1, and 0 is the first one too.
vTexture::TransferDesc MakeLayerTransfer(vDataBlob data, uint32_t layer, uint32_t level,
                                         bool generateMipMaps) {
    // Layer 3 of level 2 becomes first level 2, one level, first layer 2, one layer. The test for
    // 0 keeps the unsigned subtraction from wrapping round.
    return {std::move(data), level, 1, layer != 0 ? layer - 1 : 0, 1, generateMipMaps};
}

// An own copy of the caller's texels of one image; empty when nothing can hold the image.
vDataBlob CopyImage(const void* texels, const vTexture::ResourceDesc& desc, uint32_t level) {
    // An empty blob is how a failure travels: _Push refuses a transfer of size 0 and logs it, so
    // the callers need no check of their own. The caller's buffer must hold at least GetImageSize
    // bytes for the level, since that many are read.
    if (!vGraphicsTexture::IsComplete(desc, {})) {
        return {};
    }
    try {
        return vDataBlob(texels, vTexture::GetImageSize(desc, level));
    } catch (const std::bad_alloc&) {
        return {};
    }
}

vTexture::ResourceDesc MakeDesc(const IRurTextureHeader& header) {
    vTexture::ResourceDesc desc =
        vNETextureTables::MakeDesc(header.m_Width, header.m_Height, GetRasterFormat(header.m_Format));
    desc.m_Type = vNETextureTables::FromHostType(header.m_Type);
    desc.m_Depth = header.m_Depth;
    desc.m_MipCount = header.m_MipMapCount;
    return desc;
}

vDataBlob ShareTexels(const std::shared_ptr<RurTextureCPUData>& data) {
    // The pointer aims at the bytes but shares ownership of the whole RurTextureCPUData, so a
    // queued record keeps the texels alive after the texture has dropped m_CPUData. The data must
    // not be null.
    return {std::shared_ptr<const void>(data, data->m_Bytes.get()), data->m_Size};
}

// The default state, null with size 0, also stands for a failed read.
struct ReadBack {
    std::unique_ptr<void, vMemoryDeleter> m_Texels;
    uint64_t m_Size = 0;
    uint32_t m_RowPitch = 0;  // of the first level
    uint32_t m_SlicePitch = 0;
};

// The levels one behind the other; nothing when one of them can't be read.
ReadBack ReadLevels(vTextureResource& texture, uint32_t first, uint32_t count) {
    const vTexture::ResourceDesc& desc = texture.GetDesc();
    ReadBack result;
    // The first pass adds up the sizes and the second fills one block. If three levels need 64, 16
    // and 4 bytes, the block has 84 and the levels start at 0, 64 and 80.
    for (uint32_t i = 0; i < count; ++i) {
        result.m_Size += vTexture::GetBufferSize(desc, first + i);
    }
    result.m_Texels.reset(result.m_Size != 0 ? ONK::DefaultAllocator::Allocate(result.m_Size, 16) : nullptr);
    if (!result.m_Texels) {
        return {};
    }
    auto* next = static_cast<uint8_t*>(result.m_Texels.get());
    for (uint32_t i = 0; i < count; ++i) {
        const uint64_t size = vTexture::GetBufferSize(desc, first + i);
        // The blob wraps the level's place in the block, so the read back writes straight into it.
        vDataBlob level = vDataBlob::Wrap(next, size);
        if (!vGraphicsCore::SyncedReadback(texture.GetHandle(), first + i, desc.m_Format, size, level,
                                           i == 0 ? &result.m_RowPitch : nullptr,
                                           i == 0 ? &result.m_SlicePitch : nullptr)) {
            // Leaving here frees the block together with the levels already read, so that no
            // caller gets a partial result.
            return {};
        }
        next += size;
    }
    return result;
}

}  // namespace

// The base starts with an empty header and no texels in memory, which lets SetResource fill the
// header from the renderer's texture.
vNETexture::vNETexture(ONK::vSmartPtr<vTextureResource> resource, bool sparse, bool gpuOnly)
    : RurTexture(IRurTextureHeader(), nullptr, gpuOnly), m_Sparse(sparse) {
    SetResource(std::move(resource));
}

// Leaves m_Resource null: the texels are in memory only, until CreateResource or an applied update
// makes the renderer's texture.
vNETexture::vNETexture(CPUDataWithHeader&& data, bool sparse)
    : RurTexture(data.m_Header, std::move(data.m_CPUData)), m_Sparse(sparse) {}

// The copy shares the renderer's texture; Clone separates the two where that is needed.
vNETexture::vNETexture(const vNETexture& other)
    : RurTexture(other), m_Resource(other.m_Resource), m_Sparse(other.m_Sparse) {}

IRurTexture* vNETexture::Clone() const {
    // Asked twice, because an update applied in between can clear the shared mark through
    // _DetachFromFileCache. The clone then simply goes on sharing the texture, as it does with one
    // that was never shared through the file cache.
    const auto isOfFile = [this] { return m_Resource && m_Resource->IsShared(); };
    if (isOfFile()) {
        // Queued updates belong to this texture and not to the clone, so they have to be applied
        // before the copy is taken.
        vNETextureManager::ApplyQueuedUpdates(*this);
    }
    auto* const clone = new (std::nothrow) vNETexture(*this);
    if (clone != nullptr && isOfFile()) {
        clone->m_Resource = m_Resource->Clone();  // the two part at the first update
    }
    return clone;
}

void vNETexture::SetResource(ONK::vSmartPtr<vTextureResource> resource) {
    m_Resource = std::move(resource);
    _DescribeResource();
}

void vNETexture::_DescribeResource() {
    // The header of a texture with texels in memory describes those.
    if (!m_Resource || m_CPUData) {
        return;
    }
    const vTexture::ResourceDesc& desc = m_Resource->GetDesc();
    m_Header = {desc.m_Width,    desc.m_Height,
                desc.m_Depth,    vNETextureTables::ToHostType(desc.m_Type),
                desc.m_MipCount, vNETextureTables::ToHostFormat(GetFormatOf(desc))};
}

// Needs texels in the source, as ShareTexels reads through the pointer.
void vNETexture::CreateResource(const CPUDataWithHeader& source, bool mipmaps) {
    const IRurTextureHeader& header = source.m_Header;
    vTexture::ResourceDesc desc = MakeDesc(header);
    // Levels are generated only for a source that brings fewer than two. With mipmaps set, a
    // source of 1 level sends that one and has the rest generated, while a source of 10 levels
    // sends all 10 and generates none.
    desc.m_GenerateMips = mipmaps && header.m_MipMapCount < 2;
    m_Resource = vTextureResource::CreateInstance(
        desc, {.m_Data = ShareTexels(source.m_CPUData),
               .m_LevelCount = desc.m_GenerateMips ? 1 : header.m_MipMapCount});
    // Taken from the source and not through _DescribeResource, so the header keeps the source's
    // own format and level count.
    m_Header = header;
}

const char* vNETexture::_GetName() const {
    return m_Resource ? m_Resource->GetResourceName().c_str() : "unknown";
}

// --- Updates

void vNETexture::Update(const char* path, ONK::EUsageFormat usage, bool generateMipMaps) {
    // The base class has to go first: _UpdateFromCPUData works from the m_CPUData and m_Header it
    // finds, and does nothing when there are no texels.
    RurTexture::Update(path, usage, generateMipMaps);
    SetFileName(path);
    _UpdateFromCPUData(generateMipMaps);
    if (m_GPUOnly) {
        m_CPUData.reset();  // the update holds the texels as long as it needs them
    }
}

void vNETexture::Update(const IRurTextureUpdateData& data) {
    // The public overloads pass false for immediate; the private ones hand the flag through
    // unchanged to PushPipelinedUpdate.
    _Update(data, false);
}

void vNETexture::Update(void* pixels, IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                        uint32_t layer, uint32_t level, bool generateMipMaps, bool keep) {
    _UpdateFromBuffer(pixels, format, width, height, layer, level, generateMipMaps, keep, false);
}

void vNETexture::Update(const KelPixelImage* image, uint32_t layer, bool generateMipMaps, bool keep) {
    _UpdateFromImage(image, layer, generateMipMaps, keep, false);
}

void vNETexture::UpdateSparsely(const std::vector<IRurSparseRegion>& regions) {
    _UpdateSparsely(regions, false);
}

void vNETexture::_Update(const IRurTextureUpdateData& data, bool immediate) {
    if (!data.m_data) {
        return;
    }
    if (m_Sparse) {
        ONK::LogDefault(4, kUseSparseUpdate, _GetName());
        return;
    }
    // Without a renderer's texture there is no shape to fall back on, so the data must describe
    // themselves.
    if (!m_Resource && !data.m_DescriptionGiven) {
        ONK::LogDefault(4, "Texture desc is missing, cannot update : %s\n", _GetName());
        return;
    }

    UpdateRecord record;
    record.m_Desc =
        MakeDesc(data.m_Width, data.m_Height, GetRasterFormat(data.m_Format), data.m_GenerateMipMaps);
    // A depth of 2 or more means slices of a 3D texture; below that the description's depth counts
    // layers. Depth 8 gives a 3D texture of 8 slices, while depth 1 with 6 layers gives an array
    // of depth 6.
    if (data.m_Depth >= 2) {
        record.m_Desc.m_Type = vTexture::Type3D;
        record.m_Desc.m_Depth = data.m_Depth;
    } else {
        record.m_Desc.m_Depth = data.m_LayerCount;
        record.m_Desc.m_MipCount = data.m_MipMapCount;
    }
    if (m_Resource) {
        // Compared with GetUpdatedDesc and not with the resource's present description, as updates
        // still in the queue may change the shape before this one is applied.
        const vTexture::ResourceDesc current = vNETextureManager::GetUpdatedDesc(*this);
        const auto getShape = [](const vTexture::ResourceDesc& desc) {
            // The data can't say "cube", so they don't turn one into another type either.
            return std::tuple(desc.m_Width, desc.m_Height, desc.m_Depth, desc.m_Type == vTexture::Type3D,
                              desc.m_MipCount, desc.m_Usage);
        };
        record.m_Reallocate = data.m_DescriptionGiven && (getShape(record.m_Desc) != getShape(current) ||
                                                          !HaveSameHostFormat(record.m_Desc, current));
        // Taking over the current description keeps what the data can't express or may name
        // differently, such as the cube type or an sRGB variant of the same host format. Data
        // without a description always end up here.
        if (!record.m_Reallocate) {
            record.m_Desc = current;
        }
    }
    record.m_Data = vTexture::TransferDesc{vDataBlob(data.m_data, data.m_DataSize),
                                           data.m_FirstMipMap,
                                           data.m_MipMapsToUpload,
                                           data.m_FirstLayer,
                                           data.m_LayersToUpload,
                                           data.m_GenerateMipMaps};
    record.m_FlipFormat = vNETextureTables::GetFlipFormat(data.m_Format);
    // The base class sees the data only after the record was accepted, so refused data don't
    // change the copy in memory either.
    if (_Push(std::move(record), immediate)) {
        RurTexture::Update(data);
    }
}

void vNETexture::_UpdateFromBuffer(const void* pixels, IRurTextureFormat::Type format, uint32_t width,
                                   uint32_t height, uint32_t layer, uint32_t level, bool generateMipMaps,
                                   bool keep, bool immediate) {
    if (pixels == nullptr) {
        return;
    }
    if (m_Sparse) {
        ONK::LogDefault(4, kUseSparseUpdateFromBuffer, _GetName());
        return;
    }

    UpdateRecord record;
    const vTexture::ResourceDesc shape = MakeDesc(width, height, GetRasterFormat(format), generateMipMaps);
    // Set when the texture needs new storage: there is none yet, or the pixels don't match the
    // level's size or the host format.
    bool isOther = !m_Resource;
    record.m_Desc = shape;
    if (m_Resource) {
        record.m_Desc = vNETextureManager::GetUpdatedDesc(*this);
        const vTexture::LevelExtent extent = vTexture::GetLevelExtent(record.m_Desc, level);
        // Small compressed levels may come with the size of their one block.
        uint32_t blockWidth = 0;
        uint32_t blockHeight = 0;
        GetMipMapDimensions(level, record.m_Desc.m_Width, record.m_Desc.m_Height, blockWidth, blockHeight,
                            _IsCompressedFormat(format));
        // With blocks of 4x4, level 2 of an 8x8 texture measures 2x2, and a caller may give either
        // 2x2 or 4x4 for it.
        const bool fits = (width == extent.m_Width && height == extent.m_Height) ||
                          (width == blockWidth && height == blockHeight);
        isOther = !fits || !HaveSameHostFormat(record.m_Desc, shape);
    }
    if (isOther) {
        // Width and height are those of the given level, and Reshape would take them for the size
        // of the first one. Only level 0 can therefore change the texture's shape.
        if (level != 0) {
            ONK::LogDefault(4, "Texture parameters were changed, a full update is required : %s", _GetName());
            return;
        }
        Reshape(record.m_Desc, shape);
        record.m_Reallocate = true;
    }

    // Has to follow Reshape, because the number of bytes to copy comes from the final description.
    // The copy is needed as the record may be applied after the caller has reused the pixels.
    const vDataBlob texels = CopyImage(pixels, record.m_Desc, level);
    // The blob is passed by copy and not moved, because the base class still reads texels after
    // the record has gone to the queue.
    record.m_Data = MakeLayerTransfer(texels, layer, level, generateMipMaps);
    record.m_FlipFormat = vNETextureTables::GetFlipFormat(format);
    // This is the one update here that asks for a flip itself; the other builders of records leave
    // m_Flip at its default.
    record.m_Flip = true;
    // A wish to keep the texels counts only while there is no renderer's texture. Beside an
    // existing one, a copy of this single image would lack the other layers and levels.
    const bool keepsNewCopy = keep && !m_Resource;
    if (m_CPUData || keepsNewCopy) {
        // Both copies have their rows in the same order, so this one can't wait for another thread.
        record.Prepare();
    }
    // On refusal the copy in memory stays as it was, in step with the renderer's texture.
    if (_Push(std::move(record), immediate)) {
        RurTexture::Update(texels.GetData(), format, width, height, layer, level, generateMipMaps,
                           keepsNewCopy);
    }
}

void vNETexture::_UpdateFromImage(const KelPixelImage* image, uint32_t layer, bool generateMipMaps, bool keep,
                                  bool immediate) {
    if (image == nullptr) {
        return;
    }
    int width = 0;
    int height = 0;
    image->GetSize(width, height);

    UpdateRecord record;
    record.m_Desc = MakeDesc(
        static_cast<uint32_t>(width), static_cast<uint32_t>(height),
        vNETextureTables::AdjustFormat(vImageConverter::ConvertFormat(image->GetFormat())), generateMipMaps);
    if (m_Resource) {
        // The exchange puts the expected description into the record and hands back the image's
        // own shape, so the two can be compared. An image always goes to level 0, so its size is
        // checked against the full size.
        const vTexture::ResourceDesc shape =
            std::exchange(record.m_Desc, vNETextureManager::GetUpdatedDesc(*this));
        if (record.m_Desc.m_Width != shape.m_Width || record.m_Desc.m_Height != shape.m_Height ||
            !HaveSameHostFormat(record.m_Desc, shape)) {
            Reshape(record.m_Desc, shape);
            record.m_Reallocate = true;
        }
    }
    // Copied after a possible Reshape, so that the size fits the description the record carries.
    record.m_Data = MakeLayerTransfer(CopyImage(vNETextureTables::GetTexels(*image), record.m_Desc, 0), layer,
                                      0, generateMipMaps);
    record.m_FlipFormat = vNETextureTables::GetFlipFormat(GetFormat());
    // A new copy would lack the other layers.
    const bool isWhole = vTexture::GetLevelExtent(record.m_Desc, 0).m_Layers == 1;
    if (_Push(std::move(record), immediate)) {
        RurTexture::Update(image, layer, generateMipMaps, keep && isWhole);
    }
}

// Replaces the whole texture by the copy in memory. The description comes from m_Header, without
// regard to the current one, which is why the record always reallocates.
void vNETexture::_UpdateFromCPUData(bool generateMipMaps) {
    if (!m_CPUData) {
        return;
    }
    UpdateRecord record;
    record.m_Desc = MakeDesc(m_Header);
    record.m_Desc.m_GenerateMips = m_Header.m_MipMapCount < 2;
    // The record shares the texels with m_CPUData instead of copying them, which allows Update to
    // drop m_CPUData straight afterwards.
    record.m_Data =
        vTexture::TransferDesc{.m_Data = ShareTexels(m_CPUData), .m_GenerateMipmaps = generateMipMaps};
    record.m_FlipFormat = vNETextureTables::GetFlipFormat(m_Header.m_Format);
    record.m_Reallocate = true;
    _Push(std::move(record), false);
}

void vNETexture::_UpdateSparsely(const std::vector<IRurSparseRegion>& regions, bool immediate) {
    // Sparse updates write into regions of existing storage, so a texture without any, or one that
    // isn't sparse, is left alone.
    if (!m_Sparse || !m_Resource) {
        return;
    }
    uint64_t size = 0;
    // Regions without data take no staging memory. Regions of 100 bytes, none and 50 bytes need
    // 150, with the first at offset 0 and the third at 100.
    for (const IRurSparseRegion& region : regions) {
        size += region.m_Data != nullptr ? region.m_DataSize : 0;
    }
    vTextureUpdate::SparseDesc sparse;
    sparse.m_Staging.reset(ONK::DefaultAllocator::Allocate(size, 16));
    if (!sparse.m_Staging) {
        ONK::LogDefault(4, "No memory for a sparse update, cannot update : %s\n", _GetName());
        return;
    }
    auto* next = static_cast<uint8_t*>(sparse.m_Staging.get());
    sparse.m_Regions.reserve(regions.size());
    for (const IRurSparseRegion& region : regions) {
        // The cast takes the region over bit by bit, so both structs must keep the same size and
        // layout. The copied pointer still leads to the caller's memory and is turned to the
        // staging block below, which the record owns until it is applied.
        auto& copy = sparse.m_Regions.emplace_back(std::bit_cast<vTextureUpdate::Region>(region));
        if (region.m_Data != nullptr) {
            std::memcpy(next, region.m_Data, region.m_DataSize);
            copy.m_Data = next;
            next += region.m_DataSize;
        }
    }
    UpdateRecord record;
    record.m_Desc = vNETextureManager::GetUpdatedDesc(*this);
    record.m_Data = std::move(sparse);
    // Goes round _Push, which expects a TransferDesc in the record; std::get would throw for a
    // sparse one.
    vNETextureManager::PushPipelinedUpdate(this, std::move(record), immediate);
}

// Checks a record before it is queued. True means that it was handed over, not that the graphics
// memory took it; ApplyUpdate logs a failure there.
bool vNETexture::_Push(UpdateRecord&& record, bool immediate) {
    // A reference into the record, so it may be used only before the record is moved on.
    const auto& transfer = std::get<vTexture::TransferDesc>(record.m_Data);
    if (transfer.m_Data.GetSize() == 0 || !vGraphicsTexture::IsComplete(record.m_Desc, transfer)) {
        ONK::LogDefault(4, "The data don't fit the texture's size, levels and layers, cannot update : %s\n",
                        _GetName());
        return false;
    }
    vNETextureManager::PushPipelinedUpdate(this, std::move(record), immediate);
    return true;
}

void vNETexture::ApplyUpdate(UpdateRecord& record) {
    if (auto* sparse = std::get_if<vTextureUpdate::SparseDesc>(&record.m_Data)) {
        // Updates that came before may have given the texture new storage.
        sparse->m_Texture = m_Resource ? m_Resource->GetHandle() : 0;
        vGraphicsCore::UpdateTexture(nullptr, *sparse, 1);
        return;
    }
    const auto& transfer = std::get<vTexture::TransferDesc>(record.m_Data);
    // Worked out before the branches, since the first of them sets m_Resource and would hide that
    // the texture is new.
    const bool isOther = !m_Resource || record.m_Reallocate;
    bool isDone = false;
    if (!m_Resource) {
        m_Resource = vTextureResource::CreateInstance(record.m_Desc);
        isDone = m_Resource && m_Resource->Update(transfer, nullptr);
    } else if (m_Resource->IsShared()) {
        isDone = _DetachFromFileCache(record.m_Desc, transfer);
    } else if (record.m_Reallocate) {
        isDone = m_Resource->Generate(record.m_Desc, transfer, nullptr);
    } else {
        isDone = m_Resource->Update(transfer, nullptr);
    }
    if (!isDone) {
        ONK::LogDefault(4, "The graphics memory refused the data, cannot update : %s\n", _GetName());
        return;
    }
    // An update in place leaves size and format alone, so the header is described anew only after
    // storage was created or replaced.
    if (isOther) {
        _DescribeResource();
    }
}

bool vNETexture::_DetachFromFileCache(const vTexture::ResourceDesc& desc,
                                      const vTexture::TransferDesc& transfer) {
    // Materials hold the renderer's texture, so it stays.
    if (!m_Resource->Generate(desc.m_Format != vTextureFormat::None ? desc : m_Resource->GetDesc(), transfer,
                              nullptr)) {
        return false;
    }
    // The mark and the cache entry go only after the new storage exists. If Generate fails, the
    // texture stays shared and in the cache.
    m_Resource->SetShared(false);
    m_Resource->SetCopiedFrom({});
    // The copy in memory keeps its mark, for the sake of those who share it: whoever writes takes a new one.
    if (!m_FileName.empty()) {
        // Otherwise a later request for this file could be answered with the changed texture.
        RurTextureFactory::RemoveFromCache(m_FileName.c_str());
    }
    return true;
}

// --- The renderer's texture

void vNETexture::Prepare() {
    if (m_Resource) {
        m_Resource->Prepare();
    }
}

void vNETexture::UnlinkExternalTexture() {
    if (m_Resource) {
        vGraphicsCore::UnlinkExternalTexture(nullptr, m_Resource->GetHandle());
    }
}

void vNETexture::UpdateExternalTexture(uint64_t first, uint64_t second) {
    if (m_Resource) {
        vGraphicsCore::UpdateTexture(nullptr, m_Resource->GetHandle(), first, second);
    }
}

void vNETexture::SetResourceName(const char* name) {
    if (m_Resource && name != nullptr) {
        m_Resource->SetResourceName(name);
    }
}

void vNETexture::SetDebugName(const char* name) {
    if (m_Resource && name != nullptr) {
        vGraphicsCore::SetDebugName(nullptr, m_Resource->GetHandle(), name);
    }
}

// The interop device may let go of the texture, so these hold it for the call.

void vNETexture::DeleteInteropTexture() {
    if (const ONK::vSmartPtr<vTextureResource> resource = m_Resource) {
        vInteropDevice::DeleteInteropTexture(resource->GetInteropHandle());
    }
}

void vNETexture::LockInterop() {
    if (const ONK::vSmartPtr<vTextureResource> resource = m_Resource) {
        const uint32_t handle = resource->GetInteropHandle();
        // The call takes an array of handles, so the single one is passed by address with a count
        // of 1.
        vInteropDevice::Lock(&handle, 1);
    }
}

void vNETexture::UnlockInterop() {
    if (const ONK::vSmartPtr<vTextureResource> resource = m_Resource) {
        const uint32_t handle = resource->GetInteropHandle();
        vInteropDevice::Unlock(&handle, 1);
    }
}

// --- Questions

IRurTextureFormat::Type vNETexture::GetFormat() const {
    const IRurTextureFormat::Type current =
        m_Resource ? vNETextureTables::ToHostFormat(GetFormatOf(m_Resource->GetDesc()))
                   : IRurTextureFormat::eNone;
    // A header without texels only repeats what the renderer's texture was; a clone, which shares it, may
    // have changed that.
    const bool isRepeated = !m_CPUData && current != IRurTextureFormat::eNone;
    // With texels in memory the header's format wins, unless it is eNotComputed, which defers to
    // the renderer's texture. Without texels the header serves only when the renderer's format has
    // no host name or there is no such texture.
    return isRepeated || m_Header.m_Format == IRurTextureFormat::eNotComputed ? current : m_Header.m_Format;
}

IRurTextureType::Type vNETexture::GetType() const {
    return m_Resource ? vNETextureTables::ToHostType(m_Resource->GetDesc().m_Type) : RurTexture::GetType();
}

// Returns the number of layers and writes the dimensions, with 0 for those the type lacks. A cube
// of 256 with depth 2 gives 256, 256, 0 and returns 12; a 3D texture of 64x64x32 gives all three
// and returns 1.
uint32_t vNETexture::GetSize(uint32_t size[3]) const {
    if (!m_Resource) {
        return RurTexture::GetSize(size);
    }
    const vTexture::ResourceDesc& desc = m_Resource->GetDesc();
    size[0] = size[1] = size[2] = 0;
    switch (desc.m_Type) {
        case vTexture::Type2D:
            size[0] = desc.m_Width;
            size[1] = desc.m_Height;
            return desc.m_Depth;
        case vTexture::TypeCube:
            size[0] = desc.m_Width;
            size[1] = desc.m_Height;
            return 6 * desc.m_Depth;
        case vTexture::Type3D:
            size[0] = desc.m_Width;
            size[1] = desc.m_Height;
            size[2] = desc.m_Depth;
            return 1;
        case vTexture::Type1D:
            size[0] = desc.m_Width;
            return desc.m_Depth;
    }
    return desc.m_Depth;
}

uint32_t vNETexture::GetMipMapCount() const {
    return m_Resource ? m_Resource->GetDesc().m_MipCount : 0;
}

uint64_t vNETexture::GetSizeInBytes(uint32_t level) const {
    const uint64_t size = RurTexture::GetSizeInBytes(level);
    // A size of 0 from the base class means that memory has nothing for this level, so the
    // description of the renderer's texture answers.
    return size == 0 && m_Resource ? vTexture::GetBufferSize(m_Resource->GetDesc(), level) : size;
}

void* vNETexture::GetData(uint32_t level, bool flag) const {
    void* const copy = RurTexture::GetData(level, flag);
    // A block that was read back is released from its owner here, so it passes to the caller. It
    // is null when the read fails.
    return copy == nullptr && m_Resource ? ReadLevels(*m_Resource, level, 1).m_Texels.release() : copy;
}

IRurTextureData vNETexture::GetMipData(uint32_t level) const {
    // With all levels in memory, the data of level 0 already have the right start and pitches;
    // only the size has to grow to the whole block.
    if (level == vTexture::kAll && _HasAllLevels()) {
        IRurTextureData data = RurTexture::GetMipData(0);
        data.m_DataSize = m_CPUData->m_Size;
        return data;
    }
    IRurTextureData data = RurTexture::GetMipData(level);
    if (data.m_data || !m_Resource) {
        return data;
    }
    ReadBack read = level == vTexture::kAll
                        ? ReadLevels(*m_Resource, 0, vTexture::GetLevelCount(m_Resource->GetDesc()))
                        : ReadLevels(*m_Resource, level, 1);
    // The shared pointer takes over the deleter along with the block. After a failed read the
    // result has a null pointer, size 0 and pitches of 0.
    return {std::shared_ptr<void>(std::move(read.m_Texels)), read.m_Size, read.m_RowPitch, read.m_SlicePitch};
}

// Two textures without a renderer's texture count as the same. The cast is unchecked, so the other
// one must be a vNETexture too.
bool vNETexture::HasSameResource(const IRurTexture& other) const {
    const ONK::vSmartPtr<vTextureResource>& resource = static_cast<const vNETexture&>(other).m_Resource;
    return m_Resource == resource || (m_Resource && resource && m_Resource->HasSameStorage(*resource));
}

IRurTexturePtr vNETexture_WrapResource(vTextureResource* resource) {
    // The new texture takes its header from the resource; null stays null, so no empty wrapper is
    // made.
    return resource != nullptr ? new vNETexture(resource) : nullptr;
}

ONK::vSmartPtr<vTextureResource> vNETexture_GetResource(const IRurTexturePtr& texture) {
    // The cast relies on the host's textures being vNETexture objects; a null texture gives an
    // empty pointer.
    return texture ? static_cast<const vNETexture*>(texture.Get())->GetResource()
                   : ONK::vSmartPtr<vTextureResource>();
}
