/*
 * Checks how a mesh becomes data for the host: vStrategyManager copies indices and vertices into
 * memory laid out as a stream asks, and KelDrawMesh makes the buffers and the draw descriptions.
 * LayoutStream, Assembly and Factory play the host's side and keep little more than what the tests
 * look at. MakeRep supplies a small mesh whose numbers show where a copied value came from, and
 * Copied runs a copy into guarded memory and returns the result as values.
 */
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReps.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vStrategyManager.h>
#include <Bedrock/KelReports.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

namespace {

using Stream = vIDrawInfoStream;

// A stream that is nothing but its layout.
class LayoutStream : public Stream {
public:
    explicit LayoutStream(std::vector<Layout> layouts) : m_Layouts(std::move(layouts)) {}

    void VisitLayout(LayoutVisitor& visitor) override {
        for (const Layout& layout : m_Layouts) {
            visitor.Visit(layout);
        }
    }
    uint32_t GetCount() override { return 0; }
    bool ReleaseData() override { return false; }
    bool FillData() override { return false; }
    // The count starts at 0, so the first reference to a stream made with new owns it. A stream on
    // the stack must not be given to anything that takes a reference, as the last Release would
    // delete it.
    void AddRef() const override { ++m_References; }
    void Release() const override {
        if (--m_References == 0) {
            delete this;
        }
    }
    void UnloadFromGPU() override {}
    vVertexStream* GetEngineVertexStream() override { return nullptr; }
    vIndexStream* GetEngineIndexStream() override { return nullptr; }
    bool FillBuffer(void*, uint32_t, uint32_t, uint32_t, uint64_t) override { return false; }

private:
    std::vector<Layout> m_Layouts;
    mutable int m_References = 0;
};

// Three vertices and each kind of primitive once. The index lists are 8, 16 and 32 bits wide, so a
// copy has to convert them. Positions count from 0 and coordinates from 10; the third float of
// each coordinate is a filler that a stream of two leaves out.
KelReference<KelSurfacicRep> MakeRep() {
    auto rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 1, 2, 3, 4, 5, 6, 7, 8});
    rep->m_Vertices.Set(KelVizVertexBuffer::eUVs, {10, 11, 0, 12, 13, 0, 14, 15, 0});
    rep->m_Triangles = std::vector<uint8_t>{0, 1, 2};
    rep->m_Strips = {std::vector<uint16_t>{2, 1, 0, 2}};
    rep->m_Fans = {std::vector<uint32_t>{1, 2, 0}};
    rep->m_Edges = std::vector<uint32_t>{0, 1};
    rep->m_Markers = std::vector<uint16_t>{2, 0};
    return rep;
}

constexpr size_t kGuard = 8;

// What a copy leaves in `size` bytes of memory, as values of type T. Fails when it writes beside them.
template <class T, class Copy>
std::vector<T> Copied(size_t size, Copy copy) {
    // Bytes of 0xAB on both sides show a write outside the range; inside it they come back as odd
    // values where the copy wrote nothing.
    std::vector<unsigned char> memory(size + 2 * kGuard, 0xAB);
    unsigned char* const begin = memory.data() + kGuard;
    copy(begin, begin + size);
    for (size_t i = 0; i < kGuard; ++i) {
        EXPECT_EQ(memory[i], 0xAB);
        EXPECT_EQ(memory[kGuard + size + i], 0xAB);
    }
    std::vector<T> values(size / sizeof(T));
    std::memcpy(values.data(), begin, values.size() * sizeof(T));
    return values;
}

