/*
 * Feeds vertices, index lists, strips, fans and whole vertex buffers to the packet generator and
 * reads back the draws it pushes. The setters describe one primitive, Generate builds it under an
 * id and pushes its draws, and Update draws again what the id names. Vertex buffers carry a
 * storage id of their own, so their vertices outlive a single primitive. The last test uses
 * another fixture and checks that small streams placed in shared buffers end up in one mesh.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/KelVizVertexBuffer.h>
#include <OndixBase/vVolPacketGenerator.h>

#include <algorithm>
#include <set>

#include "SharedEngine.h"
#include "VolatileFixture.h"
#include "geometry/vTexCoordBinding.h"

namespace {

using Floats = std::vector<float>;
using Indices = std::vector<uint32_t>;

class vVolPacketGeneratorTest : public VolatileFixture {
protected:
    // Material and topology are set once here. Generate ends with a Reset, and the tests that
    // generate several times count on both settings surviving it.
    vVolPacketGeneratorTest() {
        m_Generator.SetMaterial(m_Material.Get());
        m_Generator.SetTopology(vVolTopology::Triangles);
    }

    // What the calls make the generator draw under the id.
    std::vector<PushedDraw> Generate(uint32_t& id, const std::function<void()>& setGeometry) {
        // Emptied first, so that the draws returned come from this call alone.
        m_Pass.m_List.Clear();
        setGeometry();
        m_IsGenerated = m_Generator.Generate(&m_Pass.m_Context, id);
        // Drops the geometry of this primitive, so the next call starts with nothing set.
        m_Generator.Reset();
        return m_Pass.GetDraws();
    }
    std::vector<PushedDraw> Update(uint32_t id) {
        m_Pass.m_List.Clear();
        m_Generator.Update(&m_Pass.m_Context, id, false);
        return m_Pass.GetDraws();
    }
    void SetTriangle() {
        // Static, so the pointer handed to SetList is still good when Generate reads the geometry,
        // after this method has returned.
        static constexpr uint16_t kIndices[] = {0, 1, 2};
        m_Generator.SetVertices(m_Positions.data(), 3);
        m_Generator.SetList(kIndices, 3);
    }
    // The generator takes the id and its kind as a pair. The tests pass 2 with the id of a
    // primitive and 0 with the storage id of a vertex buffer.
    void Delete(uint32_t id, uint32_t kind) {
        const uint32_t storage[] = {id, kind};
        m_Generator.Delete(storage);
    }

    // Seven points on the x axis, with vertex i at x = i, so the floats of a draw tell which
    // vertices it used.
    const Floats m_Positions = {0, 0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0, 5, 0, 0, 6, 0, 0};
    const ONK::vSmartPtr<vMaterial> m_Material{vMaterial::CreateInstance(vEffect::CreateInstance())};
    vVolPacketGenerator& m_Generator = *vVolPacketGenerator::GetInstance();
    bool m_IsGenerated = false;
};

TEST_F(vVolPacketGeneratorTest, MakesOneListOfAllTriangles) {
    // The second strip has a triangle without area, which keeps its turn; runs of two are none.
    const Indices list = {0, 1, 2};
    const Indices strips = {3, 4, 0, 1, 1, 2, 3, 4};
    // The first strip takes 3, 4 and the second takes 0, 1, 1, 2, 3, 4. The two indices of the
    // first make no triangle but must still be stepped over.
    const Indices stripLengths = {2, 6};
    const Indices fans = {5, 6, 0, 1, 2, 3};
    const Indices fanLengths = {2, 4};
    // In the second strip 0 1 1 and 1 1 2 have no area and are left out. 1 2 3 is the third
    // triangle and keeps its order, while 2 3 4 is the fourth and is turned to 2 4 3. Counting
    // only the visible ones would turn the wrong one. The fan 0 1 2 3 gives 0 1 2 and 0 2 3, both
    // from its first index.
    const Indices expected = {0, 1, 2, /**/ 1, 2, 3, 2, 4, 3, /**/ 0, 1, 2, 0, 2, 3};

    for (const bool divides : {false, true}) {
        for (const bool isShort : {false, true}) {
            for (const bool allowsShort : {false, true}) {
                SCOPED_TRACE(testing::Message() << divides << isShort << allowsShort);
                vCapabilitiesManager::CreateInstance();
                vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eShortIndices,
                                                                         allowsShort);
                std::vector<std::vector<uint16_t>> narrow;
                std::vector<Indices> wide;
                for (const Indices* source : {&list, &strips, &fans}) {
                    Indices& values = wide.emplace_back(*source);
                    for (uint32_t& value : values) {
                        // With division on, an index counts floats and may point at any of the
                        // three of a vertex. 4 becomes 3 * 4 + 1 = 13, and 13 / 3 must give 4
                        // again with the remainder dropped.
                        value = divides ? 3 * value + value % 3 : value;
                    }
                    narrow.emplace_back(values.begin(), values.end());
                }
                const auto get = [&](size_t i) -> const void* {
                    // The cast gives both branches a common type; pointers to 16 and 32 bit values
                    // have none of their own.
                    return isShort ? static_cast<const void*>(narrow[i].data()) : wide[i].data();
                };
                uint32_t id = 0;
                const auto draws = Generate(id, [&] {
                    m_Generator.SetVertices(m_Positions.data(), 7);
                    // Type 1 stands for 16 bit indices and 2 for 32 bit ones, and it has to match
                    // what get returns.
                    m_Generator.SetIndiceType(isShort ? 1 : 2);
                    m_Generator.ShouldDivide(divides);
                    m_Generator.SetList(get(0), 3);
                    m_Generator.SetStrips(get(1), 2, stripLengths.data());
                    m_Generator.SetFans(get(2), 2, fanLengths.data());
                });
                // List, strips and fans are merged into a single draw, in the order in which they
                // were set.
                ASSERT_EQ(draws.size(), 1u);
                EXPECT_EQ(draws[0].m_Indices, expected);
                // Two bytes need both a short source and a device that takes short indices. Short
                // ones are widened when the device refuses them, and wide ones stay wide however
                // small their values are.
                EXPECT_EQ(vGraphicsCore::GetMeshDesc(draws[0].m_Packet.m_Mesh)->m_IndexSize,
                          isShort && allowsShort ? 2u : 4u);
            }
        }
    }
}

