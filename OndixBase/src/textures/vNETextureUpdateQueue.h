#pragma once
#include <Anvil/vTexture.h>
#include <Anvil/vTextureUpdate.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixKernelTools/vDDSImage.h>
#include <Spindle/KelEvent.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <unordered_map>
#include <variant>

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
    ~UpdateRecord() { WaitForPreparation(); }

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

// The updates that wait for the next frame; the texture manager owns it. Main thread only: the threads that
// prepare data touch nothing but their own record.
class vNETextureUpdateQueue {
public:
    // The texture must have a renderer's texture. What waits for the same texels gives way to the new data.
    void Push(vNETexture* texture, vNETextureManager::UpdateRecord&& record);
    // Applies what waits for the texture, so that a later update may follow at once.
    void Apply(const vNETexture& texture);
    void ApplyAll();

    bool IsEmpty() const { return m_Chains.empty(); }
    // Null when nothing waits for the texture.
    const vTexture::ResourceDesc* FindLastDesc(const vNETexture& texture) const;

private:
    // In the order of their pushes. Other threads hold the records' addresses, so no record moves.
    using Records = std::list<vNETextureManager::UpdateRecord>;
    // The levels and layers that an update writes, and whether it makes further levels.
    using Range = std::array<uint32_t, 5>;
    struct Chain {
        Records m_Records;
        std::map<Range, Records::iterator> m_Latest;
    };

    static void _Apply(Chain& chain);

    // By the renderer's texture, as host textures over the same one change together.
    std::unordered_map<const vTextureResource*, Chain> m_Chains;
};
