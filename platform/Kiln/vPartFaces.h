#pragma once
#include <Kiln/vCutEdges.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <unordered_map>
#include <vector>

struct vPacket;
struct vPassEntry;

// Finds the faces of parts for vCutEdges, which needs them where a section cuts the part's edges: other
// passes of the frame may draw them. One pass of edges has one. Thread that draws only.
class vPartFaces {
public:
    // Whether a packet of that pass shows faces of a solid; none: it isn't drawn.
    using IsClosed = std::function<std::optional<bool>(const vPacket& packet, size_t pass)>;

    // The passes keep their packets as long as this lives.
    explicit vPartFaces(const std::vector<vPassEntry>& passes) : m_Passes(passes) {}

    // The same for all draws of a part.
    static uint64_t GetPart(const vPacket& packet);

    // Of the part that these edges belong to.
    vCutEdges::Faces Find(const vPacket& edges, const IsClosed& isClosed);

private:
    struct Packet {
        size_t m_Pass;
        const vPacket* m_Packet;
    };
    struct Part {
        std::vector<Packet> m_Packets;
        vCutEdges::Faces m_Faces;  // made of them for the first edges
    };

    void _ListPackets();

    const std::vector<vPassEntry>& m_Passes;
    // By their part and by their vertices, as the volatile path has the edges of a part as another one. None
    // until some are looked for.
    std::optional<std::unordered_map<uint64_t, Part>> m_Parts;
};
