#pragma once
#include <Kiln/vConstantBufferUpdater.h>

#include <cstdint>
#include <vector>

class vPassThroughUnsafeContext;

// Fills a constant buffer again with the latest matrices of a view whose display moves on while its frame is
// made. The renderer owns it.
class vNEPassThroughUpdater : public vConstantBufferUpdater {
public:
    // Null outside pass-through mode.
    static vConstantBufferUpdater* Create(const vSemanticContext& context, const vDynamicCBDesc& desc);

    void Update(void* buffer) override;
    bool IsPassThrough() override { return true; }

private:
    vNEPassThroughUpdater() = default;

    vPassThroughUnsafeContext* m_Context = nullptr;
    uint32_t m_ViewIndex = 0;
    uint8_t m_SwapchainId = 0;
    int8_t m_Eye = -1;  // negative: none
    std::vector<vDynamicCBDesc::Entry> m_Entries;
    uint32_t m_BufferSize = 0;
};
