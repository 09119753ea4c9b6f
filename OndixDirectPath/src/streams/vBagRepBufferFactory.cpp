/*
 * Creates the vertex assemblies and streams through which a rep's buffers are filled, and connects
 * them. Everything created is noted in the memento, and the Set and Add methods accept only what
 * is found there, so create calls must come before them. Passing the memento to Initialize of
 * another factory lets that one go on with the same buffers.
 */
#include "streams/vBagRepBufferFactory.h"

#include <OndixBase/vVertexAssembly.h>
#include <Trowel/KelChecks.h>

#include <map>
#include <optional>
#include <set>

#include "geometry/vSharedBuffers.h"
#include "geometry/vStreamTables.h"
#include "streams/vDrawInfoOptimizedStreams.h"

namespace {

using Stream = vIDrawInfoStream;

constexpr vStreamDeclarationRules kVertexRules = {
    {Stream::ePosition, Stream::eNormal, Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal}};
constexpr vStreamDeclarationRules kTextureRules = {{Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal}};

// Null after a report.
Stream* CreateVertices(const Stream::VBDesc& desc, const vStreamDeclarationRules& rules,
                       uint32_t vertexCount) {
    const ONK::vRefPtr<vVertexDeclaration> declaration = BuildStreamDeclaration(desc, rules);
    if (!declaration) {
        Check_Pointer_Failed__("decl");
        return nullptr;
    }
    auto* const stream = vDrawInfoOptimizedVertexStream::CreateInstance();
    stream->Create(vertexCount, declaration.Get());
    return stream;
}

}  // namespace

// Knows buffers and assemblies by their addresses, without keeping them alive.
class vBagRepBufferFactory::BagMemento : public Memento {
public:
    // Reports what is unknown.
    vVertexAssembly* Find(vIVertexAssembly* assembly, const Stream* stream) const {
        if (!m_Buffers.contains(stream)) {
            Check_TRUE_Failed__("Bad Buffer");
            return nullptr;
        }
        if (!m_Assemblies.contains(assembly)) {
            Check_TRUE_Failed__("Bad Assembly");
            return nullptr;
        }
        // The cast holds because only CreateVertexAssembly adds to the set, and it creates nothing
        // but vVertexAssembly.
        return static_cast<vVertexAssembly*>(assembly);
    }

    std::map<const Stream*, std::optional<KelUnicodeString>> m_Buffers;  // with the name of the texture set
    std::set<const vIVertexAssembly*> m_Assemblies;
};

// Missing shared buffers are reported, but the factory remains usable: CreateVertexAssembly then
// leaves the type of its assemblies as it is.
vBagRepBufferFactory::vBagRepBufferFactory()
    : m_Memento(new BagMemento), m_Opt(vSharedBuffers::AreAvailable()) {
    SetFactoryOption(eOption0);
    SetFactoryOption(eOption2);
    if (!m_Opt) {
        Check_TRUE_Failed__("m_Opt");
    }
}

vBagRepBufferFactory::~vBagRepBufferFactory() = default;

// Without a memento it starts with an empty one, and buffers created before are unknown from then
// on. One that is given must be a BagMemento, as the cast doesn't check it.
void vBagRepBufferFactory::Initialize(KelRep* /*rep*/, Memento* memento) {
    m_Memento = KelReference(memento ? static_cast<BagMemento*>(memento) : new BagMemento);
}

vExtIDrawable::VisuBufferFactory::Memento* vBagRepBufferFactory::GetMemento() {
    return m_Memento.Get();
}

vIVertexAssembly* vBagRepBufferFactory::CreateVertexAssembly() {
    auto* const assembly = new vVertexAssembly;
    if (m_Opt) {
        assembly->SetType(0);
    }
    m_Memento->m_Assemblies.insert(assembly);
    return assembly;
}

vIDrawInfoStream* vBagRepBufferFactory::CreateVertexBuffer(const Stream::VBDesc& desc) {
    Stream* const stream = CreateVertices(desc, kVertexRules, desc.vertexCount);
    if (stream) {
        // Assigns instead of merely inserting: the memento doesn't keep streams alive, so a new
        // one may get the address of an old texture buffer, whose set name must not survive.
        m_Memento->m_Buffers.insert_or_assign(stream, std::nullopt);
    }
    return stream;
}

vIDrawInfoStream* vBagRepBufferFactory::CreateTextureBuffer(const Stream::VBDesc& desc,
                                                            const KelUnicodeString& setName) {
    // Without attributes the stream is created for 0 vertices, whatever the description says.
    Stream* const stream = CreateVertices(desc, kTextureRules, desc.m_attribs.empty() ? 0 : desc.vertexCount);
    if (stream) {
        m_Memento->m_Buffers.insert_or_assign(stream, setName);
    }
    return stream;
}

vIDrawInfoStream* vBagRepBufferFactory::CreateIndexBuffer(uint32_t size, uint32_t indexType,
                                                          void* /*applicationData*/) {
    const vStreamIndexType type = GetStreamIndexType(indexType);
    auto* const stream = vDrawInfoOptimizedIndexStream::CreateInstance();
    // The size is in bytes and the stream wants a number of indices: 600 bytes at 2 bytes each
    // make 300. A remainder is dropped.
    stream->Create(size / type.m_ElementSize, type.m_Format);
    m_Memento->m_Buffers.insert_or_assign(stream, std::nullopt);
    return stream;
}

void vBagRepBufferFactory::SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (vVertexAssembly* const known = m_Memento->Find(assembly, stream)) {
        known->SetVertexStream(stream);
    }
}

void vBagRepBufferFactory::SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (vVertexAssembly* const known = m_Memento->Find(assembly, stream)) {
        known->SetIndexStream(stream);
    }
}

void vBagRepBufferFactory::AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    vVertexAssembly* const known = m_Memento->Find(assembly, stream);
    if (!known) {
        return;
    }
    // Find has confirmed the stream, so the lookup adds no entry. Vertex and index buffers have no
    // set name and are refused below, while an empty name still counts as one.
    const std::optional<KelUnicodeString>& setName = m_Memento->m_Buffers[stream];
    if (!setName) {
        Check_TRUE_Failed__("Bad Buffer");
        return;
    }
    known->AddTextureStream(*setName, *stream);
}

vIVertexAssembly* vBagRepBufferFactory::GetVertexAssembly(uint32_t /*index*/) {
    CheckFailure__("implemented");
    return nullptr;
}
