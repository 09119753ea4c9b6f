// Bringing the geometry of 10,000 reps with 10 million vertices to the GPU, beside a plain copy of as many
// bytes; and asking a stream that is prepared already.
#include <Arbor/KelReps.h>
#include <Arbor/vDrawInformation.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vVertexStream.h>
#include <OndixBase/vNERenderEngine.h>
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "geometry/vStreamTables.h"
#include "streams/vGraphicPrimitiveStreams.h"
#include "streams/vRepStreams.h"

namespace {

using StreamRef = KelReference<vIDrawInfoStream>;

constexpr uint32_t kRepCount = 10000;
constexpr uint32_t kVertexCount = 1000;  // of a rep
constexpr size_t kVertexSize = 24;       // position and normal
constexpr size_t kRepSize = kVertexCount * kVertexSize;

void StartEngine() {
    vResourceManager::CreateInstance();
    vNERenderEngine::CreateInstance();
    vNERenderEngine::GetInstance()->Init();
}

vIDrawInfoStream::VBDesc Describe() {
    vIDrawInfoStream::VBDesc desc;
    desc.vertexCount = kVertexCount;
    desc.m_attribs = {{vIDrawInfoStream::ePosition, vIDrawInfoStream::eFloat32, 3, 0, 0, kVertexSize},
                      {vIDrawInfoStream::eNormal, vIDrawInfoStream::eFloat32, 3, 0, 12, kVertexSize}};
    return desc;
}

const std::vector<char>& GetHostData() {
    static const std::vector<char> s_Data(kRepCount * kRepSize, 1);
    return s_Data;
}

// What a host does that has its vertices in the layout of the stream.
class CopyStrategy : public vIDrawInfoDataStrategy {
public:
    explicit CopyStrategy(const char* data) : m_Data(data) {}
    bool Copy(vIDrawInfoStream&, void* base, uint32_t begin, uint32_t end, uint32_t, uint64_t) override {
        std::memcpy(static_cast<char*>(base) + begin, m_Data + begin, end - begin);
        return true;
    }

private:
    const char* m_Data;
};

// Does the work for the reps of this thread, which are those of no other. All memory was used before: the
// first touch of a page costs more than everything that is measured here.
template <class Work>
void ForEachRep(benchmark::State& state, Work work) {
    const uint32_t share = kRepCount / state.threads();
    for (uint32_t i = 0; i < share; ++i) {
        work(state.thread_index() * share + i);
    }
}

void CopyBytes(benchmark::State& state) {
    static const std::vector<char>& s_Source = GetHostData();
    static std::vector<char> s_Target(s_Source.size());
    for (auto _ : state) {
        ForEachRep(state, [&](uint32_t i) {
            std::memcpy(s_Target.data() + i * kRepSize, s_Source.data() + i * kRepSize, kRepSize);
        });
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyBytes)->ThreadRange(1, 8)->UseRealTime()->Unit(benchmark::kMillisecond);

// create: makes the stream of a rep.
template <class Create>
std::vector<StreamRef> PrepareStreams(Create create) {
    StartEngine();
    const auto declaration = BuildStreamDeclaration(Describe(), {.m_NamedRoles = vStreamRoles::All()});
    std::vector<StreamRef> streams;
    for (uint32_t i = 0; i < kRepCount; ++i) {
        streams.emplace_back(create(i));
        streams.back()->GetEngineVertexStream()->Create(kVertexCount, declaration.Get());
        streams.back()->GetEngineVertexStream()->Prepare();
    }
    return streams;
}

void PrepareAgain(benchmark::State& state, const std::vector<StreamRef>& streams) {
    for (auto _ : state) {
        state.PauseTiming();
        ForEachRep(state, [&](uint32_t i) { streams[i]->UnloadFromGPU(); });
        state.ResumeTiming();
        ForEachRep(state, [&](uint32_t i) { streams[i]->GetEngineVertexStream()->Prepare(); });
    }
}

// From a host that has the vertices in the layout of the stream.
const std::vector<StreamRef>& GetStrategyStreams() {
    static const std::vector<StreamRef> s_Streams = PrepareStreams([](uint32_t i) {
        vIDrawInfoStream* const stream = CreateGraphicPrimitiveVertexStream(true);
        stream->SetDataStrategy(new CopyStrategy(GetHostData().data() + i * kRepSize));
        return stream;
    });
    return s_Streams;
}
void PrepareFromStrategy(benchmark::State& state) {
    PrepareAgain(state, GetStrategyStreams());
}
BENCHMARK(PrepareFromStrategy)->ThreadRange(1, 8)->UseRealTime()->Unit(benchmark::kMillisecond);

// From reps, whose positions and normals lie apart.
void PrepareFromReps(benchmark::State& state) {
    static vDrawInformation s_DrawInfo;
    static std::vector<KelReference<KelSurfacicRep>> s_Reps;
    static const std::vector<StreamRef> s_Streams = PrepareStreams([](uint32_t) {
        s_Reps.push_back(KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep));
        KelSurfacicRep& rep = *s_Reps.back();
        rep.m_DrawInfo = &s_DrawInfo;
        for (const auto array : {KelVizVertexBuffer::ePositions, KelVizVertexBuffer::eNormals}) {
            rep.m_Vertices.Set(array, std::vector<float>(kVertexCount * 3, 1.0f));
        }
        vIDrawInfoStream* const stream = CreateMeshRepVertexStream(&rep, true);
        stream->SetLazyLoadingData(rep, vIDrawInfoStream::eFaces, false, false, 0, 0, 0);
        return stream;
    });
    PrepareAgain(state, s_Streams);
}
BENCHMARK(PrepareFromReps)->ThreadRange(1, 8)->UseRealTime()->Unit(benchmark::kMillisecond);

// Many threads ask for the same stream, which costs them no lock.
void AskPreparedStream(benchmark::State& state) {
    vVertexStream& stream = *GetStrategyStreams().front()->GetEngineVertexStream();
    stream.Prepare();
    for (auto _ : state) {
        benchmark::DoNotOptimize(stream.Prepare());
    }
}
BENCHMARK(AskPreparedStream)->ThreadRange(1, 8);

}  // namespace
