/*
 * Turns the host's decal tree into nodes that can be drawn, in three walks over the same tree. The
 * builder adds an empty node for each usable item, the transform walk sets the nodes' world
 * matrices, and the material walk gives dirty nodes a renderable with material, texture matrix and
 * bounding volume. Items and nodes are matched by counting alone, so the builder must run first
 * and the tree must keep its usable items and their order until the other walks are done.
 */
#include "drawing/vDirectDecalVisitors.h"

#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDecalProjector.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNodeBase.h>
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vNERenderEngine.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "drawing/vDirectDecalRenderable.h"
#include "drawing/vDirectMaterialCache.h"
#include "drawing/vDirectNullCS.h"
#include "viewdata/vNEAppearance.h"

namespace {

// Reports what is missing under its name.
bool IsThere(const void* object, const char* name) {
    if (object == nullptr) {
        Check_Pointer_Failed__(name);
    }
    return object != nullptr;
}

Kel4x4Matrix GetPlacement(const RurSGFeaturesContainer* matrices, const RurSGOccurrenceNode* occurrence) {
    // Without matrices, or without a matrix feature found for the occurrence, the result is a
    // default matrix.
    const auto* const feature =
        matrices != nullptr ? static_cast<const RurSGMatrixFeature*>(
                                  matrices->GetFeatureRecurseParents(RurSGMatrixFeature::s_Type, occurrence))
                            : nullptr;
    return feature != nullptr ? feature->GetMatrix() : Kel4x4Matrix();
}

bool HasIndex(const vDirectNullCS& system, uint32_t index) {
    // With 3 nodes the indices 0 to 2 pass. A failure means that the walk met more usable items
    // than the builder did.
    const bool isInside = index < system.GetNumberOfNodes();
    if (!isInside) {
        Check_TRUE_Failed__("m_InternalIndex < m_CS.GetNumberOfNodes()");
    }
    return isInside;
}

uint32_t GetProjectorMode(const KelDecalProjector& projector) {
    constexpr int kNotProjected = 1;
    constexpr int kProjectionCount = 6;
    if (projector.GetMode() == kNotProjected) {
        return 0;
    }
    const int kind = projector.GetProjector();
    // Kinds 0 to 5 become 1 to 6, since 0 already stands for not projected: kind 2 gives 3. A kind
    // outside that range gets the default of a fresh key.
    return kind >= 0 && kind < kProjectionCount ? static_cast<uint32_t>(kind) + 1
                                                : vDirectMaterialKey().m_ProjectorMode;
}

// Moves the picture by the offsets, then turns and scales it.
vDirectDecalRenderable::TextureMatrix GetTextureMatrix(const KelDecalItem& item) {
    // The offsets are turned and scaled with the picture. For an angle of 0, implicit scales of 1,
    // an item scale of 2 and offsets of 0.5 and 0, the shift in element 12 is 2 * 0.5 = 1.
    const float c = std::cos(item.m_Angle);
    const float s = std::sin(item.m_Angle);
    const float u = item.m_OffsetU;
    const float v = item.m_OffsetV;
    const float uScale = item.m_Projector->GetImplicitScaleU() * item.m_Scale;
    const float vScale = item.m_Projector->GetImplicitScaleV() * item.m_Scale;
    return {uScale * c,
            vScale * s,
            0,
            0,
            -uScale * s,
            vScale * c,
            0,
            0,
            0,
            0,
            item.m_Scale,
            0,
            uScale * (u * c - v * s),
            vScale * (u * s + v * c),
            0,
            1};
}

}  // namespace

bool vDirectDecalNodeBuilder::HasNode(const KelDecalTree::Node* iNode) {
    if (!IsThere(iNode, "iNode")) {
        return false;
    }
    const KelDecalItem& item = iNode->GetItem();
    // The order matters: the feature has to be there before its occurrence is read. Whatever this
    // rejects gets no node and must use up no index in the other walks.
    return IsThere(item.m_Projector, "iDecalProj") && IsThere(item.m_MaterialFeature, "matFeat") &&
           IsThere(item.m_MaterialFeature->m_Occurrence, "node");
}

void vDirectDecalNodeBuilder::Visit(KelDecalTree::Node* iNode) {
    if (!HasNode(iNode)) {
        return;
    }
    const KelDecalItem& item = iNode->GetItem();
    m_Tree.UpdateTransform(iNode, GetPlacement(m_Matrices, item.m_MaterialFeature->m_Occurrence));
    // It draws nothing before it gets its renderable.
    vNode3D* const node = vNode3D::CreateInstance();
    m_CS.AddNode3D(node);
    node->m_BoundingSphere[3] = 1;
    // A part in a mirror shows its pictures, too.
    node->m_FilterMask = (vNEFilter::GetFilter(vNEFilter::EType::Decal) |
                          vNEFilter::GetFilter(vNEFilter::EType::ReflectionsCaster))
                             .to_ullong();
}

