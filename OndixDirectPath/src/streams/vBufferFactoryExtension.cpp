#include "streams/vBufferFactoryExtension.h"

#include <Arbor/KelReps.h>

#include "streams/vBagRepBufferFactory.h"
#include "streams/vCanonicalRepBufferFactory.h"
#include "streams/vGPBufferFactory.h"
#include "streams/vObserverRepBufferFactory.h"
#include "streams/vRurPrimitiveGroupRepBufferFactory.h"
#include "streams/vSurfacicRepBufferFactory.h"
#include "streams/vVertexRepBufferFactory.h"

namespace {

const KelVizBaseCodeExtensionID s_ExtensionID("vBufferFactory", "vIDrawable", "KelIBufferFactory",
                                              []() -> KelVizBaseCodeExtension* {
                                                  return new vBufferFactoryExtension;
                                              });

struct RepKind {
    const KelMetaClass* (*m_RepClass)();
    KelIBufferFactory::Factory* (KelIBufferFactory::*m_Create)();
};
using Extension = KelIBufferFactory;
// The first match counts.
constexpr RepKind kRepKinds[] = {
    {KelSurfacicRep::MetaObject, &Extension::CreateSurfacicRepBufferFactory},
    {RurPrimitiveGroupRep::MetaObject, &Extension::CreatePrimitiveGroupRepBufferFactory},
    {Rur2DPrimitiveGroupRep::MetaObject, &Extension::CreatePrimitiveGroupRepBufferFactory},
    {Kel3DCylinderRep::MetaObject, &Extension::CreateCylinderRepBufferFactory},
    {Kel3DCurvedPipeRep::MetaObject, &Extension::CreateCurvedPipeRepBufferFactory},
    {Kel3DCustomRep::MetaObject, &Extension::CreateGPBufferFactory},
    {Kel3DPlanRep::MetaObject, &Extension::CreateGPBufferFactory},
    {Kel3DAxisSystemRep::MetaObject, &Extension::CreateGPBufferFactory},
    {Kel3DAxisRep::MetaObject, &Extension::CreateGPBufferFactory},
    {Kel3DBagRep::MetaObject, &Extension::CreateBagRepBufferFactory},
    {KelMonoWireRep::MetaObject, &Extension::CreateGPBufferFactory},
    {KelVizVertexBufferRep::MetaObject, &Extension::CreateVertexRepBufferFactory},
    {Kel3DCuboidRep::MetaObject, &Extension::CreateGPBufferFactory},
    {Kel3DCanonicalRep::MetaObject, &Extension::CreateCanonicalRepBufferFactory},
    {Kel3DSimpleSphereRep::MetaObject, &Extension::CreateGPBufferFactory},
    {Kel3DReferencePlaneRep::MetaObject, &Extension::CreateReferencePlaneRepBufferFactory},
};

}  // namespace

const KelVizBaseCodeExtensionID* vBufferFactoryExtension::GetExtensionID() const {
    return &s_ExtensionID;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreatePrimitiveGroupRepBufferFactory() {
    return new vRurPrimitiveGroupRepBufferFactory;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateCurvedPipeRepBufferFactory() {
    return new vObserverRepBufferFactory<Kel3DCurvedPipeRep>;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateCylinderRepBufferFactory() {
    return new vObserverRepBufferFactory<Kel3DCylinderRep>;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateSurfacicRepBufferFactory() {
    return new vSurfacicRepBufferFactory;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateVertexRepBufferFactory() {
    return new vVertexRepBufferFactory;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateCanonicalRepBufferFactory() {
    return new vCanonicalRepBufferFactory;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateGPBufferFactory() {
    return new vGPBufferFactory;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateReferencePlaneRepBufferFactory() {
    return new vCanonicalRepBufferFactory;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateBufferFactory(KelRep* rep) {
    for (const RepKind& kind : kRepKinds) {
        if (rep && rep->GetMetaObject()->IsAKindOf(kind.m_RepClass())) {
            Factory* const factory = (this->*kind.m_Create)();
            factory->Initialize(rep, nullptr);
            return factory;
        }
    }
    return nullptr;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateBagRepBufferFactory() {
    return new vBagRepBufferFactory;
}
