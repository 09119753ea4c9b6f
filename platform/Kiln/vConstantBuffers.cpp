/*
 * Gives the constant buffers of a frame's draws their memory and fills it with the values of their
 * semantics. Add finds what a pass and material need, reserves blocks in a slot, and then either
 * evaluates the semantics at once or hands the caller a batch to evaluate. Find returns the memory
 * of a view afterwards. Clear forgets all places but keeps the slots for reuse, so pointers from
 * Find don't hold beyond it.
 */
#include "Kiln/vConstantBuffers.h"

#include "Kiln/vMaterial.h"
#include "Kiln/vPushContext.h"

#include <OndixKernel/vLog.h>

#include <algorithm>
#include <cstring>

size_t vConstantBuffers::KeyHash::operator()(const Key& key) const {
    uint64_t hash = key.m_Pass;
    for (const void* const pointer :
         {static_cast<const void*>(key.m_Material), static_cast<const void*>(key.m_Buffer)}) {
        hash = (hash ^ reinterpret_cast<std::uintptr_t>(pointer)) * 0x9E3779B97F4A7C15u;
        // Multiplication carries differences upwards only, so the high half is folded back into
        // the low bits.
        hash ^= hash >> 32;
    }
    return hash;
}

void vConstantBuffers::Add(vPushContext& context, vMaterial& material, vSemanticContext& semantics,
                           vSemanticHelper::BatchArray* batches) {
    const uint32_t pass = context.GetCurrentPass();
    const vDisplayList* const list = context.GetCurrentList();
    const vEffect* const effect = material.GetEffect();
    // The insertion comes last, so a draw is noted only if there is something to do. A second draw
    // with the same pass and material ends here.
    if (list == nullptr || effect->GetConstantBufferNames().empty() ||
        !m_Draws.insert({pass, &material, nullptr}).second) {
        return;
    }
    // A camera of the list's own goes before that of the context.
    vCamera* const camera = list->m_Camera ? list->m_Camera.Get() : semantics.m_Camera;
    const vSemanticContext::BatchValues values = {&material, camera, vSemanticContext::GetConfig(*list),
                                                  context.m_Passes[pass].m_PassObject.Get()};
    for (const ONK::vSmartPtr<vConstantBufferDesc>& buffer : effect->GetConstantBuffers()) {
        const Layout& layout = _GetLayout(buffer);
        // Without a value that depends on the material the key has none, so all materials of the
        // pass share one copy of the buffer.
        const Key key = {pass, layout.m_IsPerMaterial ? &material : nullptr, buffer.Get()};
        // A buffer without a usable semantic gets no place, and Find answers null for it.
        if (layout.m_Entries.empty() || m_Places.contains(key)) {
            continue;
        }
        Place place = _Allocate(buffer->GetSize());
        // Other cameras than the frame's pair see the same in both views.
        place.m_IsPerView = camera != nullptr && camera->m_LeftReplaceIndex >= 0;
        m_Places.emplace(key, place);
        Batch batch;
        batch.m_BufferSlot = place.m_Slot;
        batch.m_BlockIndex = place.m_Block;
        batch.m_PerCamera = place.m_IsPerView;
        batch.m_Size = buffer->GetSize();
        // The index of the values that are appended below, so it must be taken before push_back.
        batch.m_BatchIndex = static_cast<uint32_t>(semantics.m_Batches.size());
        batch.m_Entries = layout.m_Entries;
        semantics.m_Batches.push_back(values);
        if (batches != nullptr) {
            // _Allocate may have added a slot. Entry n holds the start of slot n for both views,
            // so that m_BufferSlot can serve as an index.
            while (semantics.m_Buffers.size() < m_Slots.size()) {
                const auto slot = static_cast<uint32_t>(semantics.m_Buffers.size());
                semantics.m_Buffers.push_back({{_GetBlock({slot, 0}, 0), _GetBlock({slot, 0}, 1)}});
            }
            batches->push_back(std::move(batch));
        } else {
            _Evaluate(batch, place, semantics);
        }
    }
}

// Runs the callbacks of one batch straight into its blocks, once for each view that differs. The
// context's camera is switched for each view and put back at the end.
void vConstantBuffers::_Evaluate(const Batch& batch, const Place& place, vSemanticContext& semantics) const {
    semantics.SelectBatch(batch.m_BatchIndex);
    vCamera* const camera = semantics.m_Camera;
    // A place that isn't per view has only view 0 filled, which is also the one that Find returns
    // for it.
    for (uint32_t view = 0; view < (place.m_IsPerView ? kViews : 1); ++view) {
        uint8_t* const block = _GetBlock(place, view);
        if (place.m_IsPerView) {
            semantics.m_Camera = view == 0 ? semantics.GetLeftCamera() : semantics.GetRightCamera();
        }
        for (const Batch::Entry& entry : batch.m_Entries) {
            // The bytes from the entry to the end of the buffer: an entry at 192 of 256 bytes may
            // write 64.
            semantics.m_OutputCapacity = batch.m_Size - entry.m_Offset;
            entry.m_Callback(semantics, block + entry.m_Offset);
        }
    }
    semantics.m_Camera = camera;
}

