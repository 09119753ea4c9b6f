/*
 * Keeps track of the clipping filters in force while a scene is walked and turns them into numbers
 * and bindings for drawing. Each kind has a Begin and an End that must be paired, even when Begin
 * returns false, because Begin records its context before it checks whether it can clip. Planes,
 * spheres and curves are entered into the view's m_ClipAndProbes and remembered by index; sections
 * and volumes are looked up as layers of clip maps, or volumes are handed to a cache. BindMaps and
 * BindVolume pass the result to a material.
 */
#include "render/vVolClipState.h"

#include <Abacus/KelMathTypes.h>
#include <Arbor/KelClippingFilters.h>
#include <Kiln/vCamera.h>
#include <Kiln/vDisplayList.h>
#include <Kiln/vFilterService.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vRenderMatrix.h>

#include <algorithm>
#include <array>

#include "environment/vNEClipMapLayers.h"
#include "environment/vNEClippingVolumeCache.h"
#include "materials/vNEMaterialParameters.h"
#include "render/vVolClipMapKey.h"
#include "vNEMath.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using VolumesFilter = l_KelRurClippingVolumesFilter;

// Bounds the planes of a block and the spheres of all nested filters together.
constexpr uint32_t kMaxShapes = std::tuple_size_v<vVolClipIndices>;

// Packs the slice into the low 16 bits and the layer above it: slice 3 of layer 2 gives 0x20003. A
// slice of 65536 or more would run into the layer. Off is -1.
int32_t MakeMapValue(bool isOn, uint32_t slice, int32_t layer) {
    return isOn ? static_cast<int32_t>(slice | static_cast<uint32_t>(layer) << 16) : -1;
}

// The layer that holds the filter as it stands in the scene.
int32_t FindLayer(const vNEClipMapLayers& layers, const void* filter, const vVolClipState::Scene& scene,
                  uint32_t& slice) {
    // Placement is part of the key, so one filter at two places means two entries. The pass is
    // dereferenced here; callers check it first and take a negative layer as not found.
    const vVolClipMapKey key(*scene.m_Pass, scene.m_ModelView, filter);
    return layers.Find(key.m_Matrix, key.m_Filter, scene.m_ViewportWidth, scene.m_ViewportHeight, slice);
}

// The sign is tested before the cast, which would turn -1 into a huge layer number.
bool IsArray(const vNEClipMapLayers* layers, int32_t layer) {
    return layers && layer >= 0 && layers->IsLayerReady(static_cast<uint32_t>(layer));
}

}  // namespace

// --- Planes ---

bool vVolClipState::BeginPlanes(const KelClippingPlaneBlock* block, const Scene& scene,
                                std::optional<float> shift) {
    // Pushed ahead of the early returns, so that the matching EndPlanes finds an entry and can
    // tell whether this call clipped.
    m_PlaneContexts.push_back(block && scene.m_Data);
    if (!block) {
        return false;
    }
    // A negative count becomes 0, and planes beyond kMaxShapes are ignored.
    m_PlaneCount = static_cast<uint32_t>(
        std::clamp<int32_t>(static_cast<int32_t>(block->m_Count), 0, static_cast<int32_t>(kMaxShapes)));
    // Clears only the slots behind the block's planes. Those in front keep their indices, which
    // _PlacePlane may use again.
    std::fill(m_Planes.begin() + m_PlaneCount, m_Planes.end(), -1);
    if (!scene.m_Data) {
        return false;
    }
    // The indices stand for planes placed with the former matrix, so another handle makes all of
    // them void.
    if (m_PlaneMatrix != scene.m_ModelViewHandle) {
        m_PlaneMatrix = scene.m_ModelViewHandle;
        m_Planes.fill(-1);
    }
    for (size_t i = 0; i < m_PlaneCount; ++i) {
        _PlacePlane(*block, i, scene, shift);
    }
    return true;
}

