/*
 * Draws random scenes of solids cut by planes and compares the pictures, texel by texel, with what
 * rays meet by arithmetic. Fill makes solids, planes and view from a seed; Draw hands them to the
 * engine and turns the picture's colors back into numbers; Expect cuts one ray with the same scene
 * and gives the numbers that may be seen there. Draw and Expect only read the scene, so Fill has
 * to come first. The parameter says how the planes are given and whether cuts are capped.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numeric>
#include <random>
#include <set>
#include <span>
#include <vector>

namespace {

using Vector = std::array<double, 3>;

Vector operator+(const Vector& a, const Vector& b) {
    return {a[0] + b[0], a[1] + b[1], a[2] + b[2]};
}
Vector operator*(const Vector& v, double factor) {
    return {v[0] * factor, v[1] * factor, v[2] * factor};
}
Vector operator-(const Vector& a, const Vector& b) {
    return a + b * -1;
}
double Dot(const Vector& a, const Vector& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
Vector Cross(const Vector& a, const Vector& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
Vector Normalize(const Vector& v) {
    return v * (1 / std::sqrt(Dot(v, v)));
}

// Places on a ray are multiples of m_Along, which is longer than 1 for rays that leave the eye
// aslant.
struct Ray {
    Vector m_From;
    Vector m_Along;
};
struct Stretch {
    double m_First;
    double m_Last;
};
// Keeps what its normal points to.
struct Plane {
    Vector m_Point;
    Vector m_Normal;
};

constexpr double kNear = 1e-4;  // places closer to each other count as one

// A step: a cube from -1 to 1 without its quarter x > 0, y > 0.
struct Step {
    // Of length 1, at right angles and right-handed: dot products measure along them, and the
    // triangles keep facing outward.
    std::array<Vector, 3> m_Axes;
    Vector m_Center;
    double m_Size;

    // From the step's own space to the scene's. With the axes of the scene, center {1, 0, 0} and
    // size 0.5, the corner {1, 1, 1} gets to {1.5, 0.5, 0.5}.
    Vector Place(const Vector& p) const {
        return m_Center + (m_Axes[0] * p[0] + m_Axes[1] * p[1] + m_Axes[2] * p[2]) * m_Size;
    }

    // A part in this step's space, with the other bodies, whose axes are the same.
    KelReference<KelSurfacicRep> Make(uint32_t color, std::span<const Step> others = {}) const {
        auto rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        std::vector<float> positions;
        std::vector<uint16_t> triangles;
        AddBody(*this, positions, triangles);
        for (const Step& step : others) {
            AddBody(step, positions, triangles);
        }
        // A part with several bodies does without this, so both kinds of mesh are drawn. It is
        // AddBody's first triangle again, with the same winding.
        if (others.empty()) {
            triangles.insert(triangles.end(), {0, 2, 1});  // once more, as in many an imported mesh
        }
        rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, positions);
        rep->m_Triangles = triangles;
        RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(*rep);
        hook.Edit<RurSGAttributesFeature>().m_AttributesA = vGfxAttrib::eOwnColor | vGfxAttrib::eSurface;
        hook.Edit<RurSGAttributesFeature>().m_AttributesB = color;
        const auto get = [&](const Vector& v) { return KelMathPoint{v[0], v[1], v[2]}; };
        const auto scale = [&](size_t axis) { return get(m_Axes[axis] * m_Size); };
        const KelMathPoint x = scale(0), y = scale(1), z = scale(2);
        // The scaled axes as rows and then the center, the same mapping as in Place, so the part
        // is drawn where Expect looks for it.
        hook.SetMatrix({{x.x, x.y, x.z}, {y.x, y.y, y.z}, {z.x, z.y, z.z}, get(m_Center)});
        return rep;
    }

    void AddBody(const Step& step, std::vector<float>& positions, std::vector<uint16_t>& triangles) const {
        constexpr double outline[][2] = {{-1, -1}, {1, -1}, {1, 0}, {0, 0}, {0, 1}, {-1, 1}};
        const auto first = static_cast<int>(positions.size() / 3);
        for (const double z : {-1.0, 1.0}) {
            for (const auto& [x, y] : outline) {
                const Vector p = {x, y, z};
                // Corners are stored in the space of this step, as its matrix will be applied to
                // them. With size 1.5 here and a step of size 0.75 whose center is 1.5 further
                // along an axis, -1 and 1 become 0.5 and 1.5.
                for (size_t axis = 0; axis < 3; ++axis) {
                    positions.push_back(static_cast<float>(
                        (Dot(step.m_Center - m_Center, m_Axes[axis]) + p[axis] * step.m_Size) / m_Size));
                }
            }
        }
        const auto add = [&](std::initializer_list<int> corners) {
            for (const int corner : corners) {
                triangles.push_back(static_cast<uint16_t>(first + corner));
            }
        };
        // Corner 0 sees the whole outline, so a fan from it fills the face. The outline runs
        // counterclockwise as seen from above; the lower face takes its corners in reverse to face
        // outward too.
        for (const auto& [a, b, c] : {std::array{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 5}}) {
            add({a, c, b, a + 6, b + 6, c + 6});
        }
        for (int i = 0; i < 6; ++i) {
            const int next = (i + 1) % 6;
            add({i, next, next + 6, i, next + 6, i + 6});
        }
    }

    // Where a ray is inside.
    std::vector<Stretch> Cross(const Ray& ray) const {
        std::vector<Stretch> found;
        // Two boxes that share the face y = 0 make up the step. Inside a box is what lies between
        // all three pairs of its faces.
        for (const auto& [least, greatest] : {std::pair(Vector{-1, -1, -1}, Vector{1, 0, 1}),
                                              std::pair(Vector{-1, 0, -1}, Vector{0, 1, 1})}) {
            Stretch inside = {-1e9, 1e9};
            for (size_t i = 0; i < 3; ++i) {
                const double start = Dot(ray.m_From - m_Center, m_Axes[i]) / m_Size;
                const double step = Dot(ray.m_Along, m_Axes[i]) / m_Size;
                // For a ray along a pair of faces, step is 0 and the quotients are infinite: with
                // opposite signs between the faces, which changes nothing, or with the same sign
                // outside, which leaves an empty stretch.
                const auto [first, last] =
                    std::minmax({(least[i] - start) / step, (greatest[i] - start) / step});
                inside = {std::max(inside.m_First, first), std::min(inside.m_Last, last)};
            }
            if (inside.m_First < inside.m_Last) {
                found.push_back(inside);
            }
        }
        if (found.size() == 2) {
            if (found[0].m_First > found[1].m_First) {
                std::swap(found[0], found[1]);
            }
            // The shared face is no surface, so stretches that meet there become one. From y = -3
            // along y at x = -0.5, a step of size 1 at the origin gives 2 to 3 and 3 to 4, thus 2
            // to 4. A ray across the missing quarter keeps two.
            if (found[1].m_First < found[0].m_Last + kNear) {
                return {{found[0].m_First, found[1].m_Last}};
            }
        }
        return found;
    }
};

struct Way {
    bool m_IsRetained;
    bool m_IsOwn;  // the planes: of each part, or of the support
    bool m_IsCapped;
    bool m_IsOnePart = false;  // with all solids as its bodies

    friend void PrintTo(const Way& way, std::ostream* out) {
        *out << (way.m_IsRetained ? "retained" : "drawn anew") << (way.m_IsOwn ? ", own planes" : "")
             << (way.m_IsCapped ? ", capped" : "") << (way.m_IsOnePart ? ", one part" : "");
    }
};

// One for each solid that Fill makes. Channels are full or zero, so Draw can tell a color in any
// shade.
constexpr uint32_t kColors[] = {0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0xFFFF00FF};
constexpr int kSide = 64;

// Steps that touch, share places and stand in each other, and planes through them and in their faces.
class SectionsTest : public testing::TestWithParam<Way> {
protected:
    // What is seen at a texel: 0 the background, 2 i + 1 a face of the i-th solid, 2 i + 2 its cap.
    using Seen = std::set<size_t>;

    SectionsTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
    }

    double Get(double least, double greatest) {
        return least + (greatest - least) * (m_Random() / 4294967296.0);
    }
    Vector GetDirection() { return Normalize({Get(-1, 1), Get(-1, 1), Get(-1, 1)}); }

    // A scene depends on its seed alone. One random number more or less in here changes what the
    // later ones are used for, and with it the scenes that the chosen seeds stand for.
    void Fill(uint32_t seed) {
        m_Random.seed(seed);
        std::array<Vector, 3> axes = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
        if (seed % 2 != 0) {
            axes[0] = GetDirection();
            axes[1] = Normalize(Cross(axes[0], GetDirection()));
            axes[2] = Cross(axes[0], axes[1]);
        }
        m_Solids.clear();
        for (const double size : {1.5, 1.0, 0.75, 0.5}) {
            Vector center = {};
            for (const Vector& axis : axes) {
                // Centers are multiples of 0.5 from -1.5 to 1.5 along the common axes, so faces
                // often coincide: size 1.5 at 0 and size 1 at 0.5 both end at 1.5.
                center = center + axis * (0.5 * std::round(Get(-3, 3)));
            }
            m_Solids.push_back({axes, center, size});
        }
        m_Planes.clear();
        for (size_t count = 1 + m_Random() % 3; m_Planes.size() < count;) {
            const Step& solid = m_Solids[m_Random() % m_Solids.size()];
            const bool isInFace = m_Random() % 2 != 0;
            const Vector normal = axes[m_Random() % 3] * (m_Random() % 2 != 0 ? 1 : -1);
            // -1, 0 or 1. The point below has this coordinate along each axis, so the plane lies
            // in a face whichever axis the normal takes; only 0 along the third gives a plane
            // through the middle.
            const double place = std::floor(Get(-1, 2));
            m_Planes.push_back(isInFace ? Plane{solid.Place(Vector{place, place, place}), normal}
                                        : Plane{solid.m_Center, GetDirection()});
        }
        m_Sight = GetDirection();
        m_Right = Normalize(Cross(m_Sight, {0.1, 0.2, 0.9}));
        m_Up = Cross(m_Right, m_Sight);
        m_IsParallel = m_Random() % 2 != 0;
    }

    // Takes texels, counted from the lower left corner. Parallel rays start up to kHalf aside;
    // others share the eye and lean so that they are as far aside at distance kFar. For x = 48, 2
    // * 48 / 64 - 1 = 0.5, so 1.5 to the right.
    Ray GetRay(double x, double y) const {
        const Vector aside = (m_Right * (2 * x / kSide - 1) + m_Up * (2 * y / kSide - 1)) *
                             (m_IsParallel ? kHalf : kHalf / kFar);
        const Vector eye = m_Sight * -kFar;
        return m_IsParallel ? Ray{eye + aside, m_Sight} : Ray{eye, m_Sight + aside};
    }

    Seen Expect(const Ray& ray) const {
        double entry = 0;
        double exit = std::numeric_limits<double>::infinity();
        // A ray that goes along a normal enters what the plane keeps; one against it leaves. What
        // remains is from the last entry to the first exit.
        for (const Plane& plane : m_Planes) {
            const double step = Dot(plane.m_Normal, ray.m_Along);
            const double place = Dot(plane.m_Normal, plane.m_Point - ray.m_From) / step;
            step > 0 ? entry = std::max(entry, place) : exit = std::min(exit, place);
        }
        std::vector<std::pair<double, size_t>> found;
        for (size_t i = 0; i < m_Solids.size(); ++i) {
            for (const Stretch& inside : m_Solids[i].Cross(ray)) {
                if (std::min(inside.m_Last, exit) - std::max(inside.m_First, entry) < kNear) {
                    continue;
                }
                // If the solid starts behind the cut or right at it, its face is seen. If the cut
                // opens it, there is a cap or, without one, a view onto the inside of its far
                // face, unless that is cut away as well.
                if (inside.m_First > entry - kNear) {
                    found.emplace_back(inside.m_First, 2 * i + 1);
                } else if (GetParam().m_IsCapped) {
                    found.emplace_back(entry, 2 * i + 2);
                } else if (inside.m_Last < exit + kNear) {
                    found.emplace_back(inside.m_Last, 2 * i + 1);
                }
            }
        }
        if (found.empty()) {
            return {0};
        }
        const double first = std::ranges::min(found).first;
        Seen faces;
        size_t cap = 0;
        for (const auto& [place, what] : found) {
            if (place < first + kNear) {
                // Faces in the same place may each win, so all are accepted, and they go before
                // caps. Of caps, only that of the last solid counts: 3, 6 and 8 give 3, while 6
                // and 8 give 8.
                what % 2 != 0 ? void(faces.insert(what)) : void(cap = std::max(cap, what));  // the smallest
            }
        }
        return faces.empty() ? Seen{cap} : faces;
    }

    // The bodies of one part look alike.
    static size_t GetOfPart(size_t seen) { return GetParam().m_IsOnePart && seen != 0 ? 2 - seen % 2 : seen; }

    std::vector<size_t> Draw() const {
        const auto [isRetained, isOwn, isCapped, isOnePart] = GetParam();
        KelColorMap colors;
        KelSupport model(kSide, kSide, nullptr);
        model.m_Settings.m_ColorMap = &colors;
        model.m_Settings.m_ViewMode = eKelViewShading;
        model.m_Settings.m_GlobalAmbientLight = {0.4f, 0.4f, 0.4f};
        KelPixelImage image(kSide, kSide, RGB_8BIT);
        const auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, &image, 0, isRetained ? Driver_RetainScene : 0));
        const auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
        std::vector<KelReference<KelSurfacicRep>> parts;
        const size_t partCount = isOnePart ? 1 : m_Solids.size();
        const auto others = std::span(m_Solids).subspan(partCount);
        for (size_t i = 0; i < partCount; ++i) {
            root->AddChild(parts.emplace_back(m_Solids[i].Make(kColors[i], others)).Get());
        }
        RurSGClippingPlanes& own = RurSGOccurrenceHook::Of(*root).EditScene().m_ClippingPlanes;
        const uint32_t collection = own.CreateCollection(nullptr);
        auto& all = support->m_Settings.m_ClippingPlanes;
        for (const auto& [p, n] : m_Planes) {
            const float point[] = {float(p[0]), float(p[1]), float(p[2])};
            const float normal[] = {float(n[0]), float(n[1]), float(n[2])};
            own.AddClippingPlane(collection, point, normal);
            // The root's collection gets the planes either way, but parts name it only if they
            // have their own. Otherwise the support's list holds them, and the setting for caps is
            // the support's too.
            if (!isOwn) {
                all.m_Points[all.m_Count] = {point[0], point[1], point[2]};
                all.m_Normals[all.m_Count++] = {normal[0], normal[1], normal[2]};
            }
        }
        support->m_Settings.m_ClippingPlaneMode = !isOwn && isCapped;
        for (const auto& part : parts) {
            if (isOwn) {
                auto& filter = RurSGOccurrenceHook::Of(*part).Edit<RurSGFilterFeature>();
                filter.m_Planes.m_Id = collection;
                filter.m_Any = isCapped;
            }
        }
        const auto view = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        view->SetMain3DViewpoint(1);
        view->SetProjectionType(m_IsParallel ? 0 : 1);
        view->SetFocusDistance(float(kFar));
        // From the line of sight to the picture's edge, atan(3 / 20) or about 8.5 degrees, so that
        // texels and the rays of GetRay agree.
        view->SetFieldAngle(float(std::atan(kHalf / kFar) * 180 / 3.14159265358979));
        const Vector eye = m_Sight * -kFar;
        view->Set({eye[0], eye[1], eye[2]}, {m_Sight[0], m_Sight[1], m_Sight[2]},
                  {m_Up[0], m_Up[1], m_Up[2]});
        view->AddRootRep(root.Get());
        support->AddViewpoint(view.Get());
        support->Draw();

        std::vector<size_t> seen;
        for (const uint8_t* texel = image.GetPixels(); seen.size() < kSide * kSide; texel += 3) {
            // A channel counts if it has more than half of the brightest: {60, 60, 5} gives
            // 0xFFFF00FF, the fourth color, and as 60 is below 100, a face, thus 2 * 3 + 1 = 7. A
            // color that isn't in the list gives 9 or 10, which Expect never returns.
            const int brightness = std::max({texel[0], texel[1], texel[2]});
            uint32_t color = 0xFF;
            for (int i = 0; i < 3; ++i) {
                color |= (2 * texel[i] > brightness ? 0xFFu : 0) << (24 - 8 * i);
            }
            const auto solid = static_cast<size_t>(std::ranges::find(kColors, color) - kColors);
            seen.push_back(brightness == 0 ? 0 : 2 * solid + (brightness < 100 ? 1 : 2));
        }
        return seen;
    }

    // Solids reach at most 3 along each axis, so 5.2 from the origin, and the eye is outside of
    // them.
    static constexpr double kFar = 20;
    static constexpr double kHalf = 3;  // of what is seen at that distance

    std::mt19937 m_Random;
    std::vector<Step> m_Solids;  // from the largest to the smallest
    std::vector<Plane> m_Planes;
    Vector m_Sight;
    Vector m_Right;
    Vector m_Up;
    bool m_IsParallel = false;
};

// Faces are drawn a little deeper than they are, so that their edges are seen. This moves the borders where
// they meet at flat angles.
TEST_P(SectionsTest, ShowWhatRaysMeet) {
    constexpr int kBorder = 2;
    constexpr int kFewTexels = 8;
    std::vector<uint32_t> seeds(60);
    std::iota(seeds.begin(), seeds.end(), 560);
    seeds.insert(seeds.end(), {299, 1903, 1958});  // steep back faces of caps that lie in others' faces
    for (const uint32_t seed : seeds) {
        Fill(seed);
        const std::vector<size_t> seen = Draw();
        int wrong = 0;
        std::string example;
        for (int i = 0; i < kSide * kSide; ++i) {
            const size_t found = seen[static_cast<size_t>(i)];
            const auto expect = [&](int right, int up) {
                return Expect(GetRay(i % kSide + right + 0.5, i / kSide + up + 0.5));
            };
            const Seen expected = expect(0, 0);
            if (std::ranges::any_of(expected, [&](size_t what) { return found == GetOfPart(what); })) {
                continue;
            }
            bool isBorder = false;
            for (const int right : {-kBorder, 0, kBorder}) {
                for (const int up : {-kBorder, 0, kBorder}) {
                    isBorder = isBorder || expect(right, up) != expected;
                }
            }
            // Counts only if the rays two texels away in eight directions expect the same as this
            // one. The message names the number of the solid, even if all solids form one part.
            if (!isBorder && wrong++ == 0) {
                example = std::to_string(found) + " instead of " + std::to_string(*expected.begin()) +
                          " at " + std::to_string(i % kSide) + ", " + std::to_string(i / kSide);
            }
        }
        EXPECT_LE(wrong, kFewTexels) << "seed " << seed << ": " << example;
    }
}

// Planes of the parts come with caps alone, those of the support with and without. One part with
// all solids is drawn once with each kind of planes.
INSTANTIATE_TEST_SUITE_P(Ways, SectionsTest,
                         testing::Values(Way{true, false, true}, Way{true, false, false},
                                         Way{true, true, true}, Way{false, false, true},
                                         Way{false, false, false}, Way{false, true, true},
                                         Way{true, false, true, true}, Way{false, true, true, true}));

}  // namespace
