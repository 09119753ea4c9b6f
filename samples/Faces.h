#pragma once
#include <Abacus/KelMathTypes.h>

class KelRep;

// How far the faces of the rep, and of those below it, are from the point along the line in that direction.
// Infinite where the line meets none, and where the point lies outside the rep's bounding sphere: so a host
// that knows a point on a part finds the part in a large scene, too.
double MeasureToFaces(const KelRep& rep, const KelMathPoint& point, const KelMathPoint& direction);