void vVolClipState::_PlacePlane(const KelClippingPlaneBlock& block, size_t index, const Scene& scene,
                                std::optional<float> shift) {
    // The lowest bit tells shifted planes from unshifted ones: block key 5 gives 10 without a
    // shift and 11 with one. Doubling is done unsigned, where a large key wraps instead of
    // overflowing.
    const auto key = static_cast<int32_t>(2 * static_cast<uint32_t>(block.m_Keys[index]) + shift.has_value());
    if (m_Planes[index] >= 0 && m_PlaneKeys[index] == key) {
        return;
    }
    m_PlaneKeys[index] = key;

    const std::array<float, 3>& normal = block.m_Normals[index];
    std::array<float, 3> point = block.m_Points[index];
    // The point moves against the normal, whose length is taken out first so that the shift is a
    // plain distance. With normal (0, 0, 2), a point at z 5 and shift 1, the point moves to z 4
    // and the plane below becomes (0, 0, 2, -8).
    if (shift) {
        std::array<float, 3> direction = normal;
        NormalizeVector3f(direction.data());
        for (size_t i = 0; i < 3; ++i) {
            point[i] -= *shift * direction[i];
        }
    }
    const std::array<double, 4> plane = {
        normal[0], normal[1], normal[2],
        -(double{normal[0]} * point[0] + double{normal[1]} * point[1] + double{normal[2]} * point[2])};
    vMatrix toWorld;
    // Planes go with the inverse transpose. The model-view matrix itself would tilt them under
    // uneven scaling.
    vRenderMatrix::GetInverseTranspose(scene.m_ModelViewHandle, toWorld.Data());
    float placed[4];
    for (int i = 0; i < 4; ++i) {
        placed[i] = static_cast<float>(toWorld[i] * plane[0] + toWorld[4 + i] * plane[1] +
                                       toWorld[8 + i] * plane[2] + toWorld[12 + i] * plane[3]);
    }
    m_Planes[index] = static_cast<int32_t>(scene.m_Data->m_ClipAndProbes.FindOrAddPlane(0, placed));
}

bool vVolClipState::EndPlanes() {
    if (m_PlaneContexts.empty()) {
        return false;
    }
    // Only the flag is popped. The plane indices stay, so that a Begin with the same matrix and
    // keys needn't place them again.
    const bool clips = m_PlaneContexts.back();
    m_PlaneContexts.pop_back();
    return clips;
}

// A point is cut if it lies on the negative side of at least one plane; one exactly on a plane
// isn't. For the plane (0, 0, 1, -5), z 4 is cut and z 5 is not. The point has to be in the space
// of the placed planes, and the counted slots must hold valid indices.
bool vVolClipState::IsCutByPlanes(const KelMathPoint& point, const vNEViewpointRenderData& data) const {
    return std::any_of(m_Planes.begin(), m_Planes.begin() + m_PlaneCount, [&](int32_t id) {
        const auto& plane = data.m_ClipAndProbes.GetPlane(static_cast<uint32_t>(id));
        return plane.x * point.x + plane.y * point.y + plane.z * point.z < -plane.w;
    });
}

// --- Sections ---

bool vVolClipState::BeginSections(const l_KelRurClippingSectionsFilter* filter, const Scene& scene) {
    // The depth grows even if nothing is found, to match EndSections. Only the outermost filter is
    // looked up; a nested one returns false and leaves the outer map in force.
    if (++m_SectionDepth > 1 || !filter || !scene.m_Pass || !scene.m_Data ||
        !scene.m_Data->m_SectionProfileLayers) {
        return false;
    }
    m_SectionLayer = FindLayer(*scene.m_Data->m_SectionProfileLayers, filter, scene, m_SectionSlice);
    return m_SectionLayer >= 0;
}

bool vVolClipState::EndSections() {
    // The first test keeps an End without a Begin from taking the depth below 0. From depth 2, the
    // first End returns false, and the second resets the layer and returns true if there was one.
    return m_SectionDepth > 0 && --m_SectionDepth == 0 && std::exchange(m_SectionLayer, -1) >= 0;
}

