#pragma once
#include <Anvil/vTexture.h>
#include <Anvil/vTextureUpdate.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixKernelTools/vDDSImage.h>
#include <Spindle/KelEvent.h>

#include <array>
#include <atomic>
#include <memory>
#include <unordered_map>
#include <variant>
#include <vector>

// One change of an engine texture's contents.
struct vNETextureManager::UpdateRecord {
    // What the thread that prepares the data gets.
    struct Preparation {
        void Run();

        std::atomic<UpdateRecord*> m_Record = nullptr;
        KelEvent m_Done;
    };

    UpdateRecord() = default;
    UpdateRecord(UpdateRecord&&) = default;
    UpdateRecord& operator=(UpdateRecord&&) = default;

    // Turns the rows of the data over, once, when m_Flip asks for it.
    void Prepare();
    // Large data are prepared by another thread; the record must not move until it is done.
    void StartPreparation();
    void WaitForPreparation();

    ONK::vSmartPtr<vNETexture> m_Texture;  // held while queued
    vTexture::ResourceDesc m_Desc;         // of the texture after the update
    ONK::SUPPORTED_FORMAT::Type m_FlipFormat = ONK::SUPPORTED_FORMAT::NONE;
    std::variant<vTexture::TransferDesc, vTextureUpdate::SparseDesc> m_Data;
    std::unique_ptr<Preparation> m_Preparation;  // when another thread prepares the data
    bool m_Reallocate = false;                   // the texture needs new storage for the description
    bool m_Flip = false;
};

// The updates that wait for the next frame, in the order of their pushes; the texture manager owns it. Main
// thread only: the threads that prepare data touch nothing but their own record.
class vNETextureUpdateQueue {
public:
    ~vNETextureUpdateQueue() { Clear(); }

    // The texture must have a renderer's texture.
    void Push(vNETexture* texture, vNETextureManager::UpdateRecord&& record);
    // Applies what waits for the texture, so that a later update may follow at once.
    void Apply(const vNETexture& texture);
    void ApplyAll();
    void Clear();

    bool IsEmpty() const { return m_Count == 0; }
    // Null when nothing waits for the texture.
    const vTexture::ResourceDesc* FindLastDesc(const vNETexture& texture) const;

private:
    struct Entry {
        vNETextureManager::UpdateRecord m_Record;
        Entry* m_Next = nullptr;  // of the chain
    };
    struct Chain {
        Entry* m_First = nullptr;
        Entry* m_Last = nullptr;
    };
    static constexpr size_t kBlockSize = 8;
    using Block = std::array<Entry, kBlockSize>;

    Entry& _Get(size_t index) { return (*m_Blocks[index / kBlockSize])[index % kBlockSize]; }
    static void _Apply(vNETextureManager::UpdateRecord& record);
    static const void* _GetKey(const vNETexture& texture);

    // Other threads hold the records' addresses, so no record moves. The blocks are kept for the next frame.
    std::vector<std::unique_ptr<Block>> m_Blocks;
    size_t m_Count = 0;
    // The updates that change the same texels.
    std::unordered_map<const void*, Chain> m_Chains;
};
