// The nodes of the host's decals.
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <OndixBase/vNEFilter.h>
#include <Trowel/KelChecks.h>

#include <utility>

#include "drawing/vDirectClearRenderable.h"
#include "drawing/vDirectDecalVisitors.h"
#include "drawing/vDirectNullCS.h"
#include "scene/vDirectScene.h"
#include "viewdata/vNEAppearance.h"

// Call this only while the host has a decal tree, as the tree is used without a test. The new
// nodes get no renderables here; the flags set below leave that to the next decal pass.
void vDirectScene::_RebuildDecalNodes() {
    // Frames under way may still draw the old ones.
    for (uint32_t i = 0; i < m_DecalCullingSystem->GetNumberOfNodes(); ++i) {
        // Must happen before the culling system is cleared, which lets go of its nodes.
        m_OldDecalNodes.emplace_back(m_DecalCullingSystem->GetNode(i));
    }
    m_DecalCullingSystem->Clear();

    KelDecalTree& tree = *m_SGObs->GetDecalTree();
    const auto* const matrices =
        static_cast<RurSGFeaturesContainer*>(m_SGObs->GetFeatureHandler(RurSGMatrixFeature::s_Type));
    vDirectDecalNodeBuilder builder(*m_DecalCullingSystem, tree, matrices);
    tree.Visit(builder);
    // The first flag asks for materials, the second for transforms; new nodes need both.
    m_IsDecalPassNeeded = m_HaveDecalsMoved = true;
    if (m_DecalCullingSystem->GetNumberOfNodes() != 0) {
        // It has to stay the last node, since the decal pass finds it by position: three decals
        // give four nodes, and this one has index 3.
        m_DecalCullingSystem->AddNode3D(vNode3D::CreateInstance());  // cleans up after the others
    }
}

// Before the first pass there is nothing that could show an old material.
void vDirectScene::_DirtifyDecalMaterials() {
    if (m_DecalCullingSystem->m_HasRenderables && m_DecalCullingSystem->GetNumberOfNodes() != 0) {
        m_DecalCullingSystem->SetAllDirty();
        m_IsDecalPassNeeded = m_IsDirty = true;
    }
}

// Until a pass builds them anew.
void vDirectScene::_HideDecals() {
    // The exchange makes repeated calls cheap: only the first one after a pass detaches anything.
    if (!std::exchange(m_DecalCullingSystem->m_HasRenderables, false)) {
        return;
    }
    for (uint32_t i = 0; i < m_DecalCullingSystem->GetNumberOfNodes(); ++i) {
        m_DecalCullingSystem->GetNode(i)->SetRenderable(nullptr);
    }
    m_DecalCullingSystem->SetAllDirty();
    // Turning materials on again then leads to a full pass, even if no decal has changed.
    m_IsDecalPassNeeded = true;
}

// Transforms come first, then materials, and last the node that clears up. Each of the first two
// steps has its own flag, so moved decals need no new materials.
void vDirectScene::_RefreshDecalPass(const vNEAppearance& appearance, vNEViewpointRenderData& renderData) {
    KelDecalTree* const tree = m_SGObs->GetDecalTree();
    if (tree == nullptr) {
        return;
    }
    // Decals are part of the materials.
    if ((appearance.m_ViewMode & eKelViewMaterials) == 0) {
        _HideDecals();
        return;
    }
    if (std::exchange(m_HaveDecalsMoved, false)) {
        // The world scale forms the diagonal of the matrix, and the last row, the translation,
        // stays zero.
        const ONK::vTVec3<double> scale = appearance.GetWorldScale();
        vDirectDecalTransformVisitor visitor(*m_DecalCullingSystem,
                                             {{scale.x, 0, 0}, {0, scale.y, 0}, {0, 0, scale.z}, {0, 0, 0}});
        tree->Visit(visitor);
    }
    if (!m_IsDecalPassNeeded) {
        return;
    }
    vDirectDecalMaterialVisitor visitor(*m_DecalCullingSystem, m_PrimitiveCounter, m_Materials, *m_SGObs,
                                        appearance, renderData);
    tree->Visit(visitor);
    m_IsDecalPassNeeded = false;
    m_DecalCullingSystem->m_HasRenderables = true;

    const uint32_t nodeCount = m_DecalCullingSystem->GetNumberOfNodes();
    // One decal already makes two nodes, so fewer means that there are no decals to clear up
    // after. Without a material the clearing has nothing to work with either.
    if (nodeCount < 2 || visitor.GetLastMaterial() == nullptr) {
        return;
    }
    // It gets the index after the highest decal: if that is 4, this one is 5.
    vDirectClearRenderable* const clearRenderable =
        vDirectClearRenderable::Create(visitor.GetHighestDecalIndex() + 1, visitor.GetLastMaterial());
    if (clearRenderable == nullptr) {
        Check_Pointer_Failed__("clearRenderable");
        return;
    }
    vNode3D& clearNode = *m_DecalCullingSystem->GetNode(nodeCount - 1);
    // The clearing node stands for no decal of the tree, so its filter is set by hand. It must
    // pass the same filter as the decals.
    clearNode.m_FilterMask = vNEFilter::GetFilter(vNEFilter::EType::Decal).to_ullong();
    clearNode.m_BoundingSphere[3] = 1;
    clearNode.SetRenderable(clearRenderable);
}