void vDirectDecalTransformVisitor::Visit(KelDecalTree::Node* iNode) {
    if (!vDirectDecalNodeBuilder::HasNode(iNode) || !HasIndex(m_CS, m_InternalIndex)) {
        return;
    }
    const KelDecalItem& item = iNode->GetItem();
    Kel4x4Matrix place = item.m_Matrix;
    const RurSGMatrixFeature* const feature = item.m_MaterialFeature->m_Occurrence->GetMatrixFeature();
    // Only a linked feature under a real world scale needs the correction; otherwise the item's
    // matrix is used as it is.
    if (feature != nullptr && feature->IsLinked() && !m_WorldScale.IsIdentity()) {
        place = KelCulledPlace::GetUnscaled(*feature, m_WorldScale) * place;
    }
    double matrix[16];
    (m_WorldScale * place * item.m_Instance * item.m_Projector->GetMatrix()).GetMatrix(matrix);
    // The index moves on only for items that have a node, which keeps it in step with the builder.
    m_CS.GetNode(m_InternalIndex++)->SetWorldTransform(matrix);
}

void vDirectDecalMaterialVisitor::Visit(KelDecalTree::Node* iNode) {
    if (!vDirectDecalNodeBuilder::HasNode(iNode) || !HasIndex(m_CS, m_InternalIndex)) {
        return;
    }
    // Counted before the dirty check, as a clean node takes up its index as well.
    const uint32_t index = m_InternalIndex++;
    const KelDecalItem& item = iNode->GetItem();
    // Clean decals count too, so the result covers the whole tree and not just what is rebuilt in
    // this walk.
    m_HighestDecalIndex = std::max(m_HighestDecalIndex, item.m_DecalIndex);
    if (!m_CS.IsDirty(index)) {
        return;
    }
    // Without a new one it stays dirty, for the next pass. The old one's material may be another part's by
    // now.
    vRenderable* const renderable = _CreateRenderable(item);
    m_CS.GetNode(index)->SetRenderable(renderable);
    m_CS.SetDirty(index, renderable == nullptr);
}

vRenderable* vDirectDecalMaterialVisitor::_CreateRenderable(const KelDecalItem& item) {
    vNERenderEngine* const engine = vNERenderEngine::GetInstance();
    // Without an engine the primitive is null as well, and is reported below like a missing one.
    vPrimitive* const prim =
        engine != nullptr ? engine->GetDecalBoundingPrimitive(item.m_Projector) : nullptr;
    if (!IsThere(item.material, "iNode->GetItem().material") ||
        !IsThere(item.rurMaterial, "iNode->GetItem().rurMaterial") || !IsThere(prim, "prim")) {
        return nullptr;
    }
    // On the heap, because the key keeps the address: moving the pointer into the renderable
    // leaves the matrix where it is.
    auto textureMatrix = std::make_unique<vDirectDecalRenderable::TextureMatrix>(GetTextureMatrix(item));
    vDirectMaterialKey key;
    key.m_MaterialApplication = item.rurMaterial;
    key.m_TextureMatrix = textureMatrix->data();
    key.m_ProjectorMode = GetProjectorMode(*item.m_Projector);
    key.m_DecalId = item.m_DecalId;
    // SetupMaterial takes the flags by reference and may add to them; the additions aren't needed
    // here.
    uint32_t flags = vDirectMaterialFlags::eDecalMaterial;
    vMaterial* const material =
        m_Materials.SetupMaterial(key, flags, m_Appearance, m_RenderData, m_Appearance.m_ViewMode);
    if (!IsThere(material, "m_LastMaterial")) {
        return nullptr;
    }
    // Only renderables built in this walk get here, so the last material stays null when all nodes
    // were clean.
    m_LastMaterial = material;

    RurSGMaterialUpdateSubscriber* const subscriber = m_Observer.GetMaterialSubscriber();
    // The renderable takes over the texture matrix, holds the material by a smart pointer of its
    // own and returns the subscriber's reference in its destructor. The counter is atomic, so
    // walks on several threads that share it draw different numbers.
    return vDirectDecalRenderable::Create(
        {.m_StencilValue = static_cast<uint8_t>(item.m_DecalId),
         .m_PrimitiveNumber = m_PrimitiveCounter++,
         .m_DecalIndex = item.m_DecalIndex,
         .m_BoundingPrimitive = prim,
         .m_Material = material,
         .m_TextureMatrix = std::move(textureMatrix),
         .m_MaterialId = subscriber->AddRefMat(&m_Observer, item.rurMaterial),
         .m_Observer = &m_Observer,
         .m_Subscriber = subscriber});
}
