/*
 * Checks how index and vertex streams get their data from a strategy, upload them, and get them
 * again after a release, an unload or an engine stop. The strategy writes the number of its copy
 * into the memory, so a word read back from the GPU buffer tells which fill it came from. The
 * first tests let 32 threads work on the same 1000 streams and then compare the numbers of copies
 * and uploads. The later ones go through the streams of graphic primitives, shared and unshared,
 * and those of bags on one thread, where the order of calls decides what has to be copied again.
 */
#include "streams/vDrawableStreams.h"

#include <Kiln/vStaticStreams.h>

#include <latch>
#include <random>
#include <stdexcept>
#include <thread>

#include "SharedEngine.h"
#include "streams/vDrawInfoOptimizedStreams.h"
#include "streams/vGraphicPrimitiveStreams.h"

namespace {

constexpr int kThreadCount = 32;
// Must share no factor with the step of 7 in RunOnAllStreams, and must be a multiple of 10 for the
// expected number of failures to come out even.
constexpr std::uint32_t kStreamCount = 1000;

// Writes a number that grows with each copy into all words.
class CountingStrategy : public vIDrawInfoDataStrategy {
public:
    // The counter may be null; otherwise it has to outlive the strategy, whose destructor writes
    // to it.
    explicit CountingStrategy(int* deletions = nullptr) : m_Deletions(deletions) {}
    ~CountingStrategy() override {
        if (m_Deletions) {
            ++*m_Deletions;
        }
    }

    // Takes begin and end in bytes and fills the words between them. A failing copy writes 0xDEAD
    // before it throws and doesn't raise m_Copies, so a stream that took a failed fill for a
    // finished one would show that value instead of a small number.
    bool Copy(vIDrawInfoStream&, void* base, std::uint32_t begin, std::uint32_t end, std::uint32_t,
              std::uint64_t) override {
        // The exchange returns the old value, so it is true here if another thread is still inside
        // Copy of the same strategy.
        EXPECT_FALSE(m_IsCopying.exchange(true));
        // Counts down past zero without harm. Set to 3, it returns 3, 2 and 1 for three failures,
        // and 0 or less from then on.
        const bool fails = m_Failures.fetch_sub(1) > 0;
        std::fill(static_cast<std::uint32_t*>(base) + begin / 4, static_cast<std::uint32_t*>(base) + end / 4,
                  static_cast<std::uint32_t>(fails ? 0xDEAD : ++m_Copies));
        // Has to be cleared before the throw, or the next attempt would be taken for an
        // overlapping copy.
        m_IsCopying = false;
        if (fails) {
            throw std::runtime_error("copy");
        }
        return true;
    }

    std::atomic<int> m_Failures = 0;  // that are still to come
    std::atomic<int> m_Copies = 0;

private:
    std::atomic<bool> m_IsCopying = false;
    int* const m_Deletions;
};

// Counts how often something was uploaded.
template <class Engine>
class CountingEngine : public Engine {
public:
    std::atomic<int> m_Uploads = 0;

protected:
    // Lies beneath the lazy layer, so it counts what gets through that layer and not the calls of
    // Prepare themselves. It counts before the engine's own work, so the result of that work makes
    // no difference.
    bool _Prepare() override {
        ++m_Uploads;
        return Engine::_Prepare();
    }
};

using Indices = vReleasableStream<vLazyIndexStream<CountingEngine<vOptimizedIndexStream>>>;
using Vertices = vReleasableStream<vLazyVertexStream<CountingEngine<vOptimizedVertexStream>>>;

// The two attributes lie in separate streams, so filling the vertices once takes two copies; the
// expected counts of 2 and 4 below rest on this.
const vVertexDeclaration::Desc kTwoStreams = {
    2, {{"_SBPosition", vAttribFormat::Float3, 0, 0}, {"_SBTexCoord0", vAttribFormat::Float2, 1, 0}}};

class vDrawableStreamsTest : public SharedEngine {
protected:
    // Each thread goes through all streams in its own order.
    template <class Work>
    static void RunOnAllStreams(Work work) {
        // Holds the threads back until the last one has been created, so that they really meet on
        // the streams.
        std::latch start(kThreadCount);
        // Declared after the latch and therefore destroyed before it: the threads are joined while
        // the latch and the work they refer to still exist.
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < kThreadCount; ++thread) {
            threads.emplace_back([&, thread] {
                // The seeds are fixed, so the starting points are the same in each run. Seed 0
                // would give this generator the same sequence as seed 1, hence the + 1.
                std::minstd_rand random(thread + 1);
                const std::uint32_t first = random() % kStreamCount;
                start.arrive_and_wait();
                for (std::uint32_t i = 0; i < kStreamCount; ++i) {
                    // 7 and 1000 have no common factor, so a thread meets each stream exactly
                    // once. Starting at 995 it goes on to 2, 9, 16 and so forth.
                    work(thread, (first + i * 7) % kStreamCount);
                }
            });
        }
    }
};

