/*
 * Draws lines where meshes turn from front to back for the viewer. FillDisplayList collects the
 * places of the meshes, copies the viewer and queues a call that draws later. That call takes the
 * MeshBorders of a mesh from m_Borders by its version, or builds them; they don't depend on the
 * view and serve for many pictures. FindOutlines then picks the borders between a front and a back
 * triangle, and DrawMesh draws them with the look of the mesh's edges.
 */
#include "Outlines.h"

#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelMeshRep.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelRepDisplay.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

namespace {

// Where a picture is seen from.
struct Viewer {
    // Takes its values at once, so that the camera may move on before the picture is drawn.
    explicit Viewer(const Kel3DViewpoint& view)
        : m_IsNear(view.GetProjectionType() == eKelProjectionConic),
          m_Eye(m_IsNear ? view.GetOrigin() : KelMathPoint(view.GetProjectionDirection()) * -1),
          m_Target(view.GetOrigin() + KelMathPoint(view.GetSightDirection())) {}

    // The way from there to the eye.
    KelMathPoint LookFrom(const KelMathPoint& point) const { return m_IsNear ? m_Eye - point : m_Eye; }

    bool m_IsNear;  // else the view is a parallel one, and the eye a direction
    KelMathPoint m_Eye;
    KelMathPoint m_Target;
};

KelMathPoint GetPosition(const KelMeshRep& mesh, uint32_t vertex) {
    const float* const position = mesh.m_Vertices.Get(KelVizVertexBuffer::ePositions) + size_t{3} * vertex;
    return {position[0], position[1], position[2]};
}

constexpr uint32_t kNowhere = 0xFFFFFFFF;

// What is closer than that lies in one place: rounding moves the sides of a seam apart.
double GetTolerance(const KelMeshRep& mesh) {
    // A mesh with a radius of 100 gets 0.002.
    return 2e-5 * mesh.GetOwnBoundingSphere().GetRadius();
}

// For each vertex the first one in its place.
std::vector<uint32_t> FindPlaces(const KelMeshRep& mesh) {
    const uint32_t count = mesh.m_Vertices.GetCount(KelVizVertexBuffer::ePositions);
    std::vector<std::pair<double, uint32_t>> order;
    order.reserve(count);
    for (uint32_t i = 0; i < count; ++i) {
        // The direction has length 1, so two points differ along it by no more than their
        // distance. Once sorted, the candidates for a place therefore follow within the tolerance.
        const double way = GetPosition(mesh, i).Dot({0.48, 0.6, 0.64});  // slanted: few places share one
        // NaN would break the order that the sort needs. Such vertices stay kNowhere, and their
        // triangles are dropped.
        if (std::isfinite(way)) {
            order.emplace_back(way, i);
        }
    }
    std::ranges::sort(order);
    const double tolerance = GetTolerance(mesh);
    std::vector<uint32_t> places(count, kNowhere);
    for (auto first = order.begin(); first != order.end(); ++first) {
        if (places[first->second] != kNowhere) {
            continue;
        }
        const KelMathPoint place = GetPosition(mesh, first->second);
        // Starts with the vertex itself, which becomes its own place. There are no chains: of
        // vertices at 0, 0.8 and 1.6 tolerances along the direction, the second joins the first
        // and the third begins another place.
        for (auto next = first; next != order.end() && next->first - first->first <= tolerance; ++next) {
            if (places[next->second] == kNowhere &&
                (GetPosition(mesh, next->second) - place).Length() <= tolerance) {
                places[next->second] = first->second;
            }
        }
    }
    return places;
}

enum class Kind { Triangles, Strip, Fan };

// Calls the function with the vertices of each triangle.
template <class Function>
void ForEachTriangle(const KelMeshIndices& indices, Kind kind, uint32_t vertexCount,
                     const Function& function) {
    std::array<uint32_t, 3> corners;
    uint32_t count = 0;
    indices.ForEach(vertexCount, [&](uint32_t vertex) {
        if (vertex >= vertexCount) {
            count = 0;  // the end of a strip
            return;
        }
        corners[std::min(count++, 2u)] = vertex;
        if (count < 3) {
            return;
        }
        function(corners);
        if (kind == Kind::Triangles) {
            count = 0;
        } else {
            // A strip replaces the older of two corners, which keeps the sense of rotation:
            // vertices 0 to 4 give 0 1 2, 2 1 3 and 2 3 4. A fan keeps its first: 0 1 2, 0 2 3, 0
            // 3 4.
            corners[kind == Kind::Fan || count % 2 == 0 ? 1 : 0] = vertex;
        }
    });
}

// Of the line between two places.
uint64_t GetKey(uint32_t from, uint32_t to) {
    // Neighbours run along their common side in opposite ways, so 7 to 3 and 3 to 7 must give one
    // key: 3 in the upper half, 7 in the lower.
    return uint64_t{std::min(from, to)} << 32 | std::max(from, to);
}

// Sorted for the binary search in the constructor. The keys are made of places, as those of the
// sides are, so that an edge is found from either side of a seam.
std::vector<uint64_t> FindEdges(const KelMeshRep& mesh, const std::vector<uint32_t>& places) {
    std::vector<uint64_t> edges;
    for (uint32_t i = 1; i < mesh.m_Edges.GetCount(); i += 2) {
        const uint32_t from = mesh.m_Edges[i - 1];
        const uint32_t to = mesh.m_Edges[i];
        if (std::max(from, to) < places.size()) {
            edges.push_back(GetKey(places[from], places[to]));
        }
    }
    std::ranges::sort(edges);
    return edges;
}

}  // namespace

