/*
 * Tests how the batcher joins, orders and reuses batches. Each test writes vertices through
 * cursors with recognisable x values, lets Generate push the batches into a recorded pass and
 * compares the x values of each draw, so that an expected list shows both the order and the joins.
 * The batcher is a single shared instance, so its sort settings carry over from one step of a test
 * to the next.
 */
#include "batching/vVolBatcher.h"

#include <Kiln/vStaticStreams.h>

#include "VolatileFixture.h"
#include "batching/vVolVertexCursor.h"

namespace {

using Layout = vVolVertexLayout;

class vVolBatcherTest : public VolatileFixture {
protected:
    vVolBatcherTest() {
        m_Key.m_Material = m_Material.Get();
        m_Key.m_Matrix = 1;
        m_Batcher.m_Sort.m_Mode = vVolSortState::eAsCalled;
    }

    // Vertices at x, x + 1 and so on.
    static void Add(const vVolBatchKey& state, uint32_t count, float x) {
        // The key is copied so that the count of this draw doesn't stay in the caller's state.
        vVolVertexCursor cursor;
        vVolBatchKey key = state;
        key.m_Count = count;
        ASSERT_TRUE(cursor.OpenDraw(Layout::Position, key));
        Write(cursor, count, x);
    }
    static void Write(vVolVertexCursor& cursor, uint32_t count, float x) {
        for (uint32_t i = 0; i < count; ++i, cursor.Next()) {
            cursor.SetPosition(x + static_cast<float>(i), 0, 0);
        }
        cursor.Unlock();
    }
    void AddIndices(const vVolVertexCursor& vertices, const std::vector<uint16_t>& indices) {
        vVolBatchKey key = m_Key;
        key.m_Count = static_cast<uint32_t>(indices.size());
        vVolIndexBatch* const batch =
            m_Batcher.GetIndexBatch(vIndexFormat::UInt16, vertices.GetBatchIndex(), vertices.GetFirstVertex(),
                                    *vertices.GetBatch(), key);
        ASSERT_TRUE(batch);
        auto* target = static_cast<uint16_t*>(batch->Lock(key.m_Count));
        // The indices count from the cursor's own first vertex; the offset moves them to where
        // those vertices lie in the shared stream.
        for (const uint16_t index : indices) {
            *target++ = static_cast<uint16_t>(index + batch->GetIndexOffset());
        }
        batch->Unlock();
    }

    // The x of all vertices, one list a draw.
    std::vector<std::vector<float>> Generate() {
        // Draws of an earlier call would otherwise be counted again.
        m_Pass.m_List.Clear();
        m_Batcher.Generate(&m_Pass.m_Context);
        std::vector<std::vector<float>> draws;
        for (const PushedDraw& draw : m_Pass.GetDraws()) {
            const std::vector<float> positions = draw.GetFloats();
            auto& xs = draws.emplace_back();
            // Three floats make a vertex, and only x tells them apart.
            for (size_t i = 0; i < positions.size(); i += 3) {
                xs.push_back(positions[i]);
            }
        }
        return draws;
    }

    vVolVertexBatch* Allocate(uint32_t count) {
        uint32_t index = 0;
        vVolVertexBatch* const batch = m_Batcher.AllocateVertexBatch(Layout::Position, count, index);
        EXPECT_TRUE(batch && batch->Lock(count, 0));
        batch->Unlock(0);
        return batch;
    }
    void EndGPUFrame() {
        // The frame has to advance first: a notification within the same frame changes nothing, as
        // the test of reuse shows.
        vGraphicsCore::AdvanceFrame();
        m_Batcher.NotifyNewGPUFrame();
    }

