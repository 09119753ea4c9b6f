#pragma once
#include <Anvil/vRstMesh.h>

#include <array>
#include <cstdint>
#include <vector>

class vMaterial;
class vPushContext;
struct vRenderPassDesc;

// What ray-traced passes are described with. No ray is traced: everything is kept for the one who asks. Only
// reached when the capabilities offer ray tracing.

struct vCommandData_RTIndexBuffer {
    uint32_t m_Buffer = 0;
    uint64_t m_Offset = 0;
    uint32_t m_IndexCount = 0;
    uint32_t m_StartOffset = 0;
    bool m_Is32Bit = false;
};

// Geometry of one bottom-level structure.
struct vRTMesh {
    struct Attribute {
        uint32_t m_Buffer = 0;
        uint64_t m_Offset = 0;
        uint32_t m_VertexCount = 0;
        uint32_t m_Stride = 0;
        uint32_t m_Stream = 0;
        uint32_t m_Format = 0;
    };

    struct Desc {
        std::array<Attribute, vCommandData_Layout::kMaxAttributes> m_Attributes;  // by attribute index
        uint32_t m_AttributeCount = 0;                                            // of those with a buffer
        vCommandData_Layout m_Layout;  // the declaration's attributes
        uint32_t m_PositionAttribute = 0;
        vCommandData_RTIndexBuffer m_Indices;
    };
};

// Bottom-level structure, only named by its handle; 0 is none.
class vBLAS;

// Acceleration structure of one ray-traced scene.
class vBVH {
public:
    struct TLASDesc {
        uint32_t m_Matrix = 0;  // render matrix
        uint32_t m_BLAS = 0;
        uint32_t m_MaterialSlot = 0;
        uint32_t m_MaterialSlot2 = 0;
    };

    bool IsEmpty() const { return m_Instances.empty(); }
    void AddBlasDescArray(const std::vector<uint32_t>& structures) {
        m_Structures.insert(m_Structures.end(), structures.begin(), structures.end());
    }
    void SetTlasDesc(const std::vector<TLASDesc>& instances) { m_Instances = instances; }

    const std::vector<uint32_t>& GetStructures() const { return m_Structures; }
    const std::vector<TLASDesc>& GetInstances() const { return m_Instances; }

private:
    std::vector<uint32_t> m_Structures;
    std::vector<TLASDesc> m_Instances;
};

// Shaders of a ray-traced pass, only passed on by its address.
class vShaderBindingTable {};

// Materials that the rays of one pass can hit, by slot. Materials belong to others.
class vMaterialTable {
public:
    // Changes with the shader binding table, not with the materials.
    uint32_t GetVersion() const { return m_Version; }
    // True when it is another table than before.
    bool SetSBT(vShaderBindingTable* table);
    // Forgets the materials, so that they can be pushed anew.
    void DiscardSBT() { m_Materials.clear(); }
    // Slot of the material, the same one as long as it isn't discarded.
    uint32_t PushMaterial(vPushContext& context, vMaterial* material, const vRenderPassDesc& pass);
    void UpdateActiveMaterials(uint32_t passParameters) { m_PassParameters = passParameters; }

    const std::vector<vMaterial*>& GetMaterials() const { return m_Materials; }
    uint32_t GetPassParameters() const { return m_PassParameters; }

private:
    std::vector<vMaterial*> m_Materials;
    vShaderBindingTable* m_SBT = nullptr;
    uint32_t m_Version = 0;
    uint32_t m_PassParameters = 0;
};
