#pragma once
#include <cstdint>

// A polygon of several contours, as triangle primitives.
struct vNETesselationResult {
    int32_t m_PrimitiveCount = 0;
    // One entry a primitive: its number of indices, and its type (4 triangles, 5 strip, 6 fan). Null without
    // primitives; allocated with calloc, as the next.
    int32_t* m_IndexCounts = nullptr;
    int32_t* m_Types = nullptr;
    // 1-based, into m_Vertices.
    int32_t* m_Indices = nullptr;
    // x, y: the input's vertices, then those made where edges cross. Allocated with malloc.
    float* m_Vertices = nullptr;
    // The next free 1-based index: one more than there are vertices.
    int32_t m_VertexCount = 0;
};

// False, with nothing allocated, for an empty or unusable polygon and when memory runs out.
bool vNETesselate(const float* vertices, int32_t contourCount, const int32_t* contourSizes,
                  int32_t windingRule, vNETesselationResult& result);
