/*
 * Runs the polygon tesselator and hands its result to a host that knows only plain C arrays. The
 * result is built in vectors, then copied into blocks that the host frees itself. Either the whole
 * result is handed over or an empty one.
 */
#include "engine/vNETesselation.h"

#include <Windows/KelPolygonTesselation.h>

#include <cstdlib>
#include <cstring>
#include <new>
#include <vector>

namespace {

// The host frees its arrays with free.
template <class Value>
Value* CopyForHost(const std::vector<Value>& values, bool& complete) {
    // A failure is noted in the shared flag instead of returned, so the caller can make all its
    // copies and check once.
    auto* copy = static_cast<Value*>(std::calloc(values.size(), sizeof(Value)));
    if (copy == nullptr) {
        complete = false;
        return nullptr;
    }
    std::memcpy(copy, values.data(), values.size() * sizeof(Value));
    return copy;
}

bool GiveToHost(const KelPolygonTesselation& polygon, vNETesselationResult& result) {
    bool complete = true;
    result.m_Vertices = reinterpret_cast<float*>(CopyForHost(polygon.m_Vertices, complete));
    // Four vertices give 5, the index that a next vertex would get.
    result.m_VertexCount = static_cast<int32_t>(polygon.m_Vertices.size() + 1);
    if (!polygon.m_Types.empty()) {
        result.m_PrimitiveCount = static_cast<int32_t>(polygon.m_Types.size());
        result.m_IndexCounts = CopyForHost(polygon.m_IndexCounts, complete);
        result.m_Types = CopyForHost(polygon.m_Types, complete);
        result.m_Indices = CopyForHost(polygon.m_Indices, complete);
    }
    // One missing copy discards the others. Free accepts null, so it doesn't matter which one
    // failed.
    if (!complete) {
        std::free(result.m_Vertices);
        std::free(result.m_IndexCounts);
        std::free(result.m_Types);
        std::free(result.m_Indices);
        result = {};
    }
    return complete;
}

}  // namespace

bool vNETesselate(const float* vertices, int32_t contourCount, const int32_t* contourSizes,
                  int32_t windingRule, vNETesselationResult& result) {
    result = {};
    // Only the tesselator's own containers can throw here; the copies use calloc, so no block is
    // lost on the way to the catch.
    try {
        KelPolygonTesselation polygon;
        return polygon.Tesselate(vertices, contourCount, contourSizes, windingRule) &&
               GiveToHost(polygon, result);
    } catch (const std::bad_alloc&) {
        return false;
    }
}
