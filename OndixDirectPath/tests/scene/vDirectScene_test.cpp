/*
 * Checks that a scene gives no render properties while its observation is suspended, and that its
 * culling system still works once the scene itself is gone. The second test has no expectations:
 * it passes if both calls on the orphaned system return normally.
 */
#include "scene/vDirectScene.h"

#include "DirectFixture.h"

namespace {

class vDirectSceneTest : public DirectFixture {};

TEST_F(vDirectSceneTest, SaysNothingOfASceneThatItDoesNotShow) {
    vDirectScene& scene = GetScene();
    // The cast is unchecked, so handler 6 must really be of this class.
    auto& properties = static_cast<RurSGRenderPropHandler&>(*scene.GetObserver()->GetFeatureHandler(6));
    properties.m_AreThereDecals = properties.m_IsRequiringZMap = true;
    properties.m_Flags = {0, 1, 0};
    std::array<bool, 4> flags = {};
    EXPECT_TRUE(scene.GetRenderFlags(flags));
    // The 1 in the second place of m_Flags comes out in the third place here.
    EXPECT_EQ(flags, (std::array<bool, 4>{false, false, true, false}));
    EXPECT_TRUE(scene.AreThereDecals() && scene.IsRequiringZMap());

    // Each reason to suspend is kept by itself. Lifting the rendering style leaves the clipping
    // box in force, so the observer has no rep until that is lifted too.
    scene.SuspendObservation(vDirectScene::eRenderingStyle, true);
    scene.SuspendObservation(vDirectScene::eClippingBox, true);
    scene.SuspendObservation(vDirectScene::eRenderingStyle, false);
    EXPECT_EQ(scene.GetObserver()->GetObservedRep(), nullptr);
    EXPECT_FALSE(scene.GetRenderFlags(flags) || scene.AreThereDecals() || scene.IsRequiringZMap());
    scene.SuspendObservation(vDirectScene::eClippingBox, false);
    EXPECT_EQ(scene.GetObserver()->GetObservedRep(), m_Host.m_Root.Get());
    EXPECT_TRUE(scene.AreThereDecals());
}

// The viewpoint's volatile culling may hold it for another frame.
TEST_F(vDirectSceneTest, ItsCullingSystemMayOutliveIt) {
    ONK::vSmartPtr<vDirectCS> system;
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    frame.AddPass(1);
    {
        const uint32_t directMode = 1;
        const std::unique_ptr<vDirectScene, vDirectScene::vReleaser> scene(vDirectScene::Create(
            *m_Viewpoint, &directMode, *m_HostViewpoint, m_MaterialCache, nullptr, false));
        // This reference keeps the system alive when the scene is released at the end of the
        // block.
        system = scene->GetCullingSystem();
    }
    system->Cull(frame.m_Context);
    system->Prepare(frame.m_Context);
}

}  // namespace
