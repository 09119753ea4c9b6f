/*
 * Has modules write their letter into a shared log when started and ended, which makes the order
 * of the calls visible: as registered for the start, reversed for the end.
 */
#include <OndixKernel/vLifeCycle.h>
#include <gtest/gtest.h>

namespace {

struct Module : ONK::vLifeCycleModule {
    Module(std::string& log, char name, bool starts, bool ends)
        : m_Log(log), m_Name(name), m_Starts(starts), m_Ends(ends) {}
    // The comma operator logs the call first and then returns the preset result, so failing calls
    // are logged too.
    bool Initialize() override { return m_Log += m_Name, m_Starts; }
    bool Terminate() override { return m_Log += m_Name, m_Ends; }

    std::string& m_Log;
    char m_Name;
    bool m_Starts, m_Ends;
};

TEST(vLifeCycle, AFailedStartStopsNothing) {
    std::string log;
    ONK::vLifeCycleManager manager;
    manager.Register("a", std::make_unique<Module>(log, 'a', true, true));
    manager.Register("b", std::make_unique<Module>(log, 'b', false, true));
    manager.Register("c", std::make_unique<Module>(log, 'c', true, true));
    EXPECT_TRUE(manager.IsRegistered("b"));
    EXPECT_FALSE(manager.IsRegistered("d"));

    // The failure of b makes the result false, but c is still started.
    EXPECT_FALSE(manager.InitializeModules());
    // Registered after the start, d isn't ended by the next call: the log has no "d" yet.
    manager.Register("d", std::make_unique<Module>(log, 'd', true, false));
    EXPECT_TRUE(manager.TerminateModules());
    EXPECT_EQ(log, "abccba");

    manager.InitializeModules();
    // Now d is started and ended as well. Its false reaches the result, yet c, b and a are still
    // ended after it.
    EXPECT_FALSE(manager.TerminateModules());
    EXPECT_EQ(log, "abccbaabcddcba");
}

}  // namespace
