/*
 * Cuts what is drawn by planes, sections, volumes, spheres and curves, limits it to scissor
 * polygons or rectangles, and uploads primitives that the GPU computes. Clipping comes in pairs of
 * begin and end: m_Clip decides whether a filter takes effect, and only then are a shader flag set
 * and tracker states pushed, which the matching end pops. Scissor polygons go through the stencil
 * instead: they are marked there with 1, and later drawing is tested against that value until
 * EndDrawScissor. A change of shader flags is followed by marking the material dirty, as the flags
 * take part in its choice.
 */
#include <Arbor/KelClippingFilters.h>
#include <Arbor/RurPrimitive.h>
#include <Arbor/TesselationOpt.h>
#include <Kiln/vPushContext.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <optional>

#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "streams/vGPGPUGeometry.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Tracker = vVolStateTracker;

}  // namespace

vVolClipState::Scene vVolRender::_GetClipScene() const {
    // Without a tracker there is neither render data nor a camera; the camera also needs a
    // non-empty list in the push context. The model-view stack must not be empty.
    vNEViewpointRenderData* const data = m_Tracker ? _GetRenderData() : nullptr;
    return {
        .m_Data = data,
        .m_Pass = _GetPass(),
        .m_Camera = data && !m_PushContext->m_Cameras.empty() ? m_PushContext->m_Cameras.front() : nullptr,
        .m_ModelView = m_ModelViewMatrixStack.back().m_Matrix,
        .m_ModelViewHandle = m_ModelViewMatrix,
        .m_ViewportWidth = static_cast<uint32_t>(m_State.m_ViewportWidth),
        .m_ViewportHeight = static_cast<uint32_t>(m_State.m_ViewportHeight)};
}

void vVolRender::_BeginClipping(uint32_t flag, int32_t mask) {
    _SetShaderFlag(flag, true);
    MarkMaterialDirty();
    // Pushed before the cull mode changes, so that the pop in _EndClipping brings the former mode
    // back. Both have to get the same mask.
    m_Tracker->PushState(mask);
    if (flag != eVolClipPlanes) {  // of what these cut open the device itself shows the inside
        m_Tracker->SetCullMode(0);
    }
}

// isStillClipped keeps the shader flag on when an outer filter of the same kind remains in force
// after the inner one ends.
void vVolRender::_EndClipping(uint32_t flag, bool isStillClipped, int32_t mask) {
    _SetShaderFlag(flag, isStillClipped);
    MarkMaterialDirty();
    m_Tracker->PopState(mask);
}

void vVolRender::DrawClippingPlanes(const KelClippingPlaneBlock* block) {
    // Edges and all that lies on surfaces are cut a little later than these.
    constexpr uint32_t kFirstShiftedType = 9;
    std::optional<float> shift;
    if (m_State.m_ElementType >= kFirstShiftedType) {
        // An m_ClippingShift of 1 gives 0, and 3 gives 0.01. For lower element types the optional
        // stays empty.
        shift = 0.005f * (m_State.m_ClippingShift - 1);
    }
    const bool clips = m_Clip.BeginPlanes(block, _GetClipScene(), shift);
    if (!block) {
        return;
    }
    _SetShaderFlag(eVolClipPlanes, true);
    MarkMaterialDirty();
    if (clips) {
        // Only the planes that BeginPlanes has taken count, so this has to come after it. Bit 0 of
        // an entry asks for the cap.
        const bool isCapped =
            std::any_of(block->m_Capping.begin(), block->m_Capping.begin() + m_Clip.GetPlaneCount(),
                        [](uint32_t bits) { return (bits & 1) != 0; });
        if (isCapped) {
            _SetShaderFlag(eVolCapping, true);
        }
        _BeginClipping(eVolClipPlanes);
        if (isCapped && (m_DrawListMask & (eVolDrawHighlight | eVolDrawPreHighlight))) {
            // Its material has no caps: this tells that it is of a solid, also of glass.
            m_Tracker->SetCullMode(2);
            // Lies in the pass, out of reach of the tracker's pop, so EndDrawClippingPlanes clears
            // it by hand.
            _GetPass()->m_Mark.m_IsCapped = true;
        }
    }
}

