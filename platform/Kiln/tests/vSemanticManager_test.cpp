/*
 * Covers the registry that maps semantic names to callbacks, the context that selects cameras for
 * a batch, and the gamma conversion. Callbacks receive the context and write their result through
 * an untyped pointer. The context picks cameras by index from a list and falls back on a default
 * pair.
 */
#include <Kiln/vCamera.h>
#include <Kiln/vColorServices.h>
#include <Kiln/vSemanticContext.h>
#include <Kiln/vSemanticManager.h>
#include <gtest/gtest.h>

namespace {

TEST(vSemanticManager, KeepsTheOrderAndTheLastCallback) {
    vSemanticManager::RegisterSystemSemantics();
    vSemanticManager::RegisterSemantic(
        "Two", [](const vSemanticContext&, void* out) { *static_cast<int*>(out) = 2; }, 1);
    vSemanticManager::RegisterSemantic(
        "One", [](const vSemanticContext&, void*) {}, 1);
    const vSemanticManager::Semantic* const one = vSemanticManager::Find("One");
    // Registering a name again updates callback and kind in the existing entry, so its place in
    // the list and pointers from Find stay valid.
    vSemanticManager::RegisterSemantic(
        "One", [](const vSemanticContext&, void* out) { *static_cast<int*>(out) = 1; }, 2);
    vSemanticManager::RegisterRasterizerSemantic(
        "Updater",
        [](const vSemanticContext&, const vDynamicCBDesc&) -> vConstantBufferUpdater* { return nullptr; });

    EXPECT_EQ(vSemanticManager::GetNames(), (std::vector<std::string>{"Two", "One", "Updater"}));
    ASSERT_EQ(vSemanticManager::Find("One"), one);
    EXPECT_EQ(one->m_Kind, 2u);
    int value = 0;
    one->m_Callback(vSemanticContext(), &value);
    EXPECT_EQ(value, 1);
    EXPECT_TRUE(vSemanticManager::Find("Updater")->m_Factory);
    EXPECT_EQ(vSemanticManager::Find("one"), nullptr);
}

TEST(vSemanticContext, UsesTheDefaultPairWhenAnIndexIsOutside) {
    int objects[4] = {};
    // These pointers are just addresses to compare; there are ints behind them, so they must not
    // be dereferenced.
    const auto camera = [&](int i) { return reinterpret_cast<vCamera*>(&objects[i]); };
    vSemanticContext context;
    context.m_MainCameras = {camera(0), camera(1)};
    context.m_DefaultPair[0] = camera(2);
    context.m_DefaultPair[1] = camera(3);
    context.m_LeftCamera = 0;
    context.m_RightCamera = 2;
    // Left index 0 is valid by itself, but right index 2 is outside the two cameras, and then the
    // whole pair is replaced.
    EXPECT_EQ(context.GetLeftCamera(), camera(2));
    context.m_RightCamera = 1;
    EXPECT_EQ(context.GetLeftCamera(), camera(0));
    EXPECT_EQ(context.GetRightCamera(), camera(1));
}

TEST(vSemanticContext, ABatchIsSeenFromItsOwnPairOfCameras) {
    const ONK::vRefPtr<vCamera> cameras[] = {vCamera::CreateInstance(), vCamera::CreateInstance()};
    // Camera 0 names main cameras 0 and 1 as its pair; camera 1 keeps its defaults and so gets one
    // view.
    cameras[0]->m_LeftReplaceIndex = 0;
    cameras[0]->m_RightReplaceIndex = 1;
    vSemanticContext context;
    context.m_MainCameras = {cameras[0].Get(), cameras[1].Get()};
    context.m_Batches = {{nullptr, cameras[0].Get()}, {nullptr, cameras[1].Get()}};
    context.SelectBatch(0);
    EXPECT_TRUE(context.m_TwoViews);
    EXPECT_EQ(context.GetRightCamera(), cameras[1].Get());
    context.SelectBatch(1);
    EXPECT_FALSE(context.m_TwoViews);
}

TEST(vColorServices, FollowsTheCurve) {
    EXPECT_FLOAT_EQ(vColorServices::ConvertGammaToLinearSpace(0.5f), 0.21404114f);
    // 0.04 lies below the sRGB threshold of 0.04045, on the straight part of the curve.
    EXPECT_FLOAT_EQ(vColorServices::ConvertGammaToLinearSpace(0.04f), 0.04f / 12.92f);
    EXPECT_FLOAT_EQ(vColorServices::ConvertGammaToLinearSpace(1.0f), 1.0f);
}

}  // namespace
