/*
 * Turns the rep of a node into geometry that the culling system can use. BuildGeometry fetches the
 * draw information, _SortDraws walks it by level of detail, and _AddDraw finds a material, a state
 * and a group for each draw. _CreateGeometry then makes the geometry, adds the filters and
 * registers the node. The steps share one vDirectNodeBuild that lives for a single build, and they
 * depend on their order: the culling planes, for one, are known only when the draws have been
 * sorted.
 */
#include <Anvil/vRenderStates.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/KelRurTextureCoordinateSet.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceNode.h>
#include <Arbor/vIDrawable.h>
#include <OndixBase/vNEFilter.h>
#include <OndixMath/vTConstants.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cmath>

#include "culling/vDirectCS.h"
#include "drawing/vDirectBuild.h"
#include "drawing/vDirectMaterialCache.h"
#include "geometry/vNEHostDraws.h"
#include "scene/vDirectMaterialUsers.h"
#include "scene/vDirectMath.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectWorldRecord.h"
#include "streams/vGPGPUGeometry.h"
#include "viewdata/vNEAppearance.h"

namespace {

// Puts the pick flag of the node into the attribute word, and reads the material inheritance as
// two bits, so from 0 to 3. The annotation is passed as a pointer into the node's property, which
// therefore has to stay in place while the features are in use.
KelPartFeatures GetFeatures(const vDirectNode& node) {
    const auto* const annotation = node.m_Properties.Get<vDirectAnnotation>();
    const bool isPickable = !node.HasFlag(vDirectNode::eNotPickable);
    return {.m_Attributes = {isPickable ? node.m_AttributesA : node.m_AttributesA | vGfxAttrib::eNotPickable,
                             node.m_AttributesB},
            .m_Flags = node.m_RenderFlags & vDirectNode::eAttributeFlags,
            .m_RepViewMode = node.m_RepViewMode,
            .m_HasRepViewMode = node.HasFlag(vDirectNode::eHasRepViewMode),
            .m_RenderingStyle = node.m_RenderingStyle,
            .m_Annotation = annotation != nullptr ? &annotation->m_Value : nullptr,
            .m_AnnotationMaterialId = annotation != nullptr ? annotation->m_MaterialId : 0,
            .m_MaterialId = node.m_MaterialId,
            .m_MaterialLayer = node.m_MaterialLayer,
            .m_MaterialInheritance =
                static_cast<int>(node.m_RenderFlags >> vDirectNode::eMaterialInheritShift & 3)};
}

// --- Material of the node ---

KelDecalProjector* FindProjector(const RurMaterialApplication& application) {
    // A projector named by the mapping on UV slot 1 wins over the one of the graphic material. The
    // result is null if there is neither.
    const RurMappingOperatorInfo* const mapping = application.GetMapping(application.GetMappingOnUVSlot(1));
    const KelTCProjector* const named = mapping != nullptr && mapping->m_Name != nullptr
                                            ? application.GetTCProjector(mapping->m_Name)
                                            : nullptr;
    if (named != nullptr && named->m_Projector != nullptr) {
        return named->m_Projector;
    }
    const KelGraphicMaterial* const material = application.GetGraphicMaterial();
    return material != nullptr ? material->GetTextureProjector() : nullptr;
}

// Has the rep compute the texture coordinates that the material asks for.
void SetTextureMapping(const vDirectNode& node, const vDirectNodeBuild& build) {
    const auto* const annotation = node.m_Properties.Get<vDirectAnnotation>();
    const bool isAnnotated = annotation != nullptr && annotation->m_MaterialId != 0;
    // A node with neither an annotation material nor eGeometryFlag leaves the mapping of its rep
    // untouched.
    if (!isAnnotated && !node.HasFlag(vDirectNode::eGeometryFlag)) {
        return;
    }
    KelDecalProjector* projector = nullptr;
    const KelUnicodeString* setName = &KelRurTextureCoordinateSet::s_DefaultTCSet;
    // With an inheritance of 0 no material is looked up, and the rep gets a null projector and the
    // default set.
    const RurMaterialApplication* const application =
        build.m_MaterialInheritance != 0
            ? build.m_Context.m_MaterialSubscriber->GetMaterialApplication(build.m_MaterialId)
            : nullptr;
    if (application != nullptr) {
        projector = FindProjector(*application);
        // The set bound to slot 1 replaces the default one, but only for an application that has a
        // graphic material. The name is pointed to and not copied, so the bindings mustn't change
        // before the call below.
        const auto binding = std::ranges::find(node.m_MaterialBindings, 1u, &RurMaterialBinding::m_Slot);
        if (application->GetGraphicMaterial() != nullptr && binding != node.m_MaterialBindings.end()) {
            setName = &binding->m_SetName;
        }
    }
    build.m_Rep->SetTextureMapping(projector, build.m_MaterialLayer, build.m_MaterialInheritance, *setName);
}

// --- What there is to draw ---

const vDrawInformation* FindDrawInformation(vDirectNode& node, const vDirectNodeBuild& build,
                                            vIDrawable& drawable) {
    KelRep* const rep = build.m_Rep;
    // A negative index is read as instance 0; the cast alone would turn -1 into 4294967295.
    const auto instance = static_cast<uint32_t>(std::max(node.m_InstanceIndex, 0));
    if (drawable.UsesDrawInformation(build.m_ViewMode)) {
        return vImplDrawableUtils::GetRepDrawInformation(rep, instance);
    }
    KelRep* const alternate = KelRurAlternateRepManager::GetAlternateRep(rep);
    const bool isAlternate = alternate != nullptr && build.m_Appearance.m_AlternateRepVisu != 0;
    node.SetFlag(vDirectNode::eAlternateRep, isAlternate);
    if (alternate != nullptr) {
        // This names the rep of the two that is not drawn, the reverse of the choice for
        // ComputeDrawInformation below.
        drawable.SelectAlternateRep(isAlternate ? rep : alternate);
    }
    vDrawInformation* drawInformation = nullptr;
    drawable.ComputeDrawInformation(isAlternate ? alternate : rep, instance, drawInformation);
    return drawInformation;
}

// --- Filters ---

void AddFilter(vDirectNodeBuild& build, vNEFilter::EType type) {
    build.m_FilterMask |= vNEFilter::GetFilter(type).to_ullong();
}

void AddCustomFilters(const vDirectNode& node, vDirectNodeBuild& build) {
    // The last type that fits is 64, hence the + 1. If CustomPass0 were 33, there would be room
    // for 32 filters, and index 31 would give type 64.
    constexpr int32_t kRoom = 64 - static_cast<int32_t>(vNEFilter::EType::CustomPass0) + 1;
    const auto* const custom = node.m_Properties.Get<vDirectCustomPassFilters>();
    if (custom == nullptr) {
        return;
    }
    for (const CustomPassFilter& filter : custom->m_Filters) {
        const int32_t index = build.m_Appearance.GetCustomPassFilterIndex(filter);
        // A filter without a usable index is reported and skipped, and the remaining ones are
        // still added.
        if (index < 0 || index >= kRoom) {
            Check_TRUE_Failed__("index < 32", "Too many custom pass filters");
            continue;
        }
        AddFilter(build,
                  static_cast<vNEFilter::EType>(static_cast<int32_t>(vNEFilter::EType::CustomPass0) + index));
    }
    // Depends on the list and not on the indices, so filters skipped above count as well.
    build.m_HasCustomPasses = !custom->m_Filters.empty();
}

// A node without overrides casts both shadows and reflections, just as it receives both in
// ComputeMaterialFlags.
void AddFilters(const vDirectNode& node, vDirectNodeBuild& build) {
    const auto* const overrides = node.m_Properties.Get<vDirectRenderOverrides>();
    if (overrides == nullptr || overrides->m_Flags & vDirectRenderOverrides::eCastsShadow) {
        AddFilter(build, vNEFilter::EType::ShadowsCaster);
    }
    if (overrides == nullptr || overrides->m_Flags & vDirectRenderOverrides::eCastsReflection) {
        AddFilter(build, vNEFilter::EType::ReflectionsCaster);
    }
    if ((build.m_ViewMode & eKelViewRayTracing) != 0) {
        constexpr uint32_t kPlain = vDirectNode::eNoRenderProps | vDirectNode::eNoMaterial;
        const bool isTraceable = node.m_Occurrence == nullptr || node.m_Occurrence->IsRaytraceable();
        // Both flags of kPlain have to be set for a node to be traced. One that has only
        // eNoMaterial gets the NoRayTracing filter all the same.
        if (!isTraceable || (node.m_RenderFlags & kPlain) != kPlain) {
            AddFilter(build, vNEFilter::EType::NoRayTracing);
        }
    }
    if ((build.m_ViewMode & eKelViewWireframeOnMesh) != 0) {
        AddFilter(build, vNEFilter::EType::Triangles);
    }
    AddCustomFilters(node, build);
}

}  // namespace

