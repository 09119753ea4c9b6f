#pragma once
#include <Arbor/KelMeshRep.h>
#include <Arbor/vExtIDrawable.h>

class vDrawInformation;

// A description of the vertices that the mesh has for a primitive kind: one interleaved buffer of floats.
vIDrawInfoStream::VBDesc KelDescribeMeshVertices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind);

// What a host does to show a mesh: lets the factory, initialised with the rep, make a vertex assembly for
// each primitive kind that the mesh has, and adds them to the draw information together with their draws. The
// data is copied when the renderer needs it; by then the rep must point at draw information, if only at that
// of KelMeshDrawable. False when the factory refuses a buffer; the parts before it are there then.
bool KelDrawMesh(KelMeshRep& rep, vExtIDrawable::VisuBufferFactory& factory, vDrawInformation& drawInfo);
