#pragma once
#include <Arbor/KelDecalTree.h>

#include <atomic>
#include <cstdint>

class RurSGFeaturesContainer;
class RurSGOccurrenceObserver;
class vDirectMaterialCache;
class vDirectNullCS;
class vMaterial;
class vNEAppearance;
class vNEViewpointRenderData;
class vRenderable;

// The three walks through the host's decals. All of them skip the same items, so that the n-th of the others
// belongs to the n-th node.

// Makes the nodes.
class vDirectDecalNodeBuilder final : public KelDecalTree::Visitor {
public:
    vDirectDecalNodeBuilder(vDirectNullCS& system, KelDecalTree& tree, const RurSGFeaturesContainer* matrices)
        : m_CS(system), m_Tree(tree), m_Matrices(matrices) {}
    void Visit(KelDecalTree::Node* iNode) override;

    // Whether the item has a node. Reports what is missing.
    static bool HasNode(const KelDecalTree::Node* iNode);

private:
    vDirectNullCS& m_CS;
    KelDecalTree& m_Tree;
    const RurSGFeaturesContainer* m_Matrices;
};

// Places them.
class vDirectDecalTransformVisitor final : public KelDecalTree::Visitor {
public:
    vDirectDecalTransformVisitor(vDirectNullCS& system, const Kel4x4Matrix& worldScale)
        : m_CS(system), m_WorldScale(worldScale) {}
    void Visit(KelDecalTree::Node* iNode) override;

private:
    vDirectNullCS& m_CS;
    const Kel4x4Matrix m_WorldScale;
    uint32_t m_InternalIndex = 0;
};

// Gives the dirty ones their renderables.
class vDirectDecalMaterialVisitor final : public KelDecalTree::Visitor {
public:
    vDirectDecalMaterialVisitor(vDirectNullCS& system, std::atomic<uint32_t>& primitiveCounter,
                                vDirectMaterialCache& materials, RurSGOccurrenceObserver& observer,
                                const vNEAppearance& appearance, vNEViewpointRenderData& renderData)
        : m_CS(system),
          m_PrimitiveCounter(primitiveCounter),
          m_Materials(materials),
          m_Observer(observer),
          m_Appearance(appearance),
          m_RenderData(renderData) {}
    void Visit(KelDecalTree::Node* iNode) override;

    // Null when no material was set up.
    vMaterial* GetLastMaterial() const { return m_LastMaterial; }
    uint32_t GetHighestDecalIndex() const { return m_HighestDecalIndex; }

private:
    // Null when something is missing, which is reported.
    vRenderable* _CreateRenderable(const KelDecalItem& item);

    vDirectNullCS& m_CS;
    std::atomic<uint32_t>& m_PrimitiveCounter;
    vDirectMaterialCache& m_Materials;
    RurSGOccurrenceObserver& m_Observer;
    const vNEAppearance& m_Appearance;
    vNEViewpointRenderData& m_RenderData;
    uint32_t m_InternalIndex = 0;
    vMaterial* m_LastMaterial = nullptr;
    uint32_t m_HighestDecalIndex = 0;
};