TEST_F(vVolPacketGeneratorTest, DrawsLinesAndPoints) {
    // Offsets of floats, which division by 3 turns into the vertices 0, 1 and 2.
    const uint16_t indices[] = {0, 3, 6};
    const auto setVertices = [&] { m_Generator.SetVertices(m_Positions.data(), 3); };
    m_Generator.ShouldDivide(true);
    m_Generator.SetTopology(vVolTopology::Lines);
    uint32_t id = 0;
    const auto lines = Generate(id, [&] {
        setVertices();
        m_Generator.SetList(indices, 2);
        m_Generator.SetLineStrip(indices, 3);
        m_Generator.SetLineLoop(indices, 3);
    });
    // Lines aren't merged as triangles are: the list, the strip and the loop each keep a draw.
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0].m_Topology, vGeometryTopology::LineList);
    EXPECT_EQ(lines[1].m_Topology, vGeometryTopology::LineStrip);
    EXPECT_EQ(lines[1].m_Indices, (Indices{0, 1, 2}));
    EXPECT_EQ(lines[2].m_Topology, vGeometryTopology::LineStrip);
    // A loop becomes a strip that repeats its first index at the end, so 0 1 2 closes as 0 1 2 0.
    EXPECT_EQ(lines[2].m_Indices, (Indices{0, 1, 2, 0}));

    // Division was switched on before the first Generate and still applies here, as 0 3 6 has to
    // come out as 0 1 2.
    m_Generator.SetTopology(vVolTopology::Points);
    uint32_t pointsId = 0;
    const auto points = Generate(pointsId, [&] {
        setVertices();
        m_Generator.SetList(indices, 3);
    });
    ASSERT_EQ(points.size(), 1u);
    EXPECT_EQ(points[0].m_Indices, (Indices{0, 1, 2}));
    EXPECT_EQ(points[0].m_Topology, vGeometryTopology::Points);
}

