#pragma once
#include <Arbor/KelMeshRep.h>
#include <Arbor/vExtIDrawable.h>

class vDrawInformation;

// A description of the vertices that the mesh has for a primitive kind: one interleaved buffer of floats.
vIDrawInfoStream::VBDesc KelDescribeMeshVertices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind);

// What a host does to show a mesh: lets the factory, initialised with the rep, make a vertex assembly for
// each primitive kind that the mesh has, adds them to the draw information together with their draws, and
// makes the rep point at the draw information. The data is copied when the renderer needs it. False when the
// factory refuses a buffer; the parts before it are there then.
bool KelDrawMesh(KelMeshRep& rep, vExtIDrawable::VisuBufferFactory& factory, vDrawInformation& drawInfo);
