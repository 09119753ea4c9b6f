#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>
#include <Windows/HResult.h>

#include <array>
#include <cstdint>
#include <cstdlib>
#include <set>
#include <vector>

class Kel3DViewpoint;
class KelSupport;
struct KelViewportRectangle;

// What the host hands to a draw render around the part of a scene that it clips. The host owns all of it;
// what it would compute stands in the public members.

// Polygons on a 2D drawing, as 32-bit words: the number of polygons, of vertices in each, then x and y of all
// vertices.
struct KelScissorBlock {
    int32_t m_PolygonCount;  // negative: their outlines aren't drawn

    uint32_t GetPolygonCount() const { return static_cast<uint32_t>(std::abs(m_PolygonCount)); }
    const int32_t* GetVertexCounts() const { return &m_PolygonCount + 1; }
    const float* GetVertices() const {
        return reinterpret_cast<const float*>(GetVertexCounts() + GetPolygonCount());
    }
};

struct KelClippingPlaneBlock {
    static constexpr uint32_t kMaxCount = 6;

    uint32_t m_Count = 0;
    std::array<std::array<float, 3>, kMaxCount> m_Points = {};
    std::array<std::array<float, 3>, kMaxCount> m_Normals = {};
    std::array<uint32_t, kMaxCount> m_Capping = {};  // bit 0: on
    std::array<uint32_t, kMaxCount> m_Reserved = {};
    std::array<int32_t, kMaxCount> m_Keys = {};  // equal planes have equal keys
};
static_assert(sizeof(KelClippingPlaneBlock) == 55 * sizeof(uint32_t));

// The parts of the screen that a section keeps.
struct KelScreenPartitioning {
    int m_Count = 0;
    std::vector<float> m_Points;         // a triangle for each part: three times x and y, y down
    std::vector<int> m_RectangleCounts;  // one a part
    std::vector<float> m_Values;         // one a part
    std::vector<float> m_Rectangles;     // four floats each, those of the first part first
};

class l_KelRurClippingSectionsFilter {
public:
    HRESULT ComputeScreenBasedPartitioning(const Kel3DViewpoint*, const KelViewportRectangle&,
                                           const Kel4x4Matrix&, float /*width*/, float /*height*/,
                                           float /*mmInSupportUnit*/, float /*ratioWH*/,
                                           KelScreenPartitioning& partitioning) const {
        partitioning = m_Partitioning;
        return m_Result;
    }

    KelScreenPartitioning m_Partitioning;
    HRESULT m_Result = S_OK;
};

class l_KelRurClippingSphereFilter {
public:
    struct Sphere {
        std::array<double, 3> m_Center;
        float m_Radius;
    };

    int GetNumClippingSpheres() const { return static_cast<int>(m_Spheres.size()); }
    void GetClippingSphereInfo(int index, double center[3], float& radius) const {
        const Sphere& sphere = m_Spheres[static_cast<size_t>(index)];
        std::copy(sphere.m_Center.begin(), sphere.m_Center.end(), center);
        radius = sphere.m_Radius;
    }

    std::vector<Sphere> m_Spheres;
};

class l_KelRurCurveClippingFilter {
public:
    using Curve = std::vector<std::array<double, 3>>;

    std::vector<Curve> m_Curves;
    bool m_UsesModelViewMatrix = false;
    // Written by the render: the slots that hold the curves, 0 to 7.
    std::set<uint32_t> m_Slots;
};

// Closed volumes as they lie on the screen. Whoever reads it checks the indices.
struct KelRurClipMapData {
    struct Triangle {
        std::array<uint32_t, 3> m_Points;
        uint32_t m_Volume;
    };
    struct Volume {
        const float* m_Planes;  // four floats each
        uint32_t m_PlaneCount;
    };

    std::vector<std::array<float, 2>> m_Points;
    std::vector<Triangle> m_Triangles;
    std::vector<Volume> m_Volumes;
};

class KelRurClipMapComputer {
public:
    // Null without data.
    const KelRurClipMapData* GetData() const { return m_Data; }

    const KelRurClipMapData* m_Data = nullptr;
};

struct KelRurClippingVolumeSource {
    const KelRurClipVolOctreeDataComputer* m_OctreeDataComputer = nullptr;
};

class l_KelRurClippingVolumesFilter {
public:
    enum Method : uint32_t { eTriangleList = 1, eDistanceField = 2, eClipMap = 3 };

    explicit l_KelRurClippingVolumesFilter(uint64_t id, uint32_t method) : m_ID(id), m_Method(method) {}

    uint64_t GetID() const { return m_ID; }  // never 0
    uint32_t GetClippingMethod() const { return m_Method; }
    uint32_t GetDirectionMode() const { return m_DirectionMode; }
    bool IsDebug() const { return m_Debug; }

    // For triangle lists and distance fields; null without data.
    const KelRurClippingVolumeSource* GetData() const { return m_Source; }
    // For clip maps; null without data. The data lies on the screen, or is placed there by the matrix.
    const KelRurClipMapComputer* GetData(const Kel3DViewpoint*, const KelSupport*, const Kel4x4Matrix&,
                                         Kel4x4Matrix& clipMatrix, bool& screenSpace) const {
        clipMatrix = m_ClipMatrix;
        screenSpace = m_ScreenSpace;
        return m_ClipMap;
    }

    uint32_t m_DirectionMode = 0;
    bool m_Debug = false;
    const KelRurClippingVolumeSource* m_Source = nullptr;
    const KelRurClipMapComputer* m_ClipMap = nullptr;
    Kel4x4Matrix m_ClipMatrix;
    bool m_ScreenSpace = false;

private:
    uint64_t m_ID;
    uint32_t m_Method;
};
