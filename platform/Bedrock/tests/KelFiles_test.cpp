/*
 * Checks joining, splitting and the folder search with tables of cases and with real files in a
 * temporary folder. The search test names three folders in an environment variable and tells by
 * the file found which one won.
 */
#include <Bedrock/KelFiles.h>
#include <Bedrock/KelSystem.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace {

TEST(KelFiles, JoinNeverLeavesTheFolder) {
    struct Case {
        std::string folder, name, path;
    };
    // An empty path means that the name is refused. The last name is given its length because a
    // plain literal would end at the zero and be refused for its ".." instead.
    const Case cases[] = {
        {"/data", "a/b.png", "/data/a/b.png"},
        {"C\\data\\", "a\\b.png", "C/data/a/b.png"},
        {"", "b.png", "b.png"},
        {"/data", "a..b/..c/d..", "/data/a..b/..c/d.."},
        {"/data", "", ""},
        {"/data", "..", ""},
        {"/data", "../b.png", ""},
        {"/data", "a/../../b.png", ""},
        {"/data", "a\\..\\b.png", ""},
        {"/data", "a/..", ""},
        {"/data", "/etc/passwd", ""},
        {"/data", "\\etc\\passwd", ""},
        {"/data", "c:\\b.png", ""},
        {"/data", std::string("a/..\0b", 6), ""},
    };
    for (const Case& c : cases)
        EXPECT_EQ(KelJoinInside(c.folder, c.name), c.path) << c.name;
}

TEST(KelFiles, SplitsAtTheLastSeparatorOfEitherKind) {
    const char* const cases[][3] = {
        {"a\\b/c.png", "a\\b", "c.png"},
        {"a/b\\c.png", "a/b", "c.png"},
        {"c.png", "", "c.png"},
        {"/c", "/", "c"},
        {"a/", "a", ""},
    };
    for (const auto& [path, directory, file] : cases) {
        KelString both = path;
        KelString name;
        KelSplitPath(both, both, name);
        EXPECT_EQ(both, directory) << path;
        EXPECT_EQ(name, file) << path;
    }
}

TEST(KelFiles, FirstFolderOfTheVariableWins) {
    namespace fs = std::filesystem;
    // The process id keeps runs side by side out of each other's folders.
    const fs::path root = fs::path(testing::TempDir()) / ("KelFiles" + std::to_string(getpid()));
    for (const char* folder : {"one", "two", "three"})
        fs::create_directories(root / folder / "tables");
    std::ofstream(root / "two/tables/x.bin") << "12345";
    std::ofstream(root / "three/tables/x.bin") << "1";
    const std::string base = root.string();
    // The leading ";" lists an empty folder, to be skipped, and "one" lacks the file, so "two" is
    // the first hit.
    KelPutEnv(("KEL_TEST_PATH=;" + base + "/one;" + base + "\\two;" + base + "/three").c_str());

    char result[260] = "";
    ASSERT_EQ(KelGetFilePathFromOfficialVariable("KEL_TEST_PATH", "tables\\x.bin", result), 0);
    EXPECT_EQ(result, base + "/two/tables/x.bin");
    std::FILE* const file = KelFOpen((base + "\\two\\tables\\x.bin").c_str(), "rb");
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(KelFSize(file), 5u);
    KelFClose(file);

    // One more for the closing zero: with this capacity the path just fits, with one less it
    // doesn't.
    const size_t exact = std::string(result).size() + 1;
    EXPECT_EQ(KelGetFilePathFromOfficialVariable("KEL_TEST_PATH", "tables/x.bin", result, exact), 0);
    EXPECT_NE(KelGetFilePathFromOfficialVariable("KEL_TEST_PATH", "tables/x.bin", result, exact - 1), 0);
    // The first name leads to a real file but has a "..", the second is a folder, the third
    // doesn't exist.
    for (const char* missing : {"../two/tables/x.bin", "tables", "tables/y.bin"})
        EXPECT_NE(KelGetFilePathFromOfficialVariable("KEL_TEST_PATH", missing, result), 0) << missing;
    EXPECT_NE(KelGetFilePathFromOfficialVariable("KEL_TEST_UNSET", "tables/x.bin", result), 0);
    fs::remove_all(root);
}

}  // namespace
