/*
 * Completes the material key that _SetLook has begun, with what the vertices, instances, light
 * probes and clipping shapes of a draw ask for. _FillMaterialKey leads through these parts and
 * leaves clipping to the end, since that reads what was set before. Some results go beyond the
 * key: light probes and clip volumes are passed to the records and caches of the viewpoint, while
 * the build gets the culling planes, a filter and the cap that the node's draws share.
 */
#include <Arbor/KelDrawnSection.h>
#include <Arbor/KelRenderEnums.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>
#include <Arbor/RurRawBuffer.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNEFilter.h>

#include <algorithm>
#include <span>

#include "drawing/vDirectBuild.h"
#include "drawing/vDirectMaterialCache.h"
#include "environment/vNEClippingVolumeCache.h"
#include "environment/vNEIBLRecords.h"
#include "scene/vDirectNode.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNERawBufferUploads.h"

namespace {

using Key = vDirectMaterialKey;

// The lists in the key need one entry more than this, for the -1 that ends a full list.
constexpr uint32_t kMaxPlanes = 6;

// The key isn't built again for a buffer that gets its storage later.
uint32_t GetStorage(RurRawBuffer* buffer) {
    // Only a buffer of index data yields an id. For a null buffer, a failed query or another type
    // the result is 0.
    uint32_t type = 0;
    const bool isUsable =
        buffer != nullptr && SUCCEEDED(buffer->GetType(type)) && type == RurRawBuffer::eIndexData;
    if (!isUsable) {
        return 0;
    }
    CreateRawBufferStorage(*buffer);
    return static_cast<l_RurRawBuffer*>(buffer)->GetStorageID();
}

void SetInstances(const vGfxAttribSGInstance& instances, vDirectDraw& draw) {
    draw.m_Key.m_InstanceBuffer = GetStorage(instances.m_InstanceBuffer);
    draw.m_Key.m_BoneTransformationBuffer = GetStorage(instances.m_BoneTransformationBuffer);
    draw.m_Key.m_BonePositionBuffer = GetStorage(instances.m_BonePositionBuffer);
    draw.m_Key.m_BoneCount = instances.m_BoneCount;
    // An override counts only above 1: with a count of 50, an override of 1 leaves 50 and one of 8
    // gives 8.
    draw.m_InstanceCount =
        instances.m_InstanceCountOverride > 1 ? instances.m_InstanceCountOverride : instances.m_InstanceCount;
    draw.m_DrawValue = instances.m_DrawValue;
    draw.m_DrawValueBuffer = GetStorage(instances.m_DrawValueBuffer);
}

// What the vertices ask of the material.
void SetVertexKind(const vIVertexAssembly& assembly, vDirectDraw& draw) {
    using Flags = vDirectMaterialFlags;
    // Bits 0 to 3 of the vertex flags select these in order, so the order of the entries matters.
    constexpr uint32_t kOfMaterial[] = {Flags::eVertexFlag0, Flags::eVertexFlag1, Flags::eVertexFlag2,
                                        Flags::eVertexFlag3};
    const uint32_t flags = assembly.GetFlags();
    for (uint32_t bit = 0; bit < std::size(kOfMaterial); ++bit) {
        draw.m_MaterialFlags |= HasBit(flags, bit) ? kOfMaterial[bit] : 0;
    }
    // At most one of the three cases applies: bit 4 goes before option 5, and option 5 before
    // option 6, which is told by both kind flags together.
    if (HasBit(flags, 4)) {
        draw.m_MaterialFlags |= Flags::eVertexKind1;
    } else if (assembly.HasShaderOption(5)) {
        draw.m_MaterialFlags |= Flags::eVertexKind2;
    } else if (assembly.HasShaderOption(6)) {
        draw.m_MaterialFlags |= Flags::eVertexKind1 | Flags::eVertexKind2;
    }
    // Moves bits 7 to 11 of the vertex flags to bits 3 to 7 of the key's flags, so 0x80 becomes 8.
    // The lower three bits keep what is already there.
    draw.m_Key.m_Flags |= static_cast<uint8_t>((flags >> 7 & 31) << 3);
    // Tested after the bits have been moved, as they may contain this flag. Without the
    // application, ForceBackFaces finds no material later and leaves the cull mode alone.
    if (draw.m_Key.m_Flags & Key::eReferencePlane) {
        draw.m_Key.m_MaterialApplication = nullptr;
    }
}

// --- Clipping ---

// Calls body for the ids of the shapes that clip draws of the kind.
template <class Shapes, class Body>
void ForEachShape(const Shapes& shapes, vDirectDrawKind kind, bool isUncut, const Body& body) {
    // A full array has no end mark, so the count has to be tested before the id is read.
    for (uint32_t i = 0; i < Shapes::kCount && shapes.m_Ids[i] != Shapes::kEnd; ++i) {
        if (KelDrawnSection{shapes.m_Kinds[i], shapes.m_Flags[i] != 0}.Cuts(kind, isUncut)) {
            body(shapes.m_Ids[i]);
        }
    }
}

// Ends the list behind its last entry.
class ClipIdWriter {
public:
    // The mark is written at once, so that a list to which nothing is added is valid and empty.
    explicit ClipIdWriter(Key::ClipIds& ids) : m_Ids(ids) { m_Ids[0] = -1; }
    bool IsFull() const { return m_Count == kMaxPlanes; }
    uint32_t GetCount() const { return m_Count; }
    // Room for the id and for the mark behind it is a precondition; nothing is checked here.
    void Add(uint32_t id) {
        m_Ids[m_Count++] = static_cast<int32_t>(id);
        m_Ids[m_Count] = -1;
    }

private:
    Key::ClipIds& m_Ids;
    uint32_t m_Count = 0;
};

// The address of the volume data, as an integer, identifies the volume both in the key and in the
// cache. Without a cache or a computer the key is still filled, except for the unique id, and
// nothing is updated.
void SetClipVolume(const vDirectClipVolume& volume, const vNEViewpointRenderData& renderData, Key& key) {
    key.m_ClipVolume = reinterpret_cast<uintptr_t>(volume.m_VolumeData);
    key.m_ClipVolumeMatrixIndex = volume.m_VolumeId;
    key.m_ClipVolumeDistanceMode = volume.m_DistanceMode;
    key.m_ClipVolumeValue = static_cast<int8_t>(volume.m_Value);
    key.m_Flags |= volume.m_Debug ? Key::eClipVolumeDebug : 0;
    vNEClippingVolumeCache* const cache = renderData.m_ClippingVolumeCache;
    if (cache == nullptr || volume.m_Computer == nullptr) {
        return;
    }
    const KelRurClipVolOctreeDataComputer& computer = *volume.m_Computer;
    key.m_ClipVolumeUniqueId = computer.GetUniqueIdentifier();
    // The computer supplies either a distance field or a list of triangles, and the cache has a
    // separate update for each.
    if (computer.IsSignedDistances()) {
        cache->UpdateDistanceField(computer, key.m_ClipVolume, vNEClippingVolumeCache::eDirectPath);
    } else {
        cache->UpdateTriangleList(computer, key.m_ClipVolume, vNEClippingVolumeCache::eDirectPath);
    }
}

}  // namespace

