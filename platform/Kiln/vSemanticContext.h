#pragma once
#include <Kiln/vSemanticManager.h>
#include <OndixKernel/vAllocators.h>
#include <OndixKernel/vPointers.h>

#include <cstddef>
#include <cstdint>
#include <vector>

class vCamera;
class vDisplayList;
class vMaterial;
class vNEViewpointRenderData;
class vPassThroughUnsafeContext;
class vPushContext;

// What a semantic's callback reads: the view, the pass and the material being drawn. Everything it points to
// belongs to others and may be missing. Workers read one at the same time, or each its own copy.
class vSemanticContext : public ONK::vRefPtrObject {
public:
    struct Config {
        uint32_t m_ColorSpace = 0;  // 1: linear output
    };
    // Where a buffer slot is mapped, for the first and the second view; 0 when it isn't.
    struct MappedBuffer {
        uint8_t* m_Views[2] = {};
    };
    // What changes from one draw to the next.
    struct BatchValues {
        vMaterial* m_Material = nullptr;
        vCamera* m_Camera = nullptr;
        const Config* m_Config = nullptr;
        const void* m_Gate = nullptr;
    };

    static ONK::vRefPtr<vSemanticContext> CreateFromPushContext(vPushContext* pushContext);

    // What a pass's colours are written as; lives as long as the process.
    static const Config* GetConfig(const vDisplayList& list);

    // Makes the values of one entry of the batch table current; an index outside changes nothing.
    void SelectBatch(uint32_t index);

    // Cameras of the two views: those of the indices, or the default pair when either index is outside the
    // camera list.
    vCamera* GetLeftCamera() const { return _HasOwnPair() ? m_MainCameras[m_LeftCamera] : m_DefaultPair[0]; }
    vCamera* GetRightCamera() const {
        return _HasOwnPair() ? m_MainCameras[m_RightCamera] : m_DefaultPair[1];
    }

    vNEViewpointRenderData* m_RenderData = nullptr;
    vPassThroughUnsafeContext* m_PassThrough = nullptr;
    const Config* m_Config = nullptr;  // of the current pass
    const void* m_Gate = nullptr;      // the current pass; only tested for null
    vMaterial* m_Material = nullptr;
    vCamera* m_Camera = nullptr;
    std::vector<vCamera*> m_MainCameras;
    uint32_t m_OutputCapacity = 0;  // bytes behind the callback's output, 0 when unknown

    uint8_t m_TwoViews = 0;
    uint8_t m_SingleView = 0;  // restricted to one of the two
    int32_t m_LeftCamera = -1;
    int32_t m_RightCamera = -1;
    vCamera* m_DefaultPair[2] = {};
    std::vector<MappedBuffer> m_Buffers;  // by buffer slot
    std::vector<BatchValues> m_Batches;

private:
    bool _HasOwnPair() const {
        const auto inside = [this](int32_t i) {
            return i >= 0 && static_cast<size_t>(i) < m_MainCameras.size();
        };
        return inside(m_LeftCamera) && inside(m_RightCamera);
    }
};

// Records of semantics to be evaluated after the packets were pushed, many at a time.
class vSemanticHelper {
public:
    struct AutoValuesBatched {
        struct Entry {
            vSemanticManager::Callback m_Callback = nullptr;
            uint32_t m_Offset = 0;  // bytes inside the block
        };

        static constexpr uint32_t kBlockSize = 256;

        uint32_t m_BufferSlot = 0;
        uint32_t m_BlockIndex : 21 = 0;  // in blocks of kBlockSize; blocks of two batches never overlap
        uint32_t m_PerCamera : 1 = 0;
        uint32_t m_Size = 0;        // bytes
        uint32_t m_BatchIndex = 0;  // into the context's batch table
        std::vector<Entry> m_Entries;
    };

    using BatchArray = std::vector<AutoValuesBatched, ONK::vAlignedAllocatorWrapper<AutoValuesBatched, 32>>;
};
