#pragma once
#include <Abacus/KelMathTypes.h>

// Plane through three points. Its normal points to where they are seen counterclockwise.
class KelMathPlane {
public:
    KelMathPlane(const KelMathPoint& first, const KelMathPoint& second, const KelMathPoint& third)
        : m_Origin(first), m_Normal((second - first).Cross(third - first)) {
        m_Normal.Normalize();
    }

    // Unit normal; zero when the three points lie on one line.
    const KelMathDirection& GetNormal() const { return m_Normal; }
    // Signed: positive on the side that the normal points to.
    double Distance(const KelMathPoint& point) const {
        return m_Normal.Dot(KelMathDirection(point - m_Origin));
    }

private:
    KelMathPoint m_Origin;
    KelMathDirection m_Normal;
};
