#include <Arbor/KelClippingFilters.h>
#include <Arbor/RurPrimitive.h>
#include <Arbor/TesselationOpt.h>
#include <Kiln/vFilterService.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vRenderMatrix.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

#include "environment/vNEClipMapLayers.h"
#include "environment/vNEClippingVolumeCache.h"
#include "render/vVolClipMapKey.h"
#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "streams/vGPGPUGeometry.h"
#include "vNEMath.h"
#include "views/vNEViewpointRenderData.h"

namespace {

using Tracker = vVolStateTracker;

// In this view mode surfaces are drawn into depth alone: nothing is capped.
constexpr int kHiddenSurfaces = 32;

}  // namespace

void vVolRender::_PushClippingState(int32_t mask) {
    MarkMaterialDirty();
    m_Tracker->PushState(mask);
    m_Tracker->SetCullMode(0);
}

void vVolRender::_PopClippingState(int32_t mask) {
    MarkMaterialDirty();
    m_Tracker->PopState(mask);
}

// --- Planes ---

void vVolRender::DrawClippingPlanes(const KelClippingPlaneBlock* block) {
    m_ClipPlaneContexts.push_back(false);
    if (!block || !m_Tracker) {
        return;
    }
    const int32_t count = std::clamp<int32_t>(static_cast<int32_t>(block->m_Count), 0, kMaxClipShapes);
    m_ClipPlaneCount = static_cast<uint32_t>(count);
    MarkMaterialDirty();
    _SetShaderFlag(eVolClipPlanes, true);
    vNEViewpointRenderData* const data = _GetRenderData();
    if (!data) {
        return;
    }
    if (m_ClipPlaneMatrix != m_ModelViewMatrix) {
        m_ClipPlaneMatrix = m_ModelViewMatrix;
        m_ClipPlanes.fill(-1);
    }
    for (uint32_t i = 0; i < m_ClipPlaneCount; ++i) {
        _AddClipPlane(*block, i, *data);
    }
    std::fill(m_ClipPlanes.begin() + count, m_ClipPlanes.end(), -1);
    _PushClippingState(Tracker::eAllButLines);
    m_ClipPlaneContexts.back() = true;
}

void vVolRender::_AddClipPlane(const KelClippingPlaneBlock& block, uint32_t index,
                               vNEViewpointRenderData& data) {
    if ((block.m_Capping[index] & 1) && !ViewMode(kHiddenSurfaces)) {
        m_ShaderFlags |= eVolCapping;
    }
    // Edges and all that lies on surfaces are cut a little later than these.
    constexpr uint32_t kFirstShiftedType = 9;
    const bool isShifted = m_State.m_ElementType >= kFirstShiftedType;
    const auto key = static_cast<int32_t>(2 * static_cast<uint32_t>(block.m_Keys[index]) + isShifted);
    if (m_ClipPlanes[index] >= 0 && m_ClipPlaneKeys[index] == key) {
        return;
    }
    m_ClipPlaneKeys[index] = key;

    const std::array<float, 3>& normal = block.m_Normals[index];
    std::array<float, 3> point = block.m_Points[index];
    if (isShifted) {
        std::array<float, 3> direction = normal;
        NormalizeVector3f(direction.data());
        for (size_t i = 0; i < 3; ++i) {
            point[i] -= 0.005f * (m_State.m_ClippingShift - 1) * direction[i];
        }
    }
    const std::array<double, 4> plane = {
        normal[0], normal[1], normal[2],
        -(double{normal[0]} * point[0] + double{normal[1]} * point[1] + double{normal[2]} * point[2])};
    vMatrix toWorld;
    vRenderMatrix::GetInverseTranspose(m_ModelViewMatrix, toWorld.Data());
    float placed[4];
    for (int i = 0; i < 4; ++i) {
        placed[i] = static_cast<float>(toWorld[i] * plane[0] + toWorld[4 + i] * plane[1] +
                                       toWorld[8 + i] * plane[2] + toWorld[12 + i] * plane[3]);
    }
    m_ClipPlanes[index] = static_cast<int32_t>(data.m_ClipAndProbes.FindOrAddPlane(0, placed));
}

