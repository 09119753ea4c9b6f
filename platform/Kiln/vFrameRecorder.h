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
struct vPassProgram;

// Writes the frame record while requests execute; the render manager owns it.
class vFrameRecorder {
public:
    void BeginFrame(uint32_t frameIndex);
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

    vFrameRecord m_Record;
    std::vector<size_t> m_PassCounts;  // by request
    std::vector<Counts> m_Counts;      // by pass
    bool m_RecordsPackets = true;
};
