#include <Arbor/KelMeshRep.h>

std::vector<const KelMeshIndices*> KelMeshRep::GetIndices(vIDrawInfoStream::PrimitiveKind kind) const {
    switch (kind) {
        case vIDrawInfoStream::eFaces: {
            std::vector<const KelMeshIndices*> parts{&m_Triangles};
            for (const KelMeshIndices& strip : m_Strips) {
                parts.push_back(&strip);
            }
            for (const KelMeshIndices& fan : m_Fans) {
                parts.push_back(&fan);
            }
            return parts;
        }
        case vIDrawInfoStream::eLines:
            return {&m_Lines};
        case vIDrawInfoStream::eEdges:
            return {&m_Edges};
        case vIDrawInfoStream::eMarkers:
            return {&m_Markers};
        case vIDrawInfoStream::eNoPrimitive:
            break;
    }
    return {};
}
