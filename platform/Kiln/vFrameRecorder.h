#pragma once
#include <Kiln/vFrameRecord.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

class vDisplayList;
class vPassDesc;
class vPushContext;
class vRenderRequest;

// Writes the frame record while requests execute; the render manager owns it.
class vFrameRecorder {
public:
    // continues: what was recorded last belongs to the same frame.
    void BeginFrame(uint32_t frameIndex, bool continues);
    void EndFrame();

    vFrameRecord::Request& AddRequest(uint32_t id, const vRenderRequest& request);
    // The passes added from here on are those of this group.
    void SetGroup(vFrameRecord::Request& request, const std::shared_ptr<const vPassGroup>& group);
    vFrameRecord::Pass& AddPass(const vPassDesc& desc, vFrameRecord::Outcome outcome, uint32_t cameraIndex);
    // Of the pass added last.
    void AddPackets(vDisplayList& list);

    void AddParameters(const vPassDesc& desc, vPushContext& context);

    const vFrameRecord& GetRecord() const { return m_Record; }
    void SetPacketRecording(bool isOn) { m_RecordsPackets = isOn; }

private:
    struct Counts {
        size_t m_Targets = 0;
        size_t m_Packets = 0;
        size_t m_Parameters = 0;
    };

    // Where a packet's values came from. Mostly the next frame draws the same, whose packets then need no
    // look-up and no counting.
    struct Source {
        const void* m_Material = nullptr;  // address of its counts, which the record's reference keeps
        const double* m_Matrix = nullptr;  // stays with the handle, which is never given out again
    };

    vFrameRecord m_Record;
    size_t m_PacketCount = 0;          // behind it lie packets of the last frame
    std::vector<Source> m_Sources;     // by packet
    std::vector<size_t> m_PassCounts;  // by request
    std::vector<Counts> m_Counts;      // by pass
    bool m_RecordsPackets = true;
};
