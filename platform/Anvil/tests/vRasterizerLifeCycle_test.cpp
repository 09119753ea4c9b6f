/*
 * Checks how the managers start, stop and answer, and how callbacks of the back end behave when
 * one of them restarts it. The managers are single instances shared by the whole process, so order
 * matters: the first test needs a process without a capabilities manager, and the second one
 * creates one and leaves it.
 */
#include <Anvil/vBackendManager.h>
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGPUIDManager.h>
#include <Anvil/vRasterizerLifeCycle.h>
#include <Anvil/vRasterizerManager.h>
#include <gtest/gtest.h>

// Initialize has to take over a manager that exists already; a new one would have lost the answer
// for 9.
TEST(vRasterizerLifeCycle, KeepsAnswersSetBeforeTheStart) {
    ASSERT_EQ(vCapabilitiesManager::GetInstance(), nullptr);
    vCapabilitiesManager::CreateInstance();
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(9, true);

    vRasterizerLifeCycle module;
    EXPECT_TRUE(module.Initialize());
    EXPECT_TRUE(vCapabilitiesManager::GetInstance()->IsAlgorithmSupported(9));
    EXPECT_NE(vRasterizerManager::GetInstance(), nullptr);

    // Hands the code through, and the managers stay usable after it.
    EXPECT_EQ(vRasterizerLifeCycle::AbnormalTerminate(7), 7);
    EXPECT_NE(vGPUIDManager::GetInstance(), nullptr);

    // Terminate has to cope with a manager that is already gone.
    vRasterizerManager::DestroyInstance();  // as a stop of the engine does
    EXPECT_TRUE(module.Terminate());
    EXPECT_EQ(vCapabilitiesManager::GetInstance(), nullptr);
    EXPECT_EQ(vGPUIDManager::GetInstance(), nullptr);
}

TEST(vCapabilitiesManager, UnknownQuestionsLeaveTheOutput) {
    vCapabilitiesManager::CreateInstance();
    auto& manager = *vCapabilitiesManager::GetInstance();
    // Negative results mean failure, and the output must then keep its 5.
    uint32_t value = 5;
    EXPECT_LT(manager.GetCapability(0, 1000, value), 0);
    EXPECT_LT(manager.GetCapability(1, vCapabilitiesManager::eMaxTextureSize, value), 0);
    EXPECT_EQ(value, 5u);
    // Taken modulo 64, this would be question 3, so a shift that wraps around would answer for the
    // wrong one.
    EXPECT_FALSE(manager.IsFeatureSupported(64 + 3));
    bool supported = false;
    EXPECT_LT(manager.IsImageFormatSupported(5, supported), 0);
    EXPECT_GE(manager.IsImageFormatSupported(48, supported), 0);
    EXPECT_TRUE(supported);
}

TEST(vBackendManager, CallbacksMayRestartTheBackEnd) {
    int calls = 0;
    // The restart drops the callbacks registered so far, also the one that is running, which goes
    // on to register another. That one has to wait for the next event: the first Raise gives 1,
    // and the second adds its 3 without running the outer callback again.
    vBackendManager::RegisterCallback([&calls](uint32_t) {
        ++calls;
        vBackendManager::InitializeBackend(nullptr, 0);
        vBackendManager::RegisterCallback([&calls](uint32_t event) { calls += event; });
    });
    vBackendManager::Raise(1);
    EXPECT_EQ(calls, 1);
    vBackendManager::Raise(3);
    EXPECT_EQ(calls, 4);
}
