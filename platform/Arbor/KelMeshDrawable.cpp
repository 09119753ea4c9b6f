#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReference.h>

#include <algorithm>
#include <memory>

namespace {

std::unique_ptr<vExtIDrawable::VisuBufferFactory> CreateFactory(KelRep& rep) {
    const KelVizBaseCodeExtensionID* const id = KelVizBaseCodeExtensionID::Find("KelIBufferFactory");
    const auto factories =
        KelReference<KelIBufferFactory>::Adopt(id ? static_cast<KelIBufferFactory*>(id->Create()) : nullptr);
    return std::unique_ptr<vExtIDrawable::VisuBufferFactory>(factories ? factories->CreateBufferFactory(&rep)
                                                                       : nullptr);
}

}  // namespace

KelMeshDrawable::~KelMeshDrawable() {
    for (const auto& [key, drawing] : m_Drawings) {
        if (KelRep* const rep = drawing.m_Rep.Get()) {
            vIDrawable::DropDrawableData(rep);
        }
    }
}

void KelMeshDrawable::DropDrawableData(KelRep* rep) {
    vIDrawable::DropDrawableData(rep);
    m_Drawings.erase(rep);
}

void KelMeshDrawable::ComputeDrawInformation(KelRep* rep, uint32_t instance, vDrawInformation*& drawInfo) {
    auto* const mesh = dynamic_cast<KelMeshRep*>(rep);
    const auto factory =
        mesh && !mesh->GetDrawInfo() && !mesh->GetCompositeRing() ? CreateFactory(*rep) : nullptr;
    if (factory) {
        _ForgetDeadReps();
        m_Drawings.erase(rep);  // of an earlier rep at this address
        Drawing& drawing = m_Drawings[rep];
        drawing.m_Rep.Set(rep);
        KelDrawMesh(*mesh, *factory, drawing.m_DrawInfo);
        drawing.m_Ring.GetHolder(-1)->Borrow(10)->m_DrawInfos.assign(
            std::max<size_t>(rep->m_Instances.m_Matrices.size(), 1), &drawing.m_DrawInfo);
        rep->m_CompositeRing = &drawing.m_Ring;
    }
    vIDrawable::ComputeDrawInformation(rep, instance, drawInfo);
}

void KelMeshDrawable::_ForgetDeadReps() {
    if (m_Drawings.size() >= m_NextCleaning) {
        std::erase_if(m_Drawings, [](const auto& entry) { return !entry.second.m_Rep.Get(); });
        m_NextCleaning = 64 + 2 * m_Drawings.size();
    }
}
