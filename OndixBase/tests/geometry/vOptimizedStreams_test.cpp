/*
 * Writes index and vertex streams, prepares them and reads the buffers back to see what the GPU
 * would get. A stream keeps its data in memory of its own until Prepare moves it into a chunk of
 * the shared buffers, and a later Lock starts the round again. Covered are the compression of
 * indices to 16 bits, the layout of several vertex streams, restarts of the engine and the meshes
 * built on top. Chunks can move or change size, so the tests ask for the place again after each
 * step that may affect it.
 */
#include <Bedrock/KelReports.h>
#include <Kiln/vBufferAlloc_v2.h>

#include "SharedEngine.h"
#include "geometry/vSharedBuffers.h"

namespace {

using Indices = std::vector<std::uint32_t>;
using Place = vOptimizedVertexStream::Place;

// Restart marker in 32 bits. In a compressed stream it becomes 0xFFFF.
constexpr std::uint32_t kRestart = 0xFFFFFFFF;

// Replaces the whole content. The stream must use 32-bit indices and hold at least as many as are
// passed, since the copy does not check the length.
void Write(vOptimizedIndexStream& stream, const Indices& indices) {
    auto* const memory = static_cast<std::uint32_t*>(stream.Lock(0, stream.GetIndexCount()));
    std::copy(indices.begin(), indices.end(), memory);
    stream.Unlock();
}

// The result is filled but has no place in a GPU buffer yet; that takes a call of Prepare.
ONK::vRefPtr<vOptimizedIndexStream> MakeIndices(const Indices& indices) {
    const ONK::vRefPtr<vOptimizedIndexStream> stream = vOptimizedIndexStream::CreateInstance();
    stream->Create(static_cast<std::uint32_t>(indices.size()), vIndexFormat::UInt32);
    Write(*stream, indices);
    return stream;
}

// What the GPU buffer holds.
Indices Read(vOptimizedIndexStream& stream) {
    vCommandData_IndexBuffer command;
    stream.Record(command);
    // The start index counts elements, so it is scaled by their size, in 64 bits to keep the
    // product from overflowing.
    const std::uint8_t* data = vGraphicsCore::GetBufferData(command.m_Buffer) +
                               std::uint64_t{stream.GetStartIndex()} * command.m_ElementSize;
    Indices result(stream.GetIndexCount());
    for (std::uint32_t& index : result) {
        // Copies 2 or 4 bytes into an index that starts as zero, so on a little-endian machine a
        // 16-bit value comes out unchanged.
        std::memcpy(&index, data, command.m_ElementSize);
        data += command.m_ElementSize;
    }
    return result;
}

class vOptimizedStreams : public SharedEngine {
protected:
    vBufferAlloc_v2& m_Vertices = *vSharedBuffers::GetVertexAllocator();
};

TEST_F(vOptimizedStreams, CompressIndicesThatLieCloseTogether) {
    // Compression subtracts the smallest index and keeps it as start offset. In the first case
    // 65544 - 10 = 65534 just fits, as 0xFFFF is taken by the restart marker, which is also why a
    // span of 65535 stays at 4 bytes. Markers do not count towards the span. Streams of equal
    // indices, or of markers alone, are left as they are.
    const struct {
        Indices m_Indices;
        std::uint32_t m_ElementSize;
        std::uint32_t m_StartOffset;
        Indices m_Stored;
    } cases[] = {
        {{10, 20, kRestart, 65544}, 2, 10, {0, 10, 0xFFFF, 65534}},
        {{0, 65535}, 4, 0, {0, 65535}},
        {{7, 7, 7}, 4, 0, {7, 7, 7}},
        {{kRestart, kRestart}, 4, 0, {kRestart, kRestart}},
        {{3, 4, 5}, 2, 3, {0, 1, 2}},
    };
    for (const auto& c : cases) {
        const auto stream = MakeIndices(c.m_Indices);
        ASSERT_TRUE(stream->Prepare());
        // Nothing was written since the last call, so there is nothing to upload and the result is
        // false.
        EXPECT_FALSE(stream->Prepare());
        vCommandData_IndexBuffer command;
        stream->Record(command);
        EXPECT_EQ(command.m_ElementSize, c.m_ElementSize);
        EXPECT_EQ(command.m_StartOffset, c.m_StartOffset);
        EXPECT_EQ(Read(*stream), c.m_Stored);
    }
}

TEST_F(vOptimizedStreams, TakeNewIndicesAfterACompression) {
    const auto stream = MakeIndices({1, 2, 3});
    ASSERT_TRUE(stream->Prepare());
    // The second set is too far apart for 16 bits.
    Write(*stream, {1, 200000, 3});
    ASSERT_TRUE(stream->Prepare());
    // The span of 199999 needs 4 bytes per index, where the first set got by with 2. The stream
    // therefore cannot go on using its old form.
    EXPECT_EQ(Read(*stream), (Indices{1, 200000, 3}));

    // Compressed, but not uploaded yet: a part is written anew.
    Write(*stream, {5, kRestart, 7});
    stream->CompressIndexes();
    // At this point the stream holds 16-bit values relative to 5. Lock has to widen them again
    // before 90000 can be written, and the 5 and the marker outside the locked part must survive
    // that. The pointer refers to the first locked index, hence [0] for index 2.
    static_cast<std::uint32_t*>(stream->Lock(2, 1))[0] = 90000;
    stream->Unlock();
    ASSERT_TRUE(stream->Prepare());
    EXPECT_EQ(Read(*stream), (Indices{5, kRestart, 90000}));
}

TEST_F(vOptimizedStreams, KeepTheDataWhenThereIsNoRoom) {
    const auto stream = MakeIndices({1, 2, 3});
    // Takes the shared buffers away, so that Prepare finds no room. It must report this and keep
    // the indices, which the restarted engine then receives, compressed from 1 on.
    vNERenderEngine::DestroyInstance();
    EXPECT_FALSE(stream->Prepare());
    EXPECT_EQ(KelReports::GetAll().back().text, "iboAlloc");
    Start();
    ASSERT_TRUE(stream->Prepare());
    EXPECT_EQ(Read(*stream), (Indices{0, 1, 2}));
}

TEST_F(vOptimizedStreams, CopiesHaveTheirOwnDataAndPlace) {
    const auto stream = MakeIndices({1, 2, 3});
    // Copied before the first Prepare, so both have data to upload and must end in chunks of their
    // own.
    const ONK::vRefPtr<vOptimizedIndexStream> copy = new vOptimizedIndexStream(*stream);
    ASSERT_TRUE(stream->Prepare());
    ASSERT_TRUE(copy->Prepare());
    EXPECT_NE(copy->GetStartIndex(), stream->GetStartIndex());
    *copy = *stream;
    // Assignment copies the data but not the place: the target is without a buffer until it is
    // prepared again, and the source keeps its own.
    EXPECT_EQ(copy->GetHardwareBuffer(), 0u);
    EXPECT_NE(stream->GetHardwareBuffer(), 0u);
}

ONK::vRefPtr<vOptimizedVertexStream> MakeVertices(const vVertexDeclaration::Desc& desc, std::uint32_t count,
                                                  bool baseVertex) {
    const ONK::vRefPtr<vOptimizedVertexStream> stream = vOptimizedVertexStream::CreateInstance(baseVertex);
    stream->Create(count, vVertexDeclaration::CreateInstance(desc));
    return stream;
}

// Fills one slot completely. The values are single floats, so there must be as many as vertices
// times components in that slot, no more.
void Write(vOptimizedVertexStream& stream, std::uint32_t slot, const std::vector<float>& values) {
    std::copy(values.begin(), values.end(),
              static_cast<float*>(stream.Lock(0, stream.GetVertexCount(), slot)));
    stream.Unlock(slot);
}

// One float, thus 4 bytes, per vertex. The layout with two streams below takes 12 bytes in the
// first and 8 in the second.
const vVertexDeclaration::Desc kOneStream = {1, {{"_SBPosition", vAttribFormat::Float1, 0, 0}}};
const vVertexDeclaration::Desc kTwoStreams = {
    2, {{"_SBPosition", vAttribFormat::Float3, 0, 0}, {"_SBTexCoord0", vAttribFormat::Float2, 1, 0}}};

TEST_F(vOptimizedStreams, InterleaveMoreThanTwoVertexStreams) {
    const auto stream = MakeVertices({3,
                                      {{"_SBPosition", vAttribFormat::Float3, 0, 0},
                                       {"_SBNormal", vAttribFormat::Float1, 1, 0},
                                       {"_SBTexCoord0", vAttribFormat::Float2, 2, 0}}},
                                     2, false);
    Write(*stream, 0, {0, 1, 2, 10, 11, 12});
    Write(*stream, 1, {3, 13});
    Write(*stream, 2, {4, 5, 14, 15});
    // The slots are 0 to 2, so locking slot 3 gives null.
    EXPECT_FALSE(stream->Lock(0, 1, 3));
    ASSERT_TRUE(stream->Prepare());
    const Place place = stream->GetPlace(0);
    const auto* const data =
        reinterpret_cast<const float*>(vGraphicsCore::GetBufferData(place.m_Buffer) + place.m_Offset);
    // Each vertex takes 3 + 1 + 2 = 6 floats in a row, so two vertices fill 12, all found from the
    // place of slot 0 on.
    EXPECT_EQ(std::vector<float>(data, data + 12),
              (std::vector<float>{0, 1, 2, 3, 4, 5, 10, 11, 12, 13, 14, 15}));
}

TEST_F(vOptimizedStreams, WhatIsLeftOutOfAPartIsZero) {
    // The memory of the first streams is likely to be used again.
    Write(*MakeVertices(kOneStream, 100, true), 0, std::vector<float>(100, 7.0f));
    const auto vertices = MakeVertices(kOneStream, 100, true);
    // Only vertex 50 is locked, and 49 further on lies vertex 99, which nobody wrote. It must read
    // as zero, not as the 7 of an earlier stream.
    EXPECT_EQ(static_cast<float*>(vertices->Lock(50, 1, 0))[49], 0.0f);
    MakeIndices(Indices(100, 7));
    const ONK::vRefPtr<vOptimizedIndexStream> indices = vOptimizedIndexStream::CreateInstance();
    indices->Create(100, vIndexFormat::UInt32);
    // Index 99 likewise lies beyond the 50 that are locked.
    EXPECT_EQ(static_cast<std::uint32_t*>(indices->Lock(0, 50))[99], 0u);
}

TEST_F(vOptimizedStreams, BothVertexStreamsMayShareAChunk) {
    for (const auto placement : {vSharedBuffers::Placement::Apart, vSharedBuffers::Placement::Together}) {
        vSharedBuffers::s_Placement = placement;
        const auto stream = MakeVertices(kTwoStreams, 100, true);
        // 100 vertices of 3 floats; the other slot takes 100 times 2.
        Write(*stream, 0, std::vector<float>(300, 1.0f));
        Write(*stream, 1, std::vector<float>(200, 2.0f));
        ASSERT_TRUE(stream->Prepare());
        // Only one of them is written again; the other keeps its data.
        Write(*stream, 1, std::vector<float>(200, 3.0f));
        ASSERT_TRUE(stream->Prepare());
        EXPECT_EQ(stream->GetBaseVertex(), 0u);
        const Place first = stream->GetPlace(0);
        const Place second = stream->GetPlace(1);
        if (placement == vSharedBuffers::Placement::Together) {
            // The first stream occupies 100 * 12 = 1200 bytes, and the second begins right behind
            // it.
            EXPECT_EQ(second, (Place{first.m_Buffer, first.m_Offset + 1200}));
        } else {
            EXPECT_NE(second.m_Buffer, first.m_Buffer);
        }
        const auto read = [](const Place& place, std::uint32_t index) {
            return reinterpret_cast<const float*>(vGraphicsCore::GetBufferData(place.m_Buffer) +
                                                  place.m_Offset)[index];
        };
        // The last float of the first stream is the one next to the second when they share a
        // chunk, so it would show a rewrite that starts too early.
        EXPECT_EQ(read(first, 299), 1.0f);
        EXPECT_EQ(read(second, 0), 3.0f);
        EXPECT_EQ(read(second, 199), 3.0f);
    }
}

TEST_F(vOptimizedStreams, VerticesWithoutDataKeepTheirChunk) {
    const auto stream = MakeVertices(kOneStream, 10, true);
    // Nothing was written, yet the stream gets its chunk and is valid.
    EXPECT_TRUE(stream->Prepare());
    EXPECT_TRUE(stream->IsValid());
    stream->Create(0, stream->GetOriginalVertexDeclaration());
    // An empty stream counts as prepared without being valid. Creating one without a declaration
    // fails and leaves it empty, and then Lock gives null.
    EXPECT_TRUE(stream->Prepare());
    EXPECT_FALSE(stream->IsValid());
    EXPECT_FALSE(stream->Create(10, nullptr));
    EXPECT_EQ(stream->GetVertexCount(), 0u);
    EXPECT_FALSE(stream->Lock(0, 1, 0));
}

// A mesh that nobody shows while the engine restarts is filled again, not created.
TEST_F(vOptimizedStreams, VerticesFindTheirRoomInNewSharedBuffers) {
    const auto stream = MakeVertices(kTwoStreams, 1, true);
    vNERenderEngine::DestroyInstance();
    Start();
    // Another layout enters the new buffers first, so whatever the stream remembers from the old
    // engine would lead it to the wrong ones.
    MakeVertices(kOneStream, 1, true);
    Write(*stream, 0, {1, 2, 3});
    Write(*stream, 1, {4, 5});
    ASSERT_TRUE(stream->Prepare());
    const auto same = MakeVertices(kTwoStreams, 1, true);
    // Equal hints show that the old stream ended up where a newly created one of the same layout
    // goes.
    EXPECT_EQ(stream->GetHint(), same->GetHint());
}

// Gives the mesh tests a suite name of their own on the same fixture.
class vMeshCacheTest : public vOptimizedStreams {};

TEST_F(vMeshCacheTest, DrawsTheRightVerticesWhereverTheyLie) {
    vMeshCache cache;
    // Enough streams that freeing most of them leaves room worth closing.
    constexpr std::uint32_t kStreamCount = 400;
    constexpr std::uint32_t kVertexCount = 1000;
    // Run once with and once without a base vertex, because the draw reaches the vertices of a
    // stream in a different way.
    for (const bool baseVertex : {true, false}) {
        std::vector<ONK::vRefPtr<vOptimizedVertexStream>> vertices;
        std::vector<ONK::vRefPtr<vOptimizedIndexStream>> indices;
        for (std::uint32_t i = 0; i < kStreamCount; ++i) {
            vertices.push_back(MakeVertices(kOneStream, kVertexCount, baseVertex));
            std::vector<float> values(kVertexCount);
            for (std::uint32_t v = 0; v < kVertexCount; ++v) {
                // Unique over all streams, so a read from the wrong one shows up. The largest
                // value, 399999, is still exact as a float.
                values[v] = static_cast<float>(i * kVertexCount + v);
            }
            Write(*vertices.back(), 0, values);
            // Compressed from the smallest index on, which the draw must add again.
            indices.push_back(MakeIndices({i + 5, i + 3, i + 4}));
        }
        const auto check = [&] {
            for (std::uint32_t i = 0; i < kStreamCount; ++i) {
                if (vertices[i]) {
                    // Adding i here leaves the plain 5, 3 and 4 below. For i = 3 the indices 8, 6
                    // and 7 must fetch 3008, 3006 and 3007.
                    const float first = static_cast<float>(i * kVertexCount + i);
                    ASSERT_EQ(ReadDrawnVertices<float>(cache, *vertices[i], *indices[i]),
                              (std::vector<float>{first + 5, first + 3, first + 4}));
                }
            }
        };
        // Also fills the cache with meshes for the present places, which the second check must not
        // use blindly after the move.
        check();
        for (std::uint32_t i = 0; i < kStreamCount; ++i) {
            // Keeps every fourth stream, 100 of 400, spread out so that the gaps lie between
            // survivors.
            if (i % 4 != 3) {
                vertices[i].Reset();
                indices[i].Reset();
            }
        }
        EXPECT_GT(m_Vertices.Defragment(), 0u);
        vSharedBuffers::GetIndexAllocator()->Defragment();
        // Deletes the buffers that the move has emptied. Only after that would a mesh that still
        // refers to one of them be found out.
        vGraphicsCore::DeleteBuffers(nullptr, m_Vertices.GetBuffersToFree());
        vGraphicsCore::DeleteBuffers(nullptr, vSharedBuffers::GetIndexAllocator()->GetBuffersToFree());
        check();
    }
}

TEST_F(vMeshCacheTest, SharesMeshesByBufferAndTopology) {
    vMeshCache cache;
    const auto first = MakeVertices(kOneStream, 3, true);
    const auto second = MakeVertices(kOneStream, 3, true);
    const auto indices = MakeIndices({0, 1, 2});
    const auto get = [&](auto& vertices, vGeometryTopology::Type topology) {
        return cache.GetAssemblyHandle(topology, vertices.Get(), indices.Get());
    };
    const std::uint32_t triangles = get(first, vGeometryTopology::TriangleList);
    EXPECT_NE(triangles, 0u);
    // Two streams of one layout in the same buffer get the same mesh, as the difference between
    // them can be left to the draw.
    EXPECT_EQ(get(second, vGeometryTopology::TriangleList), triangles);
    EXPECT_EQ(vGraphicsCore::GetMeshDesc(triangles)->m_IndexSize, 4u);
    const std::uint32_t lines = get(second, vGeometryTopology::LineList);
    EXPECT_NE(lines, triangles);
    // Drawing without indices needs a mesh of its own, even with equal vertices and topology.
    EXPECT_NE(cache.GetAssemblyHandle(vGeometryTopology::LineList, first.Get(), nullptr), lines);

    const auto none = MakeVertices(kOneStream, 0, true);
    // Without any vertices there is no mesh, and the handle is 0.
    EXPECT_EQ(get(none, vGeometryTopology::LineList), 0u);
    EXPECT_EQ(cache.GetAssemblyHandle(vGeometryTopology::LineList, nullptr, nullptr), 0u);

    // The cache forgets its meshes, so the same request has to build a new one under another
    // handle.
    cache.Reset();
    EXPECT_NE(get(first, vGeometryTopology::TriangleList), triangles);
}

}  // namespace
