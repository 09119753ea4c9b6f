#pragma once
#include <Arbor/KelBoundingElement.h>
#include <Arbor/KelViewpoint.h>

// The values of the viewpoint below. Apart, so that an assignment is told of when all of them are there.
struct Kel2DViewpointValues {
    int m_Depth = 0;
    KelMathPoint2D m_Origin;
    float m_Zoom = 1.0f;
    bool m_Tiled = false;
    float m_SupportWidth = 0.0f;
    float m_SupportHeight = 0.0f;
    float m_MMInSupportUnit = 1.0f;
};

// A camera on a plane: a drawing, a background or an overlay. One unit of the model is one millimetre on the
// support, times the zoom; the origin is the middle of the picture.
//
// Each change draws the whole sheet anew. One over which the pointer hovers is better made of parts with
// lines, in a main Kel3DViewpoint that looks from above: there only the highlight is drawn anew, and
// supersampling smooths the lines.
class Kel2DViewpoint : public KelViewpoint, private Kel2DViewpointValues {
public:
    Kel2DViewpoint() = default;
    Kel2DViewpoint(const Kel2DViewpoint&) = default;
    // Tells of the change, as the setters do.
    Kel2DViewpoint& operator=(const Kel2DViewpoint& other);
    ~Kel2DViewpoint() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Dispatched by the destructor.
    static constexpr KelCallbackEvent VIEWPOINT2D_DESTROYED = "VIEWPOINT2D_DESTROYED";

    bool Is3D() const override { return false; }
    float GetNearPlane() const override { return -kDepthRange; }
    // 0: without depth. Fixed as KelSupport::AddViewpoint says, and only with an environment's viewer type.
    int GetDepth() const { return m_Depth; }
    void SetDepth(int depth) { m_Depth = depth; }
    void SetOrigin(const KelMathPoint2D& origin) {
        const CameraChange change(*this);
        m_Origin = origin;
    }
    void SetZoom(float zoom) {
        const CameraChange change(*this);
        m_Zoom = zoom;
    }

    // Around the 2D reps of the ordinary list.
    Kel2DBoundingBox GetBoundingBox() const;

    enum ClippedViewport { eEmpty = 0, eClipped = 1, eToBeTiled = 2 };
    // The part of the support that the viewpoint draws to, in pixels with y up: its upper left corner, then
    // its lower right one. eToBeTiled: still to be multiplied by the tile scale.
    int GetClippedViewport(KelMathPoint2D& first, KelMathPoint2D& second) const;
    void SetTiled(bool tiled) { m_Tiled = tiled; }

    // Fits the picture to the support's size. The view information is the engine's own.
    virtual void UpdateMatrices(const void* viewInformation, float ratioWH, float width, float height,
                                float mmInSupportUnit);
    // The part of the model that shows; false before the first update.
    virtual bool Get2DViewport(float& xMin, float& xMax, float& yMin, float& yMax) const;
    Kel4x4Matrix ComputeProjectionMatrix(float width, float height, float ratioWH) const override;
    float GetFixedSizeScale(float width, float height, float mmInSupportUnit, float ratioWH) const override;

    KelViewpoint* FullClone() const override { return new Kel2DViewpoint(*this); }
    KelViewpoint* Clone() const override;

    // Pixels of the support with y up; each the other's inverse.
    KelMathPoint2D ProjectToPixels(const KelMathPoint2D& point, const KelViewportRectangle& viewport) const;
    KelMathPoint2D UnprojectFromPixels(const KelMathPoint2D& pixels,
                                       const KelViewportRectangle& viewport) const;

private:
    static constexpr float kDepthRange = 20.0f;
};
