/*
 * Connects the host's static extension points to the engine and disconnects them again. Install
 * fills the texture factory, the builder factory and the drawable only where nothing is set yet,
 * and the two statics remember what Remove has to take back. Remove has to run before the engine's
 * modules end, because the drawable's geometry is released through them.
 */
#include "engine/vNEHostServices.h"

#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelStorageID.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/RurMaterialModel.h>
#include <Arbor/RurTextureFactory.h>
#include <OndixBase/Driver.h>

#include "streams/vBufferFactoryExtension.h"
#include "textures/vNETextureFactory.h"

namespace {

RurTextureFactoryImpl* s_Factory = nullptr;
bool s_IsDrawableOurs = false;

}  // namespace

void vNEHostServices_Install() {
    if (RurTextureFactory::GetImplementation() == nullptr) {
        s_Factory = new vNETextureFactory;
        RurTextureFactory::SetImplementation(s_Factory);
    }
    if (!RurMaterialModel::HasBuilderFactory()) {
        RurMaterialModel::SetBuilderFactory(&Driver_GetMaterialBuilder);
    }
    KelStorageID::SetDeleter(&Driver_DeleteRenderData);
    if (KelVizStaticCodeExtensionDictionary::GetStaticCodeExtension(KelRep::MetaObject(),
                                                                    vIDrawable::MetaObject()) == nullptr) {
        KelVizStaticCodeExtensionDictionary::Register(KelRep::MetaObject(), vIDrawable::MetaObject(),
                                                      new KelMeshDrawable);
        // Only with this flag does Remove clear the entry, so a drawable registered by the host
        // survives.
        s_IsDrawableOurs = true;
    }
    // The drawable finds it by name: named here, it is also there where the linker takes only what is used.
    static_cast<void>(vBufferFactoryExtension().GetExtensionID());
}

void vNEHostServices_Remove() {
    KelStorageID::SetDeleter(nullptr);
    if (s_IsDrawableOurs) {
        // With the geometry that it has made, while the engine can still release it.
        KelVizStaticCodeExtensionDictionary::Register(KelRep::MetaObject(), vIDrawable::MetaObject(),
                                                      nullptr);
        s_IsDrawableOurs = false;
    }
    // The host may have put in another factory meanwhile, which then stays. Ours is withdrawn
    // before it is deleted, so the host never holds a dangling pointer.
    if (s_Factory != nullptr && RurTextureFactory::GetImplementation() == s_Factory) {
        RurTextureFactory::SetImplementation(nullptr);
    }
    delete s_Factory;
    s_Factory = nullptr;
}
