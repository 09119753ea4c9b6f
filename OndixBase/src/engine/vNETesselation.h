#pragma once
#include <cstdint>

// A polygon of several contours, as triangle primitives.
struct vNETesselationResult {
    std::int32_t m_PrimitiveCount = 0;
    // One entry a primitive: its number of indices, and its type (4 triangles, 5 strip, 6 fan). Null without
    // primitives; allocated with calloc, as the next.
    std::int32_t* m_IndexCounts = nullptr;
    std::int32_t* m_Types = nullptr;
    // 1-based, into m_Vertices.
    std::int32_t* m_Indices = nullptr;
    // x, y: the input's vertices, then those made where edges cross. Allocated with malloc.
    float* m_Vertices = nullptr;
    // The next free 1-based index: one more than there are vertices.
    std::int32_t m_VertexCount = 0;
};

// False, with nothing allocated, for an empty or unusable polygon and when memory runs out.
bool vNETesselate(const float* vertices, std::int32_t contourCount, const std::int32_t* contourSizes,
                  std::int32_t windingRule, vNETesselationResult& result);
