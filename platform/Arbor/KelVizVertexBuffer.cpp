/*
 * Replaces vertex arrays under a new version, and frees the host's copies.
 */
#include <Arbor/KelVersion.h>
#include <Arbor/KelVizVertexBuffer.h>

void KelVizVertexBuffer::Set(Array array, std::vector<float> values) {
    m_Arrays[array] = std::move(values);
    m_Version = KelMakeVersion();
}

void KelVizVertexBuffer::FreeHostCopy(int* /*flags*/) {
    // Taken before the arrays are emptied.
    m_VertexCount = GetVertexCount();
    for (std::vector<float>& array : m_Arrays) {
        // The swap gives the memory back; clear() would keep the capacity.
        std::vector<float>().swap(array);
    }
    std::vector<float>().swap(m_LegacyCoordinates);
    for (KelRurTextureCoordinateSet& set : m_CoordinateSets) {
        set.FreeHostCopy();
    }
}
