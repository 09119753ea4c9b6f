/*
 * Fills a polygon with triangles and sorts the resulting pieces into loose triangles, strips and
 * fans.
 */
#include <Arbor/TesselationOpt.h>
#include <Windows/KelPolygonTesselation.h>

bool TesselationOpt(int contourCount, const int* contourSizes, const float* vertices,
                    KelTesselation& tesselation) {
    KelPolygonTesselation polygon;
    if (!polygon.Tesselate(vertices, contourCount, contourSizes, 0) || polygon.m_Types.empty()) {
        return false;
    }
    // Cleared only once there is a result, so a failure leaves the caller's old content untouched.
    tesselation = {};
    for (const KelPolygonTesselation::Point& point : polygon.m_Vertices) {
        tesselation.m_Vertices.push_back({point.x, point.y});
    }
    // Runs on through all pieces without a reset, as their indices lie back to back in the order
    // of the types.
    const int32_t* next = polygon.m_Indices.data();
    for (size_t i = 0; i < polygon.m_Types.size(); ++i) {
        const int32_t count = polygon.m_IndexCounts[i];
        std::vector<uint32_t>* indices = &tesselation.m_Triangles;
        // Types 5 and 6 also record a length, which is needed to split the joined list again;
        // other types go to the plain triangles.
        if (polygon.m_Types[i] == 5) {
            indices = &tesselation.m_Strips;
            tesselation.m_StripLengths.push_back(static_cast<uint32_t>(count));
        } else if (polygon.m_Types[i] == 6) {
            indices = &tesselation.m_Fans;
            tesselation.m_FanLengths.push_back(static_cast<uint32_t>(count));
        }
        for (const int32_t* const end = next + count; next != end; ++next) {
            // The source counts vertices from 1, the result from 0: 1, 2, 3 become 0, 1, 2.
            indices->push_back(static_cast<uint32_t>(*next - 1));
        }
    }
    return true;
}