// `Stream` is one of the two above; both are created alike and hold the number of the last copy in each word.
template <class Stream>
class PreparationTest : public vDrawableStreamsTest {
protected:
    // The strategy is handed over before Create, and neither call copies anything yet: the copies
    // counted in the tests begin with the first Prepare.
    PreparationTest() {
        for (std::uint32_t i = 0; i < kStreamCount; ++i) {
            m_Streams.emplace_back(new Stream);
            m_Strategies.push_back(new CountingStrategy);
            m_Streams.back()->SetDataStrategy(m_Strategies.back());
            if constexpr (std::is_base_of_v<vIndexStream, Stream>) {
                m_Streams.back()->Create(24, vIndexFormat::UInt32);
            } else {
                m_Streams.back()->Create(24, vVertexDeclaration::CreateInstance(kTwoStreams));
            }
        }
    }

    // Gets the place in the GPU buffer in one of two ways: indices give a start index, which is
    // turned into bytes, while vertices give the place of their stream 0. The stream has to be
    // prepared first.
    static std::uint32_t ReadFirstWord(Stream& stream) {
        vOptimizedVertexStream::Place place;
        if constexpr (std::is_base_of_v<vIndexStream, Stream>) {
            // Widened before the multiplication, so that a large start index can't overflow 32
            // bits.
            place = {stream.GetHardwareBuffer(), std::uint64_t{stream.GetStartIndex()} * 4};
        } else {
            place = stream.GetPlace(0);
        }
        std::uint32_t word = 0;
        std::memcpy(&word, vGraphicsCore::GetBufferData(place.m_Buffer) + place.m_Offset, sizeof(word));
        return word;
    }
    // Of one fill: a copy for each memory of the stream.
    static constexpr int kCopies = std::is_base_of_v<vIndexStream, Stream> ? 1 : 2;

    std::vector<ONK::vRefPtr<Stream>> m_Streams;
    std::vector<CountingStrategy*> m_Strategies;  // owned by the streams
};

using StreamTypes = testing::Types<Indices, Vertices>;
TYPED_TEST_SUITE(PreparationTest, StreamTypes);

// Every tenth stream fails its first three copies. A failure reaches just the thread whose Prepare
// ran that copy, and a later caller tries again. With 100 such streams that makes 300 exceptions,
// while 29 of the 32 visits to each of them succeed.
TYPED_TEST(PreparationTest, FillsAndUploadsEachStreamOnce) {
    for (std::uint32_t i = 0; i < kStreamCount; i += 10) {
        this->m_Strategies[i]->m_Failures = 3;
    }
    std::atomic<int> failures = 0;
    this->RunOnAllStreams([&](int, std::uint32_t i) {
        try {
            EXPECT_TRUE(this->m_Streams[i]->Prepare());
            // Stream 0 of the vertices is filled first and gets the number 1, stream 1 gets 2; so
            // 1 is right for both kinds of streams.
            EXPECT_EQ(this->ReadFirstWord(*this->m_Streams[i]), 1u);
        } catch (const std::runtime_error&) {
            ++failures;
        }
    });
    EXPECT_EQ(failures, static_cast<int>(kStreamCount / 10 * 3));
    for (std::uint32_t i = 0; i < kStreamCount; ++i) {
        ASSERT_EQ(this->m_Strategies[i]->m_Copies, this->kCopies);
        ASSERT_EQ(this->m_Streams[i]->m_Uploads, 1);
    }
}

