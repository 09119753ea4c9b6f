#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReference.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <memory>
#include <utility>

namespace {

std::unique_ptr<vExtIDrawable::VisuBufferFactory> CreateFactory(KelRep& rep) {
    const KelVizBaseCodeExtensionID* const id = KelVizBaseCodeExtensionID::Find("KelIBufferFactory");
    const auto factories =
        KelReference<KelIBufferFactory>::Adopt(id ? static_cast<KelIBufferFactory*>(id->Create()) : nullptr);
    if (!factories) {
        return nullptr;
    }
    std::unique_ptr<vExtIDrawable::VisuBufferFactory> factory(factories->CreateBufferFactory(&rep));
    if (!factory) {
        ONK::LogOnce(4, "There is no buffer factory for the class %s: its meshes aren't drawn", rep.IsA());
    }
    return factory;
}

}  // namespace

KelMeshDrawable::~KelMeshDrawable() {
    for (const auto& [key, pointer] : std::exchange(m_Drawn, {})) {
        if (KelRep* const rep = pointer.Get()) {
            DropDrawableData(rep);
        }
    }
}

void KelMeshDrawable::DropDrawableData(KelRep* rep) {
    auto* const mesh = dynamic_cast<KelMeshRep*>(rep);
    if (const auto drawing = mesh ? std::exchange(mesh->m_Drawing, nullptr) : nullptr) {
        mesh->m_IsDropped = true;
        // The host may have stored its own since.
        if (mesh->m_DrawInfo == &drawing->m_DrawInfo) {
            mesh->m_DrawInfo = nullptr;
        }
        if (mesh->m_CompositeRing == &drawing->m_Ring) {
            mesh->m_CompositeRing = nullptr;
        }
    }
    m_Drawn.erase(rep);
}

void KelMeshDrawable::ComputeDrawInformation(KelRep* rep, uint32_t instance, vDrawInformation*& drawInfo) {
    auto* const mesh = dynamic_cast<KelMeshRep*>(rep);
    if (mesh && mesh->m_Drawing && mesh->m_Drawing->m_Version != mesh->GetVersion()) {
        DropDrawableData(rep);
    }
    const auto factory =
        mesh && !mesh->GetDrawInfo() && !mesh->GetCompositeRing() ? CreateFactory(*rep) : nullptr;
    if (factory) {
        _ForgetDeadReps();
        m_Drawn[rep].Set(rep);
        mesh->m_Drawing = std::make_shared<KelOwnDrawing>();
        mesh->m_Drawing->m_Version = mesh->GetVersion();
        try {
            KelDrawMesh(*mesh, *factory, mesh->m_Drawing->m_DrawInfo);
        } catch (...) {
            DropDrawableData(rep);  // without memory it is incomplete
            throw;
        }
        rep->m_CompositeRing = &mesh->m_Drawing->m_Ring;
    }
    if (mesh && mesh->m_Drawing) {
        // All instances draw the same.
        mesh->m_Drawing->m_Ring.GetHolder(-1)->Borrow(10)->m_DrawInfos.resize(
            std::max<size_t>(rep->GetInstances().m_Matrices.size(), 1), &mesh->m_Drawing->m_DrawInfo);
    }
    vIDrawable::ComputeDrawInformation(rep, instance, drawInfo);
}

void KelMeshDrawable::_ForgetDeadReps() {
    if (m_Drawn.size() >= m_NextCleaning) {
        std::erase_if(m_Drawn, [](const auto& entry) { return !entry.second.Get(); });
        m_NextCleaning = 64 + 2 * m_Drawn.size();
    }
}
