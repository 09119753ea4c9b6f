#pragma once
#include <Abacus/KelMatrices.h>

#include <span>

class KelRep;

// How far the faces of the rep, and of those below it, are from the point along the line in that direction.
// Infinite where the line meets none, and where the point lies outside the rep's bounding sphere: so a host
// that knows a point on a part finds the part in a large scene, too.
double MeasureToFaces(const KelRep& rep, const KelMathPoint& point, const KelMathPoint& direction);

// The one with the face that lies nearest to the point on the line of sight; null when there is none.
KelRep* FindPart(std::span<KelRep* const> parts, const KelMathPoint& point, const KelMathDirection& sight);

// The largest product of the direction with a vertex of the rep, or of one below it. The matrix is that of
// what holds the rep.
double MeasureReach(const KelRep& rep, const KelMathPoint& direction, const Kel4x4Matrix& matrix = {});