void vVolRender::EndDrawClippingPlanes(const KelClippingPlaneBlock*) {
    if (m_ClipPlaneContexts.empty()) {
        return;
    }
    const bool isPushed = m_ClipPlaneContexts.back();
    m_ClipPlaneContexts.pop_back();
    _SetShaderFlag(eVolClipPlanes, false);
    if (!ViewMode(kHiddenSurfaces)) {
        _SetShaderFlag(eVolCapping, false);
    }
    MarkMaterialDirty();
    if (isPushed) {
        _PopClippingState(Tracker::eAllButLines);
    }
}

// --- Sections. Only the outermost context counts. ---

void vVolRender::DrawClippingSections(l_KelRurClippingSectionsFilter* filter) {
    const vDisplayList* const pass = _GetPass();
    const vNEViewpointRenderData* const data = _GetRenderData();
    if (++m_SectionDepth > 1 || !filter || !m_Tracker || !pass || !data || !data->m_SectionProfileLayers) {
        return;
    }
    const vVolClipMapKey key(*pass, m_ModelViewMatrixStack.back().m_Matrix, filter);
    m_SectionId = data->m_SectionProfileLayers->Find(
        key.m_Matrix, key.m_Filter, static_cast<uint32_t>(m_State.m_ViewportWidth),
        static_cast<uint32_t>(m_State.m_ViewportHeight), m_SectionSlot);
    if (m_SectionId >= 0) {
        _SetShaderFlag(eVolSections, true);
        _PushClippingState(Tracker::eAllButLines);
    }
}

void vVolRender::EndDrawClippingSections(l_KelRurClippingSectionsFilter*) {
    if (m_SectionDepth == 0 || --m_SectionDepth > 0 || m_SectionId < 0) {
        return;
    }
    m_SectionId = -1;
    _SetShaderFlag(eVolSections, false);
    _PopClippingState(Tracker::eAllButLines);
}

// --- Volumes. Only the outermost context counts. ---

void vVolRender::DrawClippingVolumes(l_KelRurClippingVolumesFilter* filter) {
    Volume& volume = m_VolumeStack.emplace_back();
    if (!filter) {
        return;
    }
    volume.m_FilterId = filter->GetID();
    volume.m_Method = filter->GetClippingMethod();
    volume.m_Direction = filter->GetDirectionMode();
    volume.m_IsDebug = filter->IsDebug();
    vNEViewpointRenderData* const data = _GetRenderData();
    if (m_VolumeStack.size() > 1 || !m_Tracker || !_GetPass() || !data ||
        !_FindClipVolume(*filter, volume, *data)) {
        return;
    }
    m_VolumePushed = true;
    _SetShaderFlag(eVolVolumes, true);
    _PushClippingState(Tracker::eAllButLines);
}

bool vVolRender::_FindClipVolume(const l_KelRurClippingVolumesFilter& filter, Volume& volume,
                                 vNEViewpointRenderData& data) {
    using Filter = l_KelRurClippingVolumesFilter;
    const vMatrix& placement = m_ModelViewMatrixStack.back().m_Matrix;
    if (volume.m_Method == Filter::eClipMap && data.m_ClippingVolumeLayers) {
        const vVolClipMapKey key(*_GetPass(), placement, &filter);
        m_VolumeId = data.m_ClippingVolumeLayers->Find(
            key.m_Matrix, key.m_Filter, static_cast<uint32_t>(m_State.m_ViewportWidth),
            static_cast<uint32_t>(m_State.m_ViewportHeight), m_VolumeSlot);
        return true;
    }
    const bool isTriangleList = volume.m_Method == Filter::eTriangleList;
    if ((!isTriangleList && volume.m_Method != Filter::eDistanceField) || !data.m_ClippingVolumeCache) {
        return false;
    }
    const KelRurClippingVolumeSource* const source = filter.GetData();
    if (source && source->m_OctreeDataComputer) {
        const KelRurClipVolOctreeDataComputer& computer = *source->m_OctreeDataComputer;
        const auto update = isTriangleList ? &vNEClippingVolumeCache::UpdateTriangleList
                                           : &vNEClippingVolumeCache::UpdateDistanceField;
        volume.m_UniqueId = computer.GetUniqueIdentifier();
        (data.m_ClippingVolumeCache->*update)(computer, volume.m_FilterId,
                                              vNEClippingVolumeCache::eVolatilePath);
        volume.m_MatrixIndex = static_cast<int32_t>(data.m_ClipAndProbes.m_ClipVolumeMatrices.Add(placement));
    }
    return true;
}