TEST(vStrategyManager, CopiesIndicesInTheWidthOfTheStream) {
    constexpr uint32_t kEnd = 0xFFFFFFFF;
    const auto rep = MakeRep();
    // 0xFFFF in a 16-bit list ends a strip, so it must become 0xFFFFFFFF in the wide stream.
    rep->m_Strips.emplace_back(std::vector<uint16_t>{0, 1, 2, 0xFFFF, 2, 1, 0});  // two that the host joined
    vDrawInformation info;
    LayoutStream narrow({{Stream::eNoRole, Stream::eUInt16, 1, 0, 0, 2}});
    LayoutStream wide({{Stream::eNoRole, Stream::eUInt32, 1, 0, 0, 4}});
    const auto faces = [&](LayoutStream& stream) {
        return [&](void* begin, void* end) {
            vStrategyManager::GetFaceStrategy(true).CopyIndex(*rep.Get(), info, begin, end, 0, 0, stream);
        };
    };
    // One index more than there is, then half an index too little.
    const std::vector<uint32_t> all = {0,    1, 2, 2, 1,    0, 2, kEnd, 0,    1, 2,
                                       kEnd, 2, 1, 0, kEnd, 1, 2, 0,    kEnd, 0};
    // Triangles 3, strips 4 + 1 and 7 + 1, fan 3 + 1 make 20 indices, with an end after each strip
    // and fan. 42 bytes hold 21, so the last is filled with 0. 78 bytes hold 19 and a half, so the
    // end of the fan is left out.
    EXPECT_EQ(Copied<uint16_t>(42, faces(narrow)), std::vector<uint16_t>(all.begin(), all.end()));
    EXPECT_EQ(Copied<uint32_t>(78, faces(wide)), std::vector<uint32_t>(all.begin(), all.end() - 2));
    EXPECT_EQ(Copied<uint16_t>(4,
                               [&](void* begin, void* end) {
                                   vStrategyManager::GetEdgeStrategy(false).CopyIndex(*rep.Get(), info, begin,
                                                                                      end, 0, 0, narrow);
                               }),
              (std::vector<uint16_t>{0, 1}));
}

TEST(vStrategyManager, CopiesVerticesInTheLayoutOfTheStream) {
    const auto rep = MakeRep();
    vDrawInformation info;
    // Positions with a gap before the coordinates; normals, which the mesh doesn't have, in a second memory.
    LayoutStream stream({{Stream::ePosition, Stream::eFloat32, 3, 0, 0, 24},
                         {Stream::eTexCoord0, Stream::eFloat32, 2, 0, 16, 24},
                         {Stream::eNormal, Stream::eFloat32, 3, 1, 0, 12}});
    const auto copy = [&](uint32_t slot) {
        return [&, slot](void* begin, void* end) {
            vStrategyManager::GetFaceStrategy(false).CopyVertex(*rep.Get(), info, begin, end, slot, 0,
                                                                stream);
        };
    };
    // Stride 24: the position takes bytes 0 to 11, the gap 12 to 15, the coordinates 16 to 23. The
    // gap is cleared, as it comes back 0 and not 0xAB.
    EXPECT_EQ(Copied<float>(72, copy(0)),
              (std::vector<float>{0, 1, 2, 0, 10, 11, 3, 4, 5, 0, 12, 13, 6, 7, 8, 0, 14, 15}));
    EXPECT_EQ(Copied<float>(12, copy(1)), (std::vector<float>{0, 0, 0}));

    rep->m_Vertices.Set(KelVizVertexBuffer::eNormals, {20, 21, 22, 23, 24, 25, 26, 27, 28});
    LayoutStream surface({{Stream::ePosition, Stream::eFloat32, 3, 0, 0, 24},
                          {Stream::eNormal, Stream::eFloat32, 3, 0, 12, 24}});
    EXPECT_EQ(Copied<float>(72,
                            [&](void* begin, void* end) {
                                vStrategyManager::GetFaceStrategy(false).CopyVertex(*rep.Get(), info, begin,
                                                                                    end, 0, 0, surface);
                            }),
              (std::vector<float>{0, 1, 2, 20, 21, 22, 3, 4, 5, 23, 24, 25, 6, 7, 8, 26, 27, 28}));

    // The count below takes in all reports, also those of earlier tests.
    KelReports::Clear();
    LayoutStream compressed({{Stream::eNormal, Stream::eUInt32, 1, 0, 0, 4}});
    vStrategyManager::GetFaceStrategy(false).CopyVertex(*rep.Get(), info, nullptr, nullptr, 0, 0, compressed);
    EXPECT_EQ(KelReports::GetAll().size(), 1u) << "only the host can write them";

    LayoutStream doubles({{Stream::ePosition, Stream::eFloat64, 3, 0, 0, 24}});
    // Goes by the marker list {2, 0}: vertex 2 comes first, then vertex 0, each widened to three
    // doubles, 2 * 24 = 48 bytes.
    EXPECT_EQ(Copied<double>(48,
                             [&](void* begin, void* end) {
                                 vStrategyManager::GetMarkerStrategy()._CopyVertex(*rep.Get(), info, begin,
                                                                                   end, 0, 0, doubles);
                             }),
              (std::vector<double>{6, 7, 8, 0, 1, 2}));
}

