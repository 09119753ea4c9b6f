#include "Kiln/vCutEdges.h"

#include <Anvil/vGraphicsCore.h>

#include <algorithm>
#include <bit>
#include <unordered_map>
#include <utility>

namespace {

using Box = vGraphicsMesh::Box;
using Point = vPlaneInMesh::Point;
using Primitive = vGraphicsMesh::Primitive;

// The ends of an edge, in an order that doesn't depend on its direction.
struct Ends {
    Ends(const Point& a, const Point& b) : m_First(std::min(a, b)), m_Second(std::max(a, b)) {}
    bool operator==(const Ends&) const = default;

    struct Hash {
        size_t operator()(const Ends& ends) const {
            uint64_t hash = 0;
            for (const Point* const point : {&ends.m_First, &ends.m_Second}) {
                for (const float place : *point) {
                    // 0 and -0 are the same place.
                    hash = (hash ^ std::bit_cast<uint32_t>(place + 0.0f)) * 0x9E3779B97F4A7C15u;
                    hash ^= hash >> 32;
                }
            }
            return hash;
        }
    };

    Point m_First;
    Point m_Second;
};

// Bits of planes.
struct Sides {
    uint32_t m_In = 0;
    uint32_t m_Before = 0;
};

struct Edge {
    uint32_t m_Planes = 0;  // that it lies in
    bool m_HasFaces = false;
    bool m_Stays = false;
};

class Cutting {
public:
    Cutting(uint32_t mesh, const vCommandList& commands, const Box& box,
            const std::vector<vPlaneInMesh>& planes)
        : m_Mesh(mesh), m_Commands(commands), m_Planes(planes) {
        for (const vPlaneInMesh& plane : planes) {
            m_Tolerances.push_back(plane.GetReach(box).m_Tolerance);
        }
    }

    void FindLines() {
        _Visit(m_Mesh, m_Commands, [&](const Primitive& line) {
            const Sides a = _GetSides(line.m_Corners[0]);
            const Sides b = _GetSides(line.m_Corners[1]);
            const uint32_t planes = a.m_In & b.m_In;
            const bool endsBehind = ((a.m_In ^ b.m_In) & ~(a.m_Before | b.m_Before)) != 0;
            if (endsBehind || (planes != 0 && line.m_Corners[0] == line.m_Corners[1])) {
                m_Lines.push_back({line.m_Command, line.m_Place, nullptr});
            } else if (planes != 0) {
                Edge& edge = m_Edges[Ends(line.m_Corners[0], line.m_Corners[1])];
                edge.m_Planes = planes;
                m_Lines.push_back({line.m_Command, line.m_Place, &edge});
            }
        });
    }
    bool HasEdges() const { return !m_Edges.empty(); }

    void FindFacesBesideEdges(const vCutEdges::Faces& faces) {
        _Visit(faces.m_Mesh, *faces.m_Commands, [&](const Primitive& triangle) {
            std::array<Sides, 3> sides;
            std::ranges::transform(triangle.m_Corners, sides.begin(),
                                   [&](const Point& corner) { return _GetSides(corner); });
            for (size_t i = 0; i < 3; ++i) {
                const size_t next = (i + 1) % 3;
                if ((sides[i].m_In & sides[next].m_In) == 0) {
                    continue;
                }
                const auto found = m_Edges.find(Ends(triangle.m_Corners[i], triangle.m_Corners[next]));
                if (found != m_Edges.end()) {
                    Edge& edge = found->second;
                    edge.m_HasFaces = true;
                    edge.m_Stays = edge.m_Stays ||
                                   _Stays(triangle, edge.m_Planes, sides[(i + 2) % 3], faces.m_AreClosed);
                }
            }
        });
    }

    std::shared_ptr<const vCommandList> MakeCommands(bool isList) const {
        const auto isGone = [](const Line& line) {
            return line.m_Edge == nullptr || (line.m_Edge->m_HasFaces && !line.m_Edge->m_Stays);
        };
        if (std::ranges::none_of(m_Lines, isGone)) {
            return nullptr;
        }
        const auto left = std::make_shared<vCommandList>();
        auto line = m_Lines.begin();
        for (size_t i = 0; i < m_Commands.GetCommands().size(); ++i) {
            const vCommand& command = m_Commands.GetCommands()[i];
            const auto add = [&](uint32_t first, uint32_t end) {
                if (end > first + 1) {
                    left->Append(command.GetPart({first, end - first}));
                }
            };
            auto [first, count] = command.GetRange();
            const uint32_t end = first + count;
            for (; line != m_Lines.end() && line->m_Command == i; ++line) {
                if (isGone(*line)) {
                    add(first, line->m_Place + (isList ? 0 : 1));
                    first = line->m_Place + (isList ? 2 : 1);
                }
            }
            add(first, end);
        }
        return left;
    }

private:
    struct Line {
        size_t m_Command;
        uint32_t m_Place;
        const Edge* m_Edge;  // null: all that is left of it is a dot in a plane
    };