int32_t vVolClipState::GetSectionMap() const {
    return MakeMapValue(m_SectionLayer >= 0, m_SectionSlice, m_SectionLayer);
}

bool vVolClipState::IsSectionMapArray(const vNEViewpointRenderData& data) const {
    return IsArray(data.m_SectionProfileLayers, m_SectionLayer);
}

// --- Volumes ---

bool vVolClipState::BeginVolumes(const l_KelRurClippingVolumesFilter* filter, const Scene& scene) {
    // A null filter gets an entry as well, since EndVolumes pops one each time.
    Volume& volume = m_Volumes.emplace_back();
    if (!filter) {
        return false;
    }
    volume.m_FilterId = filter->GetID();
    volume.m_Method = filter->GetClippingMethod();
    volume.m_Direction = filter->GetDirectionMode();
    volume.m_IsDebug = filter->IsDebug();
    // Nested filters are recorded but not looked up, so the outermost one stays in force.
    if (m_Volumes.size() > 1 || !scene.m_Pass || !scene.m_Data || !_FindVolume(*filter, volume, scene)) {
        return false;
    }
    m_IsVolumeOn = true;
    return true;
}

bool vVolClipState::_FindVolume(const l_KelRurClippingVolumesFilter& filter, Volume& volume,
                                const Scene& scene) {
    vNEViewpointRenderData& data = *scene.m_Data;
    // The volume counts as on even if no layer is found; the negative layer then keeps BindMaps
    // from binding a map.
    if (volume.m_Method == VolumesFilter::eClipMap && data.m_ClippingVolumeLayers) {
        m_VolumeLayer = FindLayer(*data.m_ClippingVolumeLayers, &filter, scene, m_VolumeSlice);
        return true;
    }
    const bool isTriangleList = volume.m_Method == VolumesFilter::eTriangleList;
    // A clip map filter without map layers ends here too, as do methods that need the cache when
    // there is none.
    if ((!isTriangleList && volume.m_Method != VolumesFilter::eDistanceField) ||
        !data.m_ClippingVolumeCache) {
        return false;
    }
    const KelRurClippingVolumeSource* const source = filter.GetData();
    // Without octree data the volume is still on, but nothing is sent to the cache and no matrix
    // is added.
    if (source && source->m_OctreeDataComputer) {
        const KelRurClipVolOctreeDataComputer& computer = *source->m_OctreeDataComputer;
        const auto update = isTriangleList ? &vNEClippingVolumeCache::UpdateTriangleList
                                           : &vNEClippingVolumeCache::UpdateDistanceField;
        volume.m_UniqueId = computer.GetUniqueIdentifier();
        (data.m_ClippingVolumeCache->*update)(computer, volume.m_FilterId,
                                              vNEClippingVolumeCache::eVolatilePath);
        // BindVolume gives this index to the material, so that the volume is read with the
        // placement it had here.
        volume.m_MatrixIndex =
            static_cast<int32_t>(data.m_ClipAndProbes.m_ClipVolumeMatrices.Add(scene.m_ModelView));
    }
    return true;
}

bool vVolClipState::EndVolumes() {
    if (m_Volumes.empty()) {
        return false;
    }
    m_Volumes.pop_back();
    // True only for the End that closes the outermost filter, and only if its Begin turned the
    // volume on.
    if (!m_Volumes.empty() || !m_IsVolumeOn) {
        return false;
    }
    m_IsVolumeOn = false;
    m_VolumeLayer = -1;
    return true;
}

int32_t vVolClipState::GetVolumeMap() const {
    // A volume that is on without a map layer gives a negative value other than the -1 of off:
    // with slice 0 it is -65536.
    return MakeMapValue(m_IsVolumeOn, m_VolumeSlice, m_VolumeLayer);
}

bool vVolClipState::_IsClippedByVolumeMap() const {
    const Volume* const volume = GetVolume();
    return volume && volume->m_Method == VolumesFilter::eClipMap && m_VolumeLayer >= 0;
}

