/*
 * Shows a plane in an orthographic view given by an origin, a zoom and the size of the support.
 * UpdateMatrices stores that size and the millimetres per support unit, from which the visible
 * range and the projection are computed, so it has to run before them. Projecting to pixels and
 * back both build the matrix from the viewport passed in, and so undo each other only for the same
 * viewport.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelReps.h>

const KelMetaClass* Kel2DViewpoint::MetaObject() {
    static const KelMetaClass meta("Kel2DViewpoint", KelViewpoint::MetaObject());
    return &meta;
}

Kel2DViewpoint& Kel2DViewpoint::operator=(const Kel2DViewpoint& other) {
    // Lives across both assignments, so its destructor runs once the base part and the 2D values
    // are new.
    const CameraChange change(*this);
    KelViewpoint::operator=(other);
    static_cast<Kel2DViewpointValues&>(*this) = other;
    return *this;
}

Kel2DViewpoint::~Kel2DViewpoint() {
    _Publish(VIEWPOINT2D_DESTROYED);
}

KelViewpoint* Kel2DViewpoint::Clone() const {
    auto* clone = new Kel2DViewpoint(*this);
    // The clone starts without reps, whatever the copy constructor took over.
    clone->RemoveAllReps();
    return clone;
}

Kel2DBoundingBox Kel2DViewpoint::GetBoundingBox() const {
    Kel2DBoundingBox box;
    for (KelRep* rep : GetRepList()) {
        // Reps that aren't 2D add nothing to the box.
        if (const Kel2DRep* flat = KelSysDynamicCast<Kel2DRep>(rep)) {
            box += *flat->GetBoundingElement();
        }
    }
    return box;
}

int Kel2DViewpoint::GetClippedViewport(KelMathPoint2D& first, KelMathPoint2D& second) const {
    int x, y, width, height;
    GetGLViewport(x, y, width, height);
    // A viewport without a size stands for the whole support.
    if (width == 0 || height == 0) {
        x = y = 0;
        width = static_cast<int>(m_SupportWidth);
        height = static_cast<int>(m_SupportHeight);
    }
    // The first corner has the larger y: x 10, y 20, width 100 and height 50 give (10, 70) and
    // (110, 20). Both corners are written even when the result is eEmpty.
    first = {static_cast<double>(x), static_cast<double>(y + height)};
    second = {static_cast<double>(x + width), static_cast<double>(y)};
    if (width <= 0 || height <= 0) {
        return eEmpty;
    }
    return m_Tiled ? eToBeTiled : eClipped;
}

void Kel2DViewpoint::UpdateMatrices(const void*, float, float width, float height, float mmInSupportUnit) {
    m_SupportWidth = width;
    m_SupportHeight = height;
    m_MMInSupportUnit = mmInSupportUnit;
}

bool Kel2DViewpoint::Get2DViewport(float& xMin, float& xMax, float& yMin, float& yMax) const {
    // Millimetres per support unit at this zoom, halved because the origin is in the middle. With
    // 0.25 mm per unit, zoom 2 and a width of 800, scale is 0.0625 and the view reaches 50 mm to
    // either side. The zoom divides, so it must not be 0.
    const double scale = m_MMInSupportUnit / m_Zoom / 2;
    xMin = static_cast<float>(m_Origin.x - m_SupportWidth * scale);
    xMax = static_cast<float>(m_Origin.x + m_SupportWidth * scale);
    yMin = static_cast<float>(m_Origin.y - m_SupportHeight * scale);
    yMax = static_cast<float>(m_Origin.y + m_SupportHeight * scale);
    return m_SupportWidth > 0.0f && m_SupportHeight > 0.0f;
}

Kel4x4Matrix Kel2DViewpoint::ComputeProjectionMatrix(float width, float height, float) const {
    // Same scale as in Get2DViewport but with the size passed in, so a wider viewport shows more
    // of the plane instead of stretching it.
    const double scale = m_MMInSupportUnit / m_Zoom / 2;
    return KelProjection::MakeOrthographic(m_Origin.x - width * scale, m_Origin.x + width * scale,
                                           m_Origin.y - height * scale, m_Origin.y + height * scale,
                                           -kDepthRange, kDepthRange);
}

float Kel2DViewpoint::GetFixedSizeScale(float, float, float, float) const {
    // Cancels the zoom: at zoom 2 an object is drawn at half its size in the plane and keeps its
    // size on screen.
    return 1.0f / m_Zoom;
}

KelMathPoint2D Kel2DViewpoint::ProjectToPixels(const KelMathPoint2D& point,
                                               const KelViewportRectangle& viewport) const {
    const KelMathPoint pixels =
        KelProjection::ToPixels(ComputeProjectionMatrix(viewport.m_Width, viewport.m_Height, GetRatioWH()),
                                {point.x, point.y, 0}, viewport);
    return {pixels.x, pixels.y};
}

KelMathPoint2D Kel2DViewpoint::UnprojectFromPixels(const KelMathPoint2D& pixels,
                                                   const KelViewportRectangle& viewport) const {
    // The depth of 0.5 has no effect on the result, since x and y don't depend on depth in an
    // orthographic projection.
    const KelMathPoint point =
        KelProjection::FromPixels(ComputeProjectionMatrix(viewport.m_Width, viewport.m_Height, GetRatioWH()),
                                  {pixels.x, pixels.y, 0.5}, viewport);
    return {point.x, point.y};
}
