/*
 * Holds the vertex, index and texture coordinate streams of one piece of geometry and hands them
 * out either as host streams or as the renderer's streams behind them. A missing stream or an
 * index past the end comes out as null, so callers can walk the texture streams until the first
 * null. The engine getters build on the host ones.
 */
#include <Kiln/vIndexStream.h>
#include <Kiln/vVertexStream.h>
#include <OndixBase/vVertexAssembly.h>

namespace {

template <class EngineStream>
uint64_t CountOnce(EngineStream* stream, std::set<const void*>& counted) {
    // insert tells whether the stream is new to the set, so a stream shared by several assemblies
    // adds its size only once, as long as the caller passes the same set to each of them.
    return stream && counted.insert(stream).second ? stream->GetObjectSizeInBytes() : 0;
}

}  // namespace

void vVertexAssembly::PreserveGeometry() {
    if (m_VertexStream) {
        m_VertexStream->FillData();
    }
    if (m_IndexStream) {
        m_IndexStream->FillData();
    }
    for (const TextureStream& texture : m_TextureStreams) {
        texture.m_Stream->FillData();
    }
}

uint64_t vVertexAssembly::GetSizeInBytes(std::set<const void*>& counted) {
    uint64_t size = sizeof(*this);
    size += CountOnce(GetEngineVertexStream(), counted);
    size += CountOnce(GetEngineIndexStream(), counted);
    for (const TextureStream& texture : m_TextureStreams) {
        size += CountOnce(texture.m_Stream->GetEngineVertexStream(), counted);
    }
    return size;
}

vIDrawInfoStream* vVertexAssembly::GetTextureStream(uint32_t index, KelUnicodeString& name) {
    // Past the end the name stays untouched, unlike the key in the overload below, which becomes
    // 0.
    if (index >= m_TextureStreams.size()) {
        return nullptr;
    }
    name = m_TextureStreams[index].m_SetName;
    return m_TextureStreams[index].m_Stream.Get();
}

vIDrawInfoStream* vVertexAssembly::GetTextureStream(uint32_t index, unsigned int& key) const {
    if (index >= m_TextureStreams.size()) {
        key = 0;
        return nullptr;
    }
    key = m_TextureStreams[index].m_SetName.ComputeHashKey();
    return m_TextureStreams[index].m_Stream.Get();
}

vVertexStream* vVertexAssembly::GetEngineVertexStream() const {
    return m_VertexStream ? m_VertexStream->GetEngineVertexStream() : nullptr;
}

vIndexStream* vVertexAssembly::GetEngineIndexStream() const {
    return m_IndexStream ? m_IndexStream->GetEngineIndexStream() : nullptr;
}

vVertexStream* vVertexAssembly::GetEngineTextureStream(uint32_t index, unsigned int& key) const {
    vIDrawInfoStream* const stream = GetTextureStream(index, key);
    return stream ? stream->GetEngineVertexStream() : nullptr;
}

void vVertexAssembly::AddTextureStream(const KelUnicodeString& setName, vIDrawInfoStream& stream) {
    // Indices follow the order of the calls, and nothing keeps a set name from occurring twice.
    m_TextureStreams.push_back({setName, KelReference(&stream)});
}
