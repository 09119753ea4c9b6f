/*
 * Small host meshes go through the render, and the tests compare the vertices that come out in the
 * pushed draws. As vertex n lies at (n, 0, 0), the x coordinates alone tell which vertices were
 * drawn and in what order. Geometry takes one of two paths: it is built once and found again by
 * the storage ID in the host object, or it is copied for the frame when drawn within a dynamic
 * primitive. Many tests run the same calls through both and expect the same result. The current
 * vertex buffer in the render's state lasts from call to call, and some tests depend on that.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Arbor/KelGraphicMaterial.h>

#include <algorithm>
#include <array>

#include "HostBlocks.h"
#include "VolatileFixture.h"
#include "engine/vNEHostServices.h"

namespace {

// Host objects live until their last reference, which these hold.
template <class T, class... Arguments>
KelReference<T> Make(Arguments&&... arguments) {
    return KelReference<T>::Adopt(new T(std::forward<Arguments>(arguments)...));
}

// Vertex n lies at (n, 0, 0).
std::vector<float> MakePositions(uint32_t count) {
    // The vector starts out zeroed, so y and z need no writing.
    std::vector<float> positions(count * 3);
    for (uint32_t i = 0; i < count; ++i) {
        positions[i * 3] = static_cast<float>(i);
    }
    return positions;
}

// The numbers of the vertices as lists of triangles or segments, whatever the draws' topologies.
std::vector<int> GetVertices(const std::vector<PushedDraw>& draws) {
    std::vector<int> vertices;
    for (const PushedDraw& draw : draws) {
        const auto positions = draw.GetFloats();
        // Small whole numbers are exact as floats, so the cast loses nothing.
        const auto at = [&](size_t i) { return static_cast<int>(positions[i * 3]); };
        const size_t count = positions.size() / 3;
        for (size_t i = 0; i < count; ++i) {
            if (draw.m_Topology == vGeometryTopology::LineStrip) {
                // Each point but the first ends a segment: a strip 3, 4, 5 becomes 3, 4, 4, 5.
                if (i > 0) {
                    vertices.insert(vertices.end(), {at(i - 1), at(i)});
                }
            } else if (draw.m_Topology == vGeometryTopology::TriangleStrip) {
                if (i > 1) {
                    // Every second triangle of a strip has its last two vertices swapped to keep
                    // the winding. A strip 3, 4, 5, 6 becomes 3, 4, 5 and 4, 6, 5.
                    const bool isTurned = i % 2 != 0;
                    vertices.insert(vertices.end(),
                                    {at(i - 2), at(isTurned ? i : i - 1), at(isTurned ? i - 1 : i)});
                }
            } else {
                vertices.push_back(at(i));
            }
        }
    }
    return vertices;
}

// Lets a test pass any calls off as a dynamic primitive. Draw replays them on the render it is
// given and ignores viewpoint and rectangle.
struct CallsAsDynamicGP : KelDynamicGP {
    explicit CallsAsDynamicGP(std::function<void(KelDrawRender&)> calls) : m_Calls(std::move(calls)) {}
    void Draw(KelDrawRender& render, KelViewpoint*, const KelViewportRectangle&) override { m_Calls(render); }

    std::function<void(KelDrawRender&)> m_Calls;
};

class vVolRenderGeometryTest : public VolatileFixture {
protected:
    // Ten vertices allow numbers up to 9, or offsets up to 27.
    vVolRenderGeometryTest() { m_Buffer.Set(KelVizVertexBuffer::ePositions, MakePositions(10)); }

    // Kept across frames, or copied as part of a dynamic primitive.
    std::vector<PushedDraw> DrawEither(bool isDynamic, const std::function<void(KelDrawRender&)>& calls) {
        return Draw([&](OpenVolRender& render) {
            // Lives only as long as this callback, so DrawDynamicGP must have finished with it
            // when it returns.
            CallsAsDynamicGP dynamic(calls);
            if (isDynamic) {
                render.DrawDynamicGP(&dynamic, m_Viewpoint.Get(), {});
            } else {
                calls(render);
            }
        });
    }
    std::vector<PushedDraw> DrawFace(Kel3DFaceGP& face, bool isDynamic = false) {
        return DrawEither(isDynamic, [&](KelDrawRender& render) { render.Draw3DFace(face); });
    }
    // Replaces the data but not the storage ID. A face that has been drawn before therefore goes
    // on showing its old geometry until the ID is reset. The buffer is only pointed to and must
    // outlive the draws.
    void Fill(Kel3DFaceGP& face, const HostFace& host) {
        face.m_VertexBuffer = &m_Buffer;
        face.m_Data = Make<KelViz3DFace>(host.MakeBlock());
    }

    KelVizVertexBuffer m_Buffer;
};

TEST_F(vVolRenderGeometryTest, DrawsTheSameFacesKeptAndDynamic) {
    // Triangles come first, then strips, then fans. The strip 3 to 7 gives 3 4 5, 4 6 5 and 5 6 7,
    // and the fan 2 to 5 gives 2 3 4 and 2 4 5. The runs 8, 9 leave no trace.
    const std::vector<int> all = {0, 1, 2, 3, 4, 5, 4, 6, 5, 5, 6, 7, 2, 3, 4, 2, 4, 5};
    HostFace numbers;
    numbers.m_Triangles = {0, 1, 2};
    numbers.m_Strips = {{8, 9}, {3, 4, 5, 6, 7}};  // too short runs draw nothing
    numbers.m_Fans = {{8, 9}, {2, 3, 4, 5}};
    HostFace offsets;
    // Offsets count floats, three to a vertex, so 9 means vertex 3. Both hosts describe the same
    // face.
    offsets.m_AreVertexNumbers = false;
    offsets.m_Triangles = {0, 3, 6};
    offsets.m_Strips = {{24, 27}, {9, 12, 15, 18, 21}};
    offsets.m_Fans = {{24, 27}, {6, 9, 12, 15}};
    // Taken by value, because the loop below changes the index size.
    for (HostFace host : {numbers, offsets}) {
        for (const uint32_t size : {0, 1, 2, 4}) {
            for (const bool isDynamic : {false, true}) {
                SCOPED_TRACE(testing::Message() << "numbers " << host.m_AreVertexNumbers << ", size " << size
                                                << ", dynamic " << isDynamic);
                host.m_IndexSize = size;
                // A new face each time, so that no storage ID of an earlier round can bring back
                // geometry built from other indices.
                Kel3DFaceGP face;
                Fill(face, host);
                EXPECT_EQ(GetVertices(DrawFace(face, isDynamic)), all);
            }
        }
    }
}

TEST_F(vVolRenderGeometryTest, KeepsWhatItBuiltOfAFace) {
    Kel3DFaceGP face;
    Fill(face, {.m_Triangles = {0, 1, 2}});
    // An invalid ID has to count as nothing built, just like 0, and is replaced by a valid one in
    // the draw.
    face.SetStorageID(vVolPacketGenerator::s_InvalidStorageID);
    ASSERT_EQ(GetVertices(DrawFace(face)), (std::vector{0, 1, 2}));
    const uint32_t id = face.GetStorageID();
    ASSERT_TRUE(vVolPacketGenerator::GetInstance()->IsPrimitiveIndexValid(id));

    Fill(face, {.m_Triangles = {4, 5, 6}});
    // The ID is still valid, so the new data is not even looked at. Whoever changes a face must
    // reset its ID, as the next step does.
    EXPECT_EQ(GetVertices(DrawFace(face)), (std::vector{0, 1, 2}));
    EXPECT_EQ(face.GetStorageID(), id);
    face.SetStorageID(0);
    EXPECT_EQ(GetVertices(DrawFace(face)), (std::vector{4, 5, 6}));
}

// Else all geometry that the host has ever shown would stay.
TEST_F(vVolRenderGeometryTest, GivesBackWhatItKeptOfObjectsThatEnd) {
    vNEHostServices_Install();
    // The face and its vertices end when this returns, and only their IDs get out.
    const auto draw = [this] {
        KelVizVertexBuffer vertices;
        vertices.Set(KelVizVertexBuffer::ePositions, MakePositions(3));
        vertices.m_CoordinateSets.emplace_back(KelRurTextureCoordinateSet::s_DefaultTCSet, 2,
                                               MakePositions(3));
        Kel3DFaceGP face;
        Fill(face, {.m_Triangles = {0, 1, 2}});
        // Replaces the fixture's buffer, which would outlive the call and so never give anything
        // back.
        face.m_VertexBuffer = &vertices;
        EXPECT_EQ(DrawFace(face).size(), 1u);
        return std::array{face.GetStorageID(), vertices.GetStorageID(),
                          vertices.m_CoordinateSets[0].GetStorageID()};
    };
    const auto ids = draw();
    EXPECT_EQ(std::ranges::count(ids, 0u), 0);
    // The same three IDs can come again only if the first ones were released. With a leak the
    // second round would get new ones.
    EXPECT_EQ(draw(), ids);
    // The checks above are EXPECTs, which do not return, so this is reached even when one of them
    // fails.
    vNEHostServices_Remove();
}

TEST_F(vVolRenderGeometryTest, FindsTheVerticesOfAFace) {
    KelVizVertexBuffer other;
    // Three vertices at 7, 8 and 9, so that indices 0, 1, 2 tell this buffer from the fixture's.
    other.Set(KelVizVertexBuffer::ePositions, {7, 0, 0, 8, 0, 0, 9, 0, 0});
    for (const bool isDynamic : {false, true}) {
        Kel3DFaceGP without;
        without.m_Data = Make<KelViz3DFace>(HostFace{.m_Triangles = {0, 1, 2}}.MakeBlock());
        // Needed in each round, as the one before leaves the other buffer as the current one, and
        // the face would then be drawn.
        GetRender().m_State.m_VertexBuffer = nullptr;
        EXPECT_TRUE(DrawFace(without, isDynamic).empty());
        // Nothing was built, so the face can still be built later in this round, once there are
        // vertices to take.
        EXPECT_EQ(without.GetStorageID(), 0u);

        Kel3DFaceGP with;
        with.m_Data =
            Make<KelViz3DFace>(HostFace{.m_Triangles = {0, 1, 2}, .m_VertexBuffer = &other}.MakeBlock());
        // The buffer comes with the data of the face here, not with the face itself. Drawing it
        // also makes it the current one, which the next check uses.
        EXPECT_EQ(GetVertices(DrawFace(with, isDynamic)), (std::vector{7, 8, 9}));
        // Faces without vertices take those of the one before.
        EXPECT_EQ(GetVertices(DrawFace(without, isDynamic)), (std::vector{7, 8, 9}));
    }
}

TEST_F(vVolRenderGeometryTest, GivesAllVerticesAConstantNormal) {
    // Normals in the buffer that must lose against the one of the face.
    m_Buffer.Set(KelVizVertexBuffer::eNormals, std::vector<float>(30, 0.5f));
    for (const bool isDynamic : {false, true}) {
        Kel3DPlanarFaceGP face;
        Fill(face, {.m_Triangles = {0, 1, 2}, .m_Normal = {{0, 0, 1}}});
        // The single normal is repeated for each of the three vertices.
        const std::vector<float> expected = {0, 0, 1, 0, 0, 1, 0, 0, 1};
        for (const bool isPlanar : {false, true}) {
            const auto draws = DrawEither(isDynamic, [&](KelDrawRender& render) {
                // Both calls have to use the constant normal, not only the one made for planar
                // faces.
                isPlanar ? render.Draw3DPlanarFace(face) : render.Draw3DFace(face);
            });
            ASSERT_EQ(draws.size(), 1u);
            EXPECT_EQ(draws[0].GetFloats("_SBNormal"), expected);
        }
    }
}

TEST_F(vVolRenderGeometryTest, DrawsEdgesKeptAndDynamic) {
    using Indices = KelViz3DEdge::Indices;
    // Each case is the strip 3, 4, 5, which comes out as two segments. Offsets 9, 12 and 15 name
    // the same vertices.
    const std::vector<int> segments = {3, 4, 4, 5};
    const std::pair<Indices, bool> cases[] = {{std::vector<uint8_t>{3, 4, 5}, true},
                                              {std::vector<uint8_t>{9, 12, 15}, false},
                                              {std::vector<uint16_t>{3, 4, 5}, true},
                                              {std::vector<uint32_t>{9, 12, 15}, false}};
    for (const auto& [indices, areVertexNumbers] : cases) {
        for (const bool isDynamic : {false, true}) {
            Kel3DEdgeGP edge;
            edge.m_VertexBuffer = &m_Buffer;
            edge.m_Data = Make<KelViz3DEdge>(indices, areVertexNumbers);
            // The null entry has to be skipped without ending the loop over the two edges.
            Kel3DEdgeGP* edges[] = {nullptr, &edge};
            GetRender().m_State.m_FacesSuppressed = 1;  // is nothing to edges
            EXPECT_EQ(GetVertices(DrawEither(
                          isDynamic, [&](KelDrawRender& render) { render.Draw3DEdges(edges, 2, 0); })),
                      segments)
                << indices.index() << isDynamic;
        }
    }
}

TEST_F(vVolRenderGeometryTest, DrawsIndexedLinesKeptAndBatched) {
    const std::pair<Kel3DIndexedLineGP::Kind, std::vector<int>> cases[] = {
        {Kel3DIndexedLineGP::eSegments, {1, 2, 3, 4}},
        {Kel3DIndexedLineGP::eStrip, {1, 2, 2, 3, 3, 4}},
        {Kel3DIndexedLineGP::eLoop, {1, 2, 2, 3, 3, 4, 4, 1}}};
    // Offsets into the positions, so these are vertices 1 to 4. The loop adds the segment from 4
    // back to 1.
    const Kel3DIndexedLineGP::Indices indices[] = {std::vector<uint16_t>{3, 6, 9, 12},
                                                   std::vector<uint32_t>{3, 6, 9, 12}};
    for (const auto& [kind, expected] : cases) {
        for (const auto& type : indices) {
            Kel3DIndexedLineGPVBO line(MakePositions(5), type, false, kind);
            // The buffered call and the plain one below must agree, though they get to their draws
            // in different ways.
            EXPECT_EQ(GetVertices(Draw([&](auto& render) { render.Draw3DBufferedIndexedLine(line); })),
                      expected);
            EXPECT_EQ(GetVertices(Draw([&](auto& render) { render.Draw3DIndexedLine(line); })), expected);
        }
    }
}

TEST_F(vVolRenderGeometryTest, FreesHostCopiesThatTheGPUCannotLose) {
    vCapabilitiesManager::CreateInstance();
    // Host copies serve to build GPU buffers anew after a lost context. When that cannot happen,
    // they may go after the first upload.
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eContextNeverLost, true);
    Kel3DFaceGP first;
    Kel3DFaceGP second;
    Kel3DFaceGP flat;
    Fill(first, {.m_Triangles = {0, 1, 2}});
    Fill(second, {.m_Triangles = {4, 5, 6}});
    Fill(flat, {.m_Triangles = {7, 8, 9}, .m_Normal = {{0, 0, 1}}});
    EXPECT_EQ(GetVertices(DrawFace(first)), (std::vector{0, 1, 2}));
    // One draw of one face empties the whole buffer. All that follows has to work from what was
    // uploaded.
    EXPECT_TRUE(m_Buffer.GetIsEmpty());
    // Has no buffer of its own and takes the current one, whose host copy is already gone.
    Kel3DFaceGP without;
    without.m_Data = Make<KelViz3DFace>(HostFace{.m_Triangles = {1, 2, 3}}.MakeBlock());
    EXPECT_EQ(GetVertices(DrawFace(without)), (std::vector{1, 2, 3}));
    EXPECT_EQ(GetVertices(DrawFace(second)), (std::vector{4, 5, 6}));
    // A constant normal must not need the positions on the host either.
    EXPECT_EQ(GetVertices(DrawFace(flat)), (std::vector{7, 8, 9}));
    EXPECT_TRUE(DrawFace(second, true).empty());  // nothing left to copy

    // Coordinates that no face has needed yet stay.
    KelVizVertexBuffer textured;
    textured.Set(KelVizVertexBuffer::ePositions, MakePositions(3));
    textured.m_CoordinateSets.emplace_back(KelUnicodeString("Other"), 2, MakePositions(3));
    first.m_VertexBuffer = &textured;
    // Makes the face build itself again, now from the textured buffer. With its old ID it would
    // never touch it.
    first.SetStorageID(0);
    DrawFace(first);
    // The set named Other was not uploaded by this draw, so freeing the host copy would lose it.
    EXPECT_FALSE(textured.GetIsEmpty());
}

// Draws come out by layer and not in the order of the calls: the strip of layer 1, the pairs of
// layer 2, then the strip of layer 3. The first index of each tells where its copy of the vertices
// starts.
TEST_F(vVolRenderGeometryTest, CopiesTheCurrentVerticesOnceForAState) {
    const auto strip = Make<KelViz3DEdge>(std::vector<uint16_t>{0, 1, 2}, true);
    const auto pairs = Make<KelVizUV3DStdEdgeVBO>(std::vector<uint16_t>{0, 1, 2, 3}, true);
    // Each edge brings the buffer along and makes it the current one, so the third draw still
    // finds its vertices after the current buffer was set to null.
    strip->m_VertexBuffer = pairs->m_VertexBuffer = &m_Buffer;
    const auto draws = Draw([&](OpenVolRender& render) {
        render.SetDrawLayer(2);
        render.DrawKelViz3DEdge(pairs.Get());
        render.SetDrawLayer(1);  // comes first
        render.DrawKelViz3DEdge(strip.Get());
        render.SetDrawLayer(3);
        // The call returns the buffer that was current until then, which the edges have set.
        EXPECT_EQ(render.SetCurrentVertexBuffer(nullptr), &m_Buffer);
        render.SetDrawGeomIndex(7);
        render.DrawKelViz3DEdge(strip.Get());
    });
    ASSERT_EQ(draws.size(), 3u);
    EXPECT_EQ(GetVertices(draws), (std::vector{0, 1, 1, 2, 0, 1, 2, 3, 0, 1, 1, 2}));
    // Both start at vertex 0, so equal indices mean that they share one copy.
    EXPECT_EQ(draws[0].m_Indices[0], draws[1].m_Indices[0]);
    // The same strip as in the first draw, but after the current buffer and the geometry index
    // have changed, it gets a copy of its own.
    EXPECT_NE(draws[0].m_Indices[0], draws[2].m_Indices[0]);
}

TEST_F(vVolRenderGeometryTest, CopiesVerticesThatAreSetAnew) {
    const auto face = Make<KelViz3DFace>(HostFace{.m_Triangles = {0, 1, 2}}.MakeBlock());
    const auto draws = Draw([&](OpenVolRender& render) {
        for (const float first : {1.0f, 5.0f}) {
            // Same buffer, same address, new content within one frame. Setting it as current again
            // has to lead to a new copy, else both draws would show 1, 2, 3.
            m_Buffer.Set(KelVizVertexBuffer::ePositions, {first, 0, 0, first + 1, 0, 0, first + 2, 0, 0});
            render.SetCurrentVertexBuffer(&m_Buffer);
            render.DrawKelViz3DFace(face.Get());
        }
    });
    EXPECT_EQ(GetVertices(draws), (std::vector{1, 2, 3, 5, 6, 7}));
}

// The memory of its vertices has been that of others.
TEST_F(vVolRenderGeometryTest, DrawsNothingOfAnEarlierFrame) {
    Kel3DFaceGP face;
    Fill(face, {.m_Triangles = {0, 1, 2}});
    const auto material = Make<KelGraphicMaterial>();
    // Each call is a frame of its own: the render starts afresh, and the graphics core and the
    // batcher both move on, so that memory of earlier frames can be used again.
    const auto draw = [&] {
        ResetRender();
        vGraphicsCore::AdvanceFrame();
        vVolBatcher::GetInstance()->NotifyNewGPUFrame();
        const auto draws = DrawEither(true, [&](KelDrawRender& render) {
            render.SetMaterialProperties(material.Get());
            render.Draw3DFace(face);
        });
        // ASSERT needs a function that returns void, so this only reports. The at() below then
        // throws on an empty list instead of reading beyond it.
        EXPECT_EQ(draws.size(), 1u);
        return draws.at(0);
    };
    m_Buffer.Set(KelVizVertexBuffer::eNormals, std::vector<float>(30, 0.5f));
    m_Buffer.Set(KelVizVertexBuffer::eUVs, std::vector<float>(30, 0.5f));
    // Fills the memory with normals and coordinates of 0.5, which would show up below if a later
    // frame read what it had not written.
    draw();
    m_Buffer.Set(KelVizVertexBuffer::eUVs, {});
    // Missing coordinates are given as zeros, three floats for each of the three vertices, and not
    // as the 0.5 left over from before.
    EXPECT_EQ(draw().GetFloats("_SBTexCoord0"), std::vector<float>(9));
    m_Buffer.Set(KelVizVertexBuffer::eNormals, {});
    for (const int type : {KelGraphicMaterial::eClassic, KelGraphicMaterial::ePhysical}) {
        material->m_MatType = type;
        // Missing normals are not filled in but left out as a whole, for both types of material.
        EXPECT_TRUE(draw().GetFloats("_SBNormal").empty()) << "the effect finds those of the faces";
    }
    // Coordinates are back while normals are still missing, so one array must not bring the other
    // along.
    m_Buffer.Set(KelVizVertexBuffer::eUVs, std::vector<float>(30, 0.5f));
    EXPECT_TRUE(draw().GetFloats("_SBNormal").empty()) << "with coordinates, too";
    EXPECT_EQ(draw().GetFloats("_SBTexCoord0"), std::vector<float>(9, 0.5f));
}

TEST_F(vVolRenderGeometryTest, CopiesNoMoreOfAnArrayThanThereAreVertices) {
    const auto face = Make<KelViz3DFace>(HostFace{.m_Triangles = {0, 1, 2}}.MakeBlock());
    KelVizVertexBuffer buffer;
    using Array = KelVizVertexBuffer::Array;
    buffer.Set(Array::ePositions, MakePositions(3));
    for (const Array array : {Array::eNormals, Array::eUVs, Array::eTangents, Array::eBinormals}) {
        // Far more than the three positions. Copied at full length, these arrays would run beyond
        // the room made for three vertices.
        buffer.Set(array, MakePositions(20000));
    }
    const auto draws = Draw([&](OpenVolRender& render) {
        render.SetCurrentVertexBuffer(&buffer);
        render.DrawKelViz3DFace(face.Get());
    });
    ASSERT_EQ(draws.size(), 1u);
    for (const char* name : {"_SBPosition", "_SBNormal", "_SBTexCoord0", "_SBTangent", "_SBBinormal"}) {
        EXPECT_EQ(draws[0].GetFloats(name), MakePositions(3)) << name;
    }
}

TEST_F(vVolRenderGeometryTest, DrawsTessellatedSurfaces) {
    Kel3DCylinderGP cylinder;
    // All indices here are offsets of floats. The run 24, 24 is too short to draw but must still
    // be stepped over, so that the next run starts at 3. That gives 1 2 3 and 2 4 3, and the fan
    // gives 4 5 6 and 4 6 7.
    cylinder.m_Geometry.m_Positions = MakePositions(9);
    cylinder.m_Geometry.m_Triangles = {0, 3, 6};
    cylinder.m_Geometry.m_Strips = {24, 24, 3, 6, 9, 12};
    cylinder.m_Geometry.m_StripLengths = {2, 4};
    cylinder.m_Geometry.m_Fans = {12, 15, 18, 21};
    cylinder.m_Geometry.m_FanLengths = {4};
    const auto draw = [&](OpenVolRender& render) { render.Draw3DCylinder(cylinder, 0); };
    EXPECT_EQ(GetVertices(Draw(draw)), (std::vector{0, 1, 2, 1, 2, 3, 2, 4, 3, 4, 5, 6, 4, 6, 7}));
    // Hides surfaces, unlike edges, which are drawn regardless.
    GetRender().m_State.m_FacesSuppressed = 1;
    EXPECT_TRUE(Draw(draw).empty());
}

TEST_F(vVolRenderGeometryTest, MarksOnlyVerticesThatExist) {
    // Catches the markers before they become draws and notes the x of each, which is the number of
    // its vertex.
    struct Render : OpenVolRender {
        using OpenVolRender::OpenVolRender;
        void ImmediateDraw3DMarker(const float* xyz, int count, KelSymbolType) override {
            ASSERT_EQ(count, 1);
            m_Marked.push_back(xyz[0]);
        }
        std::vector<float> m_Marked;
    } render(nullptr, nullptr, nullptr);
    const auto marker = Make<KelVizIndexed3DMarker>(9u, eKelSymbolFirst);
    const auto beyond = Make<KelVizIndexed3DMarker>(10u, eKelSymbolFirst);
    // There is no current buffer yet, so nothing may be read or marked.
    render.DrawKelVizIndexed3DMarker(marker.Get());
    render.m_State.m_VertexBuffer = &m_Buffer;
    render.DrawKelVizIndexed3DMarker(marker.Get());
    // With ten vertices 9 is the last one and 10 is just beyond. Only the second of the three
    // calls leaves a mark.
    render.DrawKelVizIndexed3DMarker(beyond.Get());
    EXPECT_EQ(render.m_Marked, (std::vector<float>{9}));
}

TEST_F(vVolRenderGeometryTest, TakesColorsFromAPrimitive) {
    constexpr uint32_t kFloat3 = 22;
    // Two colors of three floats. The nines belong to element 0 and would show if element 1 were
    // read from the wrong place.
    const auto data = KelReference<RurRawBuffer>::Adopt(
        new l_RurRawBuffer(RurRawBuffer::eVertexData, std::vector<float>{9, 9, 9, 0.25f, 0.5f, 0.75f}));
    const auto take = [&](bool isConstant, uint32_t element) {
        const auto description = Make<RurVerticesDescription>();
        description->Add({RurVerticesDescription::kColor, data, kFloat3, 2, isConstant, element});
        const auto primitive = Make<RurPrimitive>();
        primitive->SetVerticesDescription(description.Get());
        return GetRender().SetVertexColorsFromPrimitive(primitive.Get());
    };
    const auto getOption = [](uint32_t option) {
        return vShaderOptions::GetValue(vVolMaterialPool::GetInstance()->m_Options.Get(), option);
    };
    vRenderEngineConfigManager::CreateInstance();
    vRenderEngineConfigManager::GetInstance()->GetConfig()->SetGammaCorrectionAvailable(true);
    // True means that the vertices bring colors of their own, and the shader options then have to
    // ask for them.
    EXPECT_TRUE(take(false, 0));
    EXPECT_EQ(getOption(vShaderOptions::eVertexColors), 1);
    EXPECT_EQ(getOption(vShaderOptions::eGammaCorrection), 1);

    const vVolColor expected = {0.25f, 0.5f, 0.75f, 1};
    // A constant color becomes the current color instead, with an alpha of 1, and the option of
    // the call before is taken back.
    EXPECT_FALSE(take(true, 1));
    EXPECT_EQ(getOption(vShaderOptions::eVertexColors), -1);
    EXPECT_EQ(GetRender().m_Color, expected);
    // Element 2 would start at float 6 of 6. Nothing is read, and the color stays as it was.
    EXPECT_FALSE(take(true, 2));  // beyond the data
    EXPECT_EQ(GetRender().m_Color, expected);
}

}  // namespace