TEST_F(vVolPacketGeneratorTest, DrawsAgainWhatAnIdNames) {
    // 0 names no primitive, so Generate picks an id and writes it back.
    uint32_t id = 0;
    EXPECT_EQ(Generate(id, [this] { SetTriangle(); }).size(), 1u);
    ASSERT_TRUE(m_Generator.IsPrimitiveIndexValid(id));
    const auto again = Update(id);
    ASSERT_EQ(again.size(), 1u);
    EXPECT_EQ(again[0].GetFloats(), Floats(m_Positions.begin(), m_Positions.begin() + 9));

    // A freed slot can be drawn, though it is empty, and has one next owner only.
    Delete(id, 2);
    EXPECT_TRUE(m_Generator.IsPrimitiveIndexValid(id));
    EXPECT_EQ(Update(id).size(), 0u);
    // The freed id is filled again first. If its slot were still listed as free after that, the
    // request that starts with 0 would be given the same one.
    uint32_t sameId = id;
    uint32_t otherId = 0;
    Generate(sameId, [this] { SetTriangle(); });
    Generate(otherId, [this] { SetTriangle(); });
    EXPECT_EQ(sameId, id);
    EXPECT_NE(otherId, id);

    // After an engine stop it is built anew under its id, and what the host drops is free again.
    vVolPacketGenerator::Invalidate();
    EXPECT_FALSE(m_Generator.IsPrimitiveIndexValid(id));
    EXPECT_EQ(Generate(sameId, [this] { SetTriangle(); }).size(), 1u);
    EXPECT_EQ(sameId, id);
    // otherId wasn't built again after Invalidate, yet deleting it must free its slot for the next
    // new primitive.
    Delete(otherId, 2);
    uint32_t newId = 0;
    Generate(newId, [this] { SetTriangle(); });
    EXPECT_EQ(newId, otherId);

    // Another choice of texture coordinates needs vertices of its own, which are kept beside the first ones.
    m_Generator.SetTextureSets(1);
    // IsKept looks at the current choice of texture sets too, so an id that is built can still
    // lack the variant asked for.
    EXPECT_FALSE(m_Generator.IsKept(id));
    Generate(sameId, [this] {
        SetTriangle();
        m_Generator.SetTextureSets(1);
    });
    EXPECT_EQ(sameId, id);
    // Both variants answer to the same id, so building the one for set 1 hasn't pushed out the
    // first.
    for (const uint32_t sets : {0, 1}) {
        m_Generator.SetTextureSets(sets);
        EXPECT_TRUE(m_Generator.IsKept(id));
        EXPECT_EQ(Update(id).size(), 1u);
    }
    // The Update helper doesn't reset the generator as the Generate helper does, so it's done by
    // hand.
    m_Generator.Reset();

    // None of these may name a slot. Drawing them yields nothing, and deleting them as either kind
    // has to be harmless.
    for (const uint32_t invalid : {0u, vVolPacketGenerator::s_InvalidStorageID, 0xFFFFFFFFu}) {
        EXPECT_FALSE(m_Generator.IsPrimitiveIndexValid(invalid));
        EXPECT_EQ(Update(invalid).size(), 0u);
        Delete(invalid, 0);
        Delete(invalid, 2);
    }
}

TEST_F(vVolPacketGeneratorTest, KeepsNoSlotForNothing) {
    uint32_t id = 0;
    Generate(id, [] {});
    EXPECT_FALSE(m_IsGenerated);
    // With no geometry at all Generate returns false and marks the id with all bits set, a value
    // that is never valid.
    EXPECT_EQ(id, 0xFFFFFFFF);

    // A primitive that has vertices but draws nothing isn't built in every frame.
    uint32_t emptyId = 0;
    EXPECT_EQ(Generate(emptyId, [this] { m_Generator.SetVertices(m_Positions.data(), 3); }).size(), 0u);
    // Ids start at 1, so getting 1 here shows that the failed call above used up no slot.
    EXPECT_EQ(emptyId, 1u);
    EXPECT_TRUE(m_Generator.IsPrimitiveIndexValid(emptyId));
}

TEST_F(vVolPacketGeneratorTest, SurfacesBelowADecalMarkItsPlace) {
    // Both decal settings are made ahead of Generate and have to outlast its Reset, since the
    // following Update is expected to push equal states.
    m_Generator.SetDecalSortKey(4);
    m_Generator.SetDecalStencilId(7);
    uint32_t id = 0;
    const auto first = Generate(id, [this] { SetTriangle(); });
    const auto again = Update(id);
    // Key 0 switches the marking off. The stencil id is still 7, so the key alone decides about
    // the depth-stencil state.
    m_Generator.SetDecalSortKey(0);
    const auto plain = Update(id);
    ASSERT_EQ(first.size() + again.size() + plain.size(), 3u);
    EXPECT_EQ(first[0].m_States, again[0].m_States);
    EXPECT_NE(first[0].m_States.m_DepthStencil, plain[0].m_States.m_DepthStencil);
}

