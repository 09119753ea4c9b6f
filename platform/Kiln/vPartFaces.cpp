/*
 * Finds the triangle draws that belong to a packet of edges. The first Find lists the triangle
 * packets of all passes under two keys, their part and their vertices. Each Find looks for the
 * part first and falls back on the vertices, then builds the list of draws once and shares it with
 * later calls. Addresses of packets are kept, so the packets must stay in place as long as lists
 * are still to be built.
 */
#include "Kiln/vPartFaces.h"

#include "Kiln/vPushContext.h"

#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <OndixKernel/vHash.h>

#include <initializer_list>
#include <memory>
#include <unordered_set>
#include <utility>
#include <variant>

namespace {

const vCommandList* GetCommands(const vPacket& packet) {
    return vCmdGroupManager::GetCommands(static_cast<uint32_t>(packet.m_DrawCommand));
}

// Another one for other values.
uint64_t Mix(std::initializer_list<uint64_t> values) {
    uint64_t number = 0;
    for (const uint64_t value : values) {
        number = ONK::Mix(number, value);
    }
    return number;
}

// The same for all that is drawn between the vertices of one mesh.
uint64_t GetVertices(const vPacket& packet) {
    // Keys from GetPart stay below 2^33, so the top bit keeps the two kinds apart in one map.
    constexpr uint64_t kMark = uint64_t{1} << 63;  // of no part
    const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(packet.m_Mesh);
    const vCommandList* const commands = GetCommands(packet);
    if (mesh == nullptr || commands == nullptr || commands->GetCommands().empty()) {
        return kMark;
    }
    const auto* const draw = std::get_if<vDrawIndexedCommand>(&commands->GetCommands().front().m_Values);
    const vCommandData_VertexBuffer& buffer = mesh->m_VertexBuffers[0];
    return kMark | Mix({buffer.m_Buffer, buffer.m_Offset, draw != nullptr ? draw->m_EndVertex : 0});
}

// The same for all draws of the same triangles, also where each instance has a mesh of its own, as on the
// volatile path.
uint64_t GetTriangles(const vPacket& packet, const vRstMesh::Desc& mesh) {
    const vCommandList* const commands = GetCommands(packet);
    const auto* const draw = commands != nullptr && commands->GetCommands().size() == 1
                                 ? std::get_if<vDrawIndexedCommand>(&commands->GetCommands().front().m_Values)
                                 : nullptr;
    if (draw == nullptr || draw->m_Count == 0) {
        // Without exactly one indexed draw of a known count, the mesh and its draw command stand
        // for the triangles, so only packets that share both count as equal.
        return Mix({packet.m_Mesh, packet.m_DrawCommand});
    }
    return Mix({draw->m_Count, draw->m_FirstIndex, static_cast<uint32_t>(draw->m_BaseVertex),
                mesh.m_IndexBuffer, mesh.m_IndexOffset, mesh.m_StoredIndices.m_Buffer,
                static_cast<uint64_t>(mesh.m_Topology), GetVertices(packet)});
}

}  // namespace

uint64_t vPartFaces::GetPart(const vPacket& packet) {
    constexpr uint64_t kOfMatrix = uint64_t{1} << 32;
    // Matrix 5 gives 2^32 + 5, which no 32-bit part number can equal.
    return packet.m_Part != 0 ? packet.m_Part : kOfMatrix | packet.m_Matrix;
}

vCutEdges::Faces vPartFaces::Find(const vPacket& edges, const IsClosed& isClosed) {
    if (!m_Parts) {
        _ListPackets();
    }
    const auto found = m_Parts->find(GetPart(edges));
    // Adds an empty part when no faces use these vertices, so that this outcome is remembered too.
    Part& part = found != m_Parts->end() ? found->second : (*m_Parts)[GetVertices(edges)];
    // Null means not built yet; a part without faces gets an empty list. The callback is asked
    // only while building, so later calls get the answers of the first one.
    if (part.m_Faces == nullptr) {
        std::vector<vCutEdges::Draw> faces;
        for (const auto& [pass, packet] : part.m_Packets) {
            const vCommandList* const commands = GetCommands(*packet);
            const std::optional<bool> closed = isClosed(*packet, pass);
            // A packet for which the callback gives no value is left out of the faces.
            if (commands != nullptr && closed) {
                const uint64_t version = vGraphicsMesh::FindBox(packet->m_Mesh, *commands).m_Version;
                faces.push_back({packet->m_Mesh, commands, version, *closed});
            }
        }
        part.m_Faces = std::make_shared<const std::vector<vCutEdges::Draw>>(std::move(faces));
    }
    return part.m_Faces;
}

void vPartFaces::_ListPackets() {
    m_Parts.emplace();
    std::unordered_set<uint64_t> known;  // once for all instances and passes
    // The key is mixed in because the same triangles may belong to several parts. Ten parts that
    // draw one mesh get an entry each, but only one under their common vertices. Of repeated draws
    // the first stays, with the pass it was found in.
    const auto add = [&](uint64_t key, uint64_t triangles, const Packet& packet) {
        if (known.insert(Mix({key, triangles})).second) {
            (*m_Parts)[key].m_Packets.push_back(packet);
        }
    };
    for (size_t pass = 0; pass < m_Passes.size(); ++pass) {
        const vDisplayList& list = *m_Passes[pass].m_DisplayList;
        for (uint32_t i = 0; i < list.GetPacketCount(); ++i) {
            const vPacket& packet = list.GetPacket(i);
            const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(packet.m_Mesh);
            if (mesh != nullptr && vGeometryTopology::HasTriangles(mesh->m_Topology)) {
                const uint64_t triangles = GetTriangles(packet, *mesh);
                add(GetPart(packet), triangles, {pass, &packet});
                add(GetVertices(packet), triangles, {pass, &packet});
            }
        }
    }
}