TEST(vStrategyManager, CopiesTheNamedCoordinates) {
    const auto rep = MakeRep();
    rep->m_Vertices.m_LegacyCoordinates = {20, 21, 22, 23, 24, 25};
    rep->m_Vertices.m_CoordinateSets.emplace_back("Own", 2,
                                                  std::vector<float>{30, 31, 0, 32, 33, 0, 34, 35, 0});
    vDrawInformation info;
    LayoutStream stream({{Stream::eTexCoord0, Stream::eFloat32, 2, 0, 0, 8}});
    // By number: set 0 is the UVs, 1 the legacy coordinates, 2 the first named set. The UVs and
    // the named set hold three floats a vertex and the legacy ones two, yet each fills two. Set 3
    // doesn't exist and gives zeros.
    const std::vector<float> expected[] = {
        {10, 11, 12, 13, 14, 15}, {20, 21, 22, 23, 24, 25}, {30, 31, 32, 33, 34, 35}, {0, 0, 0, 0, 0, 0}};
    for (uint32_t set = 0; set < std::size(expected); ++set) {
        const auto copy = [&](void* begin, void* end) {
            vStrategyManager::GetFaceStrategy(false).CopyVertex(*rep.Get(), info, begin, end, 0, set, stream);
        };
        EXPECT_EQ(Copied<float>(24, copy), expected[set]) << "set " << set;
    }
}

TEST(KelMeshRep, HasNoBoundsWithLessThanAVertex) {
    const auto rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {1, 2});
    EXPECT_TRUE(rep->GetOwnBoundingSphere().IsEmpty());
}

TEST(KelMeshRep, LeavesMissingDataOutOfItsBounds) {
    const auto rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    for (const float missing : {NAN, -INFINITY, 1e20f}) {
        // The first vertex lacks only y and the last only x, but both must go entirely. What is
        // left is x = 2 and x = 4: centre 3, radius 1. Had the first kept its x of 0, the centre
        // would be 2.
        rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, missing, 0, 2, 0, 0, 4, 0, 0, missing, 0, 0});
        EXPECT_EQ(rep->GetOwnBoundingSphere().GetCenter(), KelMathPoint(3, 0, 0)) << missing;
        EXPECT_NEAR(rep->GetOwnBoundingSphere().GetRadius(), 1, 1e-6) << missing;
        rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, missing, 0});
        EXPECT_TRUE(rep->GetOwnBoundingSphere().IsEmpty()) << missing;
    }
}

class Assembly : public vIVertexAssembly {
public:
    void PreserveGeometry() override {}
    uint64_t GetSizeInBytes(std::set<const void*>&) override { return 0; }
    vIDrawInfoStream* GetVertexStream() override { return m_Vertices.Get(); }
    vIDrawInfoStream* GetIndexStream() override { return m_Indices.Get(); }
    vIDrawInfoStream* GetTextureStream(uint32_t, KelUnicodeString&) override { return nullptr; }