TYPED_TEST(PreparationTest, StreamsMayBeReleasedAndUnloadedMeanwhile) {
    this->RunOnAllStreams([&](int thread, std::uint32_t i) {
        // Of the 32 threads 4 release, 4 unload and 24 prepare. What Prepare returns doesn't
        // matter here, since another thread may undo it at once.
        if (thread % 8 == 0) {
            this->m_Streams[i]->ReleaseData();
        } else if (thread % 8 == 1) {
            this->m_Streams[i]->UnloadFromGPU();
        } else {
            this->m_Streams[i]->Prepare();
        }
    });
    // The threads are joined by now. Whatever state they left a stream in, one more Prepare has to
    // make it drawable.
    for (std::uint32_t i = 0; i < kStreamCount; ++i) {
        ASSERT_TRUE(this->m_Streams[i]->Prepare());
        const int copies = this->m_Strategies[i]->m_Copies;
        // The first word comes from the first copy of the last fill. After 6 copies of vertices, 2
        // for each fill, that is 6 - 2 + 1 = 5.
        ASSERT_EQ(this->ReadFirstWord(*this->m_Streams[i]),
                  static_cast<std::uint32_t>(copies - this->kCopies + 1));
        // No upload without a new fill: 6 copies of vertices allow 3 uploads at most.
        ASSERT_LE(this->m_Streams[i]->m_Uploads, copies / this->kCopies);
    }
}

// Leaves some bytes behind.
class FailingStrategy : public vIDrawInfoDataStrategy {
public:
    // Reports the failure by its result, where CountingStrategy throws, and leaves bytes that must
    // not reach the GPU.
    bool Copy(vIDrawInfoStream&, void* base, std::uint32_t begin, std::uint32_t end, std::uint32_t,
              std::uint64_t) override {
        std::memset(static_cast<char*>(base) + begin, 0xAB, end - begin);
        return false;
    }
};

// The first Prepare reports the failure, the second accepts the stream with zeros in place of the
// 0xAB bytes. It is uploaded once, so a failing strategy isn't asked again for every draw.
TYPED_TEST(PreparationTest, AFailedFillIsDrawnAsNothing) {
    TypeParam& stream = *this->m_Streams[0];
    // The stream owned the strategy it had before, so the entry 0 of m_Strategies is not to be
    // used after this.
    stream.SetDataStrategy(new FailingStrategy);
    EXPECT_FALSE(stream.Prepare());
    EXPECT_TRUE(stream.Prepare());
    EXPECT_EQ(stream.m_Uploads, 1);
    EXPECT_EQ(this->ReadFirstWord(stream), 0u);
}

TEST_F(vDrawableStreamsTest, VerticesAreCreatedAnewOnlyWhenTheyDiffer) {
    const ONK::vRefPtr<Vertices> stream = new Vertices;
    auto* const strategy = new CountingStrategy;
    stream->SetDataStrategy(strategy);
    // The first 10 and the 20 are filled with two copies each, the repeated 10 with none, which
    // makes 4.
    for (const std::uint32_t count : {10, 10, 20}) {
        stream->Create(count, vVertexDeclaration::CreateInstance(kTwoStreams));
        EXPECT_TRUE(stream->Prepare());
    }
    EXPECT_EQ(strategy->m_Copies, 4);
}