void vVolRender::EndDrawClippingVolumes(l_KelRurClippingVolumesFilter*) {
    if (m_VolumeStack.empty()) {
        return;
    }
    m_VolumeStack.pop_back();
    if (m_VolumeStack.empty() && m_VolumePushed) {
        m_VolumePushed = false;
        m_VolumeId = -1;
        _SetShaderFlag(eVolVolumes, false);
        _PopClippingState(Tracker::eAllButLines);
    }
}

// --- Spheres. Inner ones come on top of the outer ones. ---

void vVolRender::DrawClippingSpheres(l_KelRurClippingSphereFilter* filter) {
    vNEViewpointRenderData* const data = _GetRenderData();
    const bool isComplete = filter && m_Tracker && _GetPass() && data;
    m_ClipSphereContexts.emplace_back(m_ClipSphereCount, isComplete);
    if (!isComplete) {
        return;
    }
    const vMatrix& placement = m_ModelViewMatrixStack.back().m_Matrix;
    double scale = 0;
    for (int axis = 0; axis < 12; axis += 4) {
        scale = std::max(
            scale, ONK::vTVec3<double>(placement[axis], placement[axis + 1], placement[axis + 2]).Length());
    }
    const int count = filter->GetNumClippingSpheres();
    for (int i = 0; i < count && m_ClipSphereCount < kMaxClipShapes; ++i) {
        double center[3] = {};
        float radius = 0;
        filter->GetClippingSphereInfo(i, center, radius);
        const ONK::vTVec3<double> placed = placement.TransformPoint({center[0], center[1], center[2]});
        const double placedCenter[3] = {placed.x, placed.y, placed.z};
        m_ClipSpheres[m_ClipSphereCount++] =
            static_cast<int32_t>(data->m_ClipAndProbes.FindOrAddSphere(0, placedCenter, scale * radius));
    }
    _SetShaderFlag(eVolClipSpheres, true);
    _PushClippingState(Tracker::eAllButLines);
}

void vVolRender::EndDrawClippingSpheres(l_KelRurClippingSphereFilter*) {
    if (m_ClipSphereContexts.empty()) {
        return;
    }
    const auto [count, isPushed] = m_ClipSphereContexts.back();
    m_ClipSphereContexts.pop_back();
    if (!isPushed) {
        return;
    }
    m_ClipSphereCount = count;
    std::fill(m_ClipSpheres.begin() + count, m_ClipSpheres.end(), -1);
    _SetShaderFlag(eVolClipSpheres, count > 0);
    _PopClippingState(Tracker::eAllButLines);
}

// --- Curves. A filter's curves keep their slots as long as the render lives. ---

void vVolRender::DrawCurveClipping(l_KelRurCurveClippingFilter* filter) {
    vNEViewpointRenderData* const data = _GetRenderData();
    const bool isComplete = filter && m_Tracker && m_MaterialPool && data;
    m_CurveContexts.emplace_back(m_ActiveCurves, isComplete);
    if (!isComplete) {
        return;
    }
    _SetShaderFlag(eVolCurveClipping, true);
    _PushClippingState(Tracker::eAllStates);
    const uint32_t known = _FindCurves(*filter);
    m_ActiveCurves |= known ? known : _AddCurves(*filter, *data);
}

uint32_t vVolRender::_FindCurves(const l_KelRurCurveClippingFilter& filter) const {
    uint32_t slots = 0;
    for (size_t slot = 0; slot < m_CurveFilters.size(); ++slot) {
        slots |= m_CurveFilters[slot] == &filter ? 1u << slot : 0;
    }
    return slots;
}