// Where the triangles of a mesh meet at an angle, but for its edges, which the engine draws. The outlines are
// among these borders.
class MeshBorders {
public:
    explicit MeshBorders(const KelMeshRep& mesh);

    // Two points each, counted from where the matrix puts the origin of the mesh: far from that of the world
    // floats are coarse. They lie beside the mesh, or it would hide half of the line. halfWidth: of a line,
    // at a distance of 1. isSolid: the backs of the triangles aren't seen
    std::vector<float> FindOutlines(const Kel4x4Matrix& matrix, const Viewer& viewer, double halfWidth,
                                    bool isSolid) const;

private:
    struct Triangle {
        KelMathPointf m_Normal;
        float m_Distance;  // of its plane, from the origin along the normal
    };
    struct Border {
        KelMathPointf m_From;  // as it runs around the first triangle
        KelMathPointf m_To;
        std::array<uint32_t, 2> m_Triangles;
        bool m_IsHollow;  // the triangles face each other: those of a solid hide it
    };

    std::vector<uint8_t> _FindFronts(const Kel4x4Matrix& matrix, const Viewer& viewer) const;

    std::vector<Triangle> m_Triangles;
    std::vector<Border> m_Borders;
};

// Both copies of a shared side have the same key, so sorting makes them neighbours and one pass
// can pair their triangles. A side with a single triangle gives no border.
MeshBorders::MeshBorders(const KelMeshRep& mesh) {
    struct Side {
        uint64_t m_Key;
        uint32_t m_From;
        uint32_t m_To;
        uint32_t m_Triangle;
    };
    std::vector<Side> sides;
    sides.reserve(mesh.m_Triangles.GetCount());
    const std::vector<uint32_t> places = FindPlaces(mesh);
    const double tolerance = GetTolerance(mesh);
    const auto addTriangle = [&](const std::array<uint32_t, 3>& corners) {
        const uint32_t a = places[corners[0]];
        const uint32_t b = places[corners[1]];
        const uint32_t c = places[corners[2]];
        // kNowhere is the largest value, so one corner without a place is enough to drop the
        // triangle.
        if (a == b || b == c || c == a || std::max({a, b, c}) == kNowhere) {
            return;
        }
        const KelMathPoint point = GetPosition(mesh, a);
        const KelMathPoint toB = GetPosition(mesh, b) - point;
        const KelMathPoint toC = GetPosition(mesh, c) - point;
        KelMathPoint normal = toB.Cross(toC);
        // The length of the product is the longest side times the height above it, so this asks
        // whether that height is within the tolerance.
        if (normal.Length() <= tolerance * std::max({toB.Length(), toC.Length(), (toC - toB).Length()})) {
            return;  // a line, which faces anywhere
        }
        normal.Normalize();
        const auto triangle = static_cast<uint32_t>(m_Triangles.size());
        m_Triangles.push_back({KelMathPointf(normal), static_cast<float>(normal.Dot(point))});
        sides.push_back({GetKey(a, b), a, b, triangle});
        sides.push_back({GetKey(b, c), b, c, triangle});
        sides.push_back({GetKey(c, a), c, a, triangle});
    };
    const auto vertexCount = static_cast<uint32_t>(places.size());
    ForEachTriangle(mesh.m_Triangles, Kind::Triangles, vertexCount, addTriangle);
    for (const KelMeshIndices& strip : mesh.m_Strips) {
        ForEachTriangle(strip, Kind::Strip, vertexCount, addTriangle);
    }
    for (const KelMeshIndices& fan : mesh.m_Fans) {
        ForEachTriangle(fan, Kind::Fan, vertexCount, addTriangle);
    }

    std::ranges::sort(sides, {}, &Side::m_Key);
    const std::vector<uint64_t> edges = FindEdges(mesh, places);
    for (size_t i = 1; i < sides.size(); ++i) {
        const Side& side = sides[i - 1];
        const KelMathPoint normal(m_Triangles[side.m_Triangle].m_Normal);
        const KelMathPoint other(m_Triangles[sides[i].m_Triangle].m_Normal);
        // An angle of about 0.026 degrees, as rounding alone makes the normals of a flat face
        // differ a little.
        constexpr double kFlat = 1 - 1e-7;
        // Three triangles at one side give up to two borders: first with second, and second with
        // third.
        if (side.m_Key == sides[i].m_Key && normal.Dot(other) < kFlat &&
            !std::ranges::binary_search(edges, side.m_Key)) {
            const KelMathPoint from = GetPosition(mesh, side.m_From);
            const KelMathPoint to = GetPosition(mesh, side.m_To);
            // On a box, the top faces (0, 0, 1) and one side (1, 0, 0). Their product (0, 1, 0)
            // points the way the top runs along that side, so the value is above 0 and the border
            // isn't hollow.
            m_Borders.push_back({KelMathPointf(from),
                                 KelMathPointf(to),
                                 {side.m_Triangle, sides[i].m_Triangle},
                                 normal.Cross(other).Dot(to - from) < 0});
        }
    }
}

