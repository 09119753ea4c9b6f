#pragma once
#include <Arbor/vExtIDrawable.h>

// Makes the buffers of canonical reps and reference planes. Their geometry lies in raw buffers, which the
// renderer uses as they are: the application data of each attribute and of the indices is its raw buffer.
class vCanonicalRepBufferFactory final : public vExtIDrawable::VisuBufferFactory {
public:
    void Initialize(KelRep* /*rep*/, Memento* /*memento*/) override {}
    Memento* GetMemento() override;
    vIVertexAssembly* CreateVertexAssembly() override;
    vIDrawInfoStream* CreateVertexBuffer(const vIDrawInfoStream::VBDesc& desc) override;
    vIDrawInfoStream* CreateTextureBuffer(const vIDrawInfoStream::VBDesc& desc,
                                          const KelUnicodeString& setName) override;
    // count: of indices, not bytes.
    vIDrawInfoStream* CreateIndexBuffer(uint32_t count, uint32_t indexType, void* rawBuffer) override;
    void SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    void SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    void AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;
    vIVertexAssembly* GetVertexAssembly(uint32_t index) override;
};