TEST_F(vVolPacketGeneratorTest, DrawsAVertexBuffer) {
    KelVizVertexBuffer buffer;
    buffer.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
    buffer.Set(KelVizVertexBuffer::eNormals, {1, 0, 0, 0, 1, 0, 0, 0, 1, 9, 9, 9});  // one too many
    // Two components are used of each vertex, but the data comes in steps of three floats: 1 2 0,
    // 3 4 0, 5 6 0 is read as 1 2, 3 4, 5 6.
    buffer.m_CoordinateSets.emplace_back(KelRurTextureCoordinateSet::s_DefaultTCSet, 2,
                                         Floats{1, 2, 0, 3, 4, 0, 5, 6, 0});
    // Four components are asked for, yet the data again has three floats per vertex. The fourth is
    // filled with 0, and the third vertex, which has no data, becomes all zeros.
    buffer.m_CoordinateSets.emplace_back("Own", 4, Floats{1, 2, 3, 4, 5, 6});  // one too few
    // The place in the binding picks the attribute and the key picks the set that fills it: place
    // 1 ends in _SBTexCoord0 and place 2 in _SBLightMapCoord.
    vTexCoordBinding binding{};
    binding[1] = vTexCoordBinding_DefaultSetKey();
    binding[2] = KelUnicodeString("Own").ComputeHashKey();
    const float up[] = {0, 0, 2};
    const uint16_t indices[] = {0, 1, 2};

    const auto draw = [&](const float* constantNormal) {
        uint32_t id = 0;
        return Generate(id, [&] {
            m_Generator.SetVertexBuffer(&buffer, binding.data(), constantNormal);
            m_Generator.SetList(indices, 3);
        });
    };
    const Floats ownNormals = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    // A constant normal replaces the buffer's own ones, so these vertices fit this draw alone and
    // aren't stored under the buffer.
    const auto flat = draw(up);
    EXPECT_EQ(buffer.GetStorageID(), 0u) << "only its own vertices are kept";
    const auto own = draw(nullptr);
    EXPECT_TRUE(m_Generator.IsVertexBufferIndexValid(buffer.GetStorageID()));
    int flags = 0;
    // From here on the positions and the default coordinates exist only in what the generator
    // kept.
    buffer.FreeHostCopy(&flags);
    buffer.m_CoordinateSets[0].FreeHostCopy();
    const auto kept = draw(nullptr);
    const auto keptFlat = draw(up);
    for (const auto* const draws : {&flat, &own, &kept, &keptFlat}) {
        ASSERT_EQ(draws->size(), 1u);
        const PushedDraw& drawn = draws->front();
        EXPECT_EQ(drawn.GetFloats(), (Floats{0, 0, 0, 1, 0, 0, 0, 1, 0}));
        // Only the first draw shows the constant normal. The last one asks for it too, but without
        // the host copy it has to use the kept vertices, which hold the buffer's own normals.
        EXPECT_EQ(drawn.GetFloats("_SBNormal"),
                  draws == &flat ? (Floats{0, 0, 2, 0, 0, 2, 0, 0, 2}) : ownNormals);
        EXPECT_EQ(drawn.GetFloats("_SBTexCoord0"), (Floats{1, 2, 3, 4, 5, 6}));
        EXPECT_EQ(drawn.GetFloats("_SBLightMapCoord"), (Floats{1, 2, 3, 0, 4, 5, 6, 0, 0, 0, 0, 0}));
    }

    // An id that was given back and is filled again has no second owner.
    const uint32_t id = buffer.GetStorageID();
    Delete(id, 0);
    // The host copy is gone and the kept vertices were just given back, so there is nothing to
    // draw from until positions are set again.
    EXPECT_EQ(draw(nullptr).size(), 0u) << "nobody has the vertices any more";
    buffer.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
    EXPECT_EQ(draw(nullptr).size(), 1u);
    KelVizVertexBuffer other;
    other.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
    m_Generator.SetVertexBuffer(&other, binding.data(), nullptr);
    // The buffer took its old id again when it was refilled, so that id must no longer be on offer
    // to a second buffer.
    EXPECT_EQ(buffer.GetStorageID(), id);
    EXPECT_NE(other.GetStorageID(), id);
}

