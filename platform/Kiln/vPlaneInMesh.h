#pragma once
#include <Anvil/vGraphicsMesh.h>
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vCamera.h>

#include <array>

// A plane of the camera's space as a mesh has it, whose matrix leads into that space.
class vPlaneInMesh {
public:
    using Point = std::array<float, 3>;

    // How far a box lies before the plane.
    struct Reach {
        double m_Least;
        double m_Greatest;
        double m_Tolerance;  // of the way that single-precision numbers take to a texel's distance
    };

    vPlaneInMesh(const vProgramMath::Float4& plane, const vCamera::Matrix& worldView);

    Reach GetReach(const vGraphicsMesh::Box& box) const;
    double GetDistance(const Point& point) const {
        return m_Distance + m_Normal[0] * point[0] + m_Normal[1] * point[1] + m_Normal[2] * point[2];
    }
    // Whether both are one for what lies in the box.
    bool IsSame(const vPlaneInMesh& other, const vGraphicsMesh::Box& box, double tolerance) const;
    // Whether the front of a triangle in the plane looks to what lies behind that.
    bool IsSeenFromBehind(const std::array<Point, 3>& corners) const;

private:
    std::array<double, 3> m_Normal = {};
    double m_Distance;
    // What they are the sums of, without signs
    std::array<double, 3> m_NormalSize = {};
    double m_DistanceSize;
};