void vDirectNode::BuildGeometry(vDirectBuildContext& context, const vNEAppearance& appearance,
                                vNEViewpointRenderData& renderData) {
    // Cleared first and set again only at the end of _CreateGeometry, so each early way out leaves
    // the node marked as not built.
    SetFlag(eBuilt, false);
    KelRep* const rep = GetRep();
    if (HasFlag(eRemoved) || rep == nullptr || m_CullingSystem == nullptr) {
        return;
    }
    {
        // The block around the build destroys it before the arena of the context is reset at the
        // end. Anything the build had taken from the arena would dangle if the reset came first.
        vDirectNodeBuild build({*rep, GetFeatures(*this), appearance.GetPartView()}, context, appearance,
                               renderData);
        // The mapping has to reach the rep before its draw information is fetched, since the
        // texture coordinates depend on it.
        if ((build.m_ViewMode & eKelViewMaterials) != 0) {
            SetTextureMapping(*this, build);
        }
        const KelReference<vIDrawable> drawable = RetrieveDrawableExtension(*rep);
        build.m_DrawInformation = drawable ? FindDrawInformation(*this, build, *drawable) : nullptr;
        if (build.m_DrawInformation != nullptr) {
            const vDirectClipPlanes planes = _GetClipPlanes();
            // Starts with all planes of the node. While the draws are sorted, _SetClipping strikes
            // out each plane that doesn't cut one of them, so the list may go to the culling
            // system only after _SortDraws.
            build.m_CullingPlanes.assign(planes.m_Ids.begin(),
                                         std::ranges::find(planes.m_Ids, vDirectClipPlanes::kEnd));
            _SortDraws(build);
            m_CullingSystem->SetNodeClipPlanes(this, build.m_CullingPlanes);
            // Starts from the bounds of the node as they are, because _UpdateBounds leaves them
            // unchanged for a bag.
            float sphere[4];
            std::copy_n(m_BoundingSphere, 4, sphere);
            _UpdateBounds(*rep, sphere);
            _CreateGeometry(build, *drawable, sphere);
        }
    }
    context.m_Arena.Reset();
}

