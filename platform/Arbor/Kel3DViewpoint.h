#pragma once
#include <Arbor/KelBoundingElement.h>
#include <Arbor/KelViewpoint.h>

#include <algorithm>
#include <limits>
#include <optional>
#include <span>

class Kel3DBagRep;

// The values of the viewpoint below. Apart, so that an assignment is told of when all of them are there.
struct Kel3DViewpointValues {
    struct Frustum {
        float m_Left, m_Right, m_Bottom, m_Top;
    };
    // Between which something lies; nothing by default.
    struct Depths {
        bool IsEmpty() const { return m_Nearest > m_Farthest; }
        void Enclose(const Depths& other) {
            m_Nearest = std::min(m_Nearest, other.m_Nearest);
            m_Farthest = std::max(m_Farthest, other.m_Farthest);
        }

        double m_Nearest = std::numeric_limits<double>::max();
        double m_Farthest = std::numeric_limits<double>::lowest();
    };

    int m_Main3D = 0;
    KelMathPoint m_Origin;
    KelMathPoint m_Target{0, 0, -1};
    KelMathDirection m_Up{0, 1, 0};
    // Kept apart from the values above, so that a movement and its inverse leave them untouched.
    Kel4x4Matrix m_Placement;
    uint32_t m_ProjectionType = 0;
    std::optional<KelMathDirection> m_ProjectionDirection;
    int m_IndirectAxes = 0;
    float m_Near = 0.1f;
    float m_Far = 1000.0f;
    std::optional<Frustum> m_FixedFrustum;
    Depths m_DepthsOfOthers;
    KelMathPoint m_WorldScale{1, 1, 1};
    int m_ClippingMode = 0;
    float m_ClippingValues[2] = {};
    float m_FocusDistance = 1.0f;
    float m_Aperture = 0.0f;
    float m_FieldAngle = 15.0f;
    float m_ShutterSpeed = 0.005f;
    KelReference<Kel3DBagRep> m_Bag;
};

// A camera in space. It looks from its origin to its target; the field angle is half the horizontal opening.
// An orthographic view shows what a perspective one shows at the focus distance.
class Kel3DViewpoint : public KelViewpoint, private Kel3DViewpointValues {
public:
    using Kel3DViewpointValues::Depths;

    // Looks from the origin along -z.
    Kel3DViewpoint();
    Kel3DViewpoint(const Kel3DViewpoint& other);
    // Tells of the change, as the setters do.
    Kel3DViewpoint& operator=(const Kel3DViewpoint& other);
    ~Kel3DViewpoint() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Dispatched by the destructor.
    static constexpr KelCallbackEvent VIEWPOINT3D_DESTROYED = "VIEWPOINT3D_DESTROYED";

    bool Is3D() const override { return true; }
    // Such a view follows the support's settings, and the engine retains its scene. To be set for each one
    // that shows the scene in a place of its own; those that share its camera, as manipulators do, are
    // further views. One that lies over another needs the background that SetGLViewport describes. Fixed as
    // KelSupport::AddViewpoint says.
    int IsMain3DViewpoint() const { return m_Main3D; }
    void SetMain3DViewpoint(int main) { m_Main3D = main; }
    // The same for a viewpoint of any kind; false for null.
    static bool IsMain3D(const KelViewpoint* viewpoint) {
        const auto* const spatial = KelSysDynamicCast<Kel3DViewpoint>(viewpoint);
        return spatial != nullptr && spatial->IsMain3DViewpoint();
    }

    void Set(const KelMathPoint& position, const KelMathDirection& sight, const KelMathDirection& up);
    KelMathPoint GetOrigin() const;
    void SetOrigin(const KelMathPoint& origin);
    KelMathPoint GetTarget() const;
    void SetTarget(const KelMathPoint& target);
    KelMathDirection GetUpVector() const;
    void SetUpVector(const KelMathDirection& up);
    KelMathDirection GetSightDirection() const;
    // Keeps the distance of the target.
    void SetSightDirection(const KelMathDirection& sight);

    // 0 orthographic, 1 perspective. How much an orthographic view shows follows from the focus distance.
    uint32_t GetProjectionType() const override { return m_ProjectionType; }
    void SetProjectionType(uint32_t type) {
        const CameraChange change(*this);
        m_ProjectionType = type;
    }
    // An oblique projection: an orthographic view shows its points along this direction instead of the sight
    // direction. What lies at the focus distance stays where it is. A perspective view takes no notice.
    bool HasProjectionDirection() const { return m_ProjectionDirection.has_value(); }
    // The sight direction when there is none.
    KelMathDirection GetProjectionDirection() const;
    void SetProjectionDirection(const KelMathDirection& direction);
    void SetProjectionDirectionAs(const Kel3DViewpoint& other);
    // Comes between the view matrix and the projection. The identity when nothing is oblique.
    Kel4x4Matrix GetObliqueMatrix() const;
    // Left-handed axes: the picture is mirrored.
    void SetIndirectAxisMode(int indirect = 1) {
        const CameraChange change(*this);
        m_IndirectAxes = indirect;
    }
    int IsIndirectAxisMode() const { return m_IndirectAxes; }

    // Orthonormal axes of the picture; the normal points to the viewer.
    KelMathDirection GetRight() const;
    KelMathDirection GetUp() const;
    KelMathDirection GetNormal() const;
    // From the viewpoint to the scaled world. The view matrix is its inverse.
    Kel4x4Matrix GetMatrix() const;
    Kel4x4Matrix GetInverseMatrix(double* determinant = nullptr) const;
    // Moves the camera as the matrix moves the world around it.
    Kel3DViewpoint& operator*=(const Kel4x4Matrix& matrix);

