#pragma once
#include <Anvil/vGraphicsMesh.h>
#include <Kiln/programs/vProgramMath.h>
#include <Kiln/vCamera.h>

#include <array>
#include <cmath>

// A plane of the camera's space as a mesh has it, whose matrix leads into that space, and how the mesh's box
// lies to it.
class vPlaneInMesh {
public:
    using Point = std::array<float, 3>;
    enum class Side { Behind, In, Before };

    vPlaneInMesh(const vProgramMath::Float4& plane, const vCamera::Matrix& worldView,
                 const vGraphicsMesh::Box& box);

    // How far before the plane the box begins and ends.
    double GetLeast() const { return m_Least; }
    double GetGreatest() const { return m_Greatest; }
    // What single-precision numbers on the way to a texel's distance may add up to.
    double GetTolerance() const { return m_Tolerance; }
    // The same in the space of the mesh.
    double GetReach() const { return m_Tolerance / _GetLength(); }
    Side GetSide(const Point& point) const;
    // 0 for what lies in the plane.
    double GetDistance(const std::array<double, 3>& place) const;
    // Whether the front of a triangle in the plane looks to what lies behind that.
    bool IsSeenFromBehind(const vGraphicsMesh::Corners& triangle) const;
    // Whether both have the same side for what lies in the box.
    bool IsSame(const vPlaneInMesh& other) const;
    // Where it cuts the box, in numbers up to 1, which are almost the same whoever looks at it.
    std::array<double, 4> GetPlaceInBox() const;

private:
    // Of the normal
    double _GetLength() const { return std::hypot(m_Normal[0], m_Normal[1], m_Normal[2]); }

    std::array<double, 3> m_Normal = {};
    double m_Distance;
    std::array<double, 3> m_Farthest;  // that the box comes from 0, along each axis
    double m_Least;
    double m_Greatest;
    double m_Tolerance;
};