void vDirectNode::_FillMaterialKey(vDirectNodeBuild& build, vDirectDraw& draw) {
    Key& key = draw.m_Key;
    const vDrawDescription& description = draw.m_Description;
    key.m_Topology = description.m_Topology;
    key.m_Kind = draw.m_Kind;
    // Only the key is changed to Point. The draw keeps its kind, by which clipping and the filter
    // group are chosen, so the points are cut along with what they belong to.
    if (description.m_Topology == vDrawDescription::ePoints) {
        key.m_Kind = vDirectDrawKind::Point;  // whatever the points belong to
        key.m_MarkerType = eKelSymbolDefault;
        if (draw.m_PointAttribute != nullptr) {
            key.m_MarkerType = draw.m_PointAttribute->m_MarkerType;
            key.m_PointSize = draw.m_PointAttribute->m_PointSize;
        }
    }
    if (draw.m_InstanceAttribute != nullptr) {
        SetInstances(*draw.m_InstanceAttribute, draw);
    }
    // If the assembly is lacking, the vertices add nothing to the key, and _AddDraw drops the draw
    // later.
    if (const vIVertexAssembly* const assembly =
            build.m_DrawInformation->GetVertexAssembly(description.m_VertexAssembly)) {
        SetVertexKind(*assembly, draw);
    }

    _SetLightProbes(build, key);
    if (const auto* const lightMap = m_Properties.Get<vDirectLightMap>()) {
        key.m_LightMap = lightMap->m_Texture.Get();
        key.m_Flags |= lightMap->m_Flag ? Key::eLightMapFlag : 0;
    }
    if (const auto* const matrix = m_Properties.Get<vDirectTextureMatrix>()) {
        key.m_TextureMatrix = matrix->m_Matrix.Data();
    }
    if (const auto* const overrides = m_Properties.Get<vDirectRenderOverrides>()) {
        key.m_LightChannels = overrides->m_LightChannels;
    }
    const KelRurColorf& profile = build.m_Appearance.m_GPUSectionProfileColor;
    key.m_SectionProfileColor = {profile.m_Red, profile.m_Green, profile.m_Blue};
    // Either the draw or the node can forbid picking, but this is recorded only for a node with a
    // nonzero occurrence id.
    key.m_NoPick =
        m_UniqueOccurrenceId != 0 && ((draw.m_Attributes.m_Attributes | build.m_NodeAttributes.m_Attributes) &
                                      vGfxAttrib::eNotPickable) != 0;
    key.m_RenderingStyle = m_RenderingStyle;
    // Has to come last: the capping at its end looks at the topology set above.
    _SetClipping(build, draw);
}

