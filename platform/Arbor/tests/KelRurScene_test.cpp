/*
 * Changes the lights of a scene and compares the notifications, in their order, with an expected
 * text. The observer hears of a new light from the scene and then registers with the light itself,
 * so both sources write into one log. Calls that change nothing must leave no trace in it.
 */
#include <Arbor/KelRurScene.h>
#include <gtest/gtest.h>

#include <string>

namespace {

// Writes down what it is told and follows the lights that it hears of.
struct Observer final : KelRurSceneImpl::CallbackItf, KelRurLight::CallbackItf {
    explicit Observer(KelRurSceneImpl& scene) : m_Scene(scene) { scene.RegisterCallback(this); }

    void Reset() override { m_Log += "reset "; }
    void OnLightAdded(uint32_t light) override {
        m_Log += "+" + std::to_string(light) + " ";
        m_Scene.GetLightFromID(light)->RegisterCallback(this);
    }
    void OnLightRemoved(uint32_t light) override { m_Log += "-" + std::to_string(light) + " "; }
    void OnLightAttachedToCamera(uint32_t, uint32_t camera) override {
        m_Log += "camera" + std::to_string(camera) + " ";
    }
    void OnLightAttachedToActor(uint32_t, uint32_t actor) override {
        m_Log += "actor" + std::to_string(actor) + " ";
    }
    void OnLightDetached(uint32_t) override { m_Log += "detached "; }
    void OnLightChanged(KelRurLight* light, uint32_t code) override {
        m_Log += "changed" + std::to_string(code) + " ";
        if (code == eDestroyed) {
            // Unregisters from within the light's own notification, so the light must allow its
            // callbacks to change while it calls them.
            light->UnregisterCallback(this);
        }
    }

    KelRurSceneImpl& m_Scene;
    std::string m_Log;
};

}  // namespace

TEST(KelRurScene, TellsOfEveryChangeOfItsLights) {
    KelRurScene scene;
    KelRurSceneImpl& impl = *scene.GetImpl();
    Observer observer(impl);
    KelRurLight& light = impl.AddLight(7);
    impl.AddActor(3);
    KelRurLightSettings settings;
    settings.m_State = 1;
    light.SetSettings(settings);
    // The same settings again, which must not be reported.
    light.SetSettings(settings);
    settings.m_Power = 2;
    light.SetSettings(settings);
    impl.AttachLight(7, KelRurSceneImpl::eActor, 3);
    uint32_t id = 0;
    EXPECT_EQ(impl.GetLightAttachment(7, id), KelRurSceneImpl::eActor);
    EXPECT_EQ(id, 3u);
    impl.AttachLight(7, KelRurSceneImpl::eNone);
    // There is no light 8, so this must do nothing.
    impl.AttachLight(8, KelRurSceneImpl::eActor, 3);
    impl.RemoveLight(7);
    EXPECT_EQ(observer.m_Log, "+7 changed1 changed255 actor3 detached -7 changed6 ");
    EXPECT_EQ(impl.GetLightFromID(7), nullptr);
    // The observer is destroyed before the scene, which would otherwise keep a pointer to it.
    impl.UnregisterCallback(&observer);
}