void vDirectNode::_SortDraws(vDirectNodeBuild& build) {
    const vDrawInformation& info = *build.m_DrawInformation;
    const double* const matrix = m_WorldRecord != nullptr ? m_WorldRecord->m_Matrix : nullptr;
    // Detail values are scaled by the largest stretch of the world matrix: a node stretched by 2
    // turns a value of 50 into a key of 100. Without a world record the scale is 1.
    const double scale = matrix != nullptr ? KelGetLargestStretch(matrix) : 1;
    // Removed up front, so that a node whose draws no longer have detail values doesn't keep the
    // scale of an earlier build. The loop creates it again when a value is used.
    m_Properties.Remove<vDirectDetailScale>();
    if (!build.HasDraws(info)) {
        return;
    }
    uint32_t cursor = 0;
    while (const vDrawLODList* const list =
               vDrawInformation::DrawDesc::NextDraw(info.GetDrawDescPool(), cursor, build.m_ViewMode)) {
        const uint32_t levelCount = std::max(list->GetLODCount(), 1u);
        const bool hasValues = info.m_LODField != 1 && (levelCount > 1 || info.GetLODMode() == 1);
        if (hasValues) {
            build.m_Levels.emplace_back();
        }
        // Each list with values gets a set of keys of its own, so that equal keys of two lists
        // don't shut each other out. Lists without values use index 0.
        const auto levels = static_cast<uint32_t>(hasValues ? build.m_Levels.size() - 1 : 0);
        for (uint32_t level = 0; level < levelCount; ++level) {
            float key = 0;
            // The first level has key 0 unless m_LODField is set; the coarser ones take their
            // value from the list.
            if (hasValues && (level > 0 || info.m_LODField != 0)) {
                m_Properties.GetOrCreate<vDirectDetailScale>().m_Scale = scale;
                key = static_cast<float>(scale) * list->GetLODValue(level);
                key = std::isnan(key) ? 0 : key;  // would break the map
            }
            // With keys 0, 10 and 10 the third level is skipped. _AddDraw enters a key only for a
            // draw it accepts, so a level with nothing to draw doesn't block the next one of the
            // same key. Key 0 is exempt and can occur on several levels.
            if (key > 0 && build.m_Levels[levels].contains(key)) {
                continue;  // never seen beside the finer one
            }
            for (const vDrawDescription& description : list->GetDraws(level)) {
                if (description.m_DrawType != vDrawDescription::eNothing) {
                    _AddDraw(build, description, levels, key);
                }
            }
        }
    }
}