// Does nothing if the node has no probe or the viewpoint has no records. Otherwise the node's slot
// serves as the index for the local probe and for the correction alike.
void vDirectNode::_SetLightProbes(const vDirectNodeBuild& build, vDirectMaterialKey& key) const {
    const auto* const probe = m_Properties.Get<vDirectIBL>();
    vNEIBLRecords* const records = build.m_RenderData.m_AmbianceProbes;
    if (probe == nullptr || records == nullptr) {
        return;
    }
    const auto slot = static_cast<int32_t>(probe->m_Slot);
    // One texture is enough: it then stands in for the other, so the record gets two in either
    // case.
    if (probe->m_FirstTexture || probe->m_SecondTexture) {
        const auto& first = probe->m_FirstTexture;
        const auto& second = probe->m_SecondTexture;
        records->SetLocal(probe->m_Slot,
                          {first ? first : second, second ? second : first, probe->m_LocalTransform,
                           probe->m_Origin, probe->m_Factors[0], probe->m_Factors[1]});
        // Set before the correction is stored, because that record takes this index along.
        key.m_IBLLocalIndex = slot;
        key.m_IBLLocalTransformed = !probe->m_LocalTransform.IsNearIdentity();
    }
    // Without textures of its own the node corrects the environment.
    records->SetCorrection(probe->m_Slot, {probe->m_Correction, probe->m_CorrectionSizes,
                                           probe->m_CorrectionShapeValue, key.m_IBLLocalIndex});
    // Shape type 0 means no correction, and the key then gets no index for it.
    key.m_IBLCorrection = probe->m_CorrectionShapeType;
    if (key.m_IBLCorrection != 0) {
        key.m_IBLCorrectionIndex = slot;
    }
}

