#pragma once
#include "culling/vDirectCullContext.h"

// What a culling kernel writes for the slots of its block. It holds the context's cursors and counts itself
// while the kernel runs: the many small stores may alias the context and would have them read again. For the
// same reason, and because the vector kernels are compiled for other processors, all of it is inlined.
class vDirectCullOutput {
public:
    [[gnu::always_inline]] explicit vDirectCullOutput(const vDirectCullContext& context)
        : m_Id(context.id),
          m_Radius(context.radius),
          m_Flags(context.flags),
          m_Node(context.node),
          m_Stamp(context.stamp),
          m_BuildQueue(context.buildQueue),
          m_RecordOf(context.recordOf),
          m_Records(context.records),
          m_RecordSize(vDirectCullRecord::GetSize(context.cameraCount)),
          m_VisibilityStamp(context.visibilityStamp),
          m_Queued(*context.jobCount) {}

    // slot: within the block
    [[gnu::always_inline]] void WriteHidden(uint32_t slot) { m_RecordOf[m_Id[slot]] = nullptr; }

    // Gives the place for the depths.
    [[gnu::always_inline]] float* WriteVisible(uint32_t slot, uint32_t cameras) {
        auto* const record = reinterpret_cast<vDirectCullRecord*>(m_Records);
        record->m_Cameras = cameras;
        record->m_NodeId = m_Id[slot];
        record->m_Radius = m_Radius[slot];
        m_RecordOf[m_Id[slot]] = record;
        m_Records += m_RecordSize;
        ++m_Visible;

        const uint32_t oldStamp = m_Stamp[slot];
        m_Stamp[slot] = static_cast<uint16_t>(m_VisibilityStamp);
        const bool wasVisible = oldStamp != 0 && oldStamp + 1 == m_VisibilityStamp;
        if (!wasVisible && (m_Flags[slot] & vDirectCullFlags::BuildOnVisible) != 0) {
            m_IsNewBuild = true;
            if ((m_Flags[slot] & vDirectCullFlags::NoBuildRequest) == 0) {
                m_BuildQueue[m_Queued++] = m_Node[slot];
            }
        }
        return record->GetDepths();
    }

    // Moves the context to the end of the block.
    [[gnu::always_inline]] void Finish(vDirectCullContext& context, uint32_t& visible,
                                       bool& isNewBuild) const {
        const auto slotCount = context.idEnd - context.id;
        context.x += slotCount;
        context.y += slotCount;
        context.z += slotCount;
        context.radius += slotCount;
        context.node += slotCount;
        context.flags += slotCount;
        context.stamp += slotCount;
        context.id += slotCount;
        context.clipSlots += slotCount;
        context.records = m_Records;
        *context.jobCount = m_Queued;
        visible = m_Visible;
        isNewBuild = m_IsNewBuild;
    }

    // Slots of the block that aren't padding.
    [[gnu::always_inline]] static uint32_t CountSlots(const vDirectCullContext& context) {
        const auto slotCount = context.idEnd - context.id;
        const auto realCount = context.xEnd - context.x;
        return static_cast<uint32_t>(realCount < slotCount ? (realCount < 0 ? 0 : realCount) : slotCount);
    }

private:
    const uint32_t* const m_Id;
    const float* const m_Radius;
    const uint8_t* const m_Flags;
    vDirectNode* const* const m_Node;
    uint16_t* const m_Stamp;
    vDirectNode** const m_BuildQueue;
    vDirectCullRecord** const m_RecordOf;
    uint8_t* m_Records;
    const uint32_t m_RecordSize;
    const uint32_t m_VisibilityStamp;
    uint32_t m_Queued;
    uint32_t m_Visible = 0;
    bool m_IsNewBuild = false;
};