uint32_t vVolRender::_AddCurves(l_KelRurCurveClippingFilter& filter, vNEViewpointRenderData& data) {
    const auto& cameras = m_PushContext->m_Cameras;
    const vCamera* const camera = cameras.empty() ? nullptr : cameras.front();
    const bool areCurves =
        std::ranges::all_of(filter.m_Curves, [](const auto& curve) { return curve.size() >= 2; });
    if (!camera || !areCurves) {
        return 0;
    }
    vMatrix placement = camera->m_View;
    if (filter.m_UsesModelViewMatrix) {
        vMatrix::MultiplyAB(placement, placement, m_ModelViewMatrixStack.back().m_Matrix);
    }
    filter.m_Slots.clear();
    for (const l_KelRurCurveClippingFilter::Curve& curve : filter.m_Curves) {
        const auto slot = static_cast<uint32_t>(m_CurveFilters.size());
        if (slot == kMaxClipCurves) {
            break;
        }
        m_CurveFilters.push_back(&filter);
        filter.m_Slots.insert(slot);
        vFilterService::Points points;
        vFilterService::ComputeCurvesForCurveClipping({curve}, placement.Data(), points);
        vFilterService::UpdateCurveClippingBuffer(data.m_ClipAndProbes.m_ClipCurves, slot, points);
    }
    return _FindCurves(filter);
}

void vVolRender::EndDrawCurveClipping() {
    if (m_CurveContexts.empty()) {
        return;
    }
    const auto [active, isPushed] = m_CurveContexts.back();
    m_CurveContexts.pop_back();
    if (!isPushed) {
        return;
    }
    m_ActiveCurves = active;
    _SetShaderFlag(eVolCurveClipping, active != 0);
    _PopClippingState(Tracker::eAllStates);
}

// --- Scissors ---

void vVolRender::DrawScissor(const KelScissorBlock* block, const KelGraphicAttributeSet*) {
    if (!block || !m_Tracker || !m_MaterialPool || !_GetPass()) {
        return;
    }
    _AdvanceVIDSequence();
    if (block->m_PolygonCount >= 0) {
        _OutlineScissor(*block);
    }
    const bool isHighlight = (m_DrawListMask & (eVolDrawHighlight | eVolDrawPreHighlight)) != 0;
    if (!(isHighlight && (m_DrawListMask & eVolDrawHighlightSecondVariant))) {
        _FillScissor(*block);
    }
    // What follows is drawn where the polygons left their mark.
    constexpr vDepthStencilState::Face kInside = {0, 0, 0, 1, 0, 0, 0};
    m_Tracker->SetStencilEnable(true);
    m_Tracker->SetFrontStencilOps(kInside);
    m_Tracker->SetBackStencilOps(kInside);
    m_Tracker->SetStencilMask(255);
    m_Tracker->SetStencilReference(1);
    _SetShaderFlag(eVolScissorStencil, true);
    MarkMaterialDirty();
}

void vVolRender::_OutlineScissor(const KelScissorBlock& block) {
    SetupMaterial(vVolMaterialKind::Lines, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    const float* vertex = block.GetVertices();
    for (uint32_t i = 0; i < block.GetPolygonCount(); ++i) {
        const int32_t count = block.GetVertexCounts()[i];
        if (count <= 0) {
            continue;
        }
        vVolVertexCursor cursor;
        const vVolBatchKey key = _MakeBatchKey(vVolStateKind::Lines, vGeometryTopology::LineStrip,
                                               static_cast<uint32_t>(count) + 1);
        if (cursor.OpenDraw(vVolVertexLayout::Position, key)) {
            for (int32_t v = 0; v <= count; ++v) {
                const float* const xy = vertex + 2 * (v % count);
                cursor.SetPosition(xy[0], xy[1], m_2DDepth);
                cursor.Next();
            }
        }
        vertex += 2 * count;
    }
}

void vVolRender::_FillScissor(const KelScissorBlock& block) {
    SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Geometry, eVolSetupPlain);
    _ClearStencil();

    KelTesselation polygons;
    if (!TesselationOpt(static_cast<int>(block.GetPolygonCount()), block.GetVertexCounts(),
                        block.GetVertices(), polygons)) {
        return;
    }
    std::vector<uint32_t> indices = polygons.m_Triangles;
    const auto append = [&](const std::vector<uint32_t>& source, const std::vector<uint32_t>& lengths,
                            auto triangulate) {
        const uint32_t* run = source.data();
        for (const uint32_t length : lengths) {
            const size_t place = indices.size();
            indices.resize(place + vVolGetTriangleIndexCount(length));
            triangulate(run, length, indices.data() + place);
            run += length;
        }
    };
    append(polygons.m_Strips, polygons.m_StripLengths,
           [](const uint32_t* run, uint32_t length, uint32_t* out) {
               vVolTriangulateStrip(run, length, {}, out);
           });
    append(polygons.m_Fans, polygons.m_FanLengths, [](const uint32_t* run, uint32_t length, uint32_t* out) {
        vVolTriangulateFan(run, length, {}, out);
    });

    const vVolStateGuard states(*m_Tracker);
    constexpr vDepthStencilState::Face kMark = {2, 2, 2, 7, 255, 0, 0};
    m_Tracker->SetStencilReplace(1);
    m_Tracker->SetFrontStencilOps(kMark);
    m_Tracker->SetBackStencilOps(kMark);
    m_Tracker->SetWriteMask(0);
    m_Tracker->SetBlendEnable(false);
    m_Tracker->SetDepthWrite(false);
    m_Tracker->SetCullMode(0);
    vVolVertexCursor cursor;
    const vVolBatchKey key = _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleList,
                                           static_cast<uint32_t>(indices.size()));
    if (cursor.OpenDraw(vVolVertexLayout::Position, key)) {
        for (const uint32_t index : indices) {
            const std::array<float, 2>& vertex = polygons.m_Vertices[index];
            cursor.SetPosition(vertex[0], vertex[1], m_2DDepth);
            cursor.Next();
        }
    }
    _AdvanceVIDSequence();
}

