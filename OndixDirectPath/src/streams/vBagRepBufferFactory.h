#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/vExtIDrawable.h>

// Makes the buffers of bag reps, whose data come from strategies that the host gives the buffers. What it
// made is remembered in a memento, so that a later factory of the same rep can go on with it.
class vBagRepBufferFactory final : public vExtIDrawable::VisuBufferFactory {
public:
    vBagRepBufferFactory();
    ~vBagRepBufferFactory() override;

    // Without a memento a new one begins.
    void Initialize(KelRep* rep, Memento* memento) override;
    Memento* GetMemento() override;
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
    class BagMemento;

    KelReference<BagMemento> m_Memento;
    bool m_Opt;  // whether the streams find room in shared buffers
};
