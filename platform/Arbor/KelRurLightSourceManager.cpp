/*
 * Managers form a chain through m_Older with s_Newest at its head, so they may be destroyed in any
 * order. AddLight files a light under its viewpoint's id, and GetLightList hands it to viewpoints
 * whose m_LitAs is that id.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurLightSourceManager.h>

#include <utility>

namespace {

constinit KelRurLightSourceManager* s_Newest = nullptr;
constexpr KelRurLightSourceManager::Matrix kIdentity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

}  // namespace

KelRurLightSourceManager::KelRurLightSourceManager() : m_Older(std::exchange(s_Newest, this)) {}

KelRurLightSourceManager::~KelRurLightSourceManager() {
    // Follows the links themselves, so the head needs no special case. With C over B over A,
    // destroying B makes C's m_Older point to A.
    KelRurLightSourceManager** place = &s_Newest;
    while (*place != this) {
        place = &(*place)->m_Older;
    }
    *place = m_Older;
}

KelRurLightSourceManager* KelRurLightSourceManager::Get() {
    return s_Newest;
}

void KelRurLightSourceManager::AddLight(Kel3DLightSourceRep* rep, const Matrix* matrix,
                                        const Kel3DViewpoint* viewpoint) {
    if (viewpoint) {
        viewpoint->m_HasOwnLights = true;
        // GetLightList compares with m_LitAs, so a viewpoint lit as another one would otherwise
        // miss its own light.
        viewpoint->m_LitAs = viewpoint->m_Id;
    }
    m_Lights.push_back({KelReference<Kel3DLightSourceRep>(rep), viewpoint ? viewpoint->m_Id : 0,
                        matrix ? *matrix : kIdentity});
}

void KelRurLightSourceManager::GetLightList(const Kel3DViewpoint* viewpoint, list<Kel3DLightSourceRep>& reps,
                                            std::vector<Matrix>& matrices) const {
    for (const Light& light : m_Lights) {
        // Id 0 passes even without a viewpoint.
        if (light.m_ViewpointId != 0 && (!viewpoint || light.m_ViewpointId != viewpoint->m_LitAs)) {
            continue;
        }
        reps.Append(light.m_Rep.Get());
        matrices.push_back(light.m_Matrix);
    }
}
