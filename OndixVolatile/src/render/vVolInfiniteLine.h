#pragma once
#include <OndixMath/vTVec.h>

#include <array>
#include <vector>

class vCamera;

// What a camera sees of a line whose ends, in world space, stand for places far away. An end that lies
// outside the view goes on to the near or far plane at the place where it would show. Gives a strip of
// points; none when nothing shows.
std::vector<std::array<float, 3>> vVolClipInfiniteLine(const vCamera& camera,
                                                       const ONK::vTVec3<double>& first,
                                                       const ONK::vTVec3<double>& second);