void vVolRender::EndDrawClippingPlanes(const KelClippingPlaneBlock*) {
    if (!m_Clip.IsInPlanes()) {
        return;
    }
    // The plane flag was set even for a block that clips nothing, so it is cleared before
    // EndPlanes tells whether states were pushed.
    _SetShaderFlag(eVolClipPlanes | eVolCapping, false);
    _GetPass()->m_Mark.m_IsCapped = false;
    MarkMaterialDirty();
    // Popping without a push would take away the states of an enclosing scope.
    if (m_Clip.EndPlanes()) {
        _EndClipping(eVolClipPlanes);
    }
}

void vVolRender::DrawClippingSections(l_KelRurClippingSectionsFilter* filter) {
    // States are pushed only when the filter takes effect, and EndSections has to answer the same,
    // or pushes and pops fall out of step. Volumes, spheres and curves follow this rule too.
    if (m_Clip.BeginSections(filter, _GetClipScene())) {
        _BeginClipping(eVolSections);
    }
}

void vVolRender::EndDrawClippingSections(l_KelRurClippingSectionsFilter*) {
    if (m_Clip.EndSections()) {
        _EndClipping(eVolSections);
    }
}

void vVolRender::DrawClippingVolumes(l_KelRurClippingVolumesFilter* filter) {
    if (m_Clip.BeginVolumes(filter, _GetClipScene())) {
        _BeginClipping(eVolVolumes);
    }
}

void vVolRender::EndDrawClippingVolumes(l_KelRurClippingVolumesFilter*) {
    if (m_Clip.EndVolumes()) {
        _EndClipping(eVolVolumes);
    }
}

void vVolRender::DrawClippingSpheres(l_KelRurClippingSphereFilter* filter) {
    if (m_Clip.BeginSpheres(filter, _GetClipScene())) {
        _BeginClipping(eVolClipSpheres);
    }
}

void vVolRender::EndDrawClippingSpheres(l_KelRurClippingSphereFilter*) {
    if (m_Clip.EndSpheres()) {
        // Asked after EndSpheres, so it counts what outer filters left: with 2 spheres remaining
        // the flag stays on, with 0 it goes off.
        _EndClipping(eVolClipSpheres, m_Clip.GetSphereCount() > 0);
    }
}

void vVolRender::DrawCurveClipping(l_KelRurCurveClippingFilter* filter) {
    if (m_Clip.BeginCurves(filter, _GetClipScene())) {
        _BeginClipping(eVolCurveClipping, Tracker::eAllStates);
    }
}

void vVolRender::EndDrawCurveClipping() {
    if (m_Clip.EndCurves()) {
        _EndClipping(eVolCurveClipping, m_Clip.GetCurves() != 0, Tracker::eAllStates);
    }
}

// --- Scissors ---