    KelReference<vIDrawInfoStream> m_Vertices;
    KelReference<vIDrawInfoStream> m_Indices;
};

class Factory : public vExtIDrawable::VisuBufferFactory {
public:
    void Initialize(KelRep*, Memento*) override {}
    Memento* GetMemento() override { return nullptr; }
    vIVertexAssembly* CreateVertexAssembly() override {
        // The factory holds the reference and returns a borrowed pointer, so the assemblies live
        // as long as it does, and GetVertexAssembly finds them in the order they were made.
        m_Assemblies.emplace_back(new Assembly);
        return m_Assemblies.back().Get();
    }
    vIDrawInfoStream* CreateVertexBuffer(const Stream::VBDesc& desc) override {
        m_VertexCounts.push_back(desc.vertexCount);
        // Comes with no reference; SetVertexBuffer gives it its first. Of the description only the
        // vertex count is kept.
        return new LayoutStream({});
    }
    vIDrawInfoStream* CreateTextureBuffer(const Stream::VBDesc&, const KelUnicodeString&) override {
        return nullptr;
    }
    vIDrawInfoStream* CreateIndexBuffer(uint32_t size, uint32_t, void*) override {
        m_IndexSizes.push_back(size);
        return new LayoutStream({});
    }
    void SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override {
        static_cast<Assembly*>(assembly)->m_Vertices = KelReference<vIDrawInfoStream>(stream);
    }
    void SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) override {
        static_cast<Assembly*>(assembly)->m_Indices = KelReference<vIDrawInfoStream>(stream);
    }
    void AddTextureBuffer(vIVertexAssembly*, vIDrawInfoStream*) override {}
    vIVertexAssembly* GetVertexAssembly(uint32_t index) override {
        return index < m_Assemblies.size() ? m_Assemblies[index].Get() : nullptr;
    }

    std::vector<KelReference<Assembly>> m_Assemblies;
    std::vector<uint32_t> m_VertexCounts;
    std::vector<uint32_t> m_IndexSizes;
};

// Otherwise what was drawn of it stays.
TEST(KelMeshRep, HasAnotherVersionAfterEachChange) {
    const auto rep = MakeRep();
    std::set<uint64_t> versions = {rep->GetVersion()};
    // True only for a version not seen before, so going back to an earlier one fails, too.
    const auto isNew = [&] { return versions.insert(rep->GetVersion()).second; };
    // The same indices as before: an assignment counts as a change whatever it holds.
    rep->m_Edges = std::vector<uint32_t>{0, 1};
    EXPECT_TRUE(isNew());
    // Taking the indices out changes the mesh as well, so a move must count like an assignment.
    const KelMeshIndices kept = std::move(rep->m_Triangles);
    EXPECT_TRUE(isNew());
    rep->m_Fans.insert(rep->m_Fans.begin(), std::exchange(rep->m_Strips, {}).front());
    EXPECT_TRUE(isNew());
    for (const float value : {0, 1}) {
        rep->m_Vertices.m_CoordinateSets = {{"Set", 2, std::vector<float>(9, value)}};
        EXPECT_TRUE(isNew());
    }
}

// As a stop of the engine asks it to.
TEST(KelMeshDrawable, LeavesWhatTheHostDraws) {
    const auto drawable = KelReference<KelMeshDrawable>::Adopt(new KelMeshDrawable);
    const auto rep = MakeRep();
    vDrawInformation info;
    // The ring holds what the host draws now. Dropping the drawable's own data must leave it, so
    // ComputeDrawInformation still gives the same pointer.
    KelCompositeRing ring{{&info}};
    rep->m_CompositeRing = &ring;
    drawable->DropDrawableData(rep.Get());
    vDrawInformation* drawn = nullptr;
    drawable->ComputeDrawInformation(rep.Get(), 0, drawn);
    EXPECT_EQ(drawn, &info);
}

