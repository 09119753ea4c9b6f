/*
 * Holds changes to engine textures back and applies them later in the order of their pushes, with
 * one chain for each renderer's texture. Push moves a record into its chain, starts turning its
 * rows, on a pool thread when the data are large, and drops older records that the new one covers.
 * Apply empties one chain and ApplyAll all of them; both wait for a record's preparation before
 * they hand it to its texture.
 */
#include "textures/vNETextureUpdateQueue.h"

#include <Kiln/vTextureResource.h>
#include <OndixKernel/vThreadPoolManager.h>

#include <algorithm>
#include <utility>

#include "textures/vNETexture.h"

using UpdateRecord = vNETextureManager::UpdateRecord;

namespace {

// Up to here, waking another thread costs more than turning the rows.
constexpr uint64_t kSmallData = 0x10000;

// The images of each level that the transfer brings. The caller may hand a whole volume over as one layer.
uint64_t GetImageCount(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer,
                       uint32_t level, bool isWholeVolume) {
    // A first layer past the end gives no images instead of wrapping round. With 6 layers, a first
    // layer of 4 and a count of 3, rest is 2 and so is the result; with a first layer of 8 it is
    // 0.
    const uint64_t images = vTexture::GetLevelExtent(desc, level).m_Layers;
    if (isWholeVolume) {
        return images;
    }
    const uint64_t rest = images - std::min<uint64_t>(images, transfer.m_FirstLayer);
    return transfer.m_LayerCount == vTexture::kAll ? rest : std::min<uint64_t>(rest, transfer.m_LayerCount);
}

void FlipRows(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer,
              ONK::SUPPORTED_FORMAT::Type format) {
    const uint32_t first = transfer.m_FirstLevel;
    const uint64_t end =
        transfer.m_LevelCount == vTexture::kAll
            ? vTexture::GetGivenLevelCount(desc)
            : std::min<uint64_t>(uint64_t{first} + transfer.m_LevelCount, vTexture::GetLevelCount(desc));
    bool isWholeVolume = false;
    if (desc.m_Type == vTexture::Type3D && transfer.m_FirstLayer == 0 && transfer.m_LayerCount == 1) {
        uint64_t size = 0;
        for (uint32_t level = first; level < end; ++level) {
            size += vTexture::GetBufferSize(desc, level);
        }
        isWholeVolume = transfer.m_Data.GetSize() >= size;
    }

    const bool isCompressed = vTextureFormat::GetInfo(desc.m_Format).IsBlockCompressed();
    uint8_t* cursor = transfer.m_Data.GetData();
    uint64_t left = transfer.m_Data.GetSize();
    // The data hold the levels one after another, and within each level its images. Data that end
    // early leave the remaining images unturned.
    for (uint32_t level = first; level < end; ++level) {
        const vTexture::LevelExtent extent = vTexture::GetLevelExtent(desc, level);
        const uint64_t size = vTexture::GetImageSize(desc, level);
        const uint64_t count = GetImageCount(desc, transfer, level, isWholeVolume);
        for (uint64_t image = 0; image < count; ++image) {
            if (left < size) {
                return;
            }
            vDDSImage::flip(cursor, extent.m_Width, extent.m_Height, size, format, isCompressed);
            cursor += size;
            left -= size;
        }
    }
}

// Whether an update that gives the texture new storage also fills it.
bool IsWhole(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer) {
    return transfer.m_FirstLevel == 0 && transfer.m_LevelCount >= vTexture::GetGivenLevelCount(desc) &&
           transfer.m_FirstLayer == 0 && transfer.m_LayerCount >= vTexture::GetLevelExtent(desc, 0).m_Layers;
}

}  // namespace

// m_Flip is cleared as it is read, since a second turn would undo the first. Where it is set,
// m_Data must hold a TransferDesc, or std::get throws.
void UpdateRecord::Prepare() {
    if (std::exchange(m_Flip, false)) {
        FlipRows(m_Desc, std::get<vTexture::TransferDesc>(m_Data), m_FlipFormat);
    }
}