void vVolRender::DrawScissor(const KelScissorBlock* block, const KelGraphicAttributeSet*) {
    if (!block || !m_Tracker || !m_MaterialPool || !_GetPass()) {
        return;
    }
    // The sequence number is part of the sort key, and advancing it sets the scissor's packets
    // apart from earlier ones.
    _AdvanceVIDSequence();
    // A negative m_PolygonCount drops only the outline; the fill takes its number from
    // GetPolygonCount.
    if (block->m_PolygonCount >= 0) {
        _OutlineScissor(*block);
    }
    const bool isHighlight = (m_DrawListMask & (eVolDrawHighlight | eVolDrawPreHighlight)) != 0;
    if (!(isHighlight && (m_DrawListMask & eVolDrawHighlightSecondVariant))) {
        _FillScissor(*block);
    }
    // What follows is drawn where the polygons left their mark.
    constexpr vDepthStencilState::Face kInside = {.m_Comparison = vComparison::Equal};
    m_Tracker->SetStencilEnable(true);
    m_Tracker->SetFrontStencilOps(kInside);
    m_Tracker->SetBackStencilOps(kInside);
    m_Tracker->SetStencilMask(255);
    // The value that _FillScissor writes into the stencil.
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
            // The modulo closes the outline: a triangle emits vertices 0, 1, 2, 0, hence the count
            // + 1 in the key.
            for (int32_t v = 0; v <= count; ++v) {
                const float* const xy = vertex + 2 * (v % count);
                cursor.SetPosition(xy[0], xy[1], m_2DDepth);
                cursor.Next();
            }
        }
        // Advances even if no draw could be opened, or the next polygon would start at the wrong
        // vertex.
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
    // Strips and fans are unrolled behind the plain triangles, so that one triangle list draws
    // them all. A run of 5 vertices stands for 3 triangles, or 9 indices.
    std::vector<uint32_t> indices = polygons.m_Triangles;
    const auto append = [&](const std::vector<uint32_t>& source, const std::vector<uint32_t>& lengths,
                            auto triangulate) {
        const uint32_t* run = source.data();
        for (const uint32_t length : lengths) {
            const size_t place = indices.size();
            // Resizing may move the storage, so the write position is kept as an offset and turned
            // into a pointer only afterwards.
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

    // Takes the marking states back on return, before DrawScissor sets the test for what follows.
    const vVolStateGuard states(*m_Tracker);
    constexpr vDepthStencilState::Face kMark = {.m_Fail = vStencilOperation::Replace,
                                                .m_DepthFail = vStencilOperation::Replace,
                                                .m_Pass = vStencilOperation::Replace,
                                                .m_Comparison = vComparison::Always,
                                                .m_Rest = vDepthStencilState::Face::kUsualRest};
    // With Replace on each outcome and a comparison that always holds, each covered pixel gets 1
    // whatever its depth. Colour and depth stay untouched, as their writes are switched off below.
    m_Tracker->SetStencilReplace(1);
    m_Tracker->SetFrontStencilOps(kMark);
    m_Tracker->SetBackStencilOps(kMark);
    m_Tracker->SetWriteMask(0);
    m_Tracker->SetBlendEnable(false);
    m_Tracker->SetDepthWrite(false);
    m_Tracker->SetCullMode(0);
    vVolVertexCursor cursor;
    // Counts indices, not vertices, because the loop writes one vertex for each index: a quad of 4
    // corners takes 6.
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
    // Packets are sorted by key and not by order of calls, so the marks need another sequence
    // number than the clear. It advances even when there was nothing to clear with.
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
    if (m_Tracker && m_Support) {
        _SetScissor(x, y, width, height);
    }
}

void vVolRender::_SetScissor(double x, double y, double width, double height) {
    const KelViewportRectangle area = _GetVisibleArea();
    // Keeps the divisions below from meeting a width or height of 0; the scissor then stays as it
    // was.
    if (!(area.m_Width > 0 && area.m_Height > 0)) {
        return;
    }
    const bool isTile = m_State.m_TiledMode == 1;
    const double left = x - area.m_X;
    // The area's m_Y counts from the bottom, y from the top. With a picture height of 1000 and an
    // area at 100 that is 600 high, its top edge lies at 300, so a y of 450 gives 150, or 0.25 of
    // the area. Tiles bring their own offset instead.
    const double top = y - (isTile ? m_State.m_TileYOffset : _GetPictureHeight() - area.m_Y - area.m_Height);
    m_Tracker->SetScissor(static_cast<float>(left / area.m_Width), static_cast<float>(top / area.m_Height),
                          static_cast<float>((left + width) / area.m_Width),
                          static_cast<float>((top + height) / area.m_Height));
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
    // On failure neither the unbinding nor the compute task follows.
    if (!SetGPGPUBuffers(primitive)) {
        return;
    }
    UnbindBufferObject();
    if ((primitive.m_Flags & RurGPGPUPrimitive::eCompute) && m_PushContext) {
        // The request may run when the host has dropped the primitive.
        m_PushContext->m_ComputeTasks.emplace_back(vGPGPUPrimitiveComputeTask(&primitive).Clone());
    }
}
