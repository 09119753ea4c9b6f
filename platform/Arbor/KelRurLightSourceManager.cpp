#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSupport.h>

namespace {

constinit KelRurLightSourceManager* s_Instance = nullptr;
constexpr KelRurLightSourceManager::Matrix kIdentity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

}  // namespace

KelRurLightSourceManager::KelRurLightSourceManager() {
    s_Instance = this;
}

KelRurLightSourceManager::~KelRurLightSourceManager() {
    if (s_Instance == this) {
        s_Instance = nullptr;
    }
}

KelRurLightSourceManager* KelRurLightSourceManager::Get() {
    return s_Instance;
}

void KelRurLightSourceManager::AddLight(Kel3DLightSourceRep* rep, const Matrix* matrix,
                                        const Kel3DViewpoint* viewpoint) {
    m_Lights.push_back({KelReference<Kel3DLightSourceRep>(rep), viewpoint, matrix ? *matrix : kIdentity});
}

void KelRurLightSourceManager::GetLightList(const Kel3DViewpoint* viewpoint, list<Kel3DLightSourceRep>& reps,
                                            std::vector<Matrix>& matrices) const {
    for (const Light& light : m_Lights) {
        if (light.m_Viewpoint && light.m_Viewpoint != viewpoint) {
            continue;
        }
        reps.Append(light.m_Rep.Get());
        matrices.push_back(light.m_Matrix);
    }
}

void KelRurLightSourceManager::GetLightFromMain3DViewpoint(const KelRurLightSourceManager* manager,
                                                           KelSupport* support,
                                                           list<Kel3DLightSourceRep>& reps,
                                                           std::vector<Matrix>& matrices) {
    if (!manager || !support) {
        return;
    }
    for (KelViewpoint* const viewpoint : support->GetListOfViewpoint()) {
        const auto* const viewpoint3D = KelSysDynamicCast<Kel3DViewpoint>(viewpoint);
        if (viewpoint3D && viewpoint3D->IsMain3DViewpoint()) {
            manager->GetLightList(viewpoint3D, reps, matrices);
            return;
        }
    }
}
