/*
 * Lets many threads ask one preparation for the same work and checks that it is done once, is
 * taken up by another thread after an exception, and is waited for before a release. The tests
 * force the critical moments with a latch, flags and short sleeps. Filling comes before uploading,
 * and the state tells how far the work has come.
 */
#include <OndixBase/vOncePreparation.h>
#include <gtest/gtest.h>
#include <tbb/global_control.h>
#include <tbb/task_arena.h>
#include <tbb/task_group.h>

#include <latch>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

constexpr int kThreadCount = 32;

template <class Work>
void RunFromThreads(Work work) {
    // Holds all threads back until the last one has arrived, so that they really compete. It is
    // declared before the threads, whose destructors join them, and thus outlives their use of it.
    std::latch start(kThreadCount);
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreadCount; ++i) {
        threads.emplace_back([&] {
            start.arrive_and_wait();
            work();
        });
    }
}

TEST(vOncePreparation, AnotherThreadTriesAgainWhenTheWorkThrows) {
    vOncePreparation preparation;
    std::atomic<int> fills = 0, uploads = 0, failures = 0;
    // The first three fills throw and the fourth succeeds, after which nobody fills again; uploads
    // go the same way. Each exception ends the turn of one thread, hence 3 + 3 = 6 failures, and
    // the other 26 threads reach the state check.
    RunFromThreads([&] {
        try {
            preparation.Fill([&] {
                std::this_thread::yield();
                if (++fills <= 3) {
                    throw std::runtime_error("fill");
                }
                return true;
            });
            preparation.Upload([&] {
                std::this_thread::yield();
                if (++uploads <= 3) {
                    throw std::runtime_error("upload");
                }
            });
            EXPECT_EQ(preparation.GetState(), vOncePreparation::Uploaded);
        } catch (const std::runtime_error&) {
            ++failures;
        }
    });
    EXPECT_EQ(fills, 4);
    EXPECT_EQ(uploads, 4);
    EXPECT_EQ(failures, 6);
}

TEST(vOncePreparation, ReleaseWaitsForWorkUnderWay) {
    vOncePreparation preparation;
    std::atomic<bool> hasStarted = false;
    std::atomic<bool> isWorking = false;
    std::jthread worker([&] {
        preparation.Fill([&] {
            // Set before hasStarted, so that whoever sees the start also finds the work under way.
            isWorking = true;
            hasStarted = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            isWorking = false;
            return true;
        });
    });
    while (!hasStarted) {
        std::this_thread::yield();
    }
    // Nothing has been uploaded, so the function passed here must not be called.
    preparation.Unload([] { FAIL(); });
    // The function may run only once the fill is over. As it returns false, the state stays at
    // Filled.
    preparation.Release([&] {
        EXPECT_FALSE(isWorking);
        return false;
    });
    EXPECT_EQ(preparation.GetState(), vOncePreparation::Filled);
}

// Three threads in one arena: the first does the work and waits for a part of it, which the second took over.
// Meanwhile it must not help the third, whose tasks ask for the same stream: it would wait for itself.
TEST(vOncePreparation, WorkMayUseTasks) {
    const tbb::global_control threads(tbb::global_control::max_allowed_parallelism, 3);
    const auto waitFor = [](const std::atomic<bool>& flag) {
        while (!flag) {
            std::this_thread::yield();
        }
    };
    vOncePreparation preparation;
    std::atomic<bool> isHelped = false, isFilled = false;
    std::atomic<int> fills = 0;
    tbb::task_arena(3).execute([&] {
        tbb::task_group others;
        others.run([&] {
            waitFor(isHelped);
            tbb::task_group asking;
            for (int i = 0; i < 8; ++i) {
                asking.run([&] { preparation.Fill([&] { return ++fills > 0; }); });
            }
            // Waiting actively keeps this thread from running the asking tasks itself, which
            // leaves them for the first thread to pick up by mistake.
            waitFor(isFilled);
            asking.wait();
        });
        preparation.Fill([&] {
            ++fills;
            tbb::task_group parts;
            parts.run([&] {
                isHelped = true;
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
            });
            // Not a wait on the group, which could run the part on this very thread. The flag
            // proves that another one has taken it.
            waitFor(isHelped);
            parts.wait();
            return true;
        });
        isFilled = true;
        others.wait();
    });
    EXPECT_EQ(fills, 1);
}

}  // namespace
