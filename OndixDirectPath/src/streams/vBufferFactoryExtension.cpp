/*
 * Chooses and makes the buffer factory that suits a rep. CreateBufferFactory walks a table from
 * top to bottom, asks the rep's meta object whether it is a kind of the row's class, and returns a
 * factory already initialized with the rep. The other creating functions bypass the table and
 * return a factory that isn't initialized yet, so their caller still has to pass the rep and a
 * memento. The extension keeps no pointer to what it makes.
 */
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

// GetExtensionID hands out the address of this object, so it has to live as long as the extension
// is in use. The lambda makes a new extension at each call.
const KelVizBaseCodeExtensionID s_ExtensionID("vBufferFactory", "vIDrawable", "KelIBufferFactory",
                                              []() -> KelVizBaseCodeExtension* {
                                                  return new vBufferFactoryExtension;
                                              });

// Gives all constructors one signature, so that their addresses fit into the table below.
// Initialize isn't called here.
template <class BufferFactory>
KelIBufferFactory::Factory* Make() {
    return new BufferFactory;
}

// Holds functions instead of the meta class itself: the table is a constant expression and can
// take a function's address, while the meta class is fetched only at run time.
struct RepKind {
    const KelMetaClass* (*m_RepClass)();
    KelIBufferFactory::Factory* (*m_Make)();
};
// The first match counts, so that a class stands before its base.
//
// A new class of reps needs a row here and, unless one of the factories suits it, a factory. For a rep that
// carries a mesh that is a subclass of vMeshRepBufferFactory with a table of vMeshRepBufferRules, as
// vVertexRepBufferFactory. The functions of the host's interface are for hosts that know the class by name.
constexpr RepKind kRepKinds[] = {
    {KelSurfacicRep::MetaObject, Make<vSurfacicRepBufferFactory>},
    {RurPrimitiveGroupRep::MetaObject, Make<vRurPrimitiveGroupRepBufferFactory>},
    {Rur2DPrimitiveGroupRep::MetaObject, Make<vRurPrimitiveGroupRepBufferFactory>},
    {Kel3DCylinderRep::MetaObject, Make<vObserverRepBufferFactory<Kel3DCylinderRep>>},
    {Kel3DCurvedPipeRep::MetaObject, Make<vObserverRepBufferFactory<Kel3DCurvedPipeRep>>},
    {Kel3DCustomRep::MetaObject, Make<vGPBufferFactory>},
    {Kel3DPlanRep::MetaObject, Make<vGPBufferFactory>},
    {Kel3DAxisSystemRep::MetaObject, Make<vGPBufferFactory>},
    {Kel3DAxisRep::MetaObject, Make<vGPBufferFactory>},
    {Kel3DBagRep::MetaObject, Make<vBagRepBufferFactory>},
    {KelMonoWireRep::MetaObject, Make<vGPBufferFactory>},
    {KelVizVertexBufferRep::MetaObject, Make<vVertexRepBufferFactory>},
    {Kel3DCuboidRep::MetaObject, Make<vGPBufferFactory>},
    {Kel3DCanonicalRep::MetaObject, Make<vCanonicalRepBufferFactory>},
    {Kel3DSimpleSphereRep::MetaObject, Make<vGPBufferFactory>},
    {Kel3DReferencePlaneRep::MetaObject, Make<vCanonicalRepBufferFactory>},
};

}  // namespace

const KelVizBaseCodeExtensionID* vBufferFactoryExtension::GetExtensionID() const {
    return &s_ExtensionID;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreatePrimitiveGroupRepBufferFactory() {
    return Make<vRurPrimitiveGroupRepBufferFactory>();
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateCurvedPipeRepBufferFactory() {
    return Make<vObserverRepBufferFactory<Kel3DCurvedPipeRep>>();
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateCylinderRepBufferFactory() {
    return Make<vObserverRepBufferFactory<Kel3DCylinderRep>>();
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateSurfacicRepBufferFactory() {
    return Make<vSurfacicRepBufferFactory>();
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateVertexRepBufferFactory() {
    return Make<vVertexRepBufferFactory>();
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateCanonicalRepBufferFactory() {
    return Make<vCanonicalRepBufferFactory>();
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateGPBufferFactory() {
    return Make<vGPBufferFactory>();
}

// The same factory as for canonical reps, in agreement with the row of Kel3DReferencePlaneRep.
KelIBufferFactory::Factory* vBufferFactoryExtension::CreateReferencePlaneRepBufferFactory() {
    return Make<vCanonicalRepBufferFactory>();
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateBufferFactory(KelRep* rep) {
    for (const RepKind& kind : kRepKinds) {
        // A null rep matches no row and ends in the null result below, without a report. A class
        // without a row of its own is served by the first row that names one of its bases.
        if (rep && rep->GetMetaObject()->IsAKindOf(kind.m_RepClass())) {
            Factory* const factory = kind.m_Make();
            // To go on with an earlier memento, a caller has to use the function for that class
            // and call Initialize itself.
            factory->Initialize(rep, nullptr);
            return factory;
        }
    }
    return nullptr;
}

KelIBufferFactory::Factory* vBufferFactoryExtension::CreateBagRepBufferFactory() {
    return Make<vBagRepBufferFactory>();
}
