/*
 * Gives a mesh a drawing of its own when it is first asked for, and a new one when the mesh's
 * version has moved on. The mesh holds the drawing, while the drawable keeps weak references to
 * drawn meshes and replaced drawings, so that it can release their data at its end. Share lets a
 * waiting frame hold the drawing too.
 */
#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReference.h>

#include <algorithm>
#include <memory>
#include <new>
#include <typeinfo>
#include <utility>

namespace {

// A drawn mesh points at what was made for it, until the host stores draws of its own.
bool IsReplaced(const KelOwnDrawing& drawing, const KelMeshRep& mesh) {
    return mesh.GetDrawInfo() != nullptr && mesh.GetDrawInfo() != drawing.m_DrawInfo.get();
}

}  // namespace

KelMeshDrawable::~KelMeshDrawable() {
    // Loops over a map taken out of the member, because each drop erases from m_Drawn and would
    // break the iteration.
    for (const auto& [key, pointer] : std::exchange(m_Drawn, {})) {
        if (KelRep* const rep = pointer.Get()) {
            DropDrawableData(rep);
        }
    }
    DropDrawableData(nullptr);  // what was replaced
}

void KelMeshDrawable::DropDrawableData(KelRep* rep) {
    // Frees the data but not the shared drawing, so a frame that still holds it finds null and no
    // dangling pointer. Replaced drawings go too, whichever mesh they were of.
    if (const auto drawing = _TakeDrawing(rep)) {
        drawing->m_DrawInfo.reset();
    }
    for (const auto& replaced : std::exchange(m_Replaced, {})) {
        if (const auto drawing = replaced.lock()) {
            drawing->m_DrawInfo.reset();
        }
    }
}

std::shared_ptr<KelOwnDrawing> KelMeshDrawable::_TakeDrawing(KelRep* rep) {
    auto* const mesh = dynamic_cast<KelMeshRep*>(rep);
    auto drawing = mesh ? std::exchange(mesh->m_Drawing, nullptr) : nullptr;
    if (drawing) {
        mesh->m_IsDropped = true;
        // The host may have stored its own since.
        if (mesh->m_DrawInfo == drawing->m_DrawInfo.get()) {
            mesh->m_DrawInfo = nullptr;
        }
        if (mesh->m_CompositeRing == &drawing->m_Ring) {
            mesh->m_CompositeRing = nullptr;
        }
    }
    m_Drawn.erase(rep);
    return drawing;
}

std::shared_ptr<const KelOwnDrawing> KelMeshDrawable::Share(KelRep& rep) {
    const auto* const mesh = dynamic_cast<KelMeshRep*>(&rep);
    const bool isOurs = mesh && mesh->m_Drawing && mesh->m_Drawing->m_IsShown &&
                        mesh->GetCompositeRing() == &mesh->m_Drawing->m_Ring &&
                        !IsReplaced(*mesh->m_Drawing, *mesh);
    // A drawing that is up to date is shared as it is. Otherwise the mesh is drawn anew first, and
    // as its streams load lazily, the assemblies are told to preserve their geometry while the
    // mesh still matches.
    if (!isOurs || mesh->m_Drawing->m_Version == mesh->GetVersion()) {
        return isOurs ? mesh->m_Drawing : nullptr;
    }
    try {
        vDrawInformation* drawInfo = nullptr;
        if (const auto drawable = RetrieveDrawableExtension(rep)) {
            drawable->ComputeDrawInformation(&rep, 0, drawInfo);
        }
        for (uint32_t i = 0; drawInfo && i < drawInfo->GetNumVertexAssembly(); ++i) {
            if (vIVertexAssembly* const assembly = drawInfo->GetVertexAssembly(i)) {
                assembly->PreserveGeometry();
            }
        }
    } catch (const std::bad_alloc&) {
        return nullptr;  // who draws the mesh tells the host
    }
    return mesh->m_Drawing;
}

void KelMeshDrawable::ComputeDrawInformation(KelRep* rep, uint32_t instance, vDrawInformation*& drawInfo) {
    auto* const mesh = dynamic_cast<KelMeshRep*>(rep);
    if (mesh && mesh->m_Drawing &&
        (mesh->m_Drawing->m_Version != mesh->GetVersion() || IsReplaced(*mesh->m_Drawing, *mesh))) {
        // Only a weak pointer is kept: unless a frame shares the old drawing, it ends with this
        // statement.
        m_Replaced.push_back(_TakeDrawing(rep));
    }
    // Null for a mesh that has draw information or a ring, so what the host stored is left alone.
    const auto factory = mesh && !mesh->GetDrawInfo() && !mesh->GetCompositeRing()
                             ? KelIBufferFactory::CreateFor(*rep)
                             : nullptr;
    if (factory) {
        _ForgetDeadReps();
        m_Drawn[rep].Set(rep);
        mesh->m_Drawing = std::make_shared<KelOwnDrawing>();
        mesh->m_Drawing->m_Version = mesh->GetVersion();
        mesh->m_Drawing->m_IsShown = typeid(*this) == typeid(KelMeshDrawable);
        mesh->m_DrawInfo = mesh->m_Drawing->m_DrawInfo.get();
        try {
            KelDrawMesh(*mesh, *factory, *mesh->m_DrawInfo);
        } catch (...) {
            DropDrawableData(rep);  // without memory it is incomplete
            throw;
        }
        rep->m_CompositeRing = &mesh->m_Drawing->m_Ring;
    }
    if (mesh && mesh->m_Drawing) {
        // All instances draw the same.
        mesh->m_Drawing->m_Ring.GetHolder(-1)->Borrow(10)->m_DrawInfos.resize(
            std::max<size_t>(rep->GetInstances().m_Matrices.size(), 1), mesh->m_Drawing->m_DrawInfo.get());
    }
    vIDrawable::ComputeDrawInformation(rep, instance, drawInfo);
}

void KelMeshDrawable::_ForgetDeadReps() {
    // With 100 entries left, the next cleaning waits for 264, so its cost stays small for each
    // mesh drawn.
    if (m_Drawn.size() + m_Replaced.size() >= m_NextCleaning) {
        std::erase_if(m_Drawn, [](const auto& entry) { return !entry.second.Get(); });
        std::erase_if(m_Replaced, [](const auto& drawing) { return drawing.expired(); });
        m_NextCleaning = 64 + 2 * (m_Drawn.size() + m_Replaced.size());
    }
}
