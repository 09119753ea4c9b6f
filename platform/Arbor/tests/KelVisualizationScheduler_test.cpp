/*
 * Checks who owns what once several parts hold the same object: the scheduler singleton, reps
 * released into a cache, and extensions registered per class. The tests go through static
 * functions, so they leave state behind for whatever runs later in the process.
 */
#include <Arbor/KelReps.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <gtest/gtest.h>

TEST(KelVisualizationScheduler, OutlivesTheEnginesReferences) {
    KelVisualizationScheduler* scheduler = KelVisualizationScheduler::CreateInstance();
    EXPECT_EQ(KelVisualizationScheduler::CreateInstance(), scheduler);
    scheduler->AddRef();
    // Release returns what is left. The count went from 1 to 2 and back, so the second
    // CreateInstance added no reference.
    EXPECT_EQ(scheduler->Release(), 1);
    EXPECT_EQ(KelVisualizationScheduler::GetInstance(), scheduler);
    KelVisualizationScheduler::DestroyInstance();
    EXPECT_EQ(KelVisualizationScheduler::GetInstance(), nullptr);
}

TEST(KelVisualizationScheduler, ParksDestroyedElementsUntilTheCacheEnds) {
    KelRep* rep = new Kel3DBagRep;
    // The weak reference shows whether the rep is alive without keeping it so.
    const auto weak = KelReference<KelRepWeakRef>::Adopt(rep->GetWeakRef());
    KelCacheOfDestroyedElements* cache = KelVisualizationScheduler::RenewCacheOfDestroyedElements();
    KelVisualizationScheduler::SetCacheOfDestroyedElements(cache);
    KelVisualizationScheduler::ReleaseElement(rep);
    EXPECT_FALSE(cache->IsEmpty());
    EXPECT_EQ(weak->GiveRep(), rep);
    KelVisualizationScheduler::ReleaseSafelyCacheOfDestroyedElements(cache);
    EXPECT_EQ(weak->GiveRep(), nullptr);
    // No cache is current any more.
    KelVisualizationScheduler::ReleaseElement(new Kel3DBagRep);
}

TEST(KelVizStaticCodeExtensionDictionary, ServesSubclasses) {
    const KelMetaClass* interfaceClass = KelVizBaseCodeExtension::MetaObject();
    auto* extension = new KelVizBaseCodeExtension;
    KelVizStaticCodeExtensionDictionary::Register(Kel2DRep::MetaObject(), interfaceClass, extension);
    const auto find = [&](const KelMetaClass* rep) {
        return KelVizStaticCodeExtensionDictionary::GetStaticCodeExtension(rep, interfaceClass);
    };
    ASSERT_NE(find(Kel2DFinalRep::MetaObject()), nullptr);
    EXPECT_EQ(find(Kel3DFinalRep::MetaObject()), nullptr);
    KelVizBaseCodeExtension* retrieved = find(Kel2DFinalRep::MetaObject())->Retrieve();
    EXPECT_EQ(retrieved, extension);
    // The 1 left belongs to the dictionary: Register took over the reference from new, and
    // Retrieve added one for the caller.
    EXPECT_EQ(retrieved->Release(), 1);
}
