#pragma once
// The system's polygon tessellator. Coordinates must stay in place until gluTessEndPolygon; the begin
// callback gets 4 for triangles, 5 for a strip and 6 for a fan.
#include <GL/glu.h>
