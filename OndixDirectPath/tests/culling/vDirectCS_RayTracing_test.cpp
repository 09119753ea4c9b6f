/*
 * Checks how Prepare keeps ray tracing structures up to date for passes with eRayTraced. Such a
 * pass names a scene by id, the context maps that id to a vBVH, and Prepare puts the structures of
 * primitives and their instances there without a Cull before it. Instances are rewritten only
 * after a change, so the tests change one thing, prepare again and look at what the vBVH holds.
 */
#include "CullingFixture.h"

namespace {

class vDirectCSRayTracing : public CullingFixture {
protected:
    vDirectCSRayTracing() : m_Frame(GetRenderData()) {
        m_Frame.m_Context.m_RayTracingScenes.push_back({7, &m_Structure});
        m_Frame.m_Context.m_PassParameters = 99;
    }
    vDisplayList& AddRayTracedPass(uint64_t mask, uint32_t flags) {
        vDisplayList& list = m_Frame.AddPass(mask, 0, vRenderPassDesc::eRayTraced | flags);
        // Has to match the id registered in the constructor, which leads the pass to m_Structure.
        list.m_RayTracingPassId = 7;
        return list;
    }

    // Declared before the frame, which keeps its address, so it is destroyed after it.
    vBVH m_Structure;
    DirectFrame m_Frame;
};

TEST_F(vDirectCSRayTracing, RaysMeetTrianglesThatNoCameraSees) {
    vDirectNode& node = Add({{.m_Mask = 1, .m_Sags = {10}}}, 5000);
    const DirectGroup group = {.m_Mask = 3};
    const auto lines = MakeDirectGeometry(*m_Material, {&group, 1});
    // Rays can't hit lines, so this node adds neither a structure nor an instance to the counts
    // below.
    lines->GetPrimitive(0, 0, 0)->m_Type = vGeometryTopology::LineList;
    Add(lines);
    const vDisplayList& plain = AddRayTracedPass(1, 0);
    vDisplayList& withMaterials = AddRayTracedPass(1, vRenderPassDesc::eShaderBindingTable);
    withMaterials.m_MaterialTable.PushMaterial(m_Frame.m_Context, nullptr, {});  // a slot to be discarded
    m_System.Prepare(m_Frame.m_Context);
    EXPECT_EQ(plain.GetPacketCount(), 0u);
    EXPECT_EQ(m_Structure.GetStructures().size(), 1u);
    ASSERT_EQ(m_Structure.GetInstances().size(), 2u);  // one a pass
    EXPECT_NE(m_Structure.GetInstances()[0].m_BLAS, 0u);
    EXPECT_EQ(withMaterials.m_MaterialTable.GetMaterials(), (std::vector<vMaterial*>{m_Material.Get()}));

    // Without a change only the materials are kept up to date.
    const vBVH::TLASDesc untouched{.m_Matrix = 4711};
    // Replaces the two instances by a marker. If it is still alone after the next call, the
    // instances weren't written again.
    m_Structure.SetTlasDesc({untouched});
    m_System.Prepare(m_Frame.m_Context);
    ASSERT_EQ(m_Structure.GetInstances().size(), 1u);
    EXPECT_EQ(withMaterials.m_MaterialTable.GetPassParameters(), 99u);

    m_System.SetNodeMatrix(&node, 12);
    m_System.Prepare(m_Frame.m_Context);
    ASSERT_EQ(m_Structure.GetInstances().size(), 2u);
    EXPECT_EQ(m_Structure.GetInstances()[0].m_Matrix, 12u);

    m_System.InvalidateRayTracing();
    m_System.Prepare(m_Frame.m_Context);
    // The list grows from 1 to 2, as the dropped structure is built anew, while the instances stay
    // at one a pass.
    EXPECT_EQ(m_Structure.GetStructures().size(), 2u);
    EXPECT_EQ(m_Structure.GetInstances().size(), 2u);

    // Another context in between doesn't hide the change.
    m_System.RemoveNode(&node);
    DirectFrame other(GetRenderData());
    // This context has no ray tracing scene and so can't take in the removal, which must stay
    // pending for the other one.
    m_System.Prepare(other.m_Context);
    m_System.Prepare(m_Frame.m_Context);
    EXPECT_TRUE(m_Structure.IsEmpty());
}

// Two viewpoints that show the same parts.
TEST_F(vDirectCSRayTracing, SystemsShareTheStructuresOfTheirPrimitives) {
    const DirectGroup group;
    const auto original = MakeDirectGeometry(*m_Material, {&group, 1});
    const auto copy = MakeDirectGeometry(*m_Material, {&group, 1});
    vPrimitive* const primitive = copy->GetPrimitive(0, 0, 0) = original->GetPrimitive(0, 0, 0);
    vDirectNode& first = Add(original);
    AddRayTracedPass(1, 0);

    const ONK::vSmartPtr<vDirectCS> otherSystem = new vDirectCS(&GetScene(), 1);
    vDirectNode second;
    second.m_FilterMask = 1;
    second.SetRenderable(copy.Get());
    otherSystem->InsertNode(&second);
    otherSystem->AddNode(&second, false);
    vBVH otherStructure;
    DirectFrame otherFrame(GetRenderData());
    otherFrame.m_Context.m_RayTracingScenes.push_back({7, &otherStructure});
    otherFrame.AddPass(1, 0, vRenderPassDesc::eRayTraced).m_RayTracingPassId = 7;

    const auto expectCurrent = [&](const char* when) {
        SCOPED_TRACE(when);
        // The second system may rebuild a structure after the first has written its instances. The
        // second round lets the first one catch up.
        for (int i = 0; i < 2; ++i) {
            m_System.Prepare(m_Frame.m_Context);
            otherSystem->Prepare(otherFrame.m_Context);
        }
        ASSERT_NE(primitive->m_BLAS, 0u);
        for (const vBVH* const structure : {&m_Structure, &otherStructure}) {
            ASSERT_EQ(structure->GetInstances().size(), 1u);
            EXPECT_EQ(structure->GetInstances()[0].m_BLAS, primitive->m_BLAS);
            EXPECT_EQ(structure->GetStructures().back(), primitive->m_BLAS);
        }
    };
    expectCurrent("at first");
    m_System.PurgeDrawInfos(nullptr);
    otherSystem->PurgeDrawInfos(nullptr);
    const size_t count = m_Structure.GetStructures().size();
    expectCurrent("after a defragmentation");
    // Both systems were purged, but whichever comes first builds the structure and the other takes
    // it from the primitive.
    EXPECT_EQ(m_Structure.GetStructures().size(), count + 1) << "built once";
    otherSystem->InvalidateRayTracing();
    // Only the transform changes for this system. It still has to notice that the shared structure
    // was replaced by the other one.
    m_System.SetNodeMatrix(&first, 12);
    expectCurrent("after the other one has dropped them");
    otherSystem->RemoveNode(&second);
}

}  // namespace
