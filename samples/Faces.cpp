#include "Faces.h"

#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMeshRep.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelRepDisplay.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <memory>
#include <vector>

namespace {

constexpr double kNone = std::numeric_limits<double>::infinity();

// Goes through what is shown of a scene.
struct Walk {
    // Whether what lies in the sphere counts.
    std::function<bool(const Kel3DBoundingSphere& sphere)> m_LooksInto;
    // Called for each place of a rep that shows something itself, with the matrix to the world. What isn't a
    // mesh is only known by its sphere.
    std::function<void(const KelRep& rep, const KelMeshRep* mesh, const Kel4x4Matrix& place)> m_Visit;
    std::vector<KelRep*> m_Path = {};                           // from the top to the rep that is visited
    std::shared_ptr<const KelCulledPlace::State> m_State = {};  // see GetState

    // What the host says of the visited rep. Asked once for all its places, which may be thousands.
    const KelCulledPlace::State& GetState() {
        if (m_State == nullptr) {
            std::shared_ptr<const KelCulledPlace> place;
            for (const KelRep* const rep : m_Path) {
                place = std::make_shared<KelCulledPlace>(*rep, place, false);
            }
            m_State = place->GetState();
        }
        return *m_State;
    }

    void Go(KelRep& rep, const Kel4x4Matrix& above = {}) {
        const RurSGOccurrenceHook* const hook = rep.GetObserverHook();
        const auto* const look = hook != nullptr ? hook->Get<RurSGAttributesFeature>() : nullptr;
        const bool isHidden = look != nullptr && ((look->m_State & RurSGAttributesFeature::eHidden) != 0 ||
                                                  (look->m_AttributesA & vGfxAttrib::eHidden) != 0);
        const Kel3DBoundingSphere sphere = rep.GetPlacedBoundingSphere().GetMoved(above);
        if (isHidden || (sphere.IsFinite() && !m_LooksInto(sphere))) {
            return;
        }
        m_Path.push_back(&rep);
        const Kel4x4Matrix place = hook != nullptr ? above * hook->GetMatrix() : above;
        const auto* mesh = dynamic_cast<const KelMeshRep*>(&rep);
        if (mesh != nullptr && mesh->m_Vertices.GetIsEmpty()) {
            mesh = nullptr;  // its vertices were freed
        }
        const Kel3DBoundingSphere& own = rep.GetOwnBoundingSphere();
        if (mesh != nullptr || (rep.GetChildren().IsEmpty() && !own.IsEmpty() && own.IsFinite())) {
            m_State = nullptr;
            const std::vector<Kel4x4Matrix>& instances = rep.GetInstances().m_Matrices;
            if (instances.empty()) {
                m_Visit(rep, mesh, place);
            }
            for (const Kel4x4Matrix& instance : instances) {
                m_Visit(rep, mesh, place * instance);
            }
        }
        rep.ForEachChild([&](KelRep& child) { Go(child, place); });
        m_Path.pop_back();
    }
};

// The draws of the rep through which others are seen: their faces have no depth.
std::vector<vDrawDescription> FindGlass(KelRep& rep, const KelCulledPlace::State& state, uint32_t viewMode) {
    const KelPartView view{.m_ViewMode = viewMode};
    const KelDrawnPart part(rep, KelRepDisplay::GetFeatures(state, state.m_Look), view);
    std::vector<vDrawDescription> glass;
    const auto add = [&](const vDrawInformation& draws, const vDrawDescription& draw) {
        const KelDrawnLook look(part, draws, draw);
        const KelShownMaterial material(view, look.m_Kind, look.m_MaterialApplication, part.m_Style,
                                        part.m_ViewMode, true);
        if (KelRepDisplay::ChooseElementType(part, view, look, look.m_Kind, material) == eDLTranspar) {
            glass.push_back(draw);
        }
    };
    const vDrawInformation* const draws = rep.GetDrawInfo();
    if (draws == nullptr) {  // it wasn't drawn yet
        add({}, {.m_Count = std::numeric_limits<uint32_t>::max()});
        return glass;
    }
    uint32_t cursor = 0;
    while (const vDrawLODList* const levels =
               vDrawInformation::DrawDesc::NextDraw(draws->GetDrawDescPool(), cursor, part.m_ViewMode)) {
        for (const vDrawDescription& draw : levels->GetDraws(0)) {
            add(*draws, draw);
        }
    }
    return glass;
}

// Whether a section takes the point of the part away.
bool IsCut(const KelCulledPlace::State& state, const KelSupportSettings& settings,
           const KelMathPoint& point) {
    const auto isBehind = [&](const auto& planes) {
        for (uint32_t i = 0; i < planes.m_Count; ++i) {
            const auto [x, y, z] = planes.m_Points[i];
            const auto [a, b, c] = planes.m_Normals[i];
            if ((point - KelMathPoint(x, y, z)).Dot({a, b, c}) < 0) {
                return true;
            }
        }
        return false;
    };
    return isBehind(settings.m_ClippingPlanes) ||
           std::ranges::any_of(*state.m_Sections,
                               [&](const auto& section) { return isBehind(section.m_Planes); });
}

// What of a rep is seen at a point. The smaller the rate, the more likely it is.
struct Found {
    double m_Rate = kNone;
    uint32_t m_Triangle = 0;
};

// The sight leads away from the viewer, and is as long as the point may lie behind its face, as depths do.
// Triangles count where they can be seen, at so many sights behind the point.
Found FindTriangle(const KelMeshRep& mesh, const KelMathPoint& point, const KelMathPoint& sight,
                   const std::function<bool(uint32_t triangle, double way)>& isSeen) {
    const float* const positions = mesh.m_Vertices.Get(KelVizVertexBuffer::ePositions);
    const auto corner = [&](uint32_t i) {
        const float* const position = positions + size_t{3} * mesh.m_Triangles[i];
        return KelMathPoint(position[0], position[1], position[2]);
    };
    Found next;  // first face from there on, and the way to it
    bool looksAway = false;
    for (uint32_t i = 0; i + 2 < mesh.m_Triangles.GetCount(); i += 3) {
        const KelMathPoint a = corner(i);
        const KelMathPoint toB = corner(i + 1) - a;
        const KelMathPoint toC = corner(i + 2) - a;
        const KelMathPoint normal = toB.Cross(toC);
        const double slope = normal.Dot(sight);  // 0: the line runs beside the triangle
        const KelMathPoint across = (point - a).Cross(sight);
        const double u = toC.Dot(across) / -slope;
        const double v = toB.Dot(across) / slope;
        const double way = normal.Dot(a - point) / slope;
        if (slope != 0 && u >= 0 && v >= 0 && u + v <= 1 && way < next.m_Rate && isSeen(i / 3, way)) {
            next = {way, i / 3};
            looksAway = slope > 0;
        }
    }
    if (looksAway) {
        next.m_Rate += 2;  // the point lies inside, as where a section cuts the mesh, or on an open surface
    } else if (next.m_Rate >= 0.5) {
        next.m_Rate += 1000;  // met beside an outline
    }
    return next;
}

}  // namespace

