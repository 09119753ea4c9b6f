/*
 * Tests a manager that takes unused geometry off the GPU and moves the rest together when memory
 * is short. Part builds meshes with recognizable positions, and Scene prepares a primitive for
 * each and compares what its draw would fetch with what the part expects. The manager works when
 * the scheduler runs a frame and tells scenes through PurgeDrawInfos that prepared primitives are
 * stale. Its thresholds are environment variables, which have to be set before it is created. In
 * these tests a limit of 0 means that memory is short.
 */
#include "engine/vNEMemoryManager.h"

#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/vDrawInformation.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vPrimitive.h>
#include <OndixBase/vVertexAssembly.h>

#include <algorithm>
#include <cstdlib>
#include <random>

#include "Reports.h"
#include "SharedEngine.h"
#include "culling/vDirectCS.h"
#include "scene/vDirectNode.h"
#include "streams/vBufferFactoryExtension.h"

namespace {

// A mesh of the host with its draw information. Parts differ in size and in all their positions.
class Part {
public:
    // Every x is number * 1000 + i, so with at most 200 vertices no two parts share a value: part
    // 2 has 2000 to 2199. Reading the data of another part is therefore noticed.
    Part(uint32_t number, uint32_t vertexCount) {
        std::vector<float> positions(vertexCount * 3);
        std::vector<uint32_t> triangles;
        for (uint32_t i = 0; i < vertexCount; ++i) {
            positions[i * 3] = static_cast<float>(number * 1000 + i);
            // Makes one triangle per vertex, some of them degenerate, which is fine because only
            // the order of corners is compared. With 5 vertices, i = 2 gives 2, 3 and 14 % 5 = 4.
            triangles.insert(triangles.end(), {i, (i + 1) % vertexCount, (i * 7) % vertexCount});
        }
        // Resolves the indices here, so the expectation holds wherever vertices and indices end up
        // on the GPU.
        for (const uint32_t index : triangles) {
            m_Expected.push_back(positions[index * 3]);
        }
        m_Rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, positions);
        m_Rep->m_Triangles = triangles;
        const std::unique_ptr<vExtIDrawable::VisuBufferFactory> factory(
            vBufferFactoryExtension().CreateBufferFactory(m_Rep.Get()));
        EXPECT_TRUE(KelDrawMesh(*m_Rep, *factory, m_DrawInfo));
        // The mesh now points into this object, so a Part must keep its address. The tests hold
        // parts by unique_ptr for that reason.
        m_Rep->m_DrawInfo = &m_DrawInfo;
        m_Rep->m_CompositeRing = &m_Ring;
    }

    const KelReference<KelSurfacicRep> m_Rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    vDrawInformation m_DrawInfo;
    KelCompositeRing m_Ring{{&m_DrawInfo}};
    std::vector<float> m_Expected;  // x of each corner of the triangles
};

// Draws parts as a direct scene does: what was prepared once is used until the memory manager purges it.
class Scene final : public vDirectCS {
public:
    explicit Scene(std::vector<std::unique_ptr<Part>>& parts) : m_Parts(parts) {
        for (const auto& part : parts) {
            // Nodes are inserted by address, so each Item is allocated on its own; growing the
            // vector must not move them.
            auto& item = m_Items.emplace_back(std::make_unique<Item>());
            auto& assembly = static_cast<vVertexAssembly&>(*part->m_DrawInfo.GetVertexAssembly(0));
            item->m_Node.m_Rep.Set(part->m_Rep.Get());
            // The streams belong to the part, not to the scene. Two scenes over the same parts
            // therefore share the GPU data but prepare their own primitives.
            item->m_Primitive.SetVertexStream(assembly.GetEngineVertexStream());
            item->m_Primitive.SetIndexStream(assembly.GetEngineIndexStream());
            item->m_Primitive.m_Type = vGeometryTopology::TriangleList;
            item->m_Primitive.m_Count = static_cast<uint32_t>(part->m_Expected.size());
            InsertNode(&item->m_Node);
        }
    }
    void PurgeDrawInfos(vDirectNode*) override {
        // Any purge makes all items stale, whichever node it names. The next draw of each item
        // prepares it again.
        ++m_PurgeCount;
        for (const auto& item : m_Items) {
            item->m_IsPrepared = false;
        }
    }

