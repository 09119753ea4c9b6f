#pragma once
#include "geometry/vStreamTables.h"
#include "streams/vTableBufferFactory.h"

class KelMetaClass;

// What is special about the buffers of a class of reps.
struct vMeshRepBufferRules {
    const KelMetaClass* (*m_RepClass)();
    // Both get a rep of that class or null, and may return null then.
    vIDrawInfoStream* (*m_CreateVertexStream)(const KelRep* rep, bool isShared);
    vIDrawInfoStream* (*m_CreateIndexStream)(const KelRep* rep, bool isShared);
    vStreamDeclarationRules m_Vertices;
    vStreamDeclarationRules m_Texture;
    // Whether the factory tells the vertices which part of the rep they show. Otherwise the host does.
    bool m_SetsLazyLoadingData = true;
};

// Floats, and unsigned integers for compressed vectors.
uint32_t GetMeshStreamFormat(uint8_t dataType, uint8_t componentCount);

// Makes the buffers of reps that carry a mesh. Their data are copied from the rep when they are first drawn.
// There is a subclass for each class of reps.
class vMeshRepBufferFactory : public vTableBufferFactory {
public:
    void Initialize(KelRep* rep, Memento* memento) override;
    vIVertexAssembly* CreateVertexAssembly() override;
    vIDrawInfoStream* CreateVertexBuffer(const vIDrawInfoStream::VBDesc& desc) override;
    vIDrawInfoStream* CreateTextureBuffer(const vIDrawInfoStream::VBDesc& desc,
                                          const KelUnicodeString& setName) override;
    vIDrawInfoStream* CreateIndexBuffer(uint32_t size, uint32_t indexType, void* applicationData) override;

protected:
    // The rules outlive the factory.
    explicit vMeshRepBufferFactory(const vMeshRepBufferRules& rules)
        : vTableBufferFactory("m_IB[iBufferId].stream != NULL"), m_Rules(rules) {}

    // Switches the option on when the engine or the host wants compressed normals.
    void _SetNormalCompressionOption();

    void _CheckVertices(const vIDrawInfoStream::VBDesc& desc) const override;
    bool _DeclareVertices(Buffer& buffer) override;

private:
    const vMeshRepBufferRules& m_Rules;
    const KelRep* m_Rep = nullptr;
    bool m_IsOptimized = false;
};
