#pragma once
#include <Arbor/vExtIDrawable.h>
#include <Kiln/vIndexStream.h>
#include <OndixBase/vVertexAssembly.h>

#include <cstdint>
#include <map>
#include <vector>

class vVertexDeclaration;

// What most factories with such a table report for an attribute without a format.
inline constexpr const char* kAttributeFormatCheck =
    "dataType != vAttribFormat::Count && curAttrib->ComponentCount >= 1 && curAttrib->ComponentCount <= 4";

// What the factories of reps with several kinds of buffers have in common: each buffer and each assembly has
// a number, and the vertex buffer of an assembly gets its layout when the host fetches the assembly, because
// only then is it known whether the texture coordinates have a buffer of their own. Owns neither: they live
// by the references of the host.
class vTableBufferFactory : public vExtIDrawable::VisuBufferFactory {
public:
    Memento* GetMemento() override { return nullptr; }
    vIVertexAssembly* CreateVertexAssembly() override;
    // Only remembers the buffer.
    void SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    void SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    void AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    // Completes the assembly the first time.
    vIVertexAssembly* GetVertexAssembly(uint32_t index) override;

protected:
    enum Kind : uint32_t { eVertices, eTexture, eIndices, eKindCount };

    struct Buffer {
        Kind m_Kind = eVertices;
        vIDrawInfoStream* m_Stream = nullptr;
        vIDrawInfoStream::VBDesc m_Desc;  // of vertices
        KelUnicodeString m_SetName;       // of texture coordinates
        bool m_IsDeclared = false;
    };
    struct Assembly {
        vVertexAssembly* m_Assembly;
        uint32_t m_VertexBuffer = vIDrawInfoStream::VBDesc::kNoBuffer;
    };

    // indexBufferCheck: what is reported when a buffer that should hold indices doesn't.
    explicit vTableBufferFactory(const char* indexBufferCheck) : m_IndexBufferCheck(indexBufferCheck) {}

    virtual vVertexAssembly* _NewVertexAssembly() { return new vVertexAssembly; }
    // Reports what doesn't go with the assemblies that use the vertex buffer so far.
    virtual void _CheckVertices(const vIDrawInfoStream::VBDesc& /*desc*/) const {}
    // Gives the stream of a vertex buffer its layout. False when that fails: the next assembly with the
    // buffer tries again.
    virtual bool _DeclareVertices(Buffer& buffer) = 0;

    // Each takes the next number, also for a stream that could not be made, and returns the stream.
    vIDrawInfoStream* _AddVertices(vIDrawInfoStream* stream, const vIDrawInfoStream::VBDesc& desc);
    vIDrawInfoStream* _AddTexture(vIDrawInfoStream* stream, uint32_t vertexCount,
                                  vVertexDeclaration* declaration, const KelUnicodeString& setName);
    vIDrawInfoStream* _AddIndices(vIDrawInfoStream* stream, uint32_t count, vIndexFormat::Type format);

    struct Wiring {
        Assembly* m_Assembly = nullptr;  // null when the two can't be put together
        uint32_t m_BufferId = 0;
    };
    // Silent about what another factory made; reports a buffer of another kind.
    Wiring _FindWiring(const vIVertexAssembly* assembly, const vIDrawInfoStream* stream, Kind kind);

private:
    Buffer& _AddBuffer(Kind kind, vIDrawInfoStream* stream);
    bool _HasSeparateCoordinates(uint32_t vertexBuffer) const;

    const char* const m_IndexBufferCheck;
    std::vector<Buffer> m_Buffers;
    std::vector<Assembly> m_Assemblies;
    std::map<const vIDrawInfoStream*, uint32_t> m_BufferIds;
    std::map<const vIVertexAssembly*, uint32_t> m_AssemblyIds;
    uint32_t m_KindEnds[eKindCount] = {};  // behind the last number of each kind
};