TEST_F(vDrawableStreamsTest, GraphicPrimitivesWaitForTheirStrategy) {
    for (const bool isShared : {true, false}) {
        const KelReference<vIDrawInfoStream> stream(CreateGraphicPrimitiveIndexStream(isShared));
        vIndexStream& engine = *stream->GetEngineIndexStream();
        int deletions = 0;
        // First a strategy without indices, then indices without a strategy: Prepare has to refuse
        // both.
        engine.Create(0, vIndexFormat::UInt32);
        stream->SetDataStrategy(new CountingStrategy(&deletions));
        EXPECT_FALSE(engine.Prepare());
        engine.Create(8, vIndexFormat::UInt32);
        // Setting another strategy deletes the previous one at once, not when the stream goes.
        stream->SetDataStrategy(nullptr);
        EXPECT_EQ(deletions, 1);
        EXPECT_FALSE(engine.Prepare());
        EXPECT_FALSE(stream->FillBuffer(nullptr, 0, 0, 0, 0));

        auto* const strategy = new CountingStrategy;
        stream->SetDataStrategy(strategy);
        // Setting the same strategy again must not delete it, or Prepare would call a dead object.
        stream->SetDataStrategy(strategy);
        EXPECT_TRUE(engine.Prepare());
        EXPECT_EQ(strategy->m_Copies, 1);
        vCommandData_IndexBuffer command;
        engine.Record(command);
        EXPECT_NE(command.m_Buffer, 0u);

        // Only the unshared stream gives its memory back, so only it needs a second copy at the
        // next Prepare. For the shared one it is the unloading further down that leads to the
        // second copy, and both end at 2.
        EXPECT_EQ(stream->ReleaseData(), !isShared);
        EXPECT_TRUE(engine.Prepare());
        EXPECT_EQ(strategy->m_Copies, isShared ? 1 : 2);
        stream->UnloadFromGPU();
        EXPECT_TRUE(engine.Prepare());
        EXPECT_EQ(strategy->m_Copies, 2);
        engine.Record(command);
        EXPECT_NE(command.m_Buffer, 0u);
        if (!isShared) {
            // An unshared stream that has its data keeps its 8 indices when it is created again
            // with another count.
            engine.Create(100, vIndexFormat::UInt32);
            EXPECT_EQ(stream->GetCount(), 8u);
        } else {
            // All bytes as declared, also of indices that were compressed.
            const auto reader = engine.GetDataReader();
            // Index 7 is the last of the 8. The 3 shows that reading made the strategy copy once
            // more, after the two copies counted above.
            EXPECT_EQ(static_cast<const std::uint32_t*>(reader->Read())[7], 3u);
        }
    }
}

TEST_F(vDrawableStreamsTest, GraphicPrimitiveVerticesFillAllTheirStreams) {
    for (const bool isShared : {true, false}) {
        const KelReference<vIDrawInfoStream> stream(CreateGraphicPrimitiveVertexStream(isShared));
        vVertexStream& engine = *stream->GetEngineVertexStream();
        auto* const strategy = new CountingStrategy;
        stream->SetDataStrategy(strategy);
        // There is no declaration yet, so there is nothing to fill.
        EXPECT_FALSE(stream->FillData());
        engine.Create(4, vVertexDeclaration::CreateInstance(kTwoStreams));
        EXPECT_TRUE(engine.Prepare());
        EXPECT_EQ(strategy->m_Copies, 2);
        // Unlike with indices, the shared stream releases its data too, so both kinds copy their
        // two streams a second time.
        EXPECT_TRUE(stream->ReleaseData());
        EXPECT_TRUE(engine.Prepare());
        EXPECT_EQ(strategy->m_Copies, 4);
    }
}

