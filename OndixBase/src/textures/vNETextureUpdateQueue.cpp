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

}  // namespace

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
    if ((m_Count + 1) / kBlockSize >= m_Blocks.size()) {
        m_Blocks.push_back(std::make_unique<Block>());
    }
    Entry& entry = _Get(m_Count++);
    entry.m_Record = std::move(pushed);
    entry.m_Next = nullptr;
    UpdateRecord& record = entry.m_Record;
    if (record.m_Texture != texture) {
        record.m_Texture = texture;
    }

    Chain& chain = m_Chains[_GetKey(*texture)];
    (chain.m_Last != nullptr ? chain.m_Last->m_Next : chain.m_First) = &entry;
    chain.m_Last = &entry;
    record.StartPreparation();
}

const void* vNETextureUpdateQueue::_GetKey(const vNETexture& texture) {
    // Host textures over one renderer's texture change together; those from the file cache part at their
    // first update.
    const vTextureResource* const resource = texture.GetResource().Get();
    return resource != nullptr && !resource->IsShared() ? static_cast<const void*>(resource) : &texture;
}

void vNETextureUpdateQueue::_Apply(UpdateRecord& record) {
    record.WaitForPreparation();
    if (record.m_Texture) {
        record.m_Texture->ApplyUpdate(record);
    }
}

void vNETextureUpdateQueue::Apply(const vNETexture& texture) {
    const auto found = m_Chains.find(_GetKey(texture));
    if (found == m_Chains.end()) {
        return;
    }
    Entry* entry = found->second.m_First;
    m_Chains.erase(found);
    for (; entry != nullptr; entry = entry->m_Next) {
        _Apply(entry->m_Record);
        entry->m_Record = {};  // its place stays, empty
    }
}

void vNETextureUpdateQueue::ApplyAll() {
    for (size_t i = 0; i < m_Count; ++i) {
        _Apply(_Get(i).m_Record);
    }
    Clear();
}

void vNETextureUpdateQueue::Clear() {
    for (size_t i = 0; i < m_Count; ++i) {
        UpdateRecord& record = _Get(i).m_Record;
        record.WaitForPreparation();
        record = {};
    }
    m_Count = 0;
    m_Chains.clear();
}

const vTexture::ResourceDesc* vNETextureUpdateQueue::FindLastDesc(const vNETexture& texture) const {
    const auto found = m_Chains.find(_GetKey(texture));
    return found != m_Chains.end() ? &found->second.m_Last->m_Record.m_Desc : nullptr;
}
