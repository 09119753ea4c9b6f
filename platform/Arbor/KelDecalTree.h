#pragma once
#include <Abacus/KelMatrices.h>

#include <cstdint>
#include <memory>
#include <vector>

class KelDecalProjector;
class RurMaterialApplication;
class RurSGOccurrenceNode;

// Where the material of a decal is defined.
struct KelDecalMaterialFeature {
    RurSGOccurrenceNode* m_Occurrence = nullptr;  // the projector's; may be null
};

// A picture that a projector throws on what lies below it. Owns nothing; any pointer may be null. The mapping
// value of a material feature is the address of one.
struct KelDecalItem {
    KelDecalProjector* m_Projector = nullptr;
    RurMaterialApplication* rurMaterial = nullptr;
    void* material = nullptr;
    const KelDecalMaterialFeature* m_MaterialFeature = nullptr;
    Kel4x4Matrix m_Matrix;
    Kel4x4Matrix m_Instance;  // that the projector belongs to, in its rep
    uint32_t m_DecalId = 0;   // its low byte is the stencil value
    uint32_t m_DecalIndex = 0;
    float m_OffsetU = 0.0f;
    float m_OffsetV = 0.0f;
    float m_Angle = 0.0f;  // radians
    float m_Scale = 1.0f;
};

// The decals of an observed scene, in the order in which they lie on each other. The observer owns it. Main
// thread.
class KelDecalTree {
public:
    class Node {
    public:
        explicit Node(const KelDecalItem& item) : m_Item(item) {}
        KelDecalItem& GetItem() { return m_Item; }
        const KelDecalItem& GetItem() const { return m_Item; }

    private:
        KelDecalItem m_Item;
    };

    class Visitor {
    public:
        virtual void Visit(Node* node) = 0;

    protected:
        ~Visitor() = default;
    };

    bool MaterialsDirty() const { return m_AreMaterialsDirty; }
    void ClearDirtyMaterials() { m_AreMaterialsDirty = false; }
    // Whether decals came or went since the last call.
    bool RefreshTree();
    // Every node, in stable order.
    void Visit(Visitor& visitor) const;
    void UpdateTransform(Node* node, const Kel4x4Matrix& matrix) { node->GetItem().m_Matrix = matrix; }

    // The host's side. Whoever edits an item sets what has changed.
    Node* Add(const KelDecalItem& item);
    void Remove(const Node* node);
    void DirtifyMaterials() { m_AreMaterialsDirty = true; }

    uint8_t m_HaveTransformsChanged = 0;  // cleared by the reader

private:
    std::vector<std::unique_ptr<Node>> m_Nodes;
    bool m_HasChanged = false;
    bool m_AreMaterialsDirty = false;
};
