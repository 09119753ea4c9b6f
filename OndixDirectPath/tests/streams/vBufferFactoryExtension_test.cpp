/*
 * Checks which buffer factory vBufferFactoryExtension creates for a rep, and what happens when it
 * has none. Makes() builds a rep of the given class, asks a new extension for a factory and tests
 * the class of the result. The last test goes through a mesh drawable instead, where a missing
 * factory leads to a report.
 */
#include "streams/vBufferFactoryExtension.h"

#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelReps.h>
#include <gtest/gtest.h>

#include <memory>

#include "FactoryTest.h"
#include "Reports.h"
#include "streams/vBagRepBufferFactory.h"
#include "streams/vCanonicalRepBufferFactory.h"
#include "streams/vGPBufferFactory.h"
#include "streams/vObserverRepBufferFactory.h"
#include "streams/vRurPrimitiveGroupRepBufferFactory.h"
#include "streams/vSurfacicRepBufferFactory.h"
#include "streams/vVertexRepBufferFactory.h"

namespace {

// Whether the extension makes that factory for that class of reps; null: none.
template <class Rep, class Factory>
bool Makes() {
    const auto rep = KelReference<KelRep>::Adopt(new Rep);
    vBufferFactoryExtension extension;
    const std::unique_ptr<KelIBufferFactory::Factory> factory(extension.CreateBufferFactory(rep.Get()));
    // The branch must be chosen at compile time, since a dynamic_cast to std::nullptr_t* would not
    // compile.
    if constexpr (std::is_null_pointer_v<Factory>) {
        return !factory;
    } else {
        // False as well when there is no factory, since a cast of null gives null. A class derived
        // from Factory would also pass.
        return dynamic_cast<Factory*>(factory.get()) != nullptr;
    }
}

TEST(vBufferFactoryExtension, ChoosesTheFactoryByTheClassOfTheRep) {
    StartEngine(true);
    // The extra parentheses keep the macro from taking the comma between the template arguments
    // for one between its own.
    EXPECT_TRUE((Makes<KelSurfacicRep, vSurfacicRepBufferFactory>()));
    EXPECT_TRUE((Makes<RurPrimitiveGroupRep, vRurPrimitiveGroupRepBufferFactory>()));
    EXPECT_TRUE((Makes<Rur2DPrimitiveGroupRep, vRurPrimitiveGroupRepBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DCylinderRep, vObserverRepBufferFactory<Kel3DCylinderRep>>()));
    EXPECT_TRUE((Makes<Kel3DCurvedPipeRep, vObserverRepBufferFactory<Kel3DCurvedPipeRep>>()));
    EXPECT_TRUE((Makes<KelISO3DBagRep, vBagRepBufferFactory>()));
    EXPECT_TRUE((Makes<KelVizVertexBufferRep, vVertexRepBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DCanonicalRep, vCanonicalRepBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DReferencePlaneRep, vCanonicalRepBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DCustomRep, vGPBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DPlanRep, vGPBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DAxisSystemRep, vGPBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DAxisRep, vGPBufferFactory>()));
    EXPECT_TRUE((Makes<KelMonoWireRep, vGPBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DCuboidRep, vGPBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DSimpleSphereRep, vGPBufferFactory>()));
    EXPECT_TRUE((Makes<Kel3DLDHGeomRep, std::nullptr_t>()));
    vBufferFactoryExtension extension;
    EXPECT_EQ(extension.CreateBufferFactory(nullptr), nullptr);
    // Having no factory, for an unsupported class or for a null rep, is a quiet answer here: the
    // extension returns null and no check fails.
    EXPECT_EQ(TakeChecks(), Checks());
}

TEST(vBufferFactoryExtension, AMeshOfAnUnknownClassIsReported) {
    StartEngine(true);
    // Derives straight from KelMeshRep, so it is a mesh that can be drawn but none of the classes
    // that the extension knows.
    class Own : public KelMeshRep {};
    const auto rep = KelReference<Own>::Adopt(new Own);
    vDrawInformation* info = nullptr;
    KelReference<KelMeshDrawable>::Adopt(new KelMeshDrawable)->ComputeDrawInformation(rep.Get(), 0, info);
    EXPECT_TRUE(WasReported("There is no buffer factory for the class"));
}

}  // namespace