// Which triangles face the viewer.
std::vector<uint8_t> MeshBorders::_FindFronts(const Kel4x4Matrix& matrix, const Viewer& viewer) const {
    // With the eye in the mesh's space the stored normals and distances serve as they are, even
    // under uneven scaling or mirroring. The matrix must have an inverse.
    const Kel4x4Matrix toMesh = matrix.GetInverse();
    KelMathPoint eye = KelProjection::Transform(toMesh, viewer.m_Eye);
    if (!viewer.m_IsNear) {
        // The eye is a direction here, so the translation has to come out again.
        eye = eye - KelProjection::Transform(toMesh, {});
    }
    const KelMathPointf from(eye);
    const float nearness = viewer.m_IsNear ? 1 : 0;
    std::vector<uint8_t> fronts(m_Triangles.size());
    std::ranges::transform(m_Triangles, fronts.begin(), [&](const Triangle& triangle) {
        // A near eye must lie beyond the plane: at 5 along the normal it sees the front of a plane
        // at 2. For a direction the distance drops out and the sign decides.
        return triangle.m_Normal.Dot(from) > triangle.m_Distance * nearness;
    });
    return fronts;
}

std::vector<float> MeshBorders::FindOutlines(const Kel4x4Matrix& matrix, const Viewer& viewer,
                                             double halfWidth, bool isSolid) const {
    const std::vector<uint8_t> fronts = _FindFronts(matrix, viewer);
    const bool isMirrored = matrix.GetDeterminant() < 0;
    const KelMathPoint origin = KelProjection::Transform(matrix, {});
    std::vector<float> points;
    for (const Border& border : m_Borders) {
        const auto [first, second] = border.m_Triangles;
        if (fronts[first] == fronts[second] || (border.m_IsHollow && isSolid)) {
            continue;
        }
        const KelMathPoint from = KelProjection::Transform(matrix, KelMathPoint(border.m_From));
        const KelMathPoint to = KelProjection::Transform(matrix, KelMathPoint(border.m_To));
        const KelMathPoint toEye = viewer.LookFrom(from);
        KelMathPoint aside = (to - from).Cross(toEye);
        aside.Normalize();
        // Grows with the distance, so that the line keeps its width in pixels. In a parallel view
        // this is the length of the eye's direction, by which DrawMeshes has divided.
        const double way = halfWidth * toEye.Length();
        // A triangle seen from its front runs counterclockwise, and aside leads away from it. Seen
        // from the back it runs clockwise, and a mirroring matrix reverses that once more, so each
        // of the two swaps the sign.
        const KelMathPoint shift = aside * ((fronts[first] != 0) != isMirrored ? way : -way) - origin;
        for (const KelMathPoint& end : {from + shift, to + shift}) {
            for (const double value : {end.x, end.y, end.z}) {
                points.push_back(static_cast<float>(value));
            }
        }
    }
    return points;
}

