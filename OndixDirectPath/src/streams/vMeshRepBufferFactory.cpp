/*
 * Turns the host's buffer descriptions into vertex, texture and index streams for a rep with a
 * mesh, guided by a table of rules. Initialize has to come first: it settles the rep and whether
 * shared buffers are used, and the streams created later depend on both. The rules' functions make
 * a stream, the table factory below takes it in, and _DeclareVertices gives a vertex stream its
 * layout, its part of the rep and its size.
 */
#include "streams/vMeshRepBufferFactory.h"

#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelVisuSettings.h>
#include <OndixBase/vOptimizedVertexStream.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

#include "geometry/vSharedBuffers.h"
#include "vNESettings.h"

namespace {

// How normals and tangents are compressed: 0 not at all, 3 in four bytes. The same for the whole process.
int GetUnitVectorCompressionMode() {
    // Evaluated at the first call and then kept, so a setting changed later has no effect.
    static const int mode =
        vNESettings::Equals("RurUnitVectorCompressionMode", "0") || vRasterizerManager::IsSoftwareRasterizer()
            ? 0
            : 3;
    return mode;
}

bool HasCoordinates(const vIDrawInfoStream::VBDesc& desc) {
    using Attribute = vIDrawInfoStream::VBDesc::Attribute;
    return std::ranges::count(desc.m_attribs, vIDrawInfoStream::eTexCoord0, &Attribute::Role) != 0;
}

}  // namespace

uint32_t GetMeshStreamFormat(uint8_t dataType, uint8_t componentCount) {
    return dataType == vIDrawInfoStream::eUInt32 ? GetStreamFormat(dataType, componentCount)
                                                 : GetFloatStreamFormat(dataType, componentCount);
}

void vMeshRepBufferFactory::_SetNormalCompressionOption() {
    // The host's setting matters only in mode 0; in mode 3 the option goes on without asking for
    // it.
    if (GetUnitVectorCompressionMode() == 3 || KelGetMeshCompressionNormalEnable() != 0) {
        SetFactoryOption(eOption1);
    }
}

void vMeshRepBufferFactory::Initialize(KelRep* rep, Memento* /*memento*/) {
    m_IsOptimized = vSharedBuffers::AreAvailable();
    // A rep of another class counts as none, so the rules' functions can rely on the class of what
    // they get.
    m_Rep = rep && rep->GetMetaObject()->IsAKindOf(m_Rules.m_RepClass()) ? rep : nullptr;
    if (!m_Rep) {
        Check_Pointer_Failed__("m_Rep");
    }
}

vIVertexAssembly* vMeshRepBufferFactory::CreateVertexAssembly() {
    vIVertexAssembly* const assembly = vTableBufferFactory::CreateVertexAssembly();
    if (m_IsOptimized) {
        assembly->SetType(0);
    }
    return assembly;
}

vIDrawInfoStream* vMeshRepBufferFactory::CreateVertexBuffer(const vIDrawInfoStream::VBDesc& desc) {
    return _AddVertices(m_Rules.m_CreateVertexStream(m_Rep, m_IsOptimized), desc);
}

vIDrawInfoStream* vMeshRepBufferFactory::CreateTextureBuffer(const vIDrawInfoStream::VBDesc& desc,
                                                             const KelUnicodeString& setName) {
    // Declared before the stream is made, so attributes that can't be declared leave no stream
    // behind; _AddTexture then gets null.
    const ONK::vRefPtr<vVertexDeclaration> declaration = BuildStreamDeclaration(desc, m_Rules.m_Texture);
    vIDrawInfoStream* const stream =
        declaration ? m_Rules.m_CreateVertexStream(m_Rep, m_IsOptimized) : nullptr;
    return _AddTexture(stream, desc.vertexCount, declaration.Get(), setName);
}

vIDrawInfoStream* vMeshRepBufferFactory::CreateIndexBuffer(uint32_t size, uint32_t indexType,
                                                           void* /*applicationData*/) {
    const vStreamIndexType type = GetStreamIndexType(indexType);
    // size is in bytes: 600 bytes of two-byte indices make a count of 300.
    return _AddIndices(m_Rules.m_CreateIndexStream(m_Rep, m_IsOptimized), size / type.m_ElementSize,
                       type.m_Format);
}

void vMeshRepBufferFactory::_CheckVertices(const vIDrawInfoStream::VBDesc& desc) const {
    if (desc.separatedTCBuffer && HasCoordinates(desc)) {
        Check_TRUE_Failed__("iVBDesc.separatedTCBuffer == false");
    }
}

bool vMeshRepBufferFactory::_DeclareVertices(Buffer& buffer) {
    const vIDrawInfoStream::VBDesc& desc = buffer.m_Desc;
    const ONK::vRefPtr<vVertexDeclaration> declaration = BuildStreamDeclaration(desc, m_Rules.m_Vertices);
    if (!declaration) {
        return false;
    }
    vVertexStream* const engineStream = buffer.m_Stream->GetEngineVertexStream();
    if (m_IsOptimized) {
        // Small meshes can then share one mesh of the renderer.
        const bool isSmall = !desc.separatedTCBuffer && desc.vertexCount < 1024;
        // The cast holds only because the rules' functions return a stream based on
        // vOptimizedVertexStream when asked for a shared one; new rules must do so too. 1023
        // vertices still count as small, 1024 don't.
        static_cast<vOptimizedVertexStream*>(engineStream)->SetBaseVertexAddressing(isSmall);
    }
    if (m_Rep && m_Rules.m_SetsLazyLoadingData) {
        buffer.m_Stream->SetLazyLoadingData(*m_Rep, desc.primitiveKind, desc.flag != 0,
                                            GetFactoryOption(eOption2), 0, HasCoordinates(desc) ? 1 : 0,
                                            desc.unitVectorSetup);
    }
    return engineStream->Create(desc.vertexCount, declaration.Get());
}
