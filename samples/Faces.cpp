#include "Faces.h"

#include <Arbor/KelMeshRep.h>
#include <Arbor/KelProjection.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr double kNone = std::numeric_limits<double>::infinity();

double MeasureToTriangles(const KelMeshRep& mesh, const KelMathPoint& point, const KelMathPoint& direction) {
    const float* const positions = mesh.m_Vertices.Get(KelVizVertexBuffer::ePositions);
    const auto corner = [&](uint32_t i) {
        const float* const position = positions + size_t{3} * mesh.m_Triangles[i];
        return KelMathPoint(position[0], position[1], position[2]);
    };
    double nearest = kNone;
    for (uint32_t i = 0; i + 2 < mesh.m_Triangles.GetCount(); i += 3) {
        const KelMathPoint a = corner(i);
        const KelMathPoint toB = corner(i + 1) - a;
        const KelMathPoint toC = corner(i + 2) - a;
        const KelMathPoint normal = toB.Cross(toC);
        const double slope = normal.Dot(direction);  // 0: the line runs beside the triangle
        const KelMathPoint across = (point - a).Cross(direction);
        const double u = toC.Dot(across) / -slope;
        const double v = toB.Dot(across) / slope;
        if (slope != 0 && u >= 0 && v >= 0 && u + v <= 1) {
            nearest = std::min(nearest, std::abs(normal.Dot(a - point) / slope));
        }
    }
    return nearest;
}

// In the space of what holds the rep.
Kel4x4Matrix GetMatrix(const KelRep& rep) {
    const RurSGOccurrenceHook* const hook = rep.GetObserverHook();
    return hook != nullptr ? hook->GetMatrix() : Kel4x4Matrix();
}

}  // namespace

double MeasureToFaces(const KelRep& rep, const KelMathPoint& point, const KelMathPoint& direction) {
    const Kel3DBoundingSphere sphere = rep.GetPlacedBoundingSphere();
    if ((point - sphere.GetCenter()).Length() > 1.01 * sphere.GetRadius()) {
        return kNone;
    }
    // In the rep's own space the line has another length, but the same share of it lies before a face.
    const Kel4x4Matrix toRep = GetMatrix(rep).GetInverse();
    const KelMathPoint start = KelProjection::Transform(toRep, point);
    const KelMathPoint line = KelProjection::Transform(toRep, point + direction) - start;
    const auto* const mesh = dynamic_cast<const KelMeshRep*>(&rep);
    double nearest = mesh != nullptr ? MeasureToTriangles(*mesh, start, line) : kNone;
    rep.ForEachChild(
        [&](const KelRep& child) { nearest = std::min(nearest, MeasureToFaces(child, start, line)); });
    return nearest;
}

KelRep* FindPart(std::span<KelRep* const> parts, const KelMathPoint& point, const KelMathDirection& sight) {
    KelRep* nearest = nullptr;
    double distance = std::numeric_limits<double>::infinity();
    for (KelRep* const part : parts) {
        const double other = MeasureToFaces(*part, point, KelMathPoint(sight));
        if (other < distance) {
            distance = other;
            nearest = part;
        }
    }
    return nearest;
}

double MeasureReach(const KelRep& rep, const KelMathPoint& direction, const Kel4x4Matrix& matrix) {
    const Kel4x4Matrix place = matrix * GetMatrix(rep);
    double reach = -kNone;
    if (const auto* const mesh = dynamic_cast<const KelMeshRep*>(&rep)) {
        const float* position = mesh->m_Vertices.Get(KelVizVertexBuffer::ePositions);
        for (uint32_t i = 0; i < mesh->m_Vertices.GetVertexCount(); ++i, position += 3) {
            const KelMathPoint point(position[0], position[1], position[2]);
            reach = std::max(reach, direction.Dot(KelProjection::Transform(place, point)));
        }
    }
    rep.ForEachChild(
        [&](const KelRep& child) { reach = std::max(reach, MeasureReach(child, direction, place)); });
    return reach;
}
