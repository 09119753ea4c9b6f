/*
 * Checks which light manager is the current one as several come and go, and which lights a
 * viewpoint gets from it.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <gtest/gtest.h>

#include <optional>

namespace {

// Each document may bring one.
TEST(KelRurLightSourceManager, IsTheNewestThatLives) {
    std::optional<KelRurLightSourceManager> managers[3];
    for (auto& manager : managers) {
        manager.emplace();
    }
    // The middle one goes first, so that the end of the newest must lead past it to managers[0].
    managers[1].reset();
    EXPECT_EQ(KelRurLightSourceManager::Get(), &*managers[2]);
    managers[2].reset();
    EXPECT_EQ(KelRurLightSourceManager::Get(), &*managers[0]);
    managers[0].reset();
    EXPECT_EQ(KelRurLightSourceManager::Get(), nullptr);
}

// A print shows a copy, and so may a second window, which can get lights of its own.
TEST(KelRurLightSourceManager, LightsCopiesAsTheirSource) {
    KelRurLightSourceManager manager;
    const auto count = [&](const Kel3DViewpoint& viewpoint) {
        list<Kel3DLightSourceRep> reps;
        std::vector<KelRurLightSourceManager::Matrix> matrices;
        // The matrices come one for each light, so their number serves as the count.
        manager.GetLightList(&viewpoint, reps, matrices);
        return matrices.size();
    };
    const Kel3DViewpoint source;
    Kel3DViewpoint copy = source;
    manager.AddLight(nullptr, nullptr, &source);
    manager.AddLight(nullptr, nullptr, &source);
    EXPECT_EQ(count(copy), 2u);
    EXPECT_EQ(count(Kel3DViewpoint(copy)), 2u);
    EXPECT_EQ(count({}), 0u);

    manager.AddLight(nullptr, nullptr, &copy);
    // Assigning the source again doesn't bring its two lights back: the copy's own one still takes
    // precedence.
    copy = source;
    EXPECT_EQ(count(copy), 1u);
    EXPECT_EQ(count(source), 2u);
}

}  // namespace
