#include "render/vVolRender.h"

void vVolRender::Draw3DIndexedLine(Kel3DIndexedLineGP&) {}
void vVolRender::Draw3DPlanarFace(Kel3DPlanarFaceGP&) {}
KelVizVertexBuffer* vVolRender::SetCurrentVertexBuffer(KelVizVertexBuffer*) {
    return nullptr;
}
void vVolRender::DrawKelViz3DFace(KelViz3DFace*) {}
void vVolRender::DrawKelViz3DEdge(KelViz3DEdge*) {}
void vVolRender::DrawKelViz3DLine(KelViz3DLine*) {}
void vVolRender::DrawKelViz3DMarker(KelViz3DMarker*) {}
void vVolRender::DrawKelVizIndexed3DMarker(KelVizIndexed3DMarker*) {}
void vVolRender::_DrawSurface(const KelTessellatedSurface&) {}
void vVolRender::_CopyVertexBufferToCursor(const KelVizVertexBuffer&, vVolVertexCursor&, const float*) {}
void vVolRender::_EmitFaceIndices(vVolVertexCursor&, const vVolFaceBlock&) {}
void vVolRender::_EmitEdgeIndices(vVolVertexCursor&, const KelViz3DEdge&) {}
bool vVolRender::SetVertexColorsFromPrimitive(RurPrimitive*) {
    return {};
}