KelRep* FindPart(const Kel3DViewpoint& view, const KelViewportRectangle& window, const KelMathPoint& pixel,
                 std::span<KelRep* const> parts, const KelSupportSettings& settings, uint32_t* triangle) {
    const auto getPoint = [&](double x, double depth) {
        return view.UnprojectFromPixels({x, pixel.y, depth}, window);
    };
    const KelMathPoint point = getPoint(pixel.x, pixel.z);
    const KelMathPoint line = getPoint(pixel.x, 1) - getPoint(pixel.x, 0);
    const double blur = 2 * (getPoint(pixel.x + 1, pixel.z) - point).Length();  // two pixels
    const KelMathPoint sight = line * (blur / line.Length());
    // Where the view begins; all ways from the point are in sights.
    const double viewer = -(point - getPoint(pixel.x, 0)).Length() / blur;
    // Whether the line may meet what is in the sphere, from there to the point.
    const auto meets = [&](const Kel3DBoundingSphere& sphere, double start) {
        const KelMathPoint toCenter = sphere.GetCenter() - point;
        const double way = std::clamp(toCenter.Dot(sight) / (blur * blur), start, 0.0);
        return (toCenter - sight * way).Length() < sphere.GetRadius() + blur;
    };

    KelRep* part = nullptr;
    Found best;
    Walk walk;
    walk.m_LooksInto = [&](const Kel3DBoundingSphere& sphere) { return meets(sphere, viewer); };
    walk.m_Visit = [&](const KelRep& rep, const KelMeshRep* mesh, const Kel4x4Matrix& place) {
        const auto found = std::ranges::find_first_of(walk.m_Path, parts);
        KelRep* const owner = found != walk.m_Path.end() ? *found : nullptr;
        const Kel3DBoundingSphere sphere = rep.GetOwnBoundingSphere().GetMoved(place);
        if (mesh == nullptr) {
            // Behind the faces that lie at the point, before the solids that it lies in.
            const double share = (sphere.GetCenter() - point).Length() / sphere.GetRadius();
            if (owner != nullptr && share <= 1 && 1 + share < best.m_Rate) {
                best = {1 + share};
                part = owner;
            }
            return;
        }
        const KelCulledPlace::State& state = walk.GetState();
        const std::vector<vDrawDescription> glass =
            FindGlass(*walk.m_Path.back(), state, settings.m_ViewMode);
        const auto isGlass = [&](uint32_t triangle) {
            return std::ranges::any_of(glass, [&](const vDrawDescription& draw) {
                return 3 * triangle >= draw.m_First && 3 * triangle - draw.m_First < draw.m_Count;
            });
        };
        // Glass is found before the point when it is asked for, else it is looked through.
        const bool isBefore = owner != nullptr && !glass.empty();
        const double start = isBefore ? viewer : -1;
        if (!meets(sphere, start)) {
            return;
        }
        const auto isSeen = [&](uint32_t triangle, double way) {
            return way > start &&
                   !(isBefore ? IsCut(state, settings, point + sight * way) : isGlass(triangle));
        };
        const Kel4x4Matrix toMesh = place.GetInverse();
        const KelMathPoint from = KelProjection::Transform(toMesh, point);
        const Found seen =
            FindTriangle(*mesh, from, KelProjection::Transform(toMesh, point + sight) - from, isSeen);
        if (seen.m_Rate < best.m_Rate) {
            best = seen;
            part = owner;
        }
    };
    walk.Go(*view.GetRootRep());
    if (triangle != nullptr) {
        *triangle = best.m_Triangle;
    }
    return part;
}

double MeasureReach(KelRep& rep, const KelMathPoint& direction) {
    double reach = -kNone;
    Walk walk;
    walk.m_LooksInto = [&](const Kel3DBoundingSphere& sphere) {
        return direction.Dot(sphere.GetCenter()) + direction.Length() * sphere.GetRadius() > reach;
    };
    walk.m_Visit = [&](const KelRep& rep, const KelMeshRep* mesh, const Kel4x4Matrix& place) {
        if (mesh == nullptr) {
            const Kel3DBoundingSphere sphere = rep.GetOwnBoundingSphere().GetMoved(place);
            reach =
                std::max(reach, direction.Dot(sphere.GetCenter()) + direction.Length() * sphere.GetRadius());
            return;
        }
        const float* position = mesh->m_Vertices.Get(KelVizVertexBuffer::ePositions);
        for (uint32_t i = 0; i < mesh->m_Vertices.GetVertexCount(); ++i, position += 3) {
            const KelMathPoint point(position[0], position[1], position[2]);
            reach = std::max(reach, direction.Dot(KelProjection::Transform(place, point)));
        }
    };
    walk.Go(rep);
    return reach;
}
