#include "render/vVolRender.h"

void vVolRender::Draw3DEdge(Kel3DEdgeGP&) {}
void vVolRender::Draw3DBufferedEdge(Kel3DEdgeGP&) {}
void vVolRender::Draw3DEdges(Kel3DEdgeGP**, int, int) {}
void vVolRender::Draw3DFace(Kel3DFaceGP&) {}
void vVolRender::Draw3DBufferedFace(Kel3DFaceGP&, int) {}
void vVolRender::Draw3DBufferedIndexedLine(Kel3DIndexedLineGPVBO&) {}
void vVolRender::_SetPerDrawValues() {}
