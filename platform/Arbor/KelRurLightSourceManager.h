#pragma once
#include <Arbor/Kel3DLightSourceRep.h>
#include <Arbor/KelReference.h>
#include <Arbor/list.h>

#include <array>
#include <cstdint>
#include <vector>

class Kel3DViewpoint;

// Knows the light sources of the host's scenes. Owned by the host side; while one exists, Get finds it. One
// serves all documents: a lamp for one of them names its viewpoint.
class KelRurLightSourceManager {
public:
    using Matrix = std::array<double, 16>;

    KelRurLightSourceManager();
    ~KelRurLightSourceManager();
    KelRurLightSourceManager(const KelRurLightSourceManager&) = delete;
    KelRurLightSourceManager& operator=(const KelRurLightSourceManager&) = delete;

    // The newest one that lives; null without any.
    static KelRurLightSourceManager* Get();

    // Keeps a reference. The rep may be null; a null viewpoint means all of them, a null matrix that the
    // lights are placed as they say themselves. Views that have drawn show it after
    // l_KelSupport::ClearUpToDateFlags.
    void AddLight(Kel3DLightSourceRep* rep, const Matrix* matrix = nullptr,
                  const Kel3DViewpoint* viewpoint = nullptr);
    void RemoveAllLights() { m_Lights.clear(); }

    // Adds the lights that the viewpoint sees, each with its matrix. Entries may be null. Lists of different
    // length mean that there are no matrices.
    void GetLightList(const Kel3DViewpoint* viewpoint, ::list<Kel3DLightSourceRep>& reps,
                      std::vector<Matrix>& matrices) const;

private:
    struct Light {
        KelReference<Kel3DLightSourceRep> m_Rep;
        uint64_t m_ViewpointId;  // 0: all viewpoints
        Matrix m_Matrix;
    };

    std::vector<Light> m_Lights;
    KelRurLightSourceManager* m_Older;  // the newest of those before this one
};
