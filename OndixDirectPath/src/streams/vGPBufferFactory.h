#pragma once
#include <Arbor/vExtIDrawable.h>
#include <Spindle/KelUnicodeString.h>

#include <cstdint>
#include <map>
#include <vector>

class vVertexAssembly;

// Makes the buffers of reps that consist of graphic primitives. The host gives each buffer a strategy that
// brings its data. Owns neither buffers nor assemblies: they live by the references of the host.
class vGPBufferFactory final : public vExtIDrawable::VisuBufferFactory {
public:
    vGPBufferFactory();

    void Initialize(KelRep* rep, Memento* memento) override;
    Memento* GetMemento() override { return nullptr; }
    vIVertexAssembly* CreateVertexAssembly() override;
    vIDrawInfoStream* CreateVertexBuffer(const vIDrawInfoStream::VBDesc& desc) override;
    vIDrawInfoStream* CreateTextureBuffer(const vIDrawInfoStream::VBDesc& desc,
                                          const KelUnicodeString& setName) override;
    vIDrawInfoStream* CreateIndexBuffer(uint32_t size, uint32_t indexType, void* applicationData) override;
    void SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    void SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    void AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    vIVertexAssembly* GetVertexAssembly(uint32_t index) override;

private:
    enum class Kind { Vertices, Texture, Indices };
    struct Buffer {
        Kind m_Kind;
        KelUnicodeString m_SetName;  // of texture coordinates
    };

    vIDrawInfoStream* _CreateVertices(const vIDrawInfoStream::VBDesc& desc, Buffer buffer);
    // Null, without a report, unless both were made here and the buffer is of that kind.
    const Buffer* _FindBuffer(const vIVertexAssembly* assembly, const vIDrawInfoStream* stream,
                              Kind kind) const;

    std::vector<vVertexAssembly*> m_Assemblies;
    std::map<const vIDrawInfoStream*, Buffer> m_Buffers;
    bool m_IsOptimized = false;
};
