#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelSupport.h>

#include <span>

// What a view sees at a pixel of its window, whose depth is in z: the one of the parts to which the face
// there belongs, or in a section the part that is cut there. Null when it is none of them. Faces are the
// m_Triangles of meshes; transparent ones, which leave no depth, are found before it, and others through
// those that aren't among the parts. Reps without a mesh, as scans and analyses, or with one whose vertices
// were freed, are found in their bounding sphere. The settings are those that the view is drawn with.
// triangle: gets the number of the mesh's triangle, three indices each, by which a host finds its face.
KelRep* FindPart(const Kel3DViewpoint& view, const KelViewportRectangle& window, const KelMathPoint& pixel,
                 std::span<KelRep* const> parts, const KelSupportSettings& settings = {},
                 uint32_t* triangle = nullptr);

// The largest product of the direction with a vertex that is shown of the rep, or of one below it.
double MeasureReach(KelRep& rep, const KelMathPoint& direction);
