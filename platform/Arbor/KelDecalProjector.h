#pragma once
#include <Abacus/KelMatrices.h>

#include <cstdint>

// How a decal is projected onto what lies below it. Owned by the host; compared by address.
class KelDecalProjector {
public:
    const Kel4x4Matrix& GetMatrix() const { return m_Matrix; }
    int GetMode() const { return m_Mode; }
    int GetProjector() const { return m_Projector; }
    float GetImplicitScaleU() const { return m_ImplicitScaleU; }
    float GetImplicitScaleV() const { return m_ImplicitScaleV; }
    uint32_t GetBoundingGeom() const { return m_BoundingGeom; }

    // Set by the host. Changes are seen after another EditScene of the root that has the decal.

    // Places a box with a side of 1 around the origin, in which the picture is seen along z, upright along y.
    // Beside a picture that doesn't repeat there is nothing; that of a physical material goes on with its
    // border.
    Kel4x4Matrix m_Matrix;
    // These two change nothing in the picture of a decal, which is always flat.
    int m_Mode = 0;       // 1: not projected
    int m_Projector = 0;  // kind of projection, 0 to 5
    float m_ImplicitScaleU = 1.0f;
    float m_ImplicitScaleV = 1.0f;
    // Shape of the volume that the projection fills: 0 is the box, 1 and 2 are others, which aren't drawn.
    uint32_t m_BoundingGeom = 0;
};
