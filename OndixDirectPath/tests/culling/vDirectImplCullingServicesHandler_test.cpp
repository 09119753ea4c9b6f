/*
 * Checks the table in which a service tells how large each rep is seen. Cull has to run on a
 * context before Fill can take sizes from it; Fill also accepts occlusion results by node id, and
 * GetResults hands out the table. Small scenes are written in one call, large ones in slices over
 * several.
 */
#include "culling/vDirectImplCullingServicesHandler.h"

#include "CullingFixture.h"

namespace {

class vDirectImplCullingServicesHandlerTest : public CullingFixture {
protected:
    vDirectNode& AddNodeOf(const KelRep& rep, float z) {
        // The node gets no geometry, as its bounds and its rep are enough for the table.
        vDirectNode& node = Add(ONK::vRefPtr<vGeometry>(), z);
        node.m_Rep.Set(&rep);
        return node;
    }
    const RurSGCullingResultsService::CullingResult* GetResults() {
        RurSGCullingResultsService::CullingResult* results = nullptr;
        EXPECT_EQ(m_Service.GetResults(results), S_OK);
        return results;
    }

    vDirectImplCullingServicesHandler m_Service{&m_System};
};

TEST_F(vDirectImplCullingServicesHandlerTest, TellsHowLargeARepIsSeen) {
    const KelRep& rep = m_Host.Add();
    const vDirectNode& seen = AddNodeOf(rep, 401);
    const vDirectNode& hidden = AddNodeOf(rep, 2000);
    // A node without a rep keeps its place in the table with an empty reference, so the positions
    // of the others don't shift.
    AddNodeOf(rep, 401).m_Rep.Set(nullptr);
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    m_System.Cull(frame.m_Context);
    m_Service.Fill(m_System, frame.m_Context, nullptr);
    EXPECT_EQ(GetResults()[0].GetRepWeakRef(), seen.GetRepWeakRef());
    EXPECT_FLOAT_EQ(GetResults()[0].m_Size, 0.01f);
    EXPECT_EQ(GetResults()[1].GetRepWeakRef(), hidden.GetRepWeakRef());
    EXPECT_EQ(GetResults()[1].m_Size, 0);
    EXPECT_EQ(GetResults()[2].GetRepWeakRef(), nullptr);

    // Ids serve as indices, so the highest one needs one element more.
    std::vector<uint8_t> occlusion(m_System.GetHighestNodeId() + 1, 0xFF);
    // Just the result 1 leaves the size at 0.01; both 0 and 0xFF turn it to 0.
    for (const auto& [result, size] : {std::pair{0, 0.0f}, {1, 0.01f}, {0xFF, 0.0f}}) {
        occlusion[seen.m_Id] = static_cast<uint8_t>(result);
        m_Service.Fill(m_System, frame.m_Context, occlusion.data());
        EXPECT_FLOAT_EQ(GetResults()[0].m_Size, size);
    }

    // Neither a context that wasn't culled nor another system changes anything.
    m_Service.Fill(m_System, frame.m_Context, nullptr);
    // The call before brought back 0.01 after the loop had ended at 0, so a wrong write by the
    // next two calls would show.
    DirectFrame unculled(GetRenderData());
    m_Service.Fill(m_System, unculled.m_Context, nullptr);
    m_Service.Fill(*ONK::vSmartPtr<vDirectCS>(new vDirectCS), frame.m_Context, nullptr);
    EXPECT_FLOAT_EQ(GetResults()[0].m_Size, 0.01f);
}

TEST_F(vDirectImplCullingServicesHandlerTest, LargeScenesAreToldOfInSlices) {
    setenv("RurLDHCullingUpdateFrames", "4", 1);
    const KelRep& rep = m_Host.Add();
    constexpr uint32_t kNodeCount = 10001;
    for (uint32_t i = 0; i < kNodeCount; ++i) {
        AddNodeOf(rep, 0);
    }
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    m_System.Cull(frame.m_Context);
    // A quarter of 10001 is rounded up to 2501. Three slices make 7503, the fourth takes the
    // remaining 2498, and a further call keeps the table complete.
    for (const uint32_t expected : {2501u, 5002u, 7503u, kNodeCount, kNodeCount}) {
        m_Service.Fill(m_System, frame.m_Context, nullptr);
        const auto* const results = GetResults();
        EXPECT_EQ(std::count_if(results, results + kNodeCount,
                                [](const auto& result) { return result.m_Size != 0; }),
                  expected);
    }
}

}  // namespace