void UpdateRecord::Preparation::Run() {
    m_Record.load()->Prepare();
    m_Done.Signal();
}

void UpdateRecord::StartPreparation() {
    // m_Flip is tested first, which keeps std::get away from sparse data. 65536 bytes are still
    // turned right here, 65537 go to the pool.
    if (!m_Flip || std::get<vTexture::TransferDesc>(m_Data).m_Data.GetSize() <= kSmallData) {
        Prepare();
        return;
    }
    m_Preparation = std::make_unique<Preparation>();
    m_Preparation->m_Record = this;
    // The sanitizer doesn't see how the arena hands the closure over; the atomic behind it does the rest.
    const auto run = [work = m_Preparation.get()]() __attribute__((no_sanitize_thread)) {
        work->Run();
    };
    ONK::vThreadPoolManager::GetTBBThreadPool(-1).enqueue(run);
}

void UpdateRecord::WaitForPreparation() {
    if (m_Preparation) {
        m_Preparation->m_Done.Wait(-1);
    }
}

void vNETextureUpdateQueue::Push(vNETexture* texture, UpdateRecord&& pushed) {
    Chain& chain = m_Chains[texture->GetResource().Get()];
    // The record goes to its final place before its preparation starts, because the pool thread
    // works through its address.
    const auto record = chain.m_Records.insert(chain.m_Records.end(), std::move(pushed));
    record->m_Texture = texture;
    record->StartPreparation();

    const auto* const transfer = std::get_if<vTexture::TransferDesc>(&record->m_Data);
    if (transfer == nullptr) {
        return;
    }
    // Without frames, data that others replace would fill the memory.
    if (record->m_Reallocate && IsWhole(record->m_Desc, *transfer)) {
        // The destructors wait for preparations that still run. m_Latest goes too, as its
        // iterators point into what was erased.
        chain.m_Records.erase(chain.m_Records.begin(), record);
        chain.m_Latest.clear();
    }
    const Range range = {transfer->m_FirstLevel, transfer->m_LevelCount, transfer->m_FirstLayer,
                         transfer->m_LayerCount, transfer->m_GenerateMipmaps};
    // Only an equal range replaces an older record; ranges that merely overlap both stay and are
    // applied in order.
    const auto [latest, isFirst] = chain.m_Latest.try_emplace(range, record);
    if (isFirst) {
        return;
    }
    const auto former = std::exchange(latest->second, record);
    if (former->m_Reallocate) {
        // The pool thread may still be turning the rows that the next line lets go.
        former->WaitForPreparation();
        former->m_Data = vTexture::TransferDesc();  // the updates behind it need the storage
    } else {
        chain.m_Records.erase(former);
    }
}

void vNETextureUpdateQueue::_Apply(Chain& chain) {
    for (UpdateRecord& record : chain.m_Records) {
        record.WaitForPreparation();
        record.m_Texture->ApplyUpdate(record);
    }
}

void vNETextureUpdateQueue::Apply(const vNETexture& texture) {
    if (auto found = m_Chains.extract(texture.GetResource().Get())) {
        _Apply(found.mapped());
    }
}

void vNETextureUpdateQueue::ApplyAll() {
    // The chains stay in the map until the end, so ApplyUpdate must not push here: a new chain
    // could invalidate the loop, and clear would drop it.
    for (auto& [resource, chain] : m_Chains) {
        _Apply(chain);
    }
    m_Chains.clear();
}

const vTexture::ResourceDesc* vNETextureUpdateQueue::FindLastDesc(const vNETexture& texture) const {
    const auto found = m_Chains.find(texture.GetResource().Get());
    // back is valid because Push adds a record to a new chain at once and never erases the newest.
    // The next Push or Apply may free the description.
    return found != m_Chains.end() ? &found->second.m_Records.back().m_Desc : nullptr;
}