const uint8_t* vConstantBuffers::Find(uint32_t pass, const vMaterial& material,
                                      const vConstantBufferDesc& buffer, uint32_t view) const {
    // Tries the shared key first, then that of the material. A buffer is stored under one kind of
    // key only, since its layout stays the same until Clear.
    for (const vMaterial* const owner : {static_cast<const vMaterial*>(nullptr), &material}) {
        if (const auto found = m_Places.find({pass, owner, &buffer}); found != m_Places.end()) {
            return _GetBlock(found->second, found->second.m_IsPerView ? view : 0);
        }
    }
    return nullptr;
}

void vConstantBuffers::Clear() {
    m_Draws.clear();
    m_Places.clear();
    m_Layouts.clear();
    for (Slot& slot : m_Slots) {
        // Counts the calls in a row that found the slot unused; any use starts the count again.
        slot.m_IdleFrames = slot.m_UsedCount == 0 ? slot.m_IdleFrames + 1 : 0;
        slot.m_UsedCount = 0;
    }
    // A large view and a small one may take turns.
    constexpr uint32_t kIdleFrames = 60;
    // A slot goes at the 61st idle call in a row. This renumbers the slots behind it, which is
    // possible only because the places that hold slot numbers were cleared above.
    std::erase_if(m_Slots, [](const Slot& slot) { return slot.m_IdleFrames > kIdleFrames; });
}

const vConstantBuffers::Layout& vConstantBuffers::_GetLayout(
    const ONK::vSmartPtr<vConstantBufferDesc>& buffer) {
    const auto [place, isNew] = m_Layouts.try_emplace(buffer.Get());
    Layout& layout = place->second;
    if (!isNew) {
        return layout;
    }
    layout.m_Buffer = buffer;
    for (const vConstantBufferDesc::Variable& variable : buffer->GetVariables()) {
        const vSemanticManager::Semantic* const semantic =
            variable.m_Semantic.empty() ? nullptr : vSemanticManager::Find(variable.m_Semantic.c_str());
        // A known semantic without a callback is skipped silently; only an unknown name is logged.
        if (semantic != nullptr && semantic->m_Callback != nullptr) {
            layout.m_Entries.push_back({semantic->m_Callback, variable.m_Offset});
            // One such variable is enough to make the whole buffer per material.
            layout.m_IsPerMaterial |= semantic->m_Kind == vSemanticManager::ePerMaterial;
        } else if (semantic == nullptr && !variable.m_Semantic.empty()) {
            ONK::LogOnce(4, "There is no semantic \"%s\": what asks for it stays 0",
                         variable.m_Semantic.c_str());
        }
    }
    return layout;
}

vConstantBuffers::Place vConstantBuffers::_Allocate(uint32_t size) {
    constexpr uint32_t kSlotBlocks = 4096;
    // Rounds up to whole blocks, so one byte more than a block takes two.
    const uint32_t count = (size + Batch::kBlockSize - 1) / Batch::kBlockSize;
    // Slots are filled from front to back, and their room comes back only as a whole in Clear.
    auto slot = std::ranges::find_if(
        m_Slots, [count](const Slot& s) { return s.m_BlockCount - s.m_UsedCount >= count; });
    if (slot == m_Slots.end()) {
        // A buffer that needs more than 4096 blocks gets a slot of just its size.
        const uint32_t blocks = std::max(kSlotBlocks, count);
        // Room for every view is reserved even if only one is used, so a block number is valid in
        // each of them.
        m_Slots.push_back(
            {std::make_unique_for_overwrite<uint8_t[]>(size_t{kViews} * blocks * Batch::kBlockSize), blocks,
             0});
        // push_back may have moved the slots, so the iterator is taken anew.
        slot = m_Slots.end() - 1;
    }
    const Place place = {static_cast<uint32_t>(slot - m_Slots.begin()), slot->m_UsedCount};
    slot->m_UsedCount += count;
    // Callbacks without a value write nothing.
    for (uint32_t view = 0; view < kViews; ++view) {
        // The memory is either uninitialised or still holds values from before the last Clear.
        std::memset(_GetBlock(place, view), 0, size_t{count} * Batch::kBlockSize);
    }
    return place;
}

uint8_t* vConstantBuffers::_GetBlock(const Place& place, uint32_t view) const {
    const Slot& slot = m_Slots[place.m_Slot];
    // Views lie one after the other: in a slot of 4096 blocks, block 10 of view 1 is block 4106 of
    // the memory.
    return slot.m_Memory.get() + (size_t{view} * slot.m_BlockCount + place.m_Block) *
                                     vSemanticHelper::AutoValuesBatched::kBlockSize;
}
