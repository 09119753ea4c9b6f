#include <Anvil/vMemoryBlock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstring>
#include <vector>

namespace {

// Pages that the system had to give for so many pictures of 36 MB at the same time.
long WritePictures(size_t count) {
    constexpr uint64_t kSize = 36 << 20;
    const auto getPages = [] {
        rusage usage;
        getrusage(RUSAGE_THREAD, &usage);
        return usage.ru_minflt;
    };
    std::vector<vPictureMemory> pictures(count);
    long pages = 0;
    for (vPictureMemory& picture : pictures) {
        picture = AllocatePictureMemory(kSize);
        const long before = getPages();  // threads that clear it take some of their own
        EXPECT_TRUE(picture[0] == 0 && std::memcmp(&picture[0], &picture[1], kSize - 1) == 0);
        std::memset(&picture[0], 1, kSize);
        pages += getPages() - before;
    }
    return pages;
}

}  // namespace

TEST(vPictureMemory, TheNextPictureGetsWhatTheLastOneHad) {
    WritePictures(1);
    EXPECT_LT(WritePictures(1), 9);
}

TEST(vPictureMemory, LittleWaits) {
    WritePictures(6);
    EXPECT_GE(WritePictures(6), 36);  // large pages
}
