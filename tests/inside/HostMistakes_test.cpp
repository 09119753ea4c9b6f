/*
 * Makes the mistakes that a host can make with its buffers or with the threads on which it lets go
 * of objects, and checks that each is reported once. MakePart assembles a triangle by hand and
 * leaves out a step if the case says so. The test draws that part in two supports one after the
 * other, with the same mistake in both, and then gathers the reports of level 4. The reports are
 * shared by the process, so they are cleared after the engine has started and before the first
 * part is made.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/vDrawInformation.h>
#include <Bedrock/KelReports.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <thread>

namespace {

using Stream = vIDrawInfoStream;

enum class Mistake {
    None,
    UnfinishedAssembly,
    UntoldIndices,
    NoRawIndices,
    SupportEndsElsewhere,
    ViewEndsElsewhere
};

struct Case {
    Mistake m_Mistake;
    const char* m_Said;  // a part of the only thing that is said
    bool m_IsRetained = true;

    friend void PrintTo(const Case& value, std::ostream* out) {
        *out << (value.m_Mistake == Mistake::None ? "None" : value.m_Said)
             << (value.m_IsRetained ? "" : " in the host's drawing");
    }
};

// A triangle whose buffers the host puts together itself.
KelReference<KelRep> MakePart(vDrawInformation& draws, Mistake mistake) {
    const auto mesh = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-1, -1, 0, 1, -1, 0, 0, 1, 0});
    mesh->m_Triangles = std::vector<uint16_t>{0, 1, 2};
    const auto factory = KelIBufferFactory::CreateFor(*mesh);
    vIVertexAssembly* const assembly = factory->CreateVertexAssembly();
    vDrawDescription draw;
    draw.m_Count = 3;
    draw.m_VertexAssembly = draws.AddVertexAssembly(assembly);
    draws.AddDraws({&draw, 1});
    const KelReference<Stream> vertices(
        factory->CreateVertexBuffer(KelDescribeMeshVertices(*mesh, Stream::eFaces)));
    factory->SetVertexBuffer(assembly, vertices.Get());
    Stream* const indices = factory->CreateIndexBuffer(6, Stream::eUInt16, nullptr);
    factory->SetIndexBuffer(assembly, indices);
    // The buffer was created without data. This call names the mesh and the stream from which its
    // indices can be loaded when they are needed.
    if (mistake != Mistake::UntoldIndices) {
        indices->SetLazyLoadingData(*mesh, Stream::eFaces, false, false, 0, 0, 0);
    }
    if (mistake != Mistake::UnfinishedAssembly) {
        factory->GetVertexAssembly(0);
    }
    // The mesh keeps a bare pointer to the draws, so the caller's object has to outlive it.
    mesh->m_DrawInfo = &draws;
    return KelReference<KelRep>(mesh.Get());
}

class HostMistakes : public testing::TestWithParam<Case> {};

TEST_P(HostMistakes, AreSaidOnce) {
    const Case& mistake = GetParam();
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
    Driver_InitializeRenderEngine();
    KelReports::Clear();
    // Declared outside the loop, so that both outlive the supports and viewpoints made in it.
    vDrawInformation draws[2];
    // The second pass repeats the mistake, yet one line in all is expected.
    for (int i = 0; i < 2; ++i) {
        auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        viewpoint->SetMain3DViewpoint(1);
        viewpoint->Set({0, 0, 8}, {0, 0, -1}, {0, 1, 0});
        viewpoint->AddRootRep(MakePart(draws[i], mistake.m_Mistake).Get());
        if (mistake.m_Mistake == Mistake::NoRawIndices) {
            const auto part = KelReference<RurPrimitiveGroupRep>::Adopt(new RurPrimitiveGroupRep);
            KelIBufferFactory::CreateFor(*part)->CreateIndexBuffer(3, Stream::eUInt16, nullptr);
        }
        KelSupport model(32, 32, nullptr);
        auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, nullptr, 0, mistake.m_IsRetained ? Driver_RetainScene : 0));
        support->AddViewpoint(viewpoint.Get());
        support->Draw();
        if (mistake.m_Mistake == Mistake::SupportEndsElsewhere) {
            // The reference is emptied in the other thread. Joining at once keeps the captured
            // variable valid and the two threads from using it together.
            std::thread([&support] { support = {}; }).join();
        } else if (mistake.m_Mistake == Mistake::ViewEndsElsewhere) {
            // The support lets go of the view first, so that it isn't still shown there when the
            // thread drops the reference.
            support->RemoveViewpoint(viewpoint.Get());
            std::thread([&viewpoint] { viewpoint = {}; }).join();
        }
    }
    std::string said;
    for (const KelReport& report : KelReports::GetAll()) {
        // The line break after each text makes the reports countable: one mistake has to give
        // exactly one break, and a case without a mistake none.
        said += report.level == 4 ? report.text + '\n' : "";
    }
    EXPECT_NE(said.find(mistake.m_Said), std::string::npos) << said;
    EXPECT_EQ(std::ranges::count(said, '\n'), mistake.m_Mistake == Mistake::None ? 0 : 1) << said;
}

// The correct part and the unfinished assembly are tried with the retained scene and in the host's
// own drawing, the others with the retained scene alone.
INSTANTIATE_TEST_SUITE_P(Each, HostMistakes,
                         testing::Values(Case{Mistake::None, ""}, Case{Mistake::None, "", false},
                                         Case{Mistake::UnfinishedAssembly, "GetVertexAssembly"},
                                         Case{Mistake::UnfinishedAssembly, "GetVertexAssembly", false},
                                         Case{Mistake::UntoldIndices, "SetLazyLoadingData"},
                                         Case{Mistake::NoRawIndices, "CreateIndexBuffer"},
                                         Case{Mistake::SupportEndsElsewhere, "A support"},
                                         Case{Mistake::ViewEndsElsewhere, "or view"}));

}  // namespace
