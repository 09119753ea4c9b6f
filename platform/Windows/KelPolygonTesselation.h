#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

// A polygon of several contours as triangle primitives, made by the system's tessellator.
struct KelPolygonTesselation {
    struct Point {
        float x, y;
    };

    // False for an empty or unusable polygon and when memory runs out; the members are to be left alone then.
    // The winding rules in the order of the system's: 0 odd, 1 not zero, 2 positive, 3 negative, 4
    // absolute 2.
    bool Tesselate(const float* vertices, int32_t contourCount, const int32_t* contourSizes,
                   int32_t windingRule);

    // One entry a primitive: 4 triangles, 5 strip, 6 fan, and its number of indices.
    std::vector<int32_t> m_Types;
    std::vector<int32_t> m_IndexCounts;
    std::vector<int32_t> m_Indices;  // 1-based
    // The input's, then those made where edges cross.
    std::vector<Point> m_Vertices;
};