    void Draw(size_t index) {
        Item& item = *m_Items[index];
        // Stamps the node with the current frame, which shows the manager that the part is in use.
        GetDrawStamps()[item.m_Node.m_Id] = vNEMemoryManager::GetInstance()->GetFrameCounter();
        // A primitive prepared earlier is used as it is. If the manager moved data without a
        // purge, the comparison below would fail.
        if (!item.m_IsPrepared) {
            item.m_Primitive.Prepare(true);
            item.m_IsPrepared = true;
        }
        // A failed assertion only leaves this method, so callers that must stop wrap the call in
        // ASSERT_NO_FATAL_FAILURE.
        ASSERT_EQ(Read(item.m_Primitive), m_Parts[index]->m_Expected) << "part " << index;
    }

    int m_PurgeCount = 0;

private:
    struct Item {
        vDirectNode m_Node;
        vPrimitive m_Primitive;
        bool m_IsPrepared = false;
    };

    // What the GPU reads for the prepared draw: x of each corner.
    static std::vector<float> Read(const vPrimitive& primitive) {
        const vRstMesh::Desc* mesh = vGraphicsCore::GetMeshDesc(primitive.m_Mesh);
        const vCommandList* commands = vCmdGroupManager::GetCommands(primitive.m_DrawCommand);
        if (mesh == nullptr || commands == nullptr) {
            return {};
        }
        const auto& draw = std::get<vDrawIndexedCommand>(commands->GetCommands()[0].m_Values);
        const vCommandData_VertexBuffer& buffer = mesh->m_VertexBuffers[0];
        const uint8_t* vertices = vGraphicsCore::GetBufferData(buffer.m_Buffer);
        const uint8_t* indices = vGraphicsCore::GetBufferData(mesh->m_IndexBuffer);
        // An empty result for a missing mesh, command or buffer never equals the expectation,
        // since each part has at least nine corners.
        if (vertices == nullptr || indices == nullptr) {
            return {};
        }
        std::vector<float> result(draw.m_Count);
        for (uint32_t i = 0; i < draw.m_Count; ++i) {
            // Indices may be narrower than four bytes. Only m_IndexSize bytes are copied, so the
            // rest must be zero beforehand.
            uint32_t index = 0;
            std::memcpy(&index, indices + uint64_t{draw.m_FirstIndex + i} * mesh->m_IndexSize,
                        mesh->m_IndexSize);
            // Copies only the leading float, x. With index 3, base vertex 10 and a stride of 12,
            // it is read 13 * 12 = 156 bytes behind the buffer offset.
            std::memcpy(&result[i],
                        vertices + buffer.m_Offset + uint64_t{index + draw.m_BaseVertex} * buffer.m_Stride,
                        sizeof(float));
        }
        return result;
    }

    std::vector<std::unique_ptr<Part>>& m_Parts;
    std::vector<std::unique_ptr<Item>> m_Items;
};

class MemoryManager : public SharedEngine {
protected:
    MemoryManager() {
        KelReports::SetEcho(false);
        KelVisualizationScheduler::CreateInstance();
        // The parameters are static and tests change the limit, so each test begins with memory
        // short again.
        vGPUMemoryParameters::s_instance.m_Limit = 0;
    }
    ~MemoryManager() override { vNEMemoryManager::DestroyInstance(); }

    static void StartManager(const char* frames, const char* seconds, const char* separation) {
        // The variables outlive a test, so all three are overwritten at each start.
        setenv("RurGPUMemoryFrameThreshold", frames, 1);
        setenv("RurGPUMemoryTimeThreshold", seconds, 1);
        setenv("RurGPUMemoryDefragSeparation", separation, 1);
        vNEMemoryManager::CreateInstance();
    }
    static void EndFrame() { KelVisualizationScheduler::GetInstance()->RunFrame(); }

    void AddParts(uint32_t count, uint32_t maxVertexCount) {
        // The fixed seed gives the same sizes in every run, from 3 up to maxVertexCount vertices.
        std::minstd_rand random(7);
        for (uint32_t i = 0; i < count; ++i) {
            m_Parts.push_back(std::make_unique<Part>(i, 3 + random() % (maxVertexCount - 2)));
        }
    }

    std::vector<std::unique_ptr<Part>> m_Parts;
};

