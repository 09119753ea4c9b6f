/*
 * Carries the changed features of a scene occurrence over to its node. Update tests the modified
 * flags one by one, fetches the features at most once and hands each to a helper that rewrites
 * fields, render flags or optional properties. Little is rebuilt here: bits such as eContentDirty,
 * eTransformPending and eBoundsPending record what later steps have to do. The order matters at
 * the end, where the annotation flags are derived from attributes stored earlier in the same call.
 * The bounding sphere is read from the occurrence's representation when the geometry changes.
 */
#include <Arbor/KelAnnotationState.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vIDrawable.h>
#include <Bedrock/KelFatalError.h>
#include <Trowel/KelChecks.h>

#include "culling/vDirectCS.h"
#include "scene/vDirectMath.h"
#include "scene/vDirectNode.h"

void vDirectNode::Update(RurSGOccurrenceObserver* observer, RurSGOccurrenceNode* occurrence,
                         const RurSGOccurrenceModifiedFlags& flags) {
    if (observer == nullptr) {
        KelFatalError("AssertionFailed:iObs");
    }
    if (occurrence == nullptr) {
        KelFatalError("AssertionFailed:iNode");
    }
    // Collecting them is costly: once, and only when they are needed.
    RurSGLeafFeatures features;
    // Whether the features were fetched is kept in the lambda itself, so call this one and don't
    // copy it: a copy made before the first call would fetch again. The returned reference is to
    // the local above.
    auto fetch = [&, isFetched = false]() mutable -> const RurSGLeafFeatures& {
        if (!isFetched) {
            observer->GetOccurrenceFeatures(occurrence, flags, features);
            isFetched = true;
        }
        return features;
    };

    if (flags.HasMatrixUpdate()) {
        const RurSGMatrixFeature* matrix = nullptr;
        if (occurrence->IsLeaf()) {
            const RurSGOccurrenceLeaf* const leaf = occurrence->NodeAsLeaf();
            if (leaf == nullptr) {
                KelFatalError("AssertionFailed:nodeLeaf");
            }
            // A leaf has its matrix feature cached, so a mere move usually gets by without the
            // costly fetch.
            matrix = leaf->m_FeaturesCache.GetMatrixFeature();
        }
        if (matrix != nullptr) {
            _UpdateMatrix(matrix);
        } else if (fetch().Has<RurSGMatrixFeature>()) {
            _UpdateMatrix(fetch().Get<RurSGMatrixFeature>());
        } else {
            SetFlag(eHasMatrixFeature, false);  // eMirrored follows with the world matrix
        }
        // Set even without a matrix feature, since losing it changes the world matrix, too.
        SetFlag(eTransformPending, true);
    }
    if (flags.HasMaterialUpdate()) {
        // The helper ignores a null feature, but the content is marked dirty all the same.
        _UpdateMaterial(fetch().Get<RurSGMaterialFeature>(), *occurrence);
        SetFlag(eContentDirty, true);
    }
    if (flags.HasRenderPropUpdate()) {
        _UpdateRenderProps(fetch().Get<RurSGRenderPropBitfield>());
        SetFlag(eContentDirty, true);
    }
    if (flags.HasFilterUpdate()) {
        // A copy, because the update below changes or removes the property it is compared with.
        const vDirectClipPlanes oldPlanes = _GetClipPlanes();
        if (fetch().Has<RurSGFilterFeature>()) {
            _UpdateClipping(fetch().Get<RurSGFilterFeature>(), *observer);
        } else {
            m_Properties.Remove<vDirectClipPlanes>();
            m_Properties.Remove<vDirectClipSpheres>();
            m_Properties.Remove<vDirectClipVolume>();
            m_Properties.Remove<vDirectClipCurves>();
        }
        // Planes that only moved keep their ids: what they still hide isn't built again.
        if (_GetClipPlanes() != oldPlanes) {
            ForgetCulledPlanes();
        }
        SetFlag(eContentDirty, true);
    }
    // The filter itself is evaluated at the end, in _UpdateAnnotationFlags, which also looks at
    // the parents.
    if (flags.HasAnnotationFilterUpdate()) {
        SetFlag(eContentDirty, true);
    }
    if (flags.HasAnnotationValueUpdate()) {
        if (fetch().Has<RurSGAnnotationValueFeature>()) {
            _UpdateAnnotationValue(fetch().Get<RurSGAnnotationValueFeature>());
        } else {
            m_Properties.Remove<vDirectAnnotation>();
            // This field repeats the id held in the removed property, so both have to be reset
            // together.
            m_AnnotationMaterialId = 0;
        }
        if (m_CullingSystem != nullptr) {
            m_CullingSystem->UpdateNodeState(this);  // sections may spare it now
        }
        SetFlag(eContentDirty, true);
    }
    if (flags.HasLayerPriorityUpdate()) {
        // This helper and the attributes' one mark the content dirty themselves, and only if there
        // is a feature.
        _UpdateLayerPriority(fetch().Get<RurSGLayerPriorityFeature>());
    }
    if (flags.HasAttributesUpdate()) {
        _UpdateAttributes(fetch().Get<RurSGAttributesFeature>());
    }
    if (flags.HasGeometryUpdate() && fetch().Has<RurSGGeometryFeature>()) {
        _UpdateGeometryIds(fetch().Get<RurSGGeometryFeature>());
        KelRep* const rep = occurrence->GetSGNode();
        if (rep == nullptr) {
            KelFatalError("AssertionFailed:rep");
        }
        bool isFixedSize = false;
        // On failure the previous sphere and eFixedSize stay as they are. The new sphere reaches
        // the culling system with the next refresh, because _UpdateGeometryIds has set
        // eBoundsPending.
        if (_ComputeBoundingSphere(*rep, m_BoundingSphere, isFixedSize)) {
            SetFlag(eFixedSize, isFixedSize);
        }
    }
    // It may draw now what its planes don't cut.
    if (flags.HasAnnotationValueUpdate() || flags.HasAttributesUpdate() || flags.HasGeometryUpdate()) {
        ForgetCulledPlanes();
    }

    const bool haveAnnotationsChanged = flags.HasAnnotationFilterUpdate() || flags.HasAnnotationValueUpdate();
    // Walking up the parents is needed if annotations changed, or if attributes changed on a node
    // that the last walk found annotated. Otherwise the node's own attributes decide whether it
    // can be picked. Both ways read m_AttributesA, so this must come after _UpdateAttributes.
    if (haveAnnotationsChanged || (flags.HasAttributesUpdate() && HasFlag(eAnnotated))) {
        _UpdateAnnotationFlags(occurrence);
    } else if (flags.HasAttributesUpdate()) {
        SetFlag(eNotPickable, (m_AttributesA & (vGfxAttrib::eHidden | vGfxAttrib::eNotPickable)) != 0);
    }
}