// The order is fixed: the look and the key lead to the material, the material may change the
// states, and the states together with the material pick the group.
void vDirectNode::_AddDraw(vDirectNodeBuild& build, const vDrawDescription& description, uint32_t levels,
                           float lodKey) {
    vDirectDraw draw(build, *build.m_DrawInformation, description);
    _SetLook(build, draw);
    _FillMaterialKey(build, draw);
    vMaterial* const material = build.m_Context.m_Materials->SetupMaterial(
        draw.m_Key, draw.m_MaterialFlags, build.m_Appearance, build.m_RenderData, build.m_ViewMode);
    build.m_Context.m_MaterialUsers->Add(*this, draw.m_Key);
    const auto nextIndex = static_cast<uint32_t>(build.m_MaterialIndices.size());
    // A material seen before keeps its index, so materials A, B, A get 0, 1, 0.
    const uint32_t materialIndex = build.m_MaterialIndices.try_emplace(material, nextIndex).first->second;
    _ApplyEffectStates(draw, material);
    const vDirectDrawKind kind = _ChooseFilterGroup(draw);
    const uint32_t states = vStatesOverride::Create(draw.m_Rasterizer, draw.m_DepthStencil, draw.m_Blend);
    // An empty draw, an unknown topology or a lacking vertex assembly ends here, before any level
    // or group is entered. The material has been set up by then, and the node counts as one of its
    // users.
    if (description.m_Count == 0 || !vNEToGeometryTopology(description.m_Topology) ||
        build.m_DrawInformation->GetVertexAssembly(description.m_VertexAssembly) == nullptr) {
        return;
    }

    build.m_Levels[levels].insert(lodKey);
    vDirectLODEntry& lod = build.m_FilterGroups[{kind, levels}].lods.try_emplace(lodKey).first->second;
    // The size is read before the insertion, so the first group gets index 0. The draws refer to
    // their group by this index.
    const auto groupIndex = static_cast<uint32_t>(lod.m_Groups.size());
    const auto [found, isNew] = lod.m_Groups.try_emplace({materialIndex, states});
    vDirectMaterialGroup& group = found->second;
    if (isNew) {
        // Priority and material flags come from the draw that opens the group; later draws only
        // raise the count.
        group = {material, states, groupIndex, 0, build.m_Priority, draw.m_MaterialFlags};
    }
    ++group.m_DrawCount;
    lod.m_Draws.push_back(
        {group.m_Index, draw.m_InstanceCount, draw.m_DrawValue, draw.m_DrawValueBuffer, description});
}