bool vVolClipState::IsVolumeMapArray(const vNEViewpointRenderData& data) const {
    return _IsClippedByVolumeMap() && IsArray(data.m_ClippingVolumeLayers, m_VolumeLayer);
}

bool vVolClipState::ShowsVolume(const vNEViewpointRenderData& data) const {
    const Volume* const volume = GetVolume();
    return volume && volume->m_IsDebug && data.m_ClippingVolumeCache &&
           (volume->m_Method == VolumesFilter::eTriangleList ||
            volume->m_Method == VolumesFilter::eDistanceField);
}

// --- Spheres ---

bool vVolClipState::BeginSpheres(const l_KelRurClippingSphereFilter* filter, const Scene& scene) {
    const bool clips = filter && scene.m_Pass && scene.m_Data;
    // Remembers how many spheres were in force before, because nested filters add theirs behind
    // the outer ones.
    m_SphereContexts.emplace_back(m_SphereCount, clips);
    if (!clips) {
        return false;
    }
    const vMatrix& placement = scene.m_ModelView;
    // A sphere can't follow uneven scaling, so its radius grows with the longest axis of the
    // placement. Axes of length 1, 2 and 3 turn radius 5 into 15.
    double scale = 0;
    for (int axis = 0; axis < 12; axis += 4) {
        scale = std::max(
            scale, ONK::vTVec3<double>(placement[axis], placement[axis + 1], placement[axis + 2]).Length());
    }
    const int count = filter->GetNumClippingSpheres();
    // The limit includes the spheres of outer filters; those that no longer fit are left out.
    for (int i = 0; i < count && m_SphereCount < kMaxShapes; ++i) {
        double center[3] = {};
        float radius = 0;
        filter->GetClippingSphereInfo(i, center, radius);
        const ONK::vTVec3<double> placed = placement.TransformPoint({center[0], center[1], center[2]});
        const double placedCenter[3] = {placed.x, placed.y, placed.z};
        m_Spheres[m_SphereCount++] = static_cast<int32_t>(
            scene.m_Data->m_ClipAndProbes.FindOrAddSphere(0, placedCenter, scale * radius));
    }
    return true;
}

bool vVolClipState::EndSpheres() {
    if (m_SphereContexts.empty()) {
        return false;
    }
    const auto [count, clips] = m_SphereContexts.back();
    m_SphereContexts.pop_back();
    // Takes back just what the matching Begin added. If an inner filter raised the count from 2 to
    // 5, it returns to 2 and the slots from index 2 on become -1.
    if (clips) {
        m_SphereCount = count;
        std::fill(m_Spheres.begin() + count, m_Spheres.end(), -1);
    }
    return clips;
}

// --- Curves ---

bool vVolClipState::BeginCurves(l_KelRurCurveClippingFilter* filter, const Scene& scene) {
    const bool clips = filter && scene.m_Data;
    m_CurveContexts.emplace_back(m_ActiveCurves, clips);
    if (clips) {
        // A filter met before keeps its slots and isn't computed again. Its bits join those of the
        // outer filters.
        const uint32_t known = _FindCurves(*filter);
        m_ActiveCurves |= known ? known : _AddCurves(*filter, scene);
    }
    return clips;
}

uint32_t vVolClipState::_FindCurves(const l_KelRurCurveClippingFilter& filter) const {
    uint32_t slots = 0;
    for (size_t slot = 0; slot < m_CurveFilters.size(); ++slot) {
        // One bit for each slot: a filter in slots 1 and 2 gives 0b110. The shift needs slots
        // below 32.
        slots |= m_CurveFilters[slot] == &filter ? 1u << slot : 0;
    }
    return slots;
}

