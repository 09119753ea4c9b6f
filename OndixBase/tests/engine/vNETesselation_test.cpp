/*
 * Runs Driver_Tesselation on polygons and measures the triangles it returns by their area. Polygon
 * allocates the vertices with malloc, since the driver function may replace them, offers null
 * pointers to be filled and frees everything at the end. Tesselate has to run before Area, which
 * walks the returned counts, types and indices. Both counts start at -1, so outputs that nobody
 * wrote can be recognized.
 */
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <vector>

namespace {

// Owns what the driver function hands out, as a host would.
struct Polygon {
    explicit Polygon(const std::vector<float>& coordinates)
        : vertices(static_cast<float*>(std::malloc(coordinates.size() * sizeof(float)))) {
        std::memcpy(vertices, coordinates.data(), coordinates.size() * sizeof(float));
    }
    ~Polygon() {
        std::free(vertices);
        std::free(indexCounts);
        std::free(types);
        std::free(indices);
    }
    // The driver function gets no vertex count, only the contour lengths, so their sum must not
    // exceed the vertices in the buffer.
    void Tesselate(const std::vector<int32_t>& contours, int32_t rule) {
        Driver_Tesselation(vertices, static_cast<int32_t>(contours.size()), contours.data(), &primitiveCount,
                           indexCounts, types, indices, &vertexCount, rule);
    }
    // Of all triangles; strips and fans included.
    float Area() const {
        float area = 0;
        const int32_t* index = indices;
        for (int32_t primitive = 0; primitive < primitiveCount; index += indexCounts[primitive++]) {
            const int32_t step = types[primitive] == 4 ? 3 : 1;
            // Six indices are two triangles for type 4, at i = 2 and 5, but four in a strip or
            // fan. Fewer than three add nothing.
            for (int32_t i = 2; i < indexCounts[primitive]; i += step) {
                const int32_t first = types[primitive] == 6 ? 0 : i - 2;
                // Indices count from 1, so index 1 reads the floats 0 and 1.
                const auto x = [&](int32_t k) { return vertices[2 * (index[k] - 1)]; };
                const auto y = [&](int32_t k) { return vertices[2 * (index[k] - 1) + 1]; };
                area += 0.5f * std::abs((x(i - 1) - x(first)) * (y(i) - y(first)) -
                                        (x(i) - x(first)) * (y(i - 1) - y(first)));
            }
        }
        return area;
    }

    float* vertices;
    int32_t primitiveCount = -1;
    int32_t* indexCounts = nullptr;
    int32_t* types = nullptr;
    int32_t* indices = nullptr;
    int32_t vertexCount = -1;
};

const std::vector<float> s_Square{0, 0, 2, 0, 2, 2, 0, 2};
const std::vector<float> s_TwoSquares{0, 0, 2, 0, 2, 2, 0, 2, 1, 1, 3, 1, 3, 3, 1, 3};

TEST(Tesselation, CoversThePolygonByItsWindingRule) {
    struct Case {
        std::vector<float> vertices;
        std::vector<int32_t> contours;
        int32_t rule;
        float area;
        int32_t vertexCount;
    };
    // The two squares share an area of 1, so the rules give 4 + 4 - 2, 4 + 4 - 1 and 1. The
    // reported vertex count is one above the sum of given and added vertices: 4 + 1 and 8 + 2 + 1.
    const Case cases[] = {
        {s_Square, {4}, 0, 4.0f, 5},         {s_Square, {4}, 7, 4.0f, 5},
        {s_TwoSquares, {4, 4}, 0, 6.0f, 11},  // odd: without the overlap
        {s_TwoSquares, {4, 4}, 1, 7.0f, 11},  // non-zero: both, with two vertices where their edges cross
        {s_TwoSquares, {4, 4}, 4, 1.0f, 11},  // twice or more: the overlap alone
    };
    for (const Case& item : cases) {
        Polygon polygon(item.vertices);
        polygon.Tesselate(item.contours, item.rule);
        EXPECT_FLOAT_EQ(polygon.Area(), item.area) << "rule " << item.rule;
        EXPECT_EQ(polygon.vertexCount, item.vertexCount);
        // The given vertices have to keep their places and bits; new ones may only follow them.
        EXPECT_EQ(std::memcmp(polygon.vertices, item.vertices.data(), item.vertices.size() * sizeof(float)),
                  0);
    }
}

TEST(Tesselation, ManyCrossingsGrowTheVertices) {
    // A star of 41 points whose edges cross each other hundreds of times.
    constexpr int points = 41;
    std::vector<float> star;
    for (int i = 0; i < points; ++i) {
        // 19 and 41 have no common divisor, so steps of 19 visit each point once in a single
        // contour.
        const double angle = 2.0 * 3.14159265358979 * ((i * 19) % points) / points;
        star.insert(star.end(), {static_cast<float>(std::cos(angle)), static_cast<float>(std::sin(angle))});
    }
    Polygon polygon(star);
    polygon.Tesselate({points}, 1);
    EXPECT_GT(polygon.vertexCount, 400);
    constexpr double pi = 3.14159265358979;
    // The inner corners lie on this radius, about 0.6. Centre, tip and corner form 82 triangles of
    // half this radius times sin(pi / 41), about 1.89 in all.
    const double notchRadius = std::cos(pi * 19 / points) / std::cos(pi * 18 / points);
    EXPECT_NEAR(polygon.Area(), points * notchRadius * std::sin(pi / points), 1e-3);
}

TEST(Tesselation, WritesNothingForUnusableInput) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // {8, -4} adds up to the right 4, and the two maxima overflow 32 bits, so a check of the sum
    // alone isn't enough.
    const std::pair<std::vector<float>, std::vector<int32_t>> cases[] = {
        {s_Square, {}},
        {s_Square, {0, 0}},
        {s_Square, {8, -4}},
        {s_Square, {std::numeric_limits<int32_t>::max(), std::numeric_limits<int32_t>::max()}},
        {{0, 0, nan, 0, 2, 2, 0, 2}, {4}},
    };
    for (const auto& [vertices, contours] : cases) {
        Polygon polygon(vertices);
        const float* before = polygon.vertices;
        polygon.Tesselate(contours, 0);
        EXPECT_EQ(polygon.vertices, before);
        EXPECT_EQ(polygon.primitiveCount, -1);
        EXPECT_EQ(polygon.vertexCount, -1);
        EXPECT_EQ(polygon.indices, nullptr);
    }
    float* none = nullptr;
    int32_t* unused = nullptr;
    const int32_t contour = 4;
    Driver_Tesselation(none, 1, &contour, nullptr, unused, unused, unused, nullptr, 0);
    EXPECT_EQ(none, nullptr);
}

}  // namespace
