/*
 * Keeps a camera as origin, target and up vector plus a separate placement matrix, and turns them
 * into view and projection matrices. Movements by operator*= gather in the placement; getters
 * apply it on the way out, while setters of a single point or direction first take it into the
 * stored values. SetNearFar derives the depth planes from the bounds of the reps, and GetFrustum
 * and ComputeProjectionMatrix read them, so it has to run before these unless SetFrustum has fixed
 * the planes.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelReps.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Shares of the far distance. The closer the near plane, the less depth is left to tell distant things apart
// that aren't surfaces, such as texts and free lines: it comes as close as the first only for what may lie
// around the eye, closer only for a part that is there, and never closer than the last, which shows a screw
// in a site of ten kilometres.
constexpr double kNearestShare = 1e-4;
constexpr double kEnoughShare = 0.1;  // from here on nothing is gained
constexpr double kNearestShareOfPart = 1e-2;
constexpr double kLeastShare = 1.0 / (1 << 22);

// Of the distance: planes that lie closer together, as those of a single point, are moved apart by it. With
// more, thin parts that are far away would lose their order.
constexpr double kRoom = 4 * std::numeric_limits<float>::epsilon();

KelMathDirection Normalized(KelMathDirection direction) {
    direction.Normalize();
    return direction;
}

// Leaves out the translation, m[12] to m[14], which would make a direction depend on where the
// camera stands. The result has length 1, so a scale in the matrix doesn't reach the caller.
KelMathDirection TransformDirection(const Kel4x4Matrix& matrix, const KelMathDirection& direction) {
    double m[16];
    matrix.GetMatrix(m);
    return Normalized({direction.x * m[0] + direction.y * m[4] + direction.z * m[8],
                       direction.x * m[1] + direction.y * m[5] + direction.z * m[9],
                       direction.x * m[2] + direction.y * m[6] + direction.z * m[10]});
}

// With sight (0, -1, 0) and up (0, 1, 0) the cross product is null and has no direction; the z
// axis then stands in and gives right (-1, 0, 0). The choice by sight.y keeps the substitute from
// being parallel to the sight as well.
KelMathDirection MakeRight(const KelMathDirection& sight, const KelMathDirection& up, int indirect) {
    KelMathDirection right = sight.Cross(up);
    if (right.Length() < 1e-12) {
        // Up along the sight direction: any upright axis will do.
        right = sight.Cross(std::abs(sight.y) < 0.9 ? KelMathDirection(0, 1, 0) : KelMathDirection(0, 0, 1));
    }
    return Normalized(right * (indirect ? -1.0 : 1.0));
}

bool IsInScene(const KelRep& rep, const KelViewpoint& viewpoint) {
    bool isInScene = viewpoint.IsTop(rep);
    rep.ForEachParent([&](const KelRep& parent) { isInScene = isInScene || IsInScene(parent, viewpoint); });
    return isInScene;
}

// Depths between which a sphere lies, in the space of the view.
double GetNearest(const Kel3DBoundingSphere& sphere) {
    // The view looks along -z, so depth is -z: a centre at z = -10 with radius 2 gives 8 here and
    // 12 in GetFarthest. Negative depths lie behind the eye.
    return -sphere.GetCenter().z - sphere.GetRadius();
}
double GetFarthest(const Kel3DBoundingSphere& sphere) {
    return -sphere.GetCenter().z + sphere.GetRadius();
}

}  // namespace

const KelMetaClass* Kel3DViewpoint::MetaObject() {
    static const KelMetaClass meta("Kel3DViewpoint", KelViewpoint::MetaObject());
    return &meta;
}

Kel3DViewpoint::Kel3DViewpoint() = default;
Kel3DViewpoint::Kel3DViewpoint(const Kel3DViewpoint& other) = default;

Kel3DViewpoint& Kel3DViewpoint::operator=(const Kel3DViewpoint& other) {
    const CameraChange change(*this);
    KelViewpoint::operator=(other);
    static_cast<Kel3DViewpointValues&>(*this) = other;
    return *this;
}

Kel3DViewpoint::~Kel3DViewpoint() {
    _Publish(VIEWPOINT3D_DESTROYED);
}

KelViewpoint* Kel3DViewpoint::Clone() const {
    auto* clone = new Kel3DViewpoint(*this);
    clone->RemoveAllReps();
    // The copy refers to the original's bag; without this, bounds put into one bag would count for
    // both viewpoints. GetBag makes a new one when asked.
    clone->m_Bag = {};
    return clone;
}

void Kel3DViewpoint::Set(const KelMathPoint& position, const KelMathDirection& sight,
                         const KelMathDirection& up) {
    const CameraChange change(*this);
    m_Placement = {};
    m_Origin = position;
    m_Target = position + KelMathPoint(Normalized(sight)) * m_FocusDistance;
    m_Up = up;
}

KelMathPoint Kel3DViewpoint::GetOrigin() const {
    return KelProjection::Transform(m_Placement, m_Origin);
}

void Kel3DViewpoint::SetOrigin(const KelMathPoint& origin) {
    const CameraChange change(*this);
    // Without this the placement would move the new origin once more on reading, as GetOrigin
    // applies it. The setters of the other points and directions call it for the same reason.
    _ApplyPlacement();
    m_Origin = origin;
}

KelMathPoint Kel3DViewpoint::GetTarget() const {
    return KelProjection::Transform(m_Placement, m_Target);
}

void Kel3DViewpoint::SetTarget(const KelMathPoint& target) {
    const CameraChange change(*this);
    _ApplyPlacement();
    m_Target = target;
}

KelMathDirection Kel3DViewpoint::GetUpVector() const {
    return m_Placement.IsIdentity() ? m_Up : TransformDirection(m_Placement, m_Up);
}

void Kel3DViewpoint::SetUpVector(const KelMathDirection& up) {
    const CameraChange change(*this);
    _ApplyPlacement();
    m_Up = up;
}

KelMathDirection Kel3DViewpoint::GetSightDirection() const {
    const KelMathDirection sight(m_Target - m_Origin);
    return m_Placement.IsIdentity() ? Normalized(sight) : TransformDirection(m_Placement, sight);
}

void Kel3DViewpoint::SetSightDirection(const KelMathDirection& sight) {
    const CameraChange change(*this);
    _ApplyPlacement();
    // Measured after the placement is taken in, so that a scale in it counts. A target on the
    // origin leaves no distance to keep, and the focus distance takes over.
    const double distance = (m_Target - m_Origin).Length();
    m_Target = m_Origin + KelMathPoint(Normalized(sight)) * (distance > 0 ? distance : m_FocusDistance);
}

KelMathDirection Kel3DViewpoint::GetProjectionDirection() const {
    if (!m_ProjectionDirection) {
        return GetSightDirection();
    }
    return m_Placement.IsIdentity() ? *m_ProjectionDirection
                                    : TransformDirection(m_Placement, *m_ProjectionDirection);
}

void Kel3DViewpoint::SetProjectionDirection(const KelMathDirection& direction) {
    const CameraChange change(*this);
    _ApplyPlacement();
    m_ProjectionDirection = direction;
}

void Kel3DViewpoint::SetProjectionDirectionAs(const Kel3DViewpoint& other) {
    if (other.HasProjectionDirection()) {
        SetProjectionDirection(other.GetProjectionDirection());
    } else {
        const CameraChange change(*this);
        m_ProjectionDirection.reset();
    }
}

// Each value is read through its getter, which applies the placement, so the placement may be
// reset only at the end. Reset earlier, the remaining values would be stored unmoved.
void Kel3DViewpoint::_ApplyPlacement() {
    if (!m_Placement.IsIdentity()) {
        if (m_ProjectionDirection) {
            m_ProjectionDirection = GetProjectionDirection();
        }
        const KelMathPoint origin = GetOrigin();
        const KelMathPoint target = GetTarget();
        m_Up = GetUpVector();
        m_Origin = origin;
        m_Target = target;
        m_Placement = {};
    }
}

KelMathDirection Kel3DViewpoint::GetRight() const {
    return MakeRight(GetSightDirection(), GetUpVector(), m_IndirectAxes);
}

KelMathDirection Kel3DViewpoint::GetUp() const {
    const KelMathDirection sight = GetSightDirection();
    // Made with indirect 0, so that left-handed axes flip only the right and the picture isn't
    // turned upside down.
    return MakeRight(sight, GetUpVector(), 0).Cross(sight);
}

KelMathDirection Kel3DViewpoint::GetNormal() const {
    return GetSightDirection() * -1.0;
}

Kel4x4Matrix Kel3DViewpoint::GetMatrix() const {
    // The placement acts on the unmoved axes: a movement that mirrors or scales shows in the matrix.
    const KelMathDirection sight = Normalized(KelMathDirection(m_Target - m_Origin));
    Kel4x4Matrix matrix(MakeRight(sight, m_Up, m_IndirectAxes), MakeRight(sight, m_Up, 0).Cross(sight),
                        sight * -1.0, m_Origin);
    if (!m_Placement.IsIdentity()) {
        matrix = m_Placement * matrix;
    }
    return matrix;
}

Kel4x4Matrix Kel3DViewpoint::GetObliqueMatrix() const {
    if (m_ProjectionType != 0 || !m_ProjectionDirection) {
        return {};
    }
    const KelMathDirection direction = GetProjectionDirection();
    const double depth = direction.Dot(GetSightDirection());
    if (std::abs(depth) < 1e-6 * direction.Length()) {
        return {};  // it would never meet the picture
    }
    // To the side for each unit towards the viewer.
    const double x = direction.Dot(GetRight()) / depth;
    const double y = direction.Dot(GetUp()) / depth;
    // Shears x and y by z and leaves the depth as it was. With x = 0.5 and a focus distance of 10,
    // a point at z = -8 moves by -8 * 0.5 + 10 * 0.5 = 1 to the right, and one at z = -10 doesn't
    // move.
    return {{1, 0, 0}, {0, 1, 0}, {x, y, 1}, {x * m_FocusDistance, y * m_FocusDistance, 0}};
}

Kel4x4Matrix Kel3DViewpoint::GetInverseMatrix(double* determinant) const {
    const Kel4x4Matrix matrix = GetMatrix();
    // The determinant is that of the viewpoint's own matrix, not of the inverse. Below zero the
    // picture is mirrored, by indirect axes or by a mirroring placement; both together cancel out.
    if (determinant) {
        *determinant = matrix.GetDeterminant();
    }
    return matrix.GetInverse();
}

Kel3DViewpoint& Kel3DViewpoint::operator*=(const Kel4x4Matrix& matrix) {
    const CameraChange change(*this);
    m_Placement = matrix * m_Placement;
    return *this;
}

// Starts from one sphere around everything. In a perspective view this may reach the eye or lie
// around it, and then _ComputeNearPlane looks at the parts. The result stays empty without finite
// bounds, or when everything lies behind a perspective eye.
Kel3DViewpoint::Depths Kel3DViewpoint::GetDepths(float width, float height, float mmInSupportUnit,
                                                 const Kel3DBoundingSphere& scene) const {
    if (m_FixedFrustum) {
        return {m_Near, m_Far};
    }
    Depths depths;
    Kel3DBoundingSphere bounds = GetBoundingSphere();
    bounds += scene;
    if (bounds.IsFinite()) {
        const bool isPerspective = m_ProjectionType == 1;
        // Reps stand in the world before its scale, the camera in the scaled one, so the scale is
        // applied first.
        const Kel3DBoundingSphere seen = bounds.GetMoved(GetInverseMatrix() * GetWorldScaleMatrix());
        const double end = GetFarthest(seen);
        if (!isPerspective || end > 0) {
            // What has a size on the support, as a manipulator, is as deep as it is wide there.
            const double size = bounds.GetRadiusMM() * GetScaleFactor(width, height, mmInSupportUnit);
            // In a perspective view the scale factor holds for distance 1 and the size grows with
            // the depth. With a field angle of 45 degrees and a support 1,000 units wide at 0.5 mm
            // each, the factor is 2 / 500 = 0.004, so a radius of 10 mm takes 0.04 * 50 = 2 units
            // at depth 50.
            const auto getSize = [&](double depth) { return isPerspective ? size * std::abs(depth) : size; };
            const double begin = GetNearest(seen);
            depths = {begin - getSize(begin), end + getSize(end)};
            // With the far end at 100, only a sphere that begins before 10 has its parts looked
            // at. The larger result holds, as nothing begins before the sphere itself.
            if (isPerspective && depths.m_Nearest < end * kEnoughShare) {
                depths.m_Nearest = std::max(depths.m_Nearest, _ComputeNearPlane(end, width, height));
            }
        }
    }
    return depths;
}

void Kel3DViewpoint::SetNearFar(float width, float height, float mmInSupportUnit,
                                std::span<const KelFlatBounds> grounds, const Kel3DBoundingSphere& scene) {
    if (m_FixedFrustum) {
        return;
    }
    const Kel4x4Matrix toView = GetInverseMatrix();
    const bool isPerspective = m_ProjectionType == 1;
    Depths depths = GetDepths(width, height, mmInSupportUnit, scene);
    // However far a ground reaches, parts need the depth that they have without it.
    const double leastOfParts = depths.m_Farthest * kLeastShare;
    depths.Enclose(m_DepthsOfOthers);
    for (const KelFlatBounds& ground : grounds) {
        const Kel3DBoundingSphere seen = ground.m_Sphere.GetMoved(toView);
        const double end = GetFarthest(seen);
        if (isPerspective && end <= 0) {
            continue;
        }
        double begin = GetNearest(seen);
        if (isPerspective) {
            const KelMathDirection normal = TransformDirection(toView, ground.m_Normal);
            // Empty depths have the lowest double as farthest, which makes leastOfParts negative;
            // the ground's own reach is the measure then.
            const double least = leastOfParts > 0 ? leastOfParts : end * kLeastShare;
            // The sphere of a wide ground can reach past the eye, so its plane says more about
            // where it comes into sight. A plane that no line of sight meets gives the largest
            // double and so doesn't pull the nearest depth in.
            begin = std::max({begin, _GetNearestOfPlane(seen.GetCenter(), normal, width, height), least});
        }
        depths.Enclose({begin, end});
    }
    if (depths.IsEmpty()) {
        m_Near = 0.1f;
        m_Far = 1000.0f;
        return;
    }
    // In the plane of the eye, which only a parallel view shows, the picture's size stands for the distance.
    const double room = kRoom * std::max(std::abs(depths.m_Farthest), isPerspective ? 0 : _GetHalfWidth());
    // At a depth of 1,000 the room is about 0.0005: a single point there gets planes at about
    // 999.9995 and 1000.0005. Equal planes would make the projection divide by zero.
    if (depths.m_Farthest - depths.m_Nearest < room) {
        depths.Enclose({depths.m_Nearest - room, depths.m_Farthest + room});
    }
    m_Near = static_cast<float>(depths.m_Nearest);
    m_Far = static_cast<float>(depths.m_Farthest);
    // Rounding must not cut off what lies in them.
    constexpr float kEnd = std::numeric_limits<float>::max();
    // The cast rounds to the nearest float, which may lie on either side. Where it went inwards,
    // the plane moves one float outwards.
    m_Near = m_Near > depths.m_Nearest ? std::nextafter(m_Near, -kEnd) : m_Near;
    m_Far = m_Far < depths.m_Farthest ? std::nextafter(m_Far, kEnd) : m_Far;
}

// Starts at a tenth of the far distance and only comes closer as reps, roots and the bag are
// visited. The least value wins, whatever the order of the visits.
double Kel3DViewpoint::_ComputeNearPlane(double farthest, float width, float height) const {
    // What is seen at some distance lies at least this part of it deep, in the corners of the picture, too.
    const auto [x, y] = _GetCorner(width, height);
    // With 45 degrees and a square picture the corner is (1, 1) and this is 1 / sqrt(3), about
    // 0.577: what begins 10 away from the eye is at least 5.77 deep where it shows.
    const double cosine = 1 / std::sqrt(1 + x * x + y * y);

    const double aroundEye = farthest * kNearestShare;
    double nearPlane = farthest * kEnoughShare;
    const KelRep::BoundsVisitor visit = [&](const Kel3DBoundingSphere& sphere, const KelRep* part,
                                            const Kel4x4Matrix& place) {
        const double deepest = GetFarthest(sphere);
        double nearest = (KelMathPoint(sphere.GetCenter()).Length() - sphere.GetRadius()) * cosine;
        // Neither a sphere wholly behind the eye nor one that begins beyond the present plane can
        // bring the plane closer, and nor can anything inside it.
        if (deepest <= 0 || nearest >= nearPlane) {
            return false;
        }
        if (part != nullptr) {
            // The spheres of floors and walls reach the eye, which stands before them. Around it, only its
            // size hints at where the part begins.
            nearest = std::max(nearest, part->GetOwnDistance(place) * cosine);
            // With the far end at 1,000, aroundEye is 0.1. A part around the eye that reaches 5
            // deep gives min(0.05, 0.1) = 0.05, one that reaches 50 deep gives 0.1. A part that
            // begins farther away than that counts with its own distance.
            nearPlane =
                std::min(nearPlane, std::max(nearest, std::min(deepest * kNearestShareOfPart, aroundEye)));
        }
        return true;
    };
    const auto visitAll = [&](const KelRep& rep, const Kel4x4Matrix& place) {
        if (!rep.AreBoundsKnown()) {
            nearPlane = std::min(nearPlane, aroundEye);
        }
        rep.VisitBounds(place, visit);
    };
    const Kel4x4Matrix toView = GetInverseMatrix() * GetWorldScaleMatrix();
    // Most highlights are parts of the scene, which counts below, or name a place in it.
    for (const RepList which : {eHighlight, ePrehighlight, eMultiColorHighlight}) {
        for (const KelRep* const rep : GetRepList(which)) {
            if (rep->Is3D() && rep->IsValid() && !IsInScene(*rep, *this)) {
                rep->ForEachPlace(
                    [&](const Kel4x4Matrix& place) { rep->VisitBounds(toView * place, visit); });
            }
        }
    }
    for (const RepList which : {eReps, eOnTop, eFurtive, eDialog}) {
        for (const KelRep* const rep : GetRepList(which)) {
            if (rep->Is3D() && rep->IsValid()) {
                rep->ForEachPlace([&](const Kel4x4Matrix& place) { visitAll(*rep, toView * place); });
            } else if (rep->Is3D()) {
                nearPlane = std::min(nearPlane, aroundEye);  // drawn, but its bounds don't count
            }
        }
    }
    // From the first root on, unlike in GetBoundingSphere: the caller of GetDepths hands in a
    // sphere for that scene, but its parts have to be looked at here.
    for (uint32_t i = 0; const KelRep* const root = GetRootRep(i); ++i) {
        visitAll(*root, toView);
    }
    if (m_Bag) {
        visitAll(*m_Bag, toView);
    }
    return std::max(nearPlane, farthest * kLeastShare);
}

double Kel3DViewpoint::_GetNearestOfPlane(const KelMathPoint& point, const KelMathDirection& normal,
                                          float width, float height) const {
    // A line of sight is (u, v, -1) times its depth, with u and v within the corner, and meets the
    // plane at depth distance / (u * normal.x + v * normal.y - normal.z). The greatest approach
    // gives the least depth. For a level view 2 above a ground, with normal (0, 1, 0) and y = 0.5,
    // that is 2 / 0.5 = 4.
    const auto [x, y] = _GetCorner(width, height);
    const double distance = KelMathDirection(point).Dot(normal);
    // By which the line of sight that meets the plane first comes closer to it: one in a corner.
    const double approach =
        x * std::abs(normal.x) + y * std::abs(normal.y) + (distance < 0 ? normal.z : -normal.z);
    // At zero or less no line of sight in the picture comes closer to the plane, as when looking
    // up from a ground.
    return approach > 0 ? std::abs(distance) / approach : std::numeric_limits<double>::max();
}

KelMathPoint2D Kel3DViewpoint::_GetCorner(float width, float height) const {
    const double side = _GetHalfWidth();
    return {side, side * (width > 0 ? std::max(height / width, 1.0f) : 1)};
}

double Kel3DViewpoint::_GetHalfWidth() const {
    const double slope = std::tan(m_FieldAngle * ONK::vTConstants<double>::kDegToRad);
    return m_ProjectionType == 1 ? slope : slope * m_FocusDistance;
}

void Kel3DViewpoint::GetFrustum(float width, float height, float, float ratioWH, float& left, float& right,
                                float& bottom, float& top, float& nearPlane, float& farPlane) const {
    if (m_FixedFrustum) {
        left = m_FixedFrustum->m_Left;
        right = m_FixedFrustum->m_Right;
        bottom = m_FixedFrustum->m_Bottom;
        top = m_FixedFrustum->m_Top;
    } else {
        const bool hasSize = width > 0.0f && height > 0.0f;
        // The actual size goes before ratioWH, and 1 stands in without either. 800 by 400 gives 2,
        // so a half width of 1 goes with a top of 0.5.
        const double ratio = hasSize ? width / height : ratioWH > 0.0f ? ratioWH : 1.0f;
        // The edges of a perspective frustum lie on the near plane, so they grow with m_Near and
        // the picture keeps its opening when the plane moves.
        const double half = m_ProjectionType == 1 ? _GetHalfWidth() * m_Near : _GetHalfWidth();
        right = static_cast<float>(half);
        top = static_cast<float>(half / ratio);
        left = -right;
        bottom = -top;
    }
    nearPlane = m_Near;
    farPlane = m_Far;
}

void Kel3DViewpoint::SetFrustum(float left, float right, float bottom, float top, float nearPlane,
                                float farPlane, int) {
    const CameraChange change(*this);
    // From here on SetNearFar leaves near and far alone, and GetFrustum returns these edges
    // whatever the size of the support.
    m_FixedFrustum = {left, right, bottom, top};
    m_Near = nearPlane;
    m_Far = farPlane;
}

float Kel3DViewpoint::GetScaleFactor(float width, float, float mmInSupportUnit, float) const {
    double pictureWidth = 2 * _GetHalfWidth();
    if (m_FixedFrustum) {
        pictureWidth = std::abs(m_FixedFrustum->m_Right - m_FixedFrustum->m_Left);
        if (m_ProjectionType == 1) {
            // Brings the width from the near plane, where the edges are given, to distance 1.
            pictureWidth /= m_Near;
        }
    }
    const double factor = pictureWidth / (width * mmInSupportUnit);
    // A support without width divides by zero and gives infinity; 1 keeps that out of the sizes
    // computed from the factor.
    return factor > 0 && std::isfinite(factor) ? static_cast<float>(factor) : 1.0f;
}

float Kel3DViewpoint::GetFixedSizeScale(float width, float height, float mmInSupportUnit,
                                        float ratioWH) const {
    return GetScaleFactor(width, height, mmInSupportUnit, ratioWH);
}

Kel4x4Matrix Kel3DViewpoint::ComputeProjectionMatrix(float width, float height, float ratioWH) const {
    float left, right, bottom, top, nearPlane, farPlane;
    GetFrustum(width, height, 1.0f, ratioWH, left, right, bottom, top, nearPlane, farPlane);
    const auto make =
        m_ProjectionType == 1 ? KelProjection::MakePerspective : KelProjection::MakeOrthographic;
    return make(left, right, bottom, top, nearPlane, farPlane) * GetObliqueMatrix();
}

void Kel3DViewpoint::GetWorldScale(double& x, double& y, double& z) const {
    x = m_WorldScale.x;
    y = m_WorldScale.y;
    z = m_WorldScale.z;
}

Kel4x4Matrix Kel3DViewpoint::GetWorldScaleMatrix() const {
    return {{m_WorldScale.x, 0, 0}, {0, m_WorldScale.y, 0}, {0, 0, m_WorldScale.z}, {}};
}

bool Kel3DViewpoint::IsWorldUniformlyScaled() const {
    return m_WorldScale.x == m_WorldScale.y && m_WorldScale.y == m_WorldScale.z;
}

void Kel3DViewpoint::GetClippingValue(float& first, float& second) const {
    first = m_ClippingValues[0];
    second = m_ClippingValues[1];
}

void Kel3DViewpoint::SetClipping(int mode, float first, float second) {
    const CameraChange change(*this);
    m_ClippingMode = mode;
    m_ClippingValues[0] = first;
    m_ClippingValues[1] = second;
}

// In the world before its scale, which GetDepths applies. Flat reps and those that aren't valid
// are passed over.
Kel3DBoundingSphere Kel3DViewpoint::GetBoundingSphere() const {
    Kel3DBoundingSphere sphere;
    if (m_Bag) {
        sphere = m_Bag->GetBoundingSphere();
    }
    const auto add = [&sphere](const KelRep& rep) {
        if (rep.Is3D() && rep.IsValid()) {
            sphere += rep.GetSceneBoundingSphere();
        }
    };
    for (const RepList which : {eReps, eOnTop, eFurtive, eDialog}) {
        for (const KelRep* rep : GetRepList(which)) {
            add(*rep);
        }
    }
    // The scene below the first one is the engine's to count.
    for (uint32_t i = 1; const KelRep* const root = GetRootRep(i); ++i) {
        add(*root);
    }
    return sphere;
}

Kel3DBagRep* Kel3DViewpoint::GetBag() {
    if (!m_Bag) {
        m_Bag = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    }
    return m_Bag.Get();
}

// The point is in the scaled world, since GetWorldScaleMatrix isn't part of the product. Depth
// follows from the current near and far planes, so UnprojectFromPixels gives the point back only
// while the camera, these planes and the viewport stay the same.
KelMathPoint Kel3DViewpoint::ProjectToPixels(const KelMathPoint& point,
                                             const KelViewportRectangle& viewport) const {
    const Kel4x4Matrix projection =
        ComputeProjectionMatrix(viewport.m_Width, viewport.m_Height, GetRatioWH());
    return KelProjection::ToPixels(projection * GetInverseMatrix(), point, viewport);
}

KelMathPoint Kel3DViewpoint::UnprojectFromPixels(const KelMathPoint& pixels,
                                                 const KelViewportRectangle& viewport) const {
    const Kel4x4Matrix projection =
        ComputeProjectionMatrix(viewport.m_Width, viewport.m_Height, GetRatioWH());
    return KelProjection::FromPixels(projection * GetInverseMatrix(), pixels, viewport);
}
