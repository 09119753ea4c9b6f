#pragma once
#include <Arbor/Kel3DViewpoint.h>

// Moves a camera as the mouse drags what it shows. Pixels are those of the window, y up.
class Navigation {
public:
    explicit Navigation(Kel3DViewpoint& view) : m_View(view) {}

    void SetSize(int width, int height);
    // All that is shown of the scene, from the side from which it is seen. To be called when the view has
    // become a parallel one, too.
    void ShowAll();

    // Takes hold of what is seen at a pixel: a point of the scene, or null for the background. Turning goes
    // around it, and the others go by its distance.
    void Grasp(const KelMathPoint* point);
    // By so many pixels. What stands upright stays upright.
    void Turn(double x, double y);
    // What was seen at one pixel comes to the other.
    void Pan(const KelMathPoint2D& from, const KelMathPoint2D& to);
    // What is seen at the pixel stays there. A factor above 1 comes closer.
    void Zoom(const KelMathPoint2D& pixel, double factor);

private:
    KelViewportRectangle _GetArea() const;
    // As far away as what is held.
    KelMathPoint _GetPoint(const KelMathPoint2D& pixel) const;

    Kel3DViewpoint& m_View;
    float m_Width = 1;
    float m_Height = 1;
    KelMathPoint m_Held;
};
