#include <Windows/Glu.h>
#include <Windows/KelPolygonTesselation.h>

#include <array>
#include <cmath>
#include <cstring>
#include <memory>
#include <new>

namespace {

// What the tessellator's callbacks fill. They run inside a C library, so nothing may be thrown through them:
// when something can't be stored, the flag tells it afterwards.
struct Record {
    KelPolygonTesselation& m_Result;
    size_t m_PrimitiveStart = 0;
    GLenum m_CurrentType = 0;
    bool m_OutOfMemory = false;

    template <class Function>
    void Store(Function function) {
        try {
            function();
        } catch (const std::bad_alloc&) {
            m_OutOfMemory = true;
        }
    }
};

// Vertex data of the tessellator is a pointer: it carries the 1-based index itself.
void* ToData(size_t index) {
    return reinterpret_cast<void*>(index);
}

void Begin(GLenum type, void* data) {
    auto& record = *static_cast<Record*>(data);
    record.m_CurrentType = type;
    record.m_PrimitiveStart = record.m_Result.m_Indices.size();
}

void Vertex(void* vertex, void* data) {
    auto& record = *static_cast<Record*>(data);
    record.Store(
        [&] { record.m_Result.m_Indices.push_back(static_cast<int32_t>(reinterpret_cast<size_t>(vertex))); });
}

void End(void* data) {
    auto& record = *static_cast<Record*>(data);
    record.Store([&] {
        record.m_Result.m_IndexCounts.push_back(
            static_cast<int32_t>(record.m_Result.m_Indices.size() - record.m_PrimitiveStart));
        record.m_Result.m_Types.push_back(static_cast<int32_t>(record.m_CurrentType));
    });
}

void Combine(GLdouble position[3], void* /*neighbours*/[4], GLfloat /*weights*/[4], void** vertex,
             void* data) {
    auto& record = *static_cast<Record*>(data);
    // Without memory the new vertex stands for the first one: a valid index in a result that isn't handed
    // out.
    *vertex = ToData(1);
    record.Store([&] {
        record.m_Result.m_Vertices.push_back(
            {static_cast<float>(position[0]), static_cast<float>(position[1])});
        *vertex = ToData(record.m_Result.m_Vertices.size());
    });
}

constexpr std::array s_WindingRules{GLU_TESS_WINDING_ODD, GLU_TESS_WINDING_NONZERO, GLU_TESS_WINDING_POSITIVE,
                                    GLU_TESS_WINDING_NEGATIVE, GLU_TESS_WINDING_ABS_GEQ_TWO};

struct TessellatorDeleter {
    void operator()(GLUtesselator* tessellator) const { gluDeleteTess(tessellator); }
};

std::unique_ptr<GLUtesselator, TessellatorDeleter> MakeTessellator(int32_t windingRule) {
    std::unique_ptr<GLUtesselator, TessellatorDeleter> tessellator(gluNewTess());
    if (tessellator != nullptr) {
        const bool known = windingRule >= 0 && windingRule < static_cast<int32_t>(s_WindingRules.size());
        const int rule = s_WindingRules[known ? static_cast<size_t>(windingRule) : 0];
        gluTessProperty(tessellator.get(), GLU_TESS_WINDING_RULE, rule);
        const auto set = [&](GLenum which, auto callback) {
            gluTessCallback(tessellator.get(), which, reinterpret_cast<_GLUfuncptr>(callback));
        };
        set(GLU_TESS_BEGIN_DATA, &Begin);
        set(GLU_TESS_VERTEX_DATA, &Vertex);
        set(GLU_TESS_END_DATA, &End);
        set(GLU_TESS_COMBINE_DATA, &Combine);
    }
    return tessellator;
}

// 0 for sizes that no vertex array can have. One index must stay free behind the last vertex.
size_t CountVertices(int32_t contourCount, const int32_t* contourSizes) {
    constexpr int64_t most = INT32_MAX - 1;
    int64_t sum = 0;
    int32_t signs = 0;
    // Without branches, so that several sizes are summed at once.
    for (int32_t i = 0; i < contourCount; ++i) {
        sum += contourSizes[i];
        signs |= contourSizes[i];
    }
    return signs >= 0 && sum <= most ? static_cast<size_t>(sum) : 0;
}

bool AreFinite(const std::vector<KelPolygonTesselation::Point>& points) {
    for (const KelPolygonTesselation::Point& point : points) {
        if (!std::isfinite(point.x) || !std::isfinite(point.y)) {
            return false;
        }
    }
    return true;
}

void Tesselate(GLUtesselator* tessellator, int32_t contourCount, const int32_t* contourSizes,
               Record& record) {
    // The tessellator keeps pointers to the coordinates until the polygon ends.
    std::vector<std::array<GLdouble, 3>> coordinates;
    coordinates.reserve(record.m_Result.m_Vertices.size());
    for (const KelPolygonTesselation::Point& point : record.m_Result.m_Vertices) {
        coordinates.push_back({point.x, point.y, 0.0});
    }
    gluTessBeginPolygon(tessellator, &record);
    size_t vertex = 0;
    for (int32_t contour = 0; contour < contourCount; ++contour) {
        gluTessBeginContour(tessellator);
        for (int32_t i = 0; i < contourSizes[contour]; ++i, ++vertex) {
            gluTessVertex(tessellator, coordinates[vertex].data(), ToData(vertex + 1));
        }
        gluTessEndContour(tessellator);
    }
    gluTessEndPolygon(tessellator);
}

}  // namespace

bool KelPolygonTesselation::Tesselate(const float* vertices, int32_t contourCount,
                                      const int32_t* contourSizes, int32_t windingRule) {
    const size_t count = CountVertices(contourCount, contourSizes);
    if (count == 0) {
        return false;
    }
    m_Vertices.resize(count);
    std::memcpy(m_Vertices.data(), vertices, count * sizeof(Point));
    const auto tessellator = MakeTessellator(windingRule);
    if (tessellator == nullptr || !AreFinite(m_Vertices)) {
        return false;
    }
    Record record{*this};
    ::Tesselate(tessellator.get(), contourCount, contourSizes, record);
    return !record.m_OutOfMemory;
}