// Takes the old sphere and replaces it with the one of the rep. For a bag neither the sphere nor
// the culling system is touched.
void vDirectNode::_UpdateBounds(KelRep& rep, float sphere[4]) {
    // A bag has no bounds of its own: those of its children place it.
    if (KelSysDynamicCast<Kel3DBagRep>(&rep) != nullptr) {
        return;
    }
    // The flag goes in with its old value and is stored back after the call, which may change it.
    // It then decides whether the radius is given in millimetres.
    bool isFixedSize = HasFlag(eFixedSize);
    _ComputeBoundingSphere(rep, sphere, isFixedSize);
    SetFlag(eFixedSize, isFixedSize);
    const double exact[4] = {sphere[0], sphere[1], sphere[2], sphere[3]};
    const int mode = vDirectCS::eUseNodeMatrix | (isFixedSize ? vDirectCS::eRadiusInMillimetres : 0);
    m_CullingSystem->UpdateNodeBounds(this, exact, true, static_cast<uint8_t>(mode));
}

void vDirectNode::_CreateGeometry(vDirectNodeBuild& build, vIDrawable& drawable, const float sphere[4]) {
    std::vector<RurGPGPUPrimitive*> computed;
    drawable.CollectGPGPUPrimitives(build.m_Rep, computed);
    ONK::vRefPtr<vGeometry> geometry;
    if (computed.empty()) {
        geometry = vGeometry::CreateInstance();
    } else {
        // Kept apart from the other filters until both masks are joined at the end.
        build.m_GPGPUFilterMask = vNEFilter::GetFilter(vNEFilter::EType::GPGPU).to_ullong();
        const ONK::vRefPtr<vGPGPUGeometry> computedGeometry = vGPGPUGeometry::CreateInstance();
        for (RurGPGPUPrimitive* const primitive : computed) {
            if (const auto held = KelReference<RurGPGPUPrimitive>::Adopt(primitive)) {
                SetGPGPUBuffers(*held);
                computedGeometry->AddPrimitive(held.Get());
            }
        }
        geometry = computedGeometry;
    }

    // The mask may already hold the curve clipping bit that _SetClipping sets, so filters are only
    // ever added to it.
    AddFilters(*this, build);
    // A node that has a z mode filter of its own keeps its flag; the others follow the setting of
    // the view.
    if (!HasFlag(eHasZModeFilter)) {
        SetFlag(eZModeZero, build.m_Appearance.m_AllZBufferElements != 0);
    }
    _BuildPrimitives(build, *geometry);

    std::copy_n(sphere, 4, m_BoundingSphere);
    const uint32_t isoPriority = m_RenderFlags >> eIsoPriorityShift & 3;
    // The top two bits hold the iso priority and the other 30 the decal value: priority 2 with
    // decal index 3 gives 0x8000000C.
    geometry->UpdateGeomIndex(isoPriority << 30 | (build.m_DecalValue & 0x3FFFFFFF), 9);
    // Mask and renderable are set before the culling system hears of the node, so that it doesn't
    // meet the state of the last build.
    m_FilterMask = build.m_FilterMask | build.m_GPGPUFilterMask;
    SetRenderable(geometry.Get());
    m_CullingSystem->UpdateNodeState(this);
    m_CullingSystem->AddNode(this, !computed.empty());
    SetFlag(eTransformPending | eContentDirty, false);
    SetFlag(eBuilt, true);
}
