#include "Kiln/vCutOutlines.h"

#include "Kiln/vVertexDeclaration.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vParallel.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <tuple>
#include <utility>

namespace {

using Corners = vGraphicsMesh::Corners;
using Side = vPlaneInMesh::Side;
using Point = vPlaneInMesh::Point;
using Place = std::array<double, 3>;

struct Line {
    // The same for all triangles that have it.
    auto GetPlace() const { return std::tuple(std::min(m_From, m_To), std::max(m_From, m_To), m_IsSide); }

    Point m_From;
    Point m_To;
    bool m_IsSide;  // the triangle has it without the planes
};

// Of what is left of a triangle.
struct Corner {
    enum class Side { Free, InPlane, Cut };

    Place m_Place;
    Side m_Side;  // up to the next corner
};

// Where a plane passes between two places: the same for both triangles that share them.
Place FindCrossing(const Place& a, double distanceA, const Place& b, double distanceB) {
    if (b < a) {
        return FindCrossing(b, distanceB, a, distanceA);
    }
    Place place;
    for (size_t i = 0; i < place.size(); ++i) {
        place[i] = std::lerp(a[i], b[i], distanceA / (distanceA - distanceB));
    }
    return place;
}

// Leaves what lies before the plane. What lies in it counts as cut off: a section shows what is just before
// it.
void Cut(const vPlaneInMesh& plane, std::vector<Corner>& polygon) {
    std::vector<Corner> rest;
    rest.reserve(polygon.size() + 1);
    std::optional<size_t> begin;  // of the side that the plane makes
    bool isInPlane = true;        // and whether it was there before
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Corner& a = polygon[i];
        const Corner& b = polygon[(i + 1) % polygon.size()];
        const double distanceA = plane.GetDistance(a.m_Place);
        const double distanceB = plane.GetDistance(b.m_Place);
        const bool stays = distanceA > 0;
        if (stays) {
            rest.push_back(a);
        }
        if (stays != (distanceB > 0)) {
            if (stays) {
                begin = rest.size();
            }
            isInPlane &= (stays ? distanceB : distanceA) == 0;
            rest.push_back({FindCrossing(a.m_Place, distanceA, b.m_Place, distanceB), a.m_Side});
        }
    }
    if (begin) {
        rest[*begin].m_Side = isInPlane ? Corner::Side::InPlane : Corner::Side::Cut;
    }
    polygon = std::move(rest);
}

// Adds the sides that a triangle gets from the planes. The sides of a face in a plane, on which no cap lies,
// take those away that its neighbours get there.
void AddLines(const Corners& triangle, bool isClosed, const std::vector<vPlaneInMesh>& planes,
              std::vector<Line>& lines) {
    const vPlaneInMesh* around = nullptr;
    bool isCut = false;
    for (const vPlaneInMesh& plane : planes) {
        const auto [a, b, c] =
            std::array{plane.GetSide(triangle[0]), plane.GetSide(triangle[1]), plane.GetSide(triangle[2])};
        if (a == Side::In && b == Side::In && c == Side::In && isClosed && plane.IsSeenFromBehind(triangle)) {
            around = &plane;
        } else if (a != Side::Before && b != Side::Before && c != Side::Before) {
            return;
        }
        isCut |= a != Side::Before || b != Side::Before || c != Side::Before;
    }
    if (!isCut) {
        return;
    }
    std::vector<Corner> polygon;
    polygon.reserve(triangle.size());
    for (const Point& point : triangle) {
        polygon.push_back(
            {{point[0], point[1], point[2]}, around != nullptr ? Corner::Side::InPlane : Corner::Side::Free});
    }
    for (const vPlaneInMesh& plane : planes) {
        if (&plane != around) {
            Cut(plane, polygon);
        }
    }
    const auto round = [](const Place& place) {
        return Point{static_cast<float>(place[0]), static_cast<float>(place[1]),
                     static_cast<float>(place[2])};
    };
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Point from = round(polygon[i].m_Place);
        const Point to = round(polygon[(i + 1) % polygon.size()].m_Place);
        if (polygon[i].m_Side != Corner::Side::Free && from != to) {
            lines.push_back({from, to, polygon[i].m_Side == Corner::Side::InPlane});
        }
    }
}

// Two faces that share a side in a plane have no section between them. Files have faces twice, whose lines
// are the same.
void LeaveOutSharedLines(std::vector<Line>& lines) {
    std::map<decltype(lines[0].GetPlace()), size_t> counts;
    for (const Line& line : lines) {
        ++counts[line.GetPlace()];
    }
    std::erase_if(lines, [&](const Line& line) {
        const size_t count = std::exchange(counts[line.GetPlace()], 0);
        return line.m_IsSide ? count % 2 == 0 : count == 0;
    });
}