uint32_t vVolClipState::_AddCurves(l_KelRurCurveClippingFilter& filter, const Scene& scene) {
    // One curve with fewer than two points turns down the whole filter. The result 0 leaves the
    // active curves unchanged.
    const bool areCurves =
        std::ranges::all_of(filter.m_Curves, [](const auto& curve) { return curve.size() >= 2; });
    if (!scene.m_Camera || !areCurves) {
        return 0;
    }
    vMatrix placement = scene.m_Camera->m_View;
    if (filter.m_UsesModelViewMatrix) {
        vMatrix::MultiplyAB(placement, placement, scene.m_ModelView);
    }
    filter.m_Slots.clear();
    for (const l_KelRurCurveClippingFilter::Curve& curve : filter.m_Curves) {
        // The next free slot is the length of the list, so the filter must be appended in the same
        // step. Once kMaxCurves is reached, the remaining curves are dropped.
        const auto slot = static_cast<uint32_t>(m_CurveFilters.size());
        if (slot == kMaxCurves) {
            break;
        }
        m_CurveFilters.push_back(&filter);
        filter.m_Slots.insert(slot);
        vFilterService::Points points;
        // Each curve is computed alone so that it fills a slot of its own.
        vFilterService::ComputeCurvesForCurveClipping({curve}, placement.Data(), points);
        vFilterService::UpdateCurveClippingBuffer(scene.m_Data->m_ClipAndProbes.m_ClipCurves, slot, points);
    }
    return _FindCurves(filter);
}

bool vVolClipState::EndCurves() {
    if (m_CurveContexts.empty()) {
        return false;
    }
    const auto [active, clips] = m_CurveContexts.back();
    m_CurveContexts.pop_back();
    if (clips) {
        // Puts back the mask from before the matching Begin. The slots stay taken for the next use
        // of the filter.
        m_ActiveCurves = active;
    }
    return clips;
}

// --- Materials ---

void vVolClipState::BindMaps(vMaterial& material, const vNEViewpointRenderData& data) const {
    if (data.m_SectionProfileLayers && m_SectionLayer >= 0) {
        data.m_SectionProfileLayers->BindLayer(&material, static_cast<uint32_t>(m_SectionLayer));
    }
    if (data.m_ClippingVolumeLayers && _IsClippedByVolumeMap()) {
        data.m_ClippingVolumeLayers->BindLayer(&material, static_cast<uint32_t>(m_VolumeLayer));
    }
}

void vVolClipState::BindVolume(vMaterial& material, const vNEViewpointRenderData& data) const {
    const Volume* const volume = GetVolume();
    // Clip maps are bound by BindMaps instead. The matrix index is set only once BindBuffers
    // reports success.
    if (volume && volume->m_Method != VolumesFilter::eClipMap && data.m_ClippingVolumeCache &&
        data.m_ClippingVolumeCache->BindBuffers(material, volume->m_FilterId)) {
        material.SetParameterInt(vNEMaterialParameters::GetClipVolumeMatrixIndexName(),
                                 volume->m_MatrixIndex);
    }
}

uint16_t vVolClipState::ChooseCappingGroup(const vVolColor* color) {
    // Equal plane indices in equal order, with an equal colour if there is one, lead to the same
    // group.
    std::vector<int32_t> parts(m_Planes.begin(), m_Planes.begin() + m_PlaneCount);
    if (color) {
        uint32_t packed = 0;
        for (const float value : *color) {
            // Each value is cut to 8 bits, the first ending up highest: 1, 0.5, 0, 1 become
            // 0xFF7F00FF.
            packed = packed << 8 | static_cast<uint32_t>(std::clamp(value, 0.0f, 1.0f) * 255.0f);
        }
        parts.push_back(static_cast<int32_t>(packed));
    }
    // Groups count from 1. For a known key try_emplace ignores this number and gives the one
    // stored earlier.
    const auto next = static_cast<uint16_t>(m_CappingGroups.size() + 1);
    m_PreviousCappingGroup = m_CappingGroup;
    m_CappingGroup = m_CappingGroups.try_emplace(std::move(parts), next).first->second;
    return m_CappingGroup;
}