// The stop ends what lies on the GPU, and knows nothing of streams that no view shows.
TEST_F(vDrawableStreamsTest, AreUploadedAgainAfterAnEngineStop) {
    for (const bool isShared : {true, false}) {
        SCOPED_TRACE(isShared);
        const KelReference<vIDrawInfoStream> stream(CreateGraphicPrimitiveIndexStream(isShared));
        vIndexStream& engine = *stream->GetEngineIndexStream();
        auto* const strategy = new CountingStrategy;
        stream->SetDataStrategy(strategy);
        engine.Create(8, vIndexFormat::UInt32);
        // Gives the number of the buffer that would be drawn, after making sure that it still has
        // a size, which a buffer ended by the stop has not.
        const auto upload = [&engine] {
            EXPECT_TRUE(engine.Prepare());
            vCommandData_IndexBuffer command;
            engine.Record(command);
            EXPECT_NE(vGraphicsCore::GetBufferSize(command.m_Buffer), 0u);
            return command.m_Buffer;
        };
        // Fills the memory without uploading, so that the first stop falls between the two steps.
        EXPECT_TRUE(stream->FillData());
        vNERenderEngine::GetInstance()->ResetBufferAllocators();
        const uint32_t buffer = upload();
        EXPECT_EQ(strategy->m_Copies, 1) << "the stop is nothing to data that aren't there yet";
        // Without a stop in between, the buffer is used again.
        EXPECT_EQ(upload(), buffer);
        vNERenderEngine::GetInstance()->ResetBufferAllocators();
        EXPECT_NE(upload(), buffer);
        EXPECT_EQ(vGraphicsCore::GetBufferSize(buffer), 0u);
        EXPECT_EQ(strategy->m_Copies, isShared ? 2 : 1) << "its own data are kept";
    }
}

// Whoever keeps draws looks at all of them when the number changes.
TEST_F(vDrawableStreamsTest, OnlyWhatWasUploadedCountsAsUnloaded) {
    const KelReference<vIDrawInfoStream> stream(CreateGraphicPrimitiveIndexStream(true));
    // The counter is static and may already have been raised by other tests, so only the
    // difference says something.
    const auto unload = [&stream] {
        const uint32_t before = vSharedBuffers::s_UnloadCount;
        stream->UnloadFromGPU();
        return vSharedBuffers::s_UnloadCount - before;
    };
    stream->SetDataStrategy(new CountingStrategy);
    stream->GetEngineIndexStream()->Create(8, vIndexFormat::UInt32);
    EXPECT_EQ(unload(), 0u);
    EXPECT_TRUE(stream->GetEngineIndexStream()->Prepare());
    EXPECT_EQ(unload(), 1u);
    // The first unloading left nothing on the GPU, so a second one must not count.
    EXPECT_EQ(unload(), 0u);
}

TEST_F(vDrawableStreamsTest, BagStreamsStayWhenTheHostUnloadsThem) {
    const ONK::vRefPtr<vDrawInfoOptimizedIndexStream> stream =
        vDrawInfoOptimizedIndexStream::CreateInstance();
    // Both names stand for the same object. UnloadFromGPU does different things through the two
    // bases: called through the host's it keeps the hardware buffer, called through the engine's
    // it gives it up.
    vIDrawInfoStream& host = *stream;
    vIndexStream& engine = *stream;
    engine.Create(8, vIndexFormat::UInt32);
    auto* const strategy = new CountingStrategy;
    host.SetDataStrategy(strategy);
    EXPECT_TRUE(engine.Prepare());
    EXPECT_EQ(engine.GetSizeInBytes(), 32u);
    host.UnloadFromGPU();
    EXPECT_FALSE(host.ReleaseData());
    EXPECT_NE(stream->GetHardwareBuffer(), 0u);
    engine.UnloadFromGPU();
    // Prepare still succeeds after that, but neither copies again nor makes a new hardware buffer.
    EXPECT_TRUE(engine.Prepare());
    EXPECT_EQ(stream->GetHardwareBuffer(), 0u);
    EXPECT_EQ(strategy->m_Copies, 1);
}

}  // namespace