namespace {

using Place = std::shared_ptr<const KelCulledPlace>;

// Those of the meshes from here down.
void FindMeshes(const KelRep& rep, const Place& above, std::vector<Place>& meshes) {
    const auto place = std::make_shared<const KelCulledPlace>(rep, above, false);
    if (dynamic_cast<const KelMeshRep*>(&rep) != nullptr) {
        meshes.push_back(place);
    }
    rep.ForEachChild([&](const KelRep& child) { FindMeshes(child, place, meshes); });
}

// pixel: its size at a distance of 1
void DrawMesh(KelDrawRender& render, const MeshBorders& borders, const KelCulledPlace::State& state,
              const KelDrawnPart& part, const Viewer& viewer, double pixel) {
    // Asks for the look of edges, so that outlines share their color, thickness and line type.
    vDrawDescription edges;
    edges.m_DrawType = vDrawDescription::eEdges;
    const KelDrawnLook look(part, vDrawInformation(), edges);
    const auto thickness = static_cast<int>(vGfxAttrib::GetThickness(look.m_Shown.m_Attributes));
    // Moved aside by half its width, the line touches the mesh with its rim: 3 pixels of 0.001
    // give 0.0015.
    const double halfWidth = pixel * KelGetPixelThickness(thickness) / 2;
    const bool isSolid = look.GetElement() != vGfxAttrib::eOpenSurface;
    render.SetCurrentAttribute(KelRepDisplay::GetColor(part, look));
    render.SetLineAttributes(thickness, static_cast<int>(look.m_LineType));
    const KelClippingPlaneBlock planes = KelRepDisplay::GetClippingPlanes(*state.m_Sections, part, look);
    if (planes.m_Count != 0) {
        render.DrawClippingPlanes(&planes);
    }
    const Kel4x4Matrix worldScale = render.GetWorldScaleMatrix();
    const std::vector<Kel4x4Matrix> one(1);
    for (const Kel4x4Matrix& instance : state.m_Instances.empty() ? one : state.m_Instances) {
        const Kel4x4Matrix matrix = worldScale * state.m_Matrix * instance;
        const std::vector<float> points = borders.FindOutlines(matrix, viewer, halfWidth, isSolid);
        const KelMathPoint origin = KelProjection::Transform(matrix, {});
        // Puts back the origin that FindOutlines took off; at 1,000,000 neighbouring floats would
        // be 0.0625 apart. The points have the world scale in them already, hence its inverse.
        render.PushMatrix(worldScale.GetInverse() * Kel4x4Matrix({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, origin));
        render.ImmediateDraw3DLine(points.data(), static_cast<int>(points.size() / 3), 0, eTessNone);
        render.PopMatrix(&render);
    }
    if (planes.m_Count != 0) {
        render.EndDrawClippingPlanes(&planes);
    }
}

// known: of meshes that were drawn before
void DrawMeshes(KelDrawRender& render, const std::vector<Place>& meshes, const Viewer& viewer,
                std::unordered_map<uint64_t, std::shared_ptr<const MeshBorders>>& known) {
    // A pixel that covers 0.5 at a target 1000 away covers 0.0005 at a distance of 1.
    const double pixel = render.GetPixelFromModelRatio(viewer.m_Target) *
                         render.GetSupport()->GetPointToPixelScale() /
                         viewer.LookFrom(viewer.m_Target).Length();
    const KelPartView view = render.GetPartView();
    render.SetAlphaTransparency(1);
    auto former = std::exchange(known, {});  // some may have gone since
    for (const Place& place : meshes) {
        const auto& mesh = static_cast<const KelMeshRep&>(place->GetRep());
        const uint64_t version = mesh.GetVersion();
        // A new mesh starts with a null entry. Further places of the same mesh find the entry of
        // the first and share its borders.
        std::shared_ptr<const MeshBorders>& borders =
            known.try_emplace(version, former[version]).first->second;
        const auto state = place->GetState(render.GetWorldScaleMatrix(), render.GetSupport());
        const KelDrawnPart part(const_cast<KelMeshRep&>(mesh),
                                KelRepDisplay::GetFeatures(*state, state->m_Look), view);
        if ((part.m_ViewMode & eKelViewOutlines) != 0 && KelRepDisplay::IsShown(*state, view)) {
            // Built only once outlines are shown, as it sorts the mesh's vertices and sides.
            borders = borders ? borders : std::make_shared<const MeshBorders>(mesh);
            DrawMesh(render, *borders, *state, part, viewer, pixel);
        }
    }
}

}  // namespace

void Outlines::FillDisplayList(KelPooledDisplayList& displayList) const {
    std::vector<Place> meshes;
    for (uint32_t i = 0; const KelRep* const root = m_View.GetRootRep(i); ++i) {
        FindMeshes(*root, nullptr, meshes);
    }
    // The engine keeps how they stand and look now, as the picture may be drawn later.
    displayList.m_Places.insert(displayList.m_Places.end(), meshes.begin(), meshes.end());
    // Holds what the later call needs: a reference that keeps this object and its m_Borders alive,
    // the viewer as it is now, and the places. The move empties meshes, so the display list must
    // get its copy before.
    const auto draw = [outlines = KelReference<const Outlines>(this), viewer = Viewer(m_View),
                       meshes = std::move(meshes)](KelDrawRender& render) {
        DrawMeshes(render, meshes, viewer, outlines->m_Borders);
    };
    displayList.m_Entries[eDLOutline].push_back({.m_Call = draw, .m_IsPlaced = true});
}