// Gathers the shapes that cut this kind of draw, planes first, and then decides on the cap. A draw
// of a kind that a shape doesn't cut goes without that shape in its key.
void vDirectNode::_SetClipping(vDirectNodeBuild& build, vDirectDraw& draw) {
    const vNEAppearance& appearance = build.m_Appearance;
    const vDirectDrawKind kind = draw.m_Kind;
    const bool isUncut = build.m_IsUncut;
    Key& key = draw.m_Key;

    // Planes: those of the viewpoint, then the node's
    ClipIdWriter planes(key.m_ClipPlanes);
    bool areCapped = false;
    const auto section = KelDrawnSection::OfSupport(appearance.m_ClippingPlaneMode);
    if (section.Cuts(kind, isUncut)) {
        // The viewpoint's planes take their places first. At most six ids may stand before the -1,
        // since this loop doesn't ask whether the list is full.
        for (const int32_t id : appearance.m_ClippingPlaneIds) {
            if (id == -1) {
                break;
            }
            planes.Add(static_cast<uint32_t>(id));
        }
        areCapped = section.m_IsCapped;
    }
    if (const auto* const shapes = m_Properties.Get<vDirectClipPlanes>()) {
        ForEachShape(*shapes, kind, isUncut, [&](uint32_t id) {
            // Planes of the node that find no room are left out: with four from the viewpoint,
            // only two more fit.
            if (!planes.IsFull()) {
                planes.Add(id);
            }
        });
        areCapped = areCapped || shapes->m_Any != 0;
    }
    const std::span cutting(key.m_ClipPlanes.data(), planes.GetCount());
    // A culling plane may hide the whole node, so it has to cut every draw; otherwise draws that
    // it doesn't clip would vanish too. If 4 and 7 are left and this draw is cut by 4 alone, 7
    // goes and doesn't come back for later draws.
    std::erase_if(build.m_CullingPlanes, [&](uint32_t id) {
        return std::ranges::find(cutting, static_cast<int32_t>(id)) == cutting.end();
    });

    bool hasOtherShapes = false;
    if (const auto* const shapes = m_Properties.Get<vDirectClipSpheres>()) {
        ClipIdWriter spheres(key.m_ClipSpheres);
        ForEachShape(*shapes, kind, isUncut, [&](uint32_t id) { spheres.Add(id); });
        if (spheres.GetCount() != 0) {
            hasOtherShapes = true;
            // A cut opens the shape and lets its inner sides be seen, so back faces have to be
            // drawn.
            draw.SetCullMode(0);
        }
    }
    if (const auto* const shapes = m_Properties.Get<vDirectClipCurves>()) {
        key.m_CurveClippingIds = 0;
        ForEachShape(*shapes, kind, isUncut, [&](uint32_t id) {
            // The ids are joined as bits: 1 and 4 give 5.
            key.m_CurveClippingIds |= id;
            build.m_FilterMask |= vNEFilter::GetFilter(vNEFilter::EType::CurveClipping).to_ullong();
            hasOtherShapes = true;
        });
    }
    const auto* const volume = m_Properties.Get<vDirectClipVolume>();
    if (volume != nullptr && KelDrawnSection{volume->m_Kinds, volume->m_Flag}.Cuts(kind, isUncut)) {
        SetClipVolume(*volume, build.m_RenderData, key);
        hasOtherShapes = true;
        draw.SetCullMode(0);
    }

    // Cleared before the tests, so that draws without a cap don't differ in their keys by leftover
    // values.
    key.m_CappingColor = {};
    key.m_CappingValue = 0;
    // Caps are made only for solids cut by planes alone; a sphere, curve or volume that cuts the
    // draw rules them out.
    if (planes.GetCount() == 0 || hasOtherShapes || !draw.IsSolid() ||
        key.m_Topology == vDrawDescription::ePoints || !areCapped) {
        return;
    }
    // The whole node has the cap of its first draw.
    if (build.m_CappingValue == 0) {
        for (uint32_t i = 0; i < 4; ++i) {
            // The highest byte comes first: 0xFF800000 gives 1, about 0.5, 0 and 0.
            build.m_CappingColor[i] = static_cast<float>(key.m_Color >> (24 - 8 * i) & 255) / 255;
        }
        build.m_CappingValue =
            2u * _GetCappingIndex(appearance, key.m_ClipPlanes.data(), build.m_Context, key.m_Color) + 1;
    }
    key.m_CappingColor = build.m_CappingColor;
    key.m_CappingValue = build.m_CappingValue;
    draw.m_MaterialFlags |= vDirectMaterialFlags::eCapped;
}

// Draws with the same planes share an index, across nodes too, as the map belongs to the context.
// The color tells them apart only with multicolor capping; otherwise 0 takes its place.
uint16_t vDirectNode::_GetCappingIndex(const vNEAppearance& appearance, const int32_t* planeIds,
                                       vDirectBuildContext& context, uint32_t color) {
    vNEOptionKey key;
    key.m_Id = appearance.m_MultiColorCapping != 0 ? color : 0;
    if (planeIds != nullptr) {
        // The search ends after six entries even if there is no -1 among them.
        key.m_Values.assign(planeIds, std::find(planeIds, planeIds + kMaxPlanes, -1));
    }
    // The first entry gets 1, the second 2. For a key that is already known this number goes
    // unused and the stored one is returned.
    const auto next = static_cast<uint16_t>(context.m_CappingIndices.size() + 1);
    return context.m_CappingIndices.try_emplace(std::move(key), next).first->second;
}