// Puts lines that meet one after the other, so that they have corners and go on with their dashes. Each strip
// is as long as the next number of points. Where one begins goes by the order of the triangles: places are
// rounded another way once the camera has moved, and the dashes would jump.
std::vector<uint32_t> JoinLines(const std::vector<Line>& lines, std::vector<Point>& points) {
    struct Way {
        Point m_From;
        Point m_To;
        size_t m_Line;
    };
    std::vector<Way> ways;
    ways.reserve(2 * lines.size());
    for (size_t i = 0; i < lines.size(); ++i) {
        ways.push_back({lines[i].m_From, lines[i].m_To, i});
        ways.push_back({lines[i].m_To, lines[i].m_From, i});
    }
    std::vector<Way> byPlace = ways;
    std::ranges::stable_sort(byPlace, {}, &Way::m_From);
    const auto findWays = [&](const Point& from) {
        return std::ranges::equal_range(byPlace, from, {}, &Way::m_From);
    };
    std::vector<bool> isJoined(lines.size());
    const auto findNext = [&](const Point& from) -> const Way* {
        const auto there = findWays(from);
        const auto way = std::ranges::find_if(there, [&](const Way& next) { return !isJoined[next.m_Line]; });
        return way != there.end() ? &*way : nullptr;
    };
    std::vector<uint32_t> counts;
    const auto join = [&](const Point& from) {
        const size_t before = points.size();
        points.push_back(from);
        while (const Way* const way = findNext(points.back())) {
            isJoined[way->m_Line] = true;
            points.push_back(way->m_To);
        }
        counts.push_back(static_cast<uint32_t>(points.size() - before));
    };
    // First from where one ends; the others are closed.
    for (const bool isAtEnd : {true, false}) {
        for (const Way& way : ways) {
            if (!isJoined[way.m_Line] && (!isAtEnd || findWays(way.m_From).size() == 1)) {
                join(way.m_From);
            }
        }
    }
    return counts;
}

// Gives the points of its strips, which are counted from the first one.
std::vector<Point> FindOutline(const vCutOutlines::Part& part, vCutOutlines::Outline& outline) {
    std::vector<Line> lines;
    for (const vCutEdges::Draw& faces : part.m_Faces) {
        vGraphicsMesh::Visit(faces.m_Mesh, *faces.m_Commands, [&](uint64_t, const Corners& triangle) {
            AddLines(triangle, faces.m_IsClosed, part.m_Planes, lines);
        });
    }
    LeaveOutSharedLines(lines);
    std::vector<Point> points;
    uint32_t first = 0;
    for (const uint32_t count : JoinLines(lines, points)) {
        outline.m_Strips.push_back({count, first});
        first += count;
    }
    return points;
}

void FillMesh(const std::vector<Point>& points, vCutOutlines::Mesh& filled) {
    vBuffer::Desc buffer;
    buffer.m_Size = buffer.m_DataSize = points.size() * sizeof(Point);
    buffer.m_Data = points.data();
    vGraphicsCore::CreateBuffer(nullptr, buffer, filled.m_Buffer);
    vRstMesh::Desc mesh;
    mesh.m_Topology = vGeometryTopology::LineStrip;
    mesh.m_LiesOnFaces = true;
    mesh.m_VertexBufferCount = 1;
    mesh.m_VertexBuffers[0] = {filled.m_Buffer, 0, sizeof(Point), 0};
    mesh.m_Layout.m_Count = 1;
    mesh.m_Layout.m_Attributes[0] = {"_SBPosition", vAttribFormat::Float3, 0, 0};
    vGraphicsCore::CreateMesh(nullptr, mesh, filled.m_Handle);
}

}  // namespace

vCutOutlines::Mesh::~Mesh() {
    vGraphicsCore::DeleteMesh(nullptr, m_Handle);
    vGraphicsCore::DeleteBuffer(nullptr, m_Buffer);
}

vCutOutlines::Key vCutOutlines::_GetKey(const Part& part) {
    constexpr double kSteps = 1 << 12;  // in a plane's numbers
    Key key;
    key.reserve(2 * part.m_Faces.size() + 4 * part.m_Planes.size());
    for (const vCutEdges::Draw& faces : part.m_Faces) {
        key.push_back(static_cast<int64_t>(faces.m_Version));
        key.push_back(faces.m_IsClosed);
    }
    for (const vPlaneInMesh& plane : part.m_Planes) {
        for (const double number : plane.GetPlaceInBox()) {
            key.push_back(std::llround(number * kSteps));
        }
    }
    return key;
}

void vCutOutlines::Find(std::span<Part* const> parts) {
    std::vector<std::pair<const Part*, Outline*>> unknown;
    for (Part* const part : parts) {
        Known& known = m_Known.Get(_GetKey(*part));
        if (known.m_Outline == nullptr ||
            !std::ranges::equal(part->m_Planes, known.m_Planes, &vPlaneInMesh::IsSame)) {
            known = {part->m_Planes, std::make_shared<Outline>()};
            unknown.emplace_back(part, known.m_Outline.get());
        }
        part->m_Outline = known.m_Outline;
    }
    std::vector<std::vector<Point>> found(unknown.size());
    vParallel::RunIsolated([&] {
        vParallel::RunAll(unknown.size(),
                          [&](size_t i) { found[i] = FindOutline(*unknown[i].first, *unknown[i].second); });
    });
    const auto mesh = std::make_shared<Mesh>();
    std::vector<Point> points;
    for (size_t i = 0; i < unknown.size(); ++i) {
        Outline& outline = *unknown[i].second;
        outline.m_Mesh = mesh;
        for (vDrawCommand& strip : outline.m_Strips) {
            strip.m_FirstVertex += static_cast<uint32_t>(points.size());
        }
        points.insert(points.end(), found[i].begin(), found[i].end());
    }
    if (!points.empty()) {
        FillMesh(points, *mesh);
    }
}
