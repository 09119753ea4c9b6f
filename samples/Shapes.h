#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelReps.h>

#include <array>
#include <vector>

// Meshes of solids for the sample's scenes, with normals, texture coordinates and edges. What turns stands on
// z = 0 around the z axis.

using Mesh = KelReference<KelSurfacicRep>;

// A corner of the line that is turned around the axis. With z up and the axis on the left, what is inside
// lies on the left of the line.
struct ProfileCorner {
    float m_Radius;
    float m_Z;
};

// Up to 12 sides are flat, as those of a nut; more make a round solid.
Mesh MakeTurned(const std::vector<ProfileCorner>& profile, int sides = 64);
Mesh MakeCylinder(float radius, float length, int sides = 64);
Mesh MakeRing(float innerRadius, float outerRadius, float length, int sides = 64);
// Around the origin. The largest side shows the whole texture.
Mesh MakeBox(const std::array<float, 3>& size);