void vDirectNode::_UpdateMatrix(const RurSGMatrixFeature* feature) {
    if (feature == nullptr) {
        return;
    }
    SetFlag(eHasMatrixFeature, true);
    if ((feature->m_State & RurSGMatrixFeature::eLinked) != 0) {
        // The pair holds the linked matrix first and the own one second, the order in which they
        // are multiplied: linked 3 and own 8 give matrix 3 times matrix 8. A missing link becomes
        // 0, which counts as no matrix.
        const uint32_t linked = feature->m_Linked != nullptr ? feature->m_Linked->m_MatrixId : 0;
        m_Properties.SetMatrixIdPair({linked, feature->m_MatrixId});
    } else {
        m_Properties.SetMatrixId(feature->m_MatrixId);
    }
}

void vDirectNode::_UpdateAnnotationValue(const RurSGAnnotationValueFeature* feature) {
    if (feature == nullptr) {
        return;
    }
    auto& annotation = m_Properties.GetOrCreate<vDirectAnnotation>();
    annotation.m_Value = feature->m_Value;
    annotation.m_MaterialId = feature->GetAVMatId();
    m_AnnotationMaterialId = annotation.m_MaterialId;
}

void vDirectNode::_UpdateLayerPriority(const RurSGLayerPriorityFeature* feature) {
    if (feature == nullptr) {
        return;
    }
    const bool hasIsoPriority = (feature->m_State & RurSGLayerPriorityFeature::eHasIsoPriority) != 0;
    // Cut to the two bits reserved in the render flags, so that it can't spill into their
    // neighbours.
    const uint32_t isoPriority =
        hasIsoPriority ? static_cast<uint32_t>(feature->GetIsoPriority()) & 3 : kDefaultIsoPriority;
    m_RenderFlags = (m_RenderFlags & ~(3u << eIsoPriorityShift)) | isoPriority << eIsoPriorityShift;
    // The priority starts at bit 9, above the flag bits: a state of 0xA00 gives 5.
    const auto priority = static_cast<uint16_t>(feature->m_State >> 9);
    const bool flag = (feature->m_State & RurSGLayerPriorityFeature::eFlag) != 0;
    // A priority of 0 without the flag is the same as no entry, so none is kept.
    if (priority != 0 || flag) {
        auto& layer = m_Properties.GetOrCreate<vDirectLayerPriority>();
        layer.m_Priority = priority;
        layer.m_Flag = flag;
    } else {
        m_Properties.Remove<vDirectLayerPriority>();
    }
    SetFlag(eContentDirty, true);
}

void vDirectNode::_UpdateAttributes(const RurSGAttributesFeature* feature) {
    if (feature == nullptr) {
        return;
    }
    // Clears and replaces only the attribute bits. The masks on the new values keep them off the
    // bits that the material, render-property and priority updates own.
    m_RenderFlags = (m_RenderFlags & ~(eAttributeFlags | 3u << eAttributeWordShift)) |
                    (feature->GetFlagsForRender() & eAttributeFlags) |
                    (feature->m_FourthWord & 3u) << eAttributeWordShift;
    m_AttributesA = feature->m_AttributesA;
    m_AttributesB = feature->m_AttributesB;
    const int zMode = feature->GetZModeFilterValue();
    // -1 means that there is no filter. 0 sets both flags, any other mode only the first;
    // eZModeZero later makes draws of type Other count as edges.
    SetFlag(eHasZModeFilter, zMode != -1);
    SetFlag(eZModeZero, zMode == 0);
    const uint64_t repViewMode = feature->GetRepViewMode();
    m_RepViewMode = static_cast<uint32_t>(repViewMode);
    SetFlag(eHasRepViewMode,
            (feature->m_ViewModeWord & RurSGAttributesFeature::eViewModeActive) != 0 && repViewMode != 0);
    SetFlag(eHidden, (feature->m_State & RurSGAttributesFeature::eHidden) != 0);
    SetFlag(eContentDirty, true);
}

