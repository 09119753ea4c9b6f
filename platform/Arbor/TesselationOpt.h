#pragma once
#include <array>
#include <cstdint>
#include <vector>

// Triangles that fill a 2D polygon. Strips and fans lie back to back.
struct KelTesselation {
    std::vector<std::array<float, 2>> m_Vertices;  // the polygon's, then those where its edges cross
    std::vector<uint32_t> m_Triangles;
    std::vector<uint32_t> m_Strips;
    std::vector<uint32_t> m_StripLengths;
    std::vector<uint32_t> m_Fans;
    std::vector<uint32_t> m_FanLengths;
};

// Several contours, each with its number of vertices (x, y); one inside another is a hole. False, and nothing
// filled, when there are no triangles.
bool TesselationOpt(int contourCount, const int* contourSizes, const float* vertices,
                    KelTesselation& tesselation);