    // Near and far plane from the bounds of all reps; the scene's are those that GetBoundingSphere leaves
    // out. A perspective near plane goes as close to the eye as the nearest part of them, but what lies
    // behind the eye doesn't count. Grounds stand in the scaled world; they reach far, and are only as near
    // as their planes.
    void SetNearFar(float width, float height, float mmInSupportUnit,
                    std::span<const KelFlatBounds> grounds = {}, const Kel3DBoundingSphere& scene = {});
    // Between which SetNearFar finds the reps alone; the planes of a fixed frustum.
    Depths GetDepths(float width, float height, float mmInSupportUnit,
                     const Kel3DBoundingSphere& scene) const;
    // SetNearFar encloses them, too: what other views with this camera show. The engine sets them for each
    // frame.
    void SetDepthsOfOthers(const Depths& depths) { m_DepthsOfOthers = depths; }
    float GetNearPlane() const override { return m_Near; }
    float GetFarPlane() const { return m_Far; }
    // The eye itself is kept, so that a perspective view needs no shift.
    void ComputePerspectiveTranslation() {}
    void GetFrustum(float width, float height, float mmInSupportUnit, float ratioWH, float& left,
                    float& right, float& bottom, float& top, float& nearPlane, float& farPlane) const;
    // Fixes the frustum, near and far included.
    void SetFrustum(float left, float right, float bottom, float top, float nearPlane, float farPlane,
                    int mode);
    // Units of the model that a millimetre on the support shows, at distance 1 in a perspective view.
    float GetScaleFactor(float width, float height, float mmInSupportUnit = 1.0f, float ratioWH = 0.0f) const;
    float GetFixedSizeScale(float width, float height, float mmInSupportUnit, float ratioWH) const override;
    Kel4x4Matrix ComputeProjectionMatrix(float width, float height, float ratioWH) const override;

    // Scale of the world before the camera sees it. The camera itself stands in the scaled world, and so do
    // the points that it projects, lights that have a place, and grounds that are fixed.
    void GetWorldScale(double& x, double& y, double& z) const;
    Kel4x4Matrix GetWorldScaleMatrix() const;
    void SetWorldScale(double x, double y, double z) {
        const CameraChange change(*this);
        m_WorldScale = {x, y, z};
    }
    bool IsWorldUniformlyScaled() const;

    // Only kept: near and far plane follow the reps. KelSupportSettings::m_ClippingPlanes cut the scene.
    int GetClippingMode() const { return m_ClippingMode; }
    void GetClippingValue(float& first, float& second) const;
    void SetClipping(int mode, float first, float second);
    // In an orthographic view the visible width grows with it: 2 * distance * tan(field angle). A target that
    // stands already stays.
    float GetFocusDistance() const { return m_FocusDistance; }
    void SetFocusDistance(float distance) {
        const CameraChange change(*this);
        m_FocusDistance = distance;
    }
    float GetAperture() const { return m_Aperture; }
    void SetAperture(float aperture) {
        const CameraChange change(*this);
        m_Aperture = aperture;
    }
    // Degrees, for half the width: a wider picture needs more to show the same height.
    float GetFieldAngle() const { return m_FieldAngle; }
    void SetFieldAngle(float angle) {
        const CameraChange change(*this);
        m_FieldAngle = angle;
    }
    // Seconds; 0.005 means no motion blur.
    float GetShutterSpeed() const { return m_ShutterSpeed; }
    void SetShutterSpeed(float seconds) {
        const CameraChange change(*this);
        m_ShutterSpeed = seconds;
    }

    // Around the bag and the valid reps of the lists, but for highlights. The scene below the first root has
    // bounds of its own: GetPlacedBoundingSphere of that root.
    Kel3DBoundingSphere GetBoundingSphere() const;
    // Carries bounds that the reps don't have. Owned by the viewpoint.
    Kel3DBagRep* GetBag();
    void _CopyRep(const KelViewpoint& other) { ShareReps(other); }
    // Marked as the highlighted ones, each in a colour of its own, with m_MultiColor.
    ::list<KelRep>& GetMultiColorHighlightRepList() { return GetRepList(eMultiColorHighlight); }

    KelViewpoint* FullClone() const override { return new Kel3DViewpoint(*this); }
    KelViewpoint* Clone() const override;

    KelViewportRectangle Get3DViewport() const { return GetViewport(); }
    // Pixels of the support in x and y, with y up, depth 0 to 1 in z; each the other's inverse. For a view
    // that fills its support the viewport is {0, 0, width, height}: Get3DViewport has no size before
    // CreateViewport.
    KelMathPoint ProjectToPixels(const KelMathPoint& point, const KelViewportRectangle& viewport) const;
    KelMathPoint UnprojectFromPixels(const KelMathPoint& pixels, const KelViewportRectangle& viewport) const;

private:
    // Takes the movements by operator*= into origin, target and up.
    void _ApplyPlacement();
    // The near plane of a perspective view of reps that begin behind the eye or not far before it.
    double _ComputeNearPlane(double farthest, float width, float height) const;
    // How deep the first point of a plane lies that a perspective view shows; the largest number when it
    // shows none. Point and normal are in the space of the view.
    double _GetNearestOfPlane(const KelMathPoint& point, const KelMathDirection& normal, float width,
                              float height) const;
    // Of the picture at distance 1, or of a larger one.
    KelMathPoint2D _GetCorner(float width, float height) const;
    // Half the width of the picture: at the focus distance, or at distance 1 in a perspective view.
    double _GetHalfWidth() const;
};
