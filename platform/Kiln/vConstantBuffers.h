#pragma once
#include <Kiln/vEffect.h>
#include <Kiln/vSemanticContext.h>
#include <OndixKernel/vPointers.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class vMaterial;
class vPushContext;

// The values of the constant buffers that the effects of a frame's draws declare. A buffer is filled once for
// each pass, and once for each material when one of its values depends on that. The push context owns it;
// only the evaluation may run on workers.
class vConstantBuffers {
public:
    static constexpr uint32_t kViews = 2;

    // Sees to the buffers of a draw in the current pass. What isn't filled yet is appended to `batches`, or
    // filled at once without them.
    void Add(vPushContext& context, vMaterial& material, vSemanticContext& semantics,
             vSemanticHelper::BatchArray* batches);

    // Null for a buffer that nothing fills.
    const uint8_t* Find(uint32_t pass, const vMaterial& material, const vConstantBufferDesc& buffer,
                        uint32_t view) const;

    // Forgets the values. Memory that is no longer used goes after a while.
    void Clear();

private:
    using Batch = vSemanticHelper::AutoValuesBatched;

    struct Key {
        bool operator==(const Key&) const = default;

        uint32_t m_Pass = 0;
        const vMaterial* m_Material = nullptr;  // null: for all of them
        const vConstantBufferDesc* m_Buffer = nullptr;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const;
    };
    // What a declaration asks for.
    struct Layout {
        ONK::vSmartPtr<vConstantBufferDesc> m_Buffer;
        std::vector<Batch::Entry> m_Entries;
        bool m_IsPerMaterial = false;
    };
    struct Place {
        uint32_t m_Slot = 0;
        uint32_t m_Block = 0;
        bool m_IsPerView = false;  // else the first view's values are those of both
    };
    // Blocks for the first view, then those for the second one.
    struct Slot {
        std::unique_ptr<uint8_t[]> m_Memory;
        uint32_t m_BlockCount = 0;
        uint32_t m_UsedCount = 0;
        uint32_t m_IdleFrames = 0;
    };

    const Layout& _GetLayout(const ONK::vSmartPtr<vConstantBufferDesc>& buffer);
    Place _Allocate(uint32_t size);
    uint8_t* _GetBlock(const Place& place, uint32_t view) const;
    void _Evaluate(const Batch& batch, const Place& place, vSemanticContext& semantics) const;

    std::unordered_set<Key, KeyHash> m_Draws;  // that were seen to
    std::unordered_map<Key, Place, KeyHash> m_Places;
    std::unordered_map<const vConstantBufferDesc*, Layout> m_Layouts;
    std::vector<Slot> m_Slots;
};