TEST(KelMeshDrawing, MakesAnAssemblyForEachPrimitiveKind) {
    const auto rep = MakeRep();
    vDrawInformation info;
    Factory factory;
    ASSERT_TRUE(KelDrawMesh(*rep.Get(), factory, info));
    EXPECT_EQ(rep->GetDrawInfo(), nullptr);  // which may live longer than the host needs the other
    // Three assemblies but two vertex buffers: 3 vertices for the faces and 2 for the markers,
    // which have no index buffer. None is made for the edges.
    EXPECT_EQ(factory.m_VertexCounts, (std::vector<uint32_t>{3, 2}));
    // Faces: 3 + (4 + 1) + (3 + 1) = 12 indices of four bytes, 48. Edges: 2 of four bytes, 8.
    EXPECT_EQ(factory.m_IndexSizes, (std::vector<uint32_t>{48, 8}));

    struct Draw {
        uint32_t m_First, m_Count, m_Assembly, m_Topology;
        bool operator==(const Draw&) const = default;
    };
    std::vector<Draw> draws;
    uint32_t cursor = 0;
    while (const auto* const lods = vDrawInformation::DrawDesc::NextDraw(info.GetDrawDescPool(), cursor, 0)) {
        for (const vDrawDescription& draw : lods->GetDraws(0)) {
            draws.push_back({draw.m_First, draw.m_Count, draw.m_VertexAssembly, draw.m_Topology});
        }
    }
    // First index, count, assembly, topology. The faces share assembly 0, each kind starting where
    // the one before ends: 0, then 0 + 3 = 3, then 3 + 5 = 8, with the end index counted in. Edges
    // and markers start anew at 0 in assemblies 1 and 2.
    EXPECT_EQ(draws,
              (std::vector<Draw>{{0, 3, 0, 3}, {3, 5, 0, 4}, {8, 4, 0, 5}, {0, 2, 1, 1}, {0, 2, 2, 0}}));
}

TEST(KelMeshDrawing, KeepsTheIndexThatEndsStripsOutOfThem) {
    const auto rep = MakeRep();
    rep->m_Strips = {std::vector<uint16_t>{0, 1, 0xFFFF}};
    rep->m_Fans.clear();
    rep->m_Edges = rep->m_Markers = {};
    // With 0xFFFF vertices the highest index is 0xFFFE, so 16 bits leave 0xFFFF free to end
    // strips. One vertex more needs that number for itself, which takes 32 bits. Triangle 3, strip
    // 3 and one end make 7 indices: 14 or 28 bytes.
    for (const uint32_t vertexCount : {0xFFFF, 0x10000}) {
        rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, std::vector<float>(vertexCount * 3));
        vDrawInformation info;
        Factory factory;
        EXPECT_TRUE(KelDrawMesh(*rep.Get(), factory, info));
        EXPECT_EQ(factory.m_IndexSizes, std::vector<uint32_t>{vertexCount > 0xFFFF ? 28u : 14u});
    }
}

TEST(KelMeshDrawing, TellsOfIndicesOutsideTheVertices) {
    const auto rep = MakeRep();
    // Index 2 is the last of three vertices; 3 lies outside and is reported. The second 3 comes
    // with newly set indices but adds no report. KelDrawMesh succeeds in all three rounds.
    for (const uint16_t last : {2, 3, 3}) {
        rep->m_Triangles = std::vector<uint16_t>{0, 1, last};
        vDrawInformation info;
        Factory factory;
        EXPECT_TRUE(KelDrawMesh(*rep.Get(), factory, info));
        const auto reports = KelReports::GetAll();
        EXPECT_EQ(std::ranges::count_if(reports,
                                        [](const KelReport& report) {
                                            return report.text.find("vertices") != std::string::npos;
                                        }),
                  last == 3 ? 1 : 0);
    }
}

}  // namespace
