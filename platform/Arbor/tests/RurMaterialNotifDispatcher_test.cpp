/*
 * Checks that listeners hear of modified and deleted materials, and that an application looks up
 * its materials in a holder. Listener writes one letter per callback into a string, so one
 * comparison at the end covers the number and the order of all calls. The subscriptions must not
 * keep the objects alive, as the final Release calls have to set off the deletion notes.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialNotifDispatcher.h>
#include <gtest/gtest.h>

#include <string>

namespace {

class Listener : public RurMaterialNotifDispatcher::Subscriber {
public:
    void OnMaterialModified(KelGraphicMaterial* material) override { _Note("m", material); }
    void OnMaterialApplicationModified(RurMaterialApplication* application) override {
        _Note("a", application);
    }
    void OnMaterialDeleted(KelGraphicMaterial* material) override { _Note("M", material); }
    void OnMaterialApplicationDeleted(RurMaterialApplication* application) override {
        _Note("A", application);
    }

    std::string m_Notes;
    // Only compared, since the object may be ending when it is noted.
    const void* m_Last = nullptr;

private:
    void _Note(const char* note, const void* object) {
        m_Notes += note;
        m_Last = object;
    }
};

TEST(RurMaterialNotifDispatcher, TellsOfEachChangeOnceAndOfTheEnd) {
    Listener listener;
    auto* const material = new KelGraphicMaterial;
    auto* const application = new RurMaterialApplication;
    // The second round repeats both subscriptions and must not double the notes.
    for (int i = 0; i < 2; ++i) {
        listener.SubscribeForMaterialUpdates(material);
        listener.SubscribeForMaterialApplicationUpdates(application->GetCallbackManager());
    }
    material->NotifyModified();
    EXPECT_EQ(listener.m_Last, material);
    application->NotifyModified();
    EXPECT_EQ(listener.m_Last, application);
    {
        // This listener ends before the material does, so its destructor has to unsubscribe, or
        // the Release below would call a dead object.
        Listener gone;
        gone.SubscribeForMaterialUpdates(material);
    }
    material->Release();
    application->Release();
    EXPECT_EQ(listener.m_Notes, "maMA");
}

TEST(RurMaterialApplication, TakesTheMaterialsOfAHolder) {
    // A made-up address that is only compared and must not be dereferenced.
    RurMaterial* const performance = reinterpret_cast<RurMaterial*>(8);
    const auto holder = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    holder->m_PerformanceMaterial = performance;
    const auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    application->SetGraphicMaterial(holder.Get());
    EXPECT_EQ(application->GetPerformanceMaterial(), nullptr);
    holder->m_MatType = KelGraphicMaterial::eSceneMaterialHolder;
    EXPECT_EQ(application->GetPerformanceMaterial(), performance);
    EXPECT_EQ(application->GetSceneMaterial(), nullptr);
}

}  // namespace
