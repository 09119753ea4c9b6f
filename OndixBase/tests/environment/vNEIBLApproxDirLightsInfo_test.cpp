/*
 * Checks how a set of light records is written, read and printed. The fixture gives every float
 * its own value, so a value found later tells its place in the records. The tests then export the
 * set to a file in a folder of their own and read it into a fresh object, or provoke a failure.
 */
#include <OndixBase/vNEIBLApproxDirLightsInfo.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "Installation.h"

namespace {

class LightSet : public testing::Test {
protected:
    LightSet() {
        float* value = m_Lights.m_Lights[0].m_Direction;
        // Runs on past the first direction: 16 records of 8 floats are 128 floats, or 512 bytes.
        // Record 3 starts at float 24, which holds 24.5.
        std::generate_n(value, 128, [i = 0]() mutable { return 0.5f + i++; });
    }

    const Installation m_Folder;
    const std::string m_Path = m_Folder.GetPath() + "/lights.bin";
    vNEIBLApproxDirLightsInfo m_Lights;
};

TEST_F(LightSet, SurvivesAFile) {
    ASSERT_EQ(m_Lights.Export(m_Path.c_str()), 0);
    EXPECT_EQ(std::filesystem::file_size(m_Path), 512u);
    vNEIBLApproxDirLightsInfo read;
    ASSERT_EQ(read.Import(m_Path.c_str()), 0);
    EXPECT_EQ(std::memcmp(&read, &m_Lights, sizeof(read)), 0);
}

TEST_F(LightSet, TakesWhatAShortFileHolds) {
    ASSERT_EQ(m_Lights.Export(m_Path.c_str()), 0);
    std::filesystem::resize_file(m_Path, 100);
    vNEIBLApproxDirLightsInfo read;
    ASSERT_EQ(read.Import(m_Path.c_str()), 0);
    // 100 bytes are 25 floats, so float 24 is the last one read and the next keeps its initial 0.
    EXPECT_EQ(read.m_Lights[3].m_Direction[0], 24.5f);
    EXPECT_EQ(read.m_Lights[3].m_Direction[1], 0);
}

TEST_F(LightSet, ReportsFailures) {
    const vNEIBLApproxDirLightsInfo before = m_Lights;
    EXPECT_EQ(m_Lights.Import(m_Path.c_str()), 1) << "there is no such file";
    EXPECT_EQ(std::memcmp(&before, &m_Lights, sizeof(before)), 0);
    EXPECT_EQ(m_Lights.Export((m_Folder.GetPath() + "/none/lights.bin").c_str()), 1);
    // The device can be opened but refuses the data, so Export must notice a failed write too.
    EXPECT_EQ(m_Lights.Export("/dev/full"), 1);
}

TEST_F(LightSet, IsPrinted) {
    testing::internal::CaptureStdout();
    m_Lights.Print();
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_EQ(std::ranges::count(text, '\n'), 16);
    EXPECT_NE(text.find("\nTile  3:\tdirection=(24.5, 25.5, 26.5);\tsolid_angle=27.5;\t"
                        "color=(28.5, 29.5, 30.5);\t\nTile  4:"),
              std::string::npos)
        << text;
}

}  // namespace