uint64_t GetGPUBufferSize() {
    uint32_t last = 0;
    // Relies on handles being given out in rising order: an empty buffer made now marks the end of
    // the range to add up. It is left out of the sum and deleted again.
    vGraphicsCore::CreateBuffer(nullptr, {}, last);
    uint64_t size = 0;
    for (uint32_t handle = 1; handle < last; ++handle) {
        size += vGraphicsCore::GetBufferSize(handle);
    }
    vGraphicsCore::DeleteBuffer(nullptr, last);
    return size;
}

// The view wanders over the scene, again and again, while memory is short all the time.
TEST_F(MemoryManager, EveryPartDrawsItsOwnTrianglesWhileMemoryStaysFlat) {
    StartManager("5", "0", "0");
    AddParts(300, 200);
    const ONK::vSmartPtr<Scene> scene = new Scene(m_Parts);
    uint64_t mostBefore = 0;
    uint64_t mostAfter = 0;
    for (size_t round = 0; round < 1000; ++round) {
        for (size_t i = 0; i < 40; ++i) {
            // The view covers 40 parts and moves on by 7 each round, from 0 to 39 to 7 to 46. A
            // part is seen for about 6 rounds and then missing for about 37, well beyond the
            // threshold of 5 frames.
            ASSERT_NO_FATAL_FAILURE(scene->Draw((round * 7 + i) % m_Parts.size()));
        }
        EndFrame();
        // The first 300 rounds are seven full trips around the 300 parts and set the peak. The 700
        // rounds after them may not exceed it, so buffers left behind would show.
        uint64_t& most = round < 300 ? mostBefore : mostAfter;
        most = std::max(most, GetGPUBufferSize());
    }
    EXPECT_GT(scene->m_PurgeCount, 100);
    EXPECT_LE(mostAfter, mostBefore);
}

// The host takes every second part off the GPU; the others lie elsewhere after the frame.
TEST_F(MemoryManager, MovedPartsDrawTheirOwnTriangles) {
    StartManager("1000", "0", "0");
    AddParts(100, 50);
    const ONK::vSmartPtr<Scene> scene = new Scene(m_Parts);
    for (size_t i = 0; i < m_Parts.size(); ++i) {
        scene->Draw(i);
    }
    for (size_t i = 0; i < m_Parts.size(); i += 2) {
        m_Parts[i]->m_DrawInfo.UnloadVertexAssembliesFromGPU();
    }
    EndFrame();
    // One notice is enough for the whole scene, however many parts were moved.
    EXPECT_EQ(scene->m_PurgeCount, 1);
    EndFrame();  // ends the old buffers
    // With the old buffers gone, a primitive that still referred to them would read nothing and
    // fail.
    for (size_t i = 1; i < m_Parts.size(); i += 2) {
        ASSERT_NO_FATAL_FAILURE(scene->Draw(i));
    }
}

// One viewpoint hides what the other one shows.
TEST_F(MemoryManager, ScenesMayShareTheirParts) {
    StartManager("2", "0", "0");
    AddParts(20, 10);
    // This scene never draws, so its nodes pass the threshold of 2 frames while the other scene
    // keeps using the same parts. Purging it must not spoil what the other one draws.
    const ONK::vSmartPtr<Scene> hidden = new Scene(m_Parts);
    const ONK::vSmartPtr<Scene> shown = new Scene(m_Parts);
    for (int round = 0; round < 30; ++round) {
        for (size_t i = 0; i < m_Parts.size(); ++i) {
            ASSERT_NO_FATAL_FAILURE(shown->Draw(i));
        }
        EndFrame();
    }
    EXPECT_GT(hidden->m_PurgeCount, 0);
}