TEST_F(vVolPacketGeneratorTest, AddsLegacyCoordinatesWhenTheyAreAskedFor) {
    KelVizVertexBuffer buffer;
    buffer.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
    buffer.m_LegacyCoordinates = {1, 2, 3, 4, 5, 6};
    const auto getCoordinates = [&](uint32_t set) {
        vTexCoordBinding binding{};
        binding[4] = set;
        const uint16_t indices[] = {0, 1, 2};
        // Each call makes a new primitive, while the vertices stay with the buffer from call to
        // call.
        uint32_t id = 0;
        const auto draws = Generate(id, [&] {
            m_Generator.SetVertexBuffer(&buffer, binding.data(), nullptr);
            m_Generator.SetList(indices, 3);
        });
        return draws.size() == 1 ? draws[0].GetFloats("_SBLegacyUV") : Floats();
    };
    EXPECT_EQ(getCoordinates(0), Floats());
    // The vertices were kept without the legacy coordinates, so the host's copy still holds
    // something that the generator lacks.
    EXPECT_FALSE(m_Generator.KeepsAllOf(buffer));
    // Asking for them makes the generator add them to the kept vertices, after which KeepsAllOf
    // holds.
    EXPECT_EQ(getCoordinates(vTexCoordBinding_LegacySetKey()), buffer.m_LegacyCoordinates);
    EXPECT_TRUE(m_Generator.KeepsAllOf(buffer));
    // They are kept now but aren't bound, so the draw must go without them.
    EXPECT_EQ(getCoordinates(0), Floats());
}

TEST_F(vVolPacketGeneratorTest, TheMeshsCoordinatesServeWithoutADefaultSet) {
    KelVizVertexBuffer buffer;
    buffer.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
    buffer.Set(KelVizVertexBuffer::eUVs, {1, 2, 0, 3, 4, 0, 5, 6, 0});
    buffer.m_CoordinateSets.emplace_back("Own", 2, Floats{6, 5, 0, 4, 3, 0, 2, 1, 0});
    const auto getCoordinates = [&](uint32_t set) {
        vTexCoordBinding binding{};
        binding[1] = set;
        const uint16_t indices[] = {0, 1, 2};
        uint32_t id = 0;
        const auto draws = Generate(id, [&] {
            m_Generator.SetVertexBuffer(&buffer, binding.data(), nullptr);
            m_Generator.SetList(indices, 3);
        });
        return draws.size() == 1 ? draws[0].GetFloats("_SBTexCoord0") : Floats();
    };
    // No set has the default key, so the mesh's own UVs step in, with the third float of each
    // vertex dropped.
    EXPECT_EQ(getCoordinates(vTexCoordBinding_DefaultSetKey()), (Floats{1, 2, 3, 4, 5, 6}));
    // A set that is found by its key wins over the mesh's UVs.
    EXPECT_EQ(getCoordinates(KelUnicodeString("Own").ComputeHashKey()), (Floats{6, 5, 4, 3, 2, 1}));
}

using vVolPacketGeneratorSharedTest = SharedEngine;

TEST_F(vVolPacketGeneratorSharedTest, StreamsOfTheSharedBuffersShareTheirMesh) {
    // This fixture brings no generator, so the test creates one and destroys it at the end.
    vVolPacketGenerator::CreateInstance();
    std::set<uint32_t> meshes;
    for (const float x : {0.0f, 10.0f, 20.0f}) {
        const ONK::vRefPtr<vVertexStream> vertices = vOptimizedVertexStream::CreateInstance(true);
        vertices->Create(3,
                         vVertexDeclaration::CreateInstance({1, {{"_SBPosition", vAttribFormat::Float1}}}));
        std::ranges::copy(Floats{x, x + 1, x + 2}, static_cast<float*>(vertices->Lock(0, 3, 0)));
        vertices->Unlock(0);
        const ONK::vRefPtr<vIndexStream> indices = vOptimizedIndexStream::CreateInstance();
        indices->Create(4, vIndexFormat::UInt32);
        // The draw below starts at index 1 and takes three, so the leading 0 is skipped and 2 1 0
        // remains.
        std::ranges::copy(Indices{0, 2, 1, 0}, static_cast<uint32_t*>(indices->Lock(0, 4)));
        indices->Unlock();

        vPacket packet;
        vVolPacketGenerator::GetInstance()->CreateCommands(packet, vGeometryTopology::TriangleList,
                                                           vertices.Get(), indices.Get(), 1, 3);
        // Since the mesh is shared, the packet must point at this stream's own range. For x = 10
        // the floats are 12, 11, 10; a wrong offset would show those of another stream.
        EXPECT_EQ(PushedDraw({}, packet).GetFloats(), (Floats{x + 2, x + 1, x}));
        meshes.insert(packet.m_Mesh);
    }
    EXPECT_EQ(meshes.size(), 1u);
    vVolPacketGenerator::DestroyInstance();
}

}  // namespace
