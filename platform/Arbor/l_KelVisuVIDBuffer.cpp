/*
 * Gathers immediate vertices in three parallel arrays, with each vertex also counted in the last
 * primitive, so BeginPrimitive must come before the first vertex.
 */
#include <Arbor/l_KelVisuVIDBuffer.h>

void l_KelVisuVIDBuffer::BeginPrimitive(PrimitiveType type, bool canGoOn) {
    m_Primitives.push_back({type, _nbVertices, 0, canGoOn});
}

void l_KelVisuVIDBuffer::AddVertex(const std::array<float, 3>& position, float u, float v) {
    _AddVertex(position, m_CurrentColor, {u, v, static_cast<float>(m_CurrentThirdTexCoord)});
}

void l_KelVisuVIDBuffer::RepeatVertex() {
    _AddVertex(m_Positions.back(), m_Colors.back(), m_TexCoords.back());
}

// Takes copies: RepeatVertex passes elements of the very arrays that may move when they grow here.
void l_KelVisuVIDBuffer::_AddVertex(std::array<float, 3> position, std::array<float, 4> color,
                                    std::array<float, 3> texCoords) {
    m_Positions.push_back(position);
    m_Colors.push_back(color);
    m_TexCoords.push_back(texCoords);
    ++m_Primitives.back().m_Count;
    ++_nbVertices;
}