    template <class Function>
    void _Visit(uint32_t mesh, const vCommandList& commands, const Function& visit) const {
        const auto touchesPlanes = [&](const Box& box) {
            for (size_t i = 0; i < m_Planes.size(); ++i) {
                const vPlaneInMesh::Reach reach = m_Planes[i].GetReach(box);
                if (reach.m_Least <= m_Tolerances[i] && reach.m_Greatest >= -m_Tolerances[i]) {
                    return true;
                }
            }
            return false;
        };
        vGraphicsMesh::Visit(mesh, commands, touchesPlanes, visit);
    }

    Sides _GetSides(const Point& point) const {
        Sides sides;
        for (size_t i = 0; i < m_Planes.size(); ++i) {
            const double distance = m_Planes[i].GetDistance(point);
            sides.m_Before |= uint32_t{distance > m_Tolerances[i]} << i;
            sides.m_In |= uint32_t{std::abs(distance) <= m_Tolerances[i]} << i;
        }
        return sides;
    }

    // Of a triangle beside an edge, whose third corner lies there.
    bool _Stays(const Primitive& triangle, uint32_t planesOfEdge, const Sides& third, bool isClosed) const {
        for (size_t i = 0; i < m_Planes.size(); ++i) {
            const uint32_t plane = 1u << i;
            const bool isKept = (third.m_Before & plane) != 0 ||
                                ((third.m_In & plane) != 0 &&
                                 (!isClosed || m_Planes[i].IsSeenFromBehind(triangle.m_Corners)));
            if ((planesOfEdge & plane) != 0 && !isKept) {
                return false;
            }
        }
        return true;
    }

    const uint32_t m_Mesh;
    const vCommandList& m_Commands;
    const std::vector<vPlaneInMesh>& m_Planes;
    std::vector<double> m_Tolerances;
    std::unordered_map<Ends, Edge, Ends::Hash> m_Edges;
    std::vector<Line> m_Lines;  // in their order
};

}  // namespace

std::shared_ptr<const vCommandList> vCutEdges::Cut(uint32_t lines, const vCommandList& commands,
                                                   const Box& box, const std::vector<vPlaneInMesh>& planes,
                                                   const FindFaces& findFaces) {
    const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(lines);
    const bool isList = mesh != nullptr && mesh->m_Topology == vGeometryTopology::LineList;
    if (!isList && (mesh == nullptr || mesh->m_Topology != vGeometryTopology::LineStrip)) {
        return nullptr;  // points, and loops, which can't be drawn in parts
    }
    const uint64_t time = vGraphicsMesh::FindTime(lines, commands);
    const double tolerance = planes.front().GetReach(box).m_Tolerance;
    Known& known = m_Known[{lines, &commands}];
    known.m_LastPass = m_Pass;
    // Seen from another distance, more or less lies in a plane.
    bool isKnown = known.m_Time == time && tolerance > known.m_Tolerance / 2 &&
                   tolerance < known.m_Tolerance * 2 &&
                   std::ranges::equal(planes, known.m_Planes, [&](const auto& plane, const auto& other) {
                       return plane.IsSame(other, box, tolerance);
                   });
    std::vector<Faces> all;
    if (isKnown && known.m_HasEdges) {
        all = findFaces();
        isKnown = all == known.m_Faces;
    }
    if (isKnown) {
        return known.m_Left;
    }
    Cutting cutting(lines, commands, box, planes);
    cutting.FindLines();
    if (cutting.HasEdges() && all.empty()) {
        all = findFaces();
    }
    for (const Faces& faces : all) {
        cutting.FindFacesBesideEdges(faces);
    }
    known = {
        m_Pass, time, planes, tolerance, cutting.HasEdges(), std::move(all), cutting.MakeCommands(isList)};
    return known.m_Left;
}

void vCutEdges::BeginPass() {
    constexpr uint64_t kLongest = 100;  // that a draw is remembered without being drawn, in passes
    if (++m_Pass % kLongest == 0) {
        std::erase_if(m_Known,
                      [&](const auto& known) { return known.second.m_LastPass + kLongest < m_Pass; });
    }
}