void vDirectNode::_UpdateAnnotationFlags(const RurSGOccurrenceNode* occurrence) {
    KelAnnotationState state(m_AttributesA);
    // Starts at the occurrence itself and climbs until the state needs no more or the root is
    // passed. The node's attributes are the starting point, which is why a change to them calls
    // for a new walk.
    while (occurrence != nullptr &&
           state.Add(occurrence->GetSGNode(), occurrence->GetFeature<RurSGAnnotationValueFeature>(),
                     occurrence->GetFeature<RurSGAnnotationFilterFeature>())) {
        occurrence = occurrence->GetParent();
    }
    SetFlag(eAnnotated, state.IsAnnotated());
    // Mode 1 is asked for by itself; the answer for 0 stands for the other modes.
    SetFlag(eHiddenInMode1, !state.IsShown(1));
    SetFlag(eHiddenInOtherModes, !state.IsShown(0));
    SetFlag(eNotPickable, !state.IsPickable());
}

void vDirectNode::_UpdateGeometryIds(const RurSGGeometryFeature* feature) {
    if (feature == nullptr) {
        return;
    }
    // No ids means no property, rather than one with an empty list.
    if (feature->m_Ids.empty()) {
        m_Properties.Remove<vDirectGeometryIds>();
    } else if (auto* const ids = m_Properties.TryGetOrCreate<vDirectGeometryIds>()) {
        ids->m_Ids = feature->m_Ids;
    } else {
        Check_Pointer_Failed__("pfMat");
    }
    SetFlag(eGeometryFlag, (feature->m_State & RurSGGeometryFeature::eGeometryFlag) == 0);
    // The bounds are pending as well, since new geometry may have another extent even if the
    // matrix stays.
    SetFlag(eContentDirty | eBoundsPending, true);
}

// Tries three sources in turn: the sphere of the node's own instance, the sphere of the whole
// drawable and, if that is empty, one around the box of its instances. Returns false without a
// drawable or if it can't give a sphere.
bool vDirectNode::FindBoundingSphere(KelRep& rep, Kel3DBoundingSphere& sphere) const {
    const KelReference<vIDrawable> drawable = RetrieveDrawableExtension(rep);
    if (!drawable) {
        return false;
    }
    uint32_t count = 0;
    const Kel4x4Matrix* matrices = nullptr;
    const Kel3DBoundingSphere* spheres = nullptr;
    KelBoxProvider* boxProvider = nullptr;
    const bool hasInstances = SUCCEEDED(drawable->GetInstances(&rep, count, matrices, spheres, boxProvider));
    // A negative index means that the node isn't a single instance. The sign is tested before the
    // cast, which would turn -1 into a huge number.
    if (hasInstances && spheres != nullptr && m_InstanceIndex >= 0 &&
        static_cast<uint32_t>(m_InstanceIndex) < count) {
        sphere = spheres[m_InstanceIndex];
        return true;
    }
    if (FAILED(drawable->GetBoundingSphere(&rep, sphere))) {
        return false;
    }
    if (sphere.IsEmpty() && hasInstances && boxProvider != nullptr) {
        KelAABox box;
        boxProvider->GetBox(box);
        sphere = GetSphereAround(box);
    }
    return true;
}

// Writes the centre to the first three elements and the radius to the fourth. Without a sphere it
// returns false before writing anything, which lets Update pass m_BoundingSphere directly.
bool vDirectNode::_ComputeBoundingSphere(KelRep& rep, float sphere[4], bool& isFixedSize) const {
    Kel3DBoundingSphere bounds;
    if (!FindBoundingSphere(rep, bounds)) {
        return false;
    }
    // Only GetSphereRadius can change this, so unbounded and empty spheres never count as fixed in
    // size.
    isFixedSize = false;
    if (bounds.IsInfinite() || bounds.IsContain()) {
        // An unbounded sphere gets the largest float as its radius, an empty or invalid one gets
        // 0.
        sphere[3] = ONK::vTConstants<float>::kMax;
    } else if (bounds.IsEmpty() || bounds.IsInvalid()) {
        sphere[3] = 0;
    } else {
        sphere[3] = GetSphereRadius(bounds, isFixedSize);
    }
    const KelMathPoint& center = bounds.GetCenter();
    sphere[0] = static_cast<float>(center.x);
    sphere[1] = static_cast<float>(center.y);
    sphere[2] = static_cast<float>(center.z);
    return true;
}
