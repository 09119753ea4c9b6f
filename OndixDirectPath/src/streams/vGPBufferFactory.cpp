/*
 * Makes vertex, texture and index streams whose size and layout are fixed here, while their data
 * come later. Initialize has to run first, since it decides which sort of stream is made from then
 * on. Each stream is recorded with its kind, and each assembly in order of creation; the setters
 * look both up through _FindBuffer and do nothing when the pair doesn't fit. Vertex layouts and
 * index types that can't be used give null instead of a stream.
 */
#include "streams/vGPBufferFactory.h"

#include <Kiln/vIndexStream.h>
#include <Kiln/vVertexStream.h>
#include <OndixBase/vVertexAssembly.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

#include "geometry/vSharedBuffers.h"
#include "geometry/vStreamTables.h"
#include "streams/vGraphicPrimitiveStreams.h"

namespace {

using Stream = vIDrawInfoStream;

// Bytes start formats of their own here: one component gives the format of four.
uint32_t GetFormat(uint8_t dataType, uint8_t componentCount) {
    // The sums below need this range. They count on four formats in a row, so that 3 components
    // give Byte4 + 2, while 0 would give the format before Byte4.
    if (componentCount < 1 || componentCount > 4) {
        return vAttribFormat::Count;
    }
    switch (dataType) {
        case Stream::eInt8:
            return vAttribFormat::Byte4 + componentCount - 1;
        case Stream::eUInt8:
            return vAttribFormat::UByte4 + componentCount - 1;
        default:
            return GetFloatStreamFormat(dataType, componentCount);
    }
}

constexpr vStreamDeclarationRules kRules = {vStreamRoles::All(), GetFormat, nullptr};

}  // namespace

vGPBufferFactory::vGPBufferFactory() {
    SetFactoryOption(eOption0);
    SetFactoryOption(eOption3);
}

void vGPBufferFactory::Initialize(KelRep* rep, Memento* /*memento*/) {
    // Asked once for all streams made afterwards; those that already exist stay as they are.
    m_IsOptimized = vSharedBuffers::AreAvailable();
    // The rep isn't needed any further: the data come from the host's strategies.
    if (!rep) {
        Check_Pointer_Failed__("m_Rep");
    }
}

vIVertexAssembly* vGPBufferFactory::CreateVertexAssembly() {
    // The place in the list is the index for GetVertexAssembly, 0 for the first. Entries aren't
    // removed, so the host has to keep an assembly alive as long as it may ask for it.
    return m_Assemblies.emplace_back(new vVertexAssembly);
}

vIDrawInfoStream* vGPBufferFactory::CreateVertexBuffer(const Stream::VBDesc& desc) {
    return _CreateVertices(desc, {Kind::Vertices, {}});
}

vIDrawInfoStream* vGPBufferFactory::CreateTextureBuffer(const Stream::VBDesc& desc,
                                                        const KelUnicodeString& setName) {
    return _CreateVertices(desc, {Kind::Texture, setName});
}

vIDrawInfoStream* vGPBufferFactory::_CreateVertices(const Stream::VBDesc& desc, Buffer buffer) {
    if (desc.m_attribs.empty()) {
        return nullptr;
    }
    const ONK::vRefPtr<vVertexDeclaration> declaration = BuildStreamDeclaration(desc, kRules);
    // Both refusals come before the stream is made, so that nothing has to be released.
    if (!declaration || declaration->GetVertexSize(0) == 0) {
        return nullptr;
    }
    Stream* const stream = CreateGraphicPrimitiveVertexStream(m_IsOptimized);
    stream->GetEngineVertexStream()->Create(desc.vertexCount, declaration.Get());
    // Entries stay when the host frees a stream, and a new stream may get the same address. Its
    // entry then has to replace the old one: a plain insert would keep the old kind, and
    // _FindBuffer would refuse the new stream.
    m_Buffers.insert_or_assign(stream, std::move(buffer));
    return stream;
}

vIDrawInfoStream* vGPBufferFactory::CreateIndexBuffer(uint32_t size, uint32_t indexType,
                                                      void* /*applicationData*/) {
    // Stricter than the other factories.
    if (indexType != Stream::eInt16 && indexType != Stream::eUInt16 && indexType != Stream::eInt32 &&
        indexType != Stream::eUInt32) {
        return nullptr;
    }
    const vStreamIndexType type = GetStreamIndexType(indexType);
    Stream* const stream = CreateGraphicPrimitiveIndexStream(m_IsOptimized);
    // The size is in bytes: with elements of 2 bytes, 600 gives 300 indices.
    stream->GetEngineIndexStream()->Create(size / type.m_ElementSize, type.m_Format);
    m_Buffers.insert_or_assign(stream, Buffer{Kind::Indices, {}});
    return stream;
}

const vGPBufferFactory::Buffer* vGPBufferFactory::_FindBuffer(const vIVertexAssembly* assembly,
                                                              const vIDrawInfoStream* stream,
                                                              Kind kind) const {
    // Pointers are only compared here, not followed, so null or foreign ones simply aren't found.
    // As the list holds vVertexAssembly pointers, a hit also justifies the casts in the setters.
    const auto buffer = m_Buffers.find(stream);
    const bool isKnown = buffer != m_Buffers.end() && buffer->second.m_Kind == kind &&
                         std::find(m_Assemblies.begin(), m_Assemblies.end(), assembly) != m_Assemblies.end();
    return isKnown ? &buffer->second : nullptr;
}

void vGPBufferFactory::SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (_FindBuffer(assembly, stream, Kind::Vertices)) {
        static_cast<vVertexAssembly*>(assembly)->SetVertexStream(stream);
    }
}

void vGPBufferFactory::SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (_FindBuffer(assembly, stream, Kind::Indices)) {
        static_cast<vVertexAssembly*>(assembly)->SetIndexStream(stream);
    }
}

void vGPBufferFactory::AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    // The set name was kept when the buffer was created, because this call doesn't bring one.
    if (const Buffer* const buffer = _FindBuffer(assembly, stream, Kind::Texture)) {
        static_cast<vVertexAssembly*>(assembly)->AddTextureStream(buffer->m_SetName, *stream);
    }
}

vIVertexAssembly* vGPBufferFactory::GetVertexAssembly(uint32_t index) {
    return index < m_Assemblies.size() ? m_Assemblies[index] : nullptr;
}