TEST_F(MemoryManager, TakesATenthOfTheNodesInEachPass) {
    StartManager("0", "1000", "0");
    AddParts(25, 5);
    const ONK::vSmartPtr<Scene> scene = new Scene(m_Parts);
    for (size_t i = 0; i < m_Parts.size(); ++i) {
        scene->Draw(i);
    }
    const auto countUnloaded = [this] {
        return std::count_if(m_Parts.begin(), m_Parts.end(), [](const auto& part) {
            const auto& assembly = static_cast<vVertexAssembly&>(*part->m_DrawInfo.GetVertexAssembly(0));
            // Hardware buffer 0 means that the vertices are not on the GPU.
            return static_cast<vOptimizedVertexStream*>(assembly.GetEngineVertexStream())
                       ->GetHardwareBuffer() == 0;
        });
    };
    // The last one is to go already, so nobody unloads it again.
    m_Parts[24]->m_DrawInfo.m_SetToUnload = true;
    // A tenth of 25 nodes is 2.5, so the total follows 2.5 times the pass, rounded down: 2, 5, 7,
    // 10. The tenth pass would reach 25, but part 24 is already marked and stays uncounted, which
    // leaves 24.
    for (const int expected : {2, 5, 7, 10, 12, 15, 17, 20, 22, 24}) {
        EndFrame();
        EXPECT_EQ(countUnloaded(), expected);
        // Goes on although there is enough memory now.
        vGPUMemoryParameters::s_instance.m_Limit = 1;
    }
    // Then it rests.
    vGPUMemoryParameters::s_instance.m_Limit = 0;
    scene->Draw(0);
    for (int i = 0; i < 5; ++i) {
        EndFrame();
    }
    // Drawing part 0 loaded it again, so 24 became 23. Five more frames take nothing although
    // memory is short.
    EXPECT_EQ(countUnloaded(), 23);
}

TEST_F(MemoryManager, WatchesOnlyWhenAllowed) {
    vGPUMemoryParameters::s_instance.m_Flags = vGPUMemoryParameters::eUnloadingOff;
    StartManager("0", "0", "0");
    const vNEMemoryManager& manager = *vNEMemoryManager::GetInstance();
    EndFrame();
    EXPECT_EQ(manager.GetFrameCounter(), 0);
    vGPUMemoryListener& listener = *vGPUMemoryParameters::s_instance.m_Listener;
    listener.StartMonitoring(nullptr);
    // Starting twice is reported once, and a single stop further down ends the monitoring, so
    // starts are not counted.
    listener.StartMonitoring(nullptr);
    EndFrame();
    EXPECT_EQ(manager.GetFrameCounter(), 1);
    listener.StopMonitoring(nullptr);
    EndFrame();
    EXPECT_EQ(manager.GetFrameCounter(), 1);
    EXPECT_EQ(CountReports("Start monitoring VRAM"), 1);
    vNEMemoryManager::DestroyInstance();
    EXPECT_EQ(vGPUMemoryParameters::s_instance.m_Listener, nullptr);
    // The scheduler outlives the manager, and running a frame must no longer reach it.
    EndFrame();
}

TEST_F(MemoryManager, ForgetsScenesThatEnded) {
    StartManager("0", "0", "0");
    AddParts(10, 5);
    ONK::vSmartPtr<Scene> first = new Scene(m_Parts);
    const ONK::vSmartPtr<Scene> second = new Scene(m_Parts);
    // Gives up the scene before any frame has run. The manager must pass over it and still purge
    // the second one.
    first.Reset();
    EndFrame();
    EXPECT_GT(second->m_PurgeCount, 0);
}

TEST_F(MemoryManager, WarnsOnceWhenAmbientOcclusionRunsOutOfMemory) {
    StartManager("0", "0", "0");
    vRasterizerManager::CreateInstance();
    vRasterizerManager& rasterizer = *vRasterizerManager::GetInstance();
    const auto countBoxes = [&] {
        vNEMemoryManager::GetInstance()->CheckHQAOBudget();
        EndFrame();
        // Looks at all reports so far, so the expected counts are running totals. The last case
        // still expects 1 because the warning is not repeated.
        const auto reports = KelReports::GetAll();
        return std::count_if(reports.begin(), reports.end(), [](const KelReport& report) {
            return report.kind == KelReport::Kind::MessageBox;
        });
    };
    // The second and fourth case differ only in their last value: 9 stays silent, 10 brings the
    // warning.
    const struct {
        vRasterizerManager::HQAOMemory m_Memory;
        int m_BoxCount;
    } cases[] = {{{0, 0, 0}, 0},  // unknown memory is no reason to warn
                 {{1000, 20000, 9}, 0},
                 {{0, 65536 * 20, 9}, 0},
                 {{1000, 20000, 10}, 1},
                 {{1000, 20000, 11}, 1}};
    for (const auto& c : cases) {
        rasterizer.SetHQAOMemory(c.m_Memory);
        EXPECT_EQ(countBoxes(), c.m_BoxCount);
    }
}

}  // namespace