    vVolBatcher& m_Batcher = *vVolBatcher::GetInstance();
    const ONK::vSmartPtr<vMaterial> m_Material{vMaterial::CreateInstance(vEffect::CreateInstance())};
    vVolBatchKey m_Key;
};

using Draws = std::vector<std::vector<float>>;

TEST_F(vVolBatcherTest, JoinsOnlyDrawsThatStandTogether) {
    const Draws joined = {{0, 1, 2, 3, 4, 5}};
    const Draws apart = {{0, 1, 2}, {3, 4, 5}};
    struct Case {
        const char* m_Name;
        std::function<void(vVolBatchKey&)> m_Change;
        uint8_t m_Mode;
        Draws m_Expected;
    };
    // Each case draws x 0 to 2 with the plain key and 3 to 5 with the changed one. A difference
    // that matters to the sort mode keeps them apart; a draw with the matrix 0xFFFFFFFF opens
    // normally but never appears.
    for (const Case& c : {
             Case{"same", [](auto&) {}, vVolSortState::eAsCalled, joined},
             Case{"depth", [](auto& key) { key.m_Depth = 1; }, vSortOrder::FrontToBack, apart},
             Case{"depth that doesn't count", [](auto& key) { key.m_Depth = 1; }, vVolSortState::eAsCalled,
                  joined},
             Case{"layer", [](auto& key) { key.m_DrawLayer = 2; }, vVolSortState::eAsCalled, apart},
             Case{"matrix", [](auto& key) { key.m_Matrix = 2; }, vVolSortState::eAsCalled, apart},
             Case{"no matrix",
                  [](auto& key) { key.m_Matrix = 0xFFFFFFFF; },
                  vVolSortState::eAsCalled,
                  {{0, 1, 2}}},
         }) {
        SCOPED_TRACE(c.m_Name);
        m_Batcher.m_Sort.m_Mode = c.m_Mode;
        vVolBatchKey key = m_Key;
        Add(key, 3, 0);
        c.m_Change(key);
        Add(key, 3, 3);
        EXPECT_EQ(Generate(), c.m_Expected);
        // The first call used the batches up, so a second finds nothing to draw.
        EXPECT_EQ(Generate(), Draws());
    }
    // Strips can't be joined end to end: vertices 1, 2 and 3 would make a triangle that neither
    // strip has.
    m_Key.m_Topology = vGeometryTopology::TriangleStrip;
    Add(m_Key, 3, 0);
    Add(m_Key, 3, 3);
    EXPECT_EQ(Generate(), apart);
}

TEST_F(vVolBatcherTest, KeepsTheOrderOfCalls) {
    // More states than the first table holds, each coming back, late in a large drawing.
    m_Batcher.m_Sort.m_Sequence = 0xFFF8;
    Draws expected;
    for (int i = 0; i < 20; ++i) {
        // Draws 0 and 10 share a matrix but must stay apart, since nine others lie between them.
        m_Key.m_Matrix = static_cast<uint32_t>(i % 10);
        Add(m_Key, 1, static_cast<float>(i));
        expected.push_back({static_cast<float>(i)});
    }
    EXPECT_EQ(Generate(), expected);

    // A priority that an earlier pass left behind is nothing to one that sorts by depth.
    m_Batcher.m_Sort.m_Mode = vSortOrder::BackToFront;
    for (int i = 0; i < 4; ++i) {
        // All depths are equal, so the order of calls decides; if the priority counted, the first
        // two could be separated from the last two.
        m_Batcher.m_Sort.m_Priority = i < 2 ? 5 : 0;
        m_Key.m_Matrix = static_cast<uint32_t>(i);
        Add(m_Key, 1, static_cast<float>(i));
    }
    EXPECT_EQ(Generate(), (Draws{{0}, {1}, {2}, {3}}));
    m_Batcher.m_Sort.m_Mode = vVolSortState::eAsCalled;

    // Grouped draws go by their state instead.
    m_Batcher.m_Sort.m_IsGrouping = true;
    // The matrices alternate, so draws 0 and 2 join across draw 1, and 1 and 3 across draw 2.
    for (int i = 0; i < 4; ++i) {
        m_Key.m_Matrix = static_cast<uint32_t>(i % 2);
        Add(m_Key, 1, static_cast<float>(i));
    }
    EXPECT_EQ(Generate(), (Draws{{0, 2}, {1, 3}}));
}

TEST_F(vVolBatcherTest, IndicesFindTheirVertices) {
    vVolVertexCursor first, second, third;
    float x = 0;
    for (vVolVertexCursor* const cursor : {&first, &second, &third}) {
        m_Key.m_Count = 3;
        ASSERT_TRUE(cursor->Open(Layout::Position, m_Key));
        Write(*cursor, 3, x);
        x += 10;
    }
    AddIndices(second, {0, 1, 2});
    AddIndices(third, {2, 1, 0});
    AddIndices(second, {1, 1, 1});
    AddIndices(first, {0, 2, 1});  // lies before the others
    // The second cursor starts at x 10 and the third at 20, so {2, 1, 0} on the third reads 22,
    // 21, 20. The first three sets join into one draw; the last one refers to earlier vertices and
    // gets its own.
    EXPECT_EQ(Generate(), (Draws{{10, 11, 12, 22, 21, 20, 11, 11, 11}, {0, 2, 1}}));
}

TEST_F(vVolBatcherTest, ReusesItsBatchesFrameByFrame) {
    EndGPUFrame();
    // The test holds a reference itself, so a count of 2 means the batcher still has the stream
    // and 1 that it has let go.
    const ONK::vRefPtr<vStaticVertexStream> usual = Allocate(6000)->GetStream();
    const ONK::vRefPtr<vStaticVertexStream> large = Allocate(vVolBatcher::kDefaultSize + 1)->GetStream();
    EXPECT_EQ(large->GetVertexCount(), vVolBatcher::kDefaultSize + 1);
    // Within a frame a stream that was handed out isn't given again for a batch of this size.
    EXPECT_NE(Allocate(6000)->GetStream(), usual.Get());

    m_Batcher.NotifyNewGPUFrame();  // still the same frame
    EXPECT_EQ(large->GetReferenceCount(), 2);
    EndGPUFrame();
    // A stream above the default size is dropped with its frame, while the usual one is kept and
    // handed out again.
    EXPECT_EQ(large->GetReferenceCount(), 1);
    EXPECT_EQ(Allocate(6000)->GetStream(), usual.Get());
    // The unused stream is still held after 50 ends of a frame and gone after the 52nd.
    for (int i = 0; i < 51; ++i) {
        EXPECT_EQ(usual->GetReferenceCount(), 2);
        EndGPUFrame();
    }
    EndGPUFrame();
    EXPECT_EQ(usual->GetReferenceCount(), 1);
}

TEST_F(vVolBatcherTest, GroupedDrawsFillUpACrowdedPool) {
    m_Batcher.m_Sort.m_IsGrouping = true;
    for (uint32_t i = 0; i < 60; ++i) {
        m_Key.m_Matrix = i;
        Add(m_Key, 1, static_cast<float>(i));
    }
    uint32_t index = 0;
    ASSERT_TRUE(m_Batcher.AllocateVertexBatch(Layout::Position, vVolBatcher::kDefaultSize, index));
    // Sixty different states took only the batches 0 to 50, so the later ones share. They still
    // make 60 draws, because their matrices differ.
    EXPECT_EQ(index, 51u);
    EXPECT_EQ(Generate().size(), 60u);
}

}  // namespace
