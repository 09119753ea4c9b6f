#pragma once
#include <Arbor/KelReference.h>

#include <memory>

#include "streams/vTableBufferFactory.h"

class RurRawBuffer;

// Makes the buffers of primitive groups. Their geometry lies in raw buffers, which the renderer uses as they
// are; attributes may lie one after the other or interleaved in them.
class vRurPrimitiveGroupRepBufferFactory final : public vTableBufferFactory {
public:
    vRurPrimitiveGroupRepBufferFactory();

    void Initialize(KelRep* /*rep*/, Memento* /*memento*/) override {}
    // The application data of each attribute is a RawSource, which the factory takes over.
    vIDrawInfoStream* CreateVertexBuffer(const vIDrawInfoStream::VBDesc& desc) override;
    vIDrawInfoStream* CreateTextureBuffer(const vIDrawInfoStream::VBDesc& desc,
                                          const KelUnicodeString& setName) override;
    // count: of indices, not bytes. The same stream for the same raw buffer.
    vIDrawInfoStream* CreateIndexBuffer(uint32_t count, uint32_t indexType, void* rawBuffer) override;
    // Adds nothing: the coordinates of primitive groups are among their vertices.
    void AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override;

protected:
    vVertexAssembly* _NewVertexAssembly() override;
    bool _DeclareVertices(Buffer& buffer) override;

private:
    struct Free {
        void operator()(void* memory) const;
    };

    std::map<void*, std::unique_ptr<void, Free>> m_Sources;  // a description may come twice
    std::map<RurRawBuffer*, KelReference<vIDrawInfoStream>> m_IndexStreams;
};
