/*
 * Keeps numbered tables of the buffers and assemblies that a host creates, and joins them on
 * request. Creation appends an entry and maps the object's address to its number; the setters look
 * both addresses up again. Index and texture streams go to the assembly at once, whereas a vertex
 * buffer is noted by number and attached in GetVertexAssembly. Texture buffers therefore have to
 * be added before the first fetch of an assembly if the vertex layout is to take account of them.
 */
#include "streams/vTableBufferFactory.h"

#include <Kiln/vVertexStream.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

vIVertexAssembly* vTableBufferFactory::CreateVertexAssembly() {
    vVertexAssembly* const assembly = _NewVertexAssembly();
    const auto id = static_cast<uint32_t>(m_Assemblies.size());
    const auto [place, isNew] = m_AssemblyIds.try_emplace(assembly, id);
    // A known address means that the allocator has reused the memory. The old entry is emptied but
    // keeps its place, so that later numbers don't shift, and the address leads to the new entry
    // from now on.
    if (!isNew) {
        // The host has released the one that lay here.
        m_Assemblies[place->second].m_Assembly = nullptr;
        place->second = id;
    }
    m_Assemblies.push_back({assembly});
    return assembly;
}

vTableBufferFactory::Buffer& vTableBufferFactory::_AddBuffer(Kind kind, vIDrawInfoStream* stream) {
    const auto id = static_cast<uint32_t>(m_Buffers.size());
    // A null stream still uses up a number, but gets no address entry and doesn't raise the end of
    // its kind, so no lookup can find it.
    if (stream) {
        const auto [place, isNew] = m_BufferIds.try_emplace(stream, id);
        if (!isNew) {
            m_Buffers[place->second].m_Stream = nullptr;
            place->second = id;
        }
        m_KindEnds[kind] = id + 1;
    }
    // The reference holds until the next buffer is added, because the vector may then move its
    // elements.
    Buffer& buffer = m_Buffers.emplace_back();
    buffer.m_Kind = kind;
    buffer.m_Stream = stream;
    return buffer;
}

vIDrawInfoStream* vTableBufferFactory::_AddVertices(vIDrawInfoStream* stream,
                                                    const vIDrawInfoStream::VBDesc& desc) {
    Buffer& buffer = _AddBuffer(eVertices, stream);
    buffer.m_Desc = desc;
    return stream;
}

vIDrawInfoStream* vTableBufferFactory::_AddTexture(vIDrawInfoStream* stream, uint32_t vertexCount,
                                                   vVertexDeclaration* declaration,
                                                   const KelUnicodeString& setName) {
    _AddBuffer(eTexture, stream).m_SetName = setName;
    if (stream) {
        stream->GetEngineVertexStream()->Create(vertexCount, declaration);
    }
    return stream;
}

vIDrawInfoStream* vTableBufferFactory::_AddIndices(vIDrawInfoStream* stream, uint32_t count,
                                                   vIndexFormat::Type format) {
    _AddBuffer(eIndices, stream);
    if (stream) {
        stream->GetEngineIndexStream()->Create(count, format);
    }
    return stream;
}

vTableBufferFactory::Wiring vTableBufferFactory::_FindWiring(const vIVertexAssembly* assembly,
                                                             const vIDrawInfoStream* stream, Kind kind) {
    const auto assemblyId = m_AssemblyIds.find(assembly);
    const auto bufferId = m_BufferIds.find(stream);
    if (assemblyId == m_AssemblyIds.end() || bufferId == m_BufferIds.end()) {
        return {};
    }
    static constexpr const char* kRangeChecks[eKindCount] = {
        "m_Assemblies.size() > iAssemblyId && m_VBDesc.size() > iBufferId",
        "m_Assemblies.size() > iAssemblyId && m_VBTex.size() > iBufferId",
        "m_Assemblies.size() > iAssemblyId && m_IB.size() > iBufferId",
    };
    const char* const kindChecks[eKindCount] = {
        "m_VBDesc[iBufferId].bufferId != -1",
        "m_VBTex[iBufferId].first != NULL",
        m_IndexBufferCheck,
    };
    // The message depends on whether the number lies below the end of the wanted kind. With
    // vertices at 0 and 2 and indices at 1, the ends are 3 for vertices and 0 for textures: buffer
    // 1 passed as vertices reports an empty entry, passed as a texture a number out of range.
    if (m_Buffers[bufferId->second].m_Kind != kind) {
        const bool isInRange = bufferId->second < m_KindEnds[kind];
        Check_TRUE_Failed__(isInRange ? kindChecks[kind] : kRangeChecks[kind]);
        return {};
    }
    return {&m_Assemblies[assemblyId->second], bufferId->second};
}

void vTableBufferFactory::SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (const Wiring wiring = _FindWiring(assembly, stream, eVertices); wiring.m_Assembly) {
        wiring.m_Assembly->m_VertexBuffer = wiring.m_BufferId;
    }
}

void vTableBufferFactory::SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (const Wiring wiring = _FindWiring(assembly, stream, eIndices); wiring.m_Assembly) {
        wiring.m_Assembly->m_Assembly->SetIndexStream(stream);
    }
}

void vTableBufferFactory::AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (const Wiring wiring = _FindWiring(assembly, stream, eTexture); wiring.m_Assembly) {
        wiring.m_Assembly->m_Assembly->AddTextureStream(m_Buffers[wiring.m_BufferId].m_SetName, *stream);
    }
}

vIVertexAssembly* vTableBufferFactory::GetVertexAssembly(uint32_t index) {
    if (index >= m_Assemblies.size() || !m_Assemblies[index].m_Assembly) {
        return nullptr;
    }
    const Assembly& entry = m_Assemblies[index];
    // An assembly that has its vertex stream is complete, so later fetches return it without
    // touching the buffer again.
    if (entry.m_Assembly->GetEngineVertexStream()) {
        return entry.m_Assembly;
    }
    if (entry.m_VertexBuffer == vIDrawInfoStream::VBDesc::kNoBuffer) {
        Check_TRUE_Failed__("m_AssemblyVB[iAssemblyId] != -1");
        return nullptr;
    }
    Buffer& buffer = m_Buffers[entry.m_VertexBuffer];
    // Assemblies may share a buffer that is being drawn already: its layout stays.
    if (buffer.m_Stream && !buffer.m_Desc.m_attribs.empty()) {
        buffer.m_Desc.separatedTCBuffer |= _HasSeparateCoordinates(entry.m_VertexBuffer);
        // Comes after the flag is updated, so that the check sees whether the coordinates are
        // separate.
        _CheckVertices(buffer.m_Desc);
        // Once a declaration has succeeded, the short circuit keeps further assemblies from
        // declaring the shared buffer again; after a failure the flag stays false.
        buffer.m_IsDeclared = buffer.m_IsDeclared || _DeclareVertices(buffer);
    }
    entry.m_Assembly->SetVertexStream(buffer.m_Stream);
    return entry.m_Assembly;
}

// One assembly with a texture stream 0 is enough to mark the vertex buffer for all that share it,
// even if that assembly hasn't been fetched yet. Emptied entries are passed over.
bool vTableBufferFactory::_HasSeparateCoordinates(uint32_t vertexBuffer) const {
    return std::any_of(m_Assemblies.begin(), m_Assemblies.end(), [vertexBuffer](const Assembly& entry) {
        unsigned int key = 0;
        return entry.m_VertexBuffer == vertexBuffer && entry.m_Assembly &&
               entry.m_Assembly->GetEngineTextureStream(0, key);
    });
}