void vVolRender::_ClearStencil() {
    if (vVolBatcher* const batcher = vVolBatcher::GetInstance(); batcher && m_ClearStencilMaterial) {
        vPacket packet;
        packet.m_Material = m_ClearStencilMaterial;
        packet.m_Matrix = m_ModelViewMatrix;
        packet.m_StateGroup = m_Tracker->GetStateResource(vVolStateKind::Lines)->GetId();
        packet.m_Action = m_ClearStencilAction;
        batcher->m_Sort.Advance();
        const ONK::vUInt128 key = batcher->m_Sort.MakeKey(
            m_VIDSequence, 0, static_cast<uint8_t>(_GetPass()->m_SortOrder), m_ClearStencilMaterial,
            m_ModelViewMatrix, m_CurrentDepth, m_DrawLayer, m_DrawGeomIndex);
        vVolPushPacket(*m_PushContext, key, packet);
    }
    _AdvanceVIDSequence();
}

void vVolRender::EndDrawScissor() {
    if (m_Tracker) {
        m_Tracker->SetStencilEnable(false);
    }
    _AdvanceVIDSequence();
    _SetShaderFlag(eVolScissorStencil, false);
    MarkMaterialDirty();
}

void vVolRender::SetScissor(int x, int y, int width, int height) {
    if (!m_Tracker) {
        return;
    }
    const bool isTile = m_State.m_TiledMode == 1;
    const float left = static_cast<float>(x) - (isTile ? m_State.m_TileXOffset : 0);
    const float top = static_cast<float>(y) - (isTile ? m_State.m_TileYOffset : 0);
    m_Tracker->SetScissor(left, top, left + static_cast<float>(width), top + static_cast<float>(height));
}

void vVolRender::UnsetScissor() {
    if (m_Tracker) {
        m_Tracker->SetScissorEnable(false);
    }
}

// --- Primitives that the GPU computes ---

void vVolRender::UploadGPGPUPrimitive(RurGPGPUPrimitive& primitive) {
    RurVerticesDescription* description = nullptr;
    if (!(primitive.m_Flags & RurGPGPUPrimitive::eBuffersDone) &&
        SUCCEEDED(primitive.GetVerticesDescription(description))) {
        const auto vertices = KelReference<RurVerticesDescription>::Adopt(description);
        if (FAILED(SetRurVerticesDescription(vertices.Get()))) {
            return Check_TRUE_Failed__("SUCCEEDED(err)", "Cannot create VBO");
        }
    }
    if (!SetGPGPUBuffers(primitive)) {
        return;
    }
    UnbindBufferObject();
    if ((primitive.m_Flags & RurGPGPUPrimitive::eCompute) && m_PushContext) {
        // The request may run when the host has dropped the primitive.
        m_PushContext->m_ComputeTasks.emplace_back(vGPGPUPrimitiveComputeTask(&primitive).Clone());
    }
}
