#include "Kiln/vFrameRecorder.h"

#include "Kiln/vDisplayList.h"
#include "Kiln/vMaterial.h"
#include "Kiln/vPassDesc.h"
#include "Kiln/vPassParameters.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vRenderMatrix.h"
#include "Kiln/vRenderRequest.h"

#include <algorithm>
#include <numeric>

void vFrameRecorder::BeginFrame(uint32_t frameIndex, bool continues) {
    m_Record.m_FrameIndex = frameIndex;
    if (continues) {
        return;
    }
    m_Record.m_Requests.clear();
    m_Record.m_Passes.clear();
    m_PacketCount = 0;
    m_Record.m_Parameters.clear();
    m_Record.m_Targets.clear();
    m_Record.m_Groups.clear();
    m_PassCounts.clear();
    m_Counts.clear();
}

// Only now does nothing move any more.
void vFrameRecorder::EndFrame() {
    m_Record.m_Packets.resize(m_PacketCount);
    m_Sources.resize(m_PacketCount);
    const std::string_view* targets = m_Record.m_Targets.data();
    const vFrameRecord::Packet* packets = m_Record.m_Packets.data();
    const vFrameRecord::Parameter* parameters = m_Record.m_Parameters.data();
    for (size_t i = 0; i < m_Counts.size(); ++i) {
        m_Record.m_Passes[i].m_Targets = {targets, m_Counts[i].m_Targets};
        m_Record.m_Passes[i].m_Packets = {packets, m_Counts[i].m_Packets};
        m_Record.m_Passes[i].m_Parameters = {parameters, m_Counts[i].m_Parameters};
        targets += m_Counts[i].m_Targets;
        packets += m_Counts[i].m_Packets;
        parameters += m_Counts[i].m_Parameters;
    }
    const vFrameRecord::Pass* passes = m_Record.m_Passes.data();
    for (size_t i = 0; i < m_PassCounts.size(); ++i) {
        m_Record.m_Requests[i].m_Passes = {passes, m_PassCounts[i]};
        passes += m_PassCounts[i];
    }
}

vFrameRecord::Request& vFrameRecorder::AddRequest(uint32_t id, const vRenderRequest& request) {
    vFrameRecord::Request& record = m_Record.m_Requests.emplace_back();
    record.m_Id = id;
    record.m_PassIndex = request.m_PassIndex;
    record.m_FrameBuffer = request.m_FrameBuffer;
    m_PassCounts.push_back(0);
    return record;
}

void vFrameRecorder::SetGroup(vFrameRecord::Request& request,
                              const std::shared_ptr<const vPassGroup>& group) {
    request.m_GroupName = group->GetName();
    m_Record.m_Groups.push_back(group);
}

vFrameRecord::Pass& vFrameRecorder::AddPass(const vPassDesc& desc, vFrameRecord::Outcome outcome,
                                            uint32_t cameraIndex) {
    ++m_PassCounts.back();
    const size_t before = m_Record.m_Targets.size();
    for (const vPassKey key : {vPassKey::DepthStencilTarget, vPassKey::Dst}) {
        if (const std::string_view name = desc.GetText(key); !name.empty()) {
            m_Record.m_Targets.push_back(name);
        }
    }
    for (const vPassKey key : {vPassKey::DepthStencilTargets, vPassKey::DepthTargets,
                               vPassKey::StencilTargets, vPassKey::RenderTargets}) {
        for (uint32_t i = 0; i < desc.GetCount(key); ++i) {
            m_Record.m_Targets.push_back(desc.GetText(key, i));
        }
    }
    m_Counts.push_back({m_Record.m_Targets.size() - before, 0, 0});

    vFrameRecord::Pass& record = m_Record.m_Passes.emplace_back();
    record.m_Action = desc.GetAction();
    record.m_Name = desc.GetName();
    record.m_Outcome = outcome;
    record.m_CameraIndex = cameraIndex;
    return record;
}

void vFrameRecorder::AddPackets(vDisplayList& list) {
    if (!m_RecordsPackets) {
        return;
    }
    const size_t before = m_PacketCount;
    const std::vector<vSortKeyEntry>& entries = list.GetSorted();
    m_PacketCount +=
        std::accumulate(entries.begin(), entries.end(), size_t{0},
                        [](size_t count, const vSortKeyEntry& entry) { return count + entry.m_PacketCount; });
    if (m_PacketCount > m_Sources.size()) {
        m_Record.m_Packets.resize(m_PacketCount);
        m_Sources.resize(m_PacketCount);
    }
    size_t next = before;
    for (const vSortKeyEntry& entry : entries) {
        for (uint32_t i = 0; i < entry.m_PacketCount; ++i, ++next) {
            const vPacket& packet = list.GetPacket(entry.m_FirstPacket + i);
            vFrameRecord::Packet& record = m_Record.m_Packets[next];
            Source& source = m_Sources[next];
            if (source.m_Material != packet.m_Material->GetLink()) {
                source.m_Material = packet.m_Material->GetLink();
                record.m_Material = packet.m_Material;
            }
            if (source.m_Matrix == nullptr || record.m_Packet.m_Matrix != packet.m_Matrix) {
                source.m_Matrix = vRenderMatrix::Get(packet.m_Matrix);
            }
            record.m_Key = entry.m_Key;
            record.m_Packet = packet;
            std::copy_n(source.m_Matrix, 16, record.m_Matrix.begin());
        }
    }
    m_Counts.back().m_Packets = m_PacketCount - before;
}

void vFrameRecorder::AddParameters(const vPassDesc& desc, vPushContext& context) {
    const uint32_t count = desc.GetCount(vPassKey::MaterialParameters);
    for (uint32_t i = 0; i < count; ++i) {
        const vPassParameter parameter = desc.GetParameter(i);
        vFrameRecord::Parameter& record = m_Record.m_Parameters.emplace_back();
        record.m_Name = parameter.m_Name;
        record.m_HasValue = ReadPassParameter(context, parameter, record.m_Words);
    }
    m_Counts.back().m_Parameters = count;
}
