/*
 * Checks the vDirectMaterialKey that a build derives from a node, its draw and the view. Tests put
 * clip lists, volumes, probes or attributes on a node or rep, build it and read the key from
 * BuildKey or from m_Materials, whose first key is that of the latest build. Clip lists share one
 * scheme: an end mark closes the list, and a mask of kinds decides for which draws an entry
 * counts. The last test needs no node and checks the order of the keys themselves.
 */
#include <Arbor/KelDrawnSection.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurRawBuffer.h>

#include <cmath>

#include "NodeBuildTest.h"

namespace {

class vDirectNodeKeys : public NodeBuildTest {
protected:
    // Fills the first place of the plane list and leaves the rest as created, which ends the list
    // there. The default kind bit matches the faces that AddDrawnRep makes, and m_Any asks for
    // caps.
    vDirectNode& AddClippedNode(uint32_t planeId, uint16_t kinds = 1) {
        vDirectNode& node = AddNode(AddDrawnRep());
        auto& planes = node.m_Properties.GetOrCreate<vDirectClipPlanes>();
        planes.m_Ids[0] = planeId;
        planes.m_Kinds[0] = kinds;
        planes.m_Any = 1;
        return node;
    }
};

using ClipIds = vDirectMaterialKey::ClipIds;

// The key has room for six planes and a closing -1. Those of the viewpoint are placed first, so
// when space runs out it is the node's own that are lost.
TEST_F(vDirectNodeKeys, PlanesOfTheViewpointComeFirstAndSixAreEnough) {
    vDirectNode& node = AddClippedNode(10);
    // The -1 in the third place ends the viewpoint's list, so 3 is never reached and the node's
    // plane 10 follows directly after 2.
    m_Appearance.m_ClippingPlaneIds = {1, 2, -1, 3, -1, -1};
    EXPECT_EQ(BuildKey(node).m_ClipPlanes, (ClipIds{1, 2, 10, -1, 0, 0, -1}));

    auto& planes = *node.m_Properties.Get<vDirectClipPlanes>();
    planes.m_Ids = {10, 11, 12, 13, 14, 15};
    // Plane 11 is of another kind and is skipped without using up a place. That leaves 1, 2, 10,
    // 12, 13 and 14, and 15 no longer fits.
    planes.m_Kinds = {1, 2, 1, 1, 1, 1};
    EXPECT_EQ(BuildKey(node).m_ClipPlanes, (ClipIds{1, 2, 10, 12, 13, 14, -1}));

    // An annotation spares the node from the planes that allow it.
    planes.m_Flags[2] = 0;
    auto& annotation = node.m_Properties.GetOrCreate<vDirectAnnotation>();
    annotation.m_Value.m_Properties = {{0x1000, {true, 0, 1}}, {0x2000, {true, 1, 0}}};
    m_Appearance.m_ClippingPlaneMode = eKelClippingSparesUncut;
    EXPECT_EQ(BuildKey(node).m_ClipPlanes[0], 12);
    EXPECT_EQ(BuildKey(node).m_ClipPlanes[1], -1);
}

// Draws cut by the same planes in the same way share a capping number, so plane 10 gets 3 again
// after plane 11 has taken 5. Numbers go up in steps of two and stay odd, which leaves 0 for draws
// without a cap.
TEST_F(vDirectNodeKeys, CapsAreNumberedByPlanesAndColor) {
    vDirectNode& node = AddClippedNode(10);
    EXPECT_EQ(BuildDraw(node).m_Levels[0].m_Action, m_Context.m_BarrierAction);
    EXPECT_EQ(m_Materials.m_Keys.at(0).m_CappingValue, 3u);
    EXPECT_EQ(m_Materials.m_Keys[0].m_CappingColor[0], 16.f / 255);
    EXPECT_EQ(BuildKey(AddClippedNode(11)).m_CappingValue, 5u);
    EXPECT_EQ(BuildKey(AddClippedNode(10)).m_CappingValue, 3u);
    // Colour now counts as well, so plane 10 no longer finds its old number and receives the next
    // free one, 7.
    m_Appearance.m_MultiColorCapping = 1;
    EXPECT_EQ(BuildKey(AddClippedNode(10)).m_CappingValue, 7u);

    // Other shapes leave nothing to be capped.
    auto& curves = node.m_Properties.GetOrCreate<vDirectClipCurves>();
    // The ids are bits that are joined into one mask. The third is of another kind, so the result
    // is 1 | 4 = 5.
    curves.m_Ids = {1, 4, 8};
    curves.m_Kinds = {1, 1, 2};
    const vDirectMaterialKey key = BuildKey(node);
    EXPECT_EQ(key.m_CurveClippingIds, 5u);
    EXPECT_EQ(key.m_CappingValue, 0u);
    EXPECT_TRUE(node.m_FilterMask & vNEFilter::GetFilter(vNEFilter::EType::CurveClipping).to_ullong());
}

// The view provides both the plane and the wish for caps, so a node needs no clip list of its own.
// A surface that is not closed has no inside to cap, in either view mode.
TEST_F(vDirectNodeKeys, OnlySolidsAreCapped) {
    m_Appearance.m_ClippingPlaneIds = {1, -1};
    m_Appearance.m_ClippingPlaneMode = eKelClippingCaps;
    for (const uint32_t viewMode : {eKelViewShading, eKelViewHiddenLines}) {
        m_Appearance.m_ViewMode = viewMode;
        // Makes a new rep and node for each question, so no result depends on an earlier build.
        const auto isCapped = [&](uint32_t element) {
            return BuildKey(AddNode(AddDrawnRep(1, element))).m_CappingValue != 0;
        };
        EXPECT_TRUE(isCapped(vGfxAttrib::eSurface)) << viewMode;
        EXPECT_FALSE(isCapped(vGfxAttrib::eOpenSurface)) << viewMode;
    }
}

// Culling works on whole nodes, so it may use a plane only if that plane clips all of the node's
// draws. Plane 10 cuts the face but spares the open surface and must therefore be kept from the
// culling system, while plane 11 cuts both.
TEST_F(vDirectNodeKeys, PlanesThatSpareADrawDontHideTheNode) {
    KelRep& rep = AddRep();
    const vDrawDescription draws[] = {MakeDraw(rep, 1, vGfxAttrib::eOpenSurface), MakeDraw(rep)};
    m_Host.GetDrawInfo(rep).AddDraws(draws);
    vDirectNode& node = AddNode(rep);
    auto& planes = node.m_Properties.GetOrCreate<vDirectClipPlanes>();
    planes.m_Ids = {10, 11, vDirectClipPlanes::kEnd};
    const uint16_t both = GetKindBit(vDirectDrawKind::Face) | GetKindBit(vDirectDrawKind::Skin);
    planes.m_Kinds = {GetKindBit(vDirectDrawKind::Face), both};
    EXPECT_EQ(Build(node).size(), 2u);
    // A second node with plane 11 alone reveals which slot that plane has. The first node must
    // hold the same slot and nothing after it.
    m_System->SetNodeClipPlanes(&AddNode(rep), std::array{11u});
    const auto& slots = m_System->GetColumns().m_ClipSlots;
    EXPECT_EQ(slots[0][0], slots[1][0]);
    EXPECT_EQ(slots[0][1], 0xFFFFFFFF);
}

// Once a sphere or a volume cuts a draw open, its back faces come into view, so the rasterizer
// state has to override culling.
TEST_F(vDirectNodeKeys, SpheresAndVolumesShowWhatLiesBehindTheFaces) {
    using Override = vRasterizerState::Override;
    vDirectNode& node = AddNode(AddDrawnRep());
    auto& spheres = node.m_Properties.GetOrCreate<vDirectClipSpheres>();
    spheres.m_Ids = {7, 8, 9, vDirectClipSpheres::kEnd};
    // Sphere 8 is of another kind and drops out, and 9 moves up beside 7.
    spheres.m_Kinds = {1, 2, 1};
    EXPECT_TRUE(BuildDraw(node).GetRasterizer().m_Mask & Override::eCull);
    EXPECT_EQ(m_Materials.m_Keys.at(0).m_ClipSpheres, (ClipIds{7, 9, -1, 0, 0, 0, -1}));
    // Whatever clips a node, it has a list of spheres.
    spheres.m_Ids = {vDirectClipSpheres::kEnd};
    spheres.m_Kinds = {};
    EXPECT_FALSE(BuildDraw(node).GetRasterizer().m_Mask & Override::eCull);

    KelRurClipVolOctreeDataComputer computer;
    computer.m_UniqueIdentifier = 11;
    vDirectNode& cut = AddNode(AddDrawnRep());
    auto& volume = cut.m_Properties.GetOrCreate<vDirectClipVolume>();
    volume.m_VolumeData = &computer;
    volume.m_Computer = &computer;
    volume.m_VolumeId = 12;
    volume.m_Value = 13;
    // The kind matches the face, so all values of the volume reach the key. With kind 2 further
    // down the volume is left out and its field is 0.
    volume.m_Kinds = 1;
    volume.m_DistanceMode = 1;
    volume.m_Debug = true;
    vNEClippingVolumeCache volumes;
    m_RenderData.m_ClippingVolumeCache = &volumes;
    EXPECT_TRUE(BuildDraw(cut).GetRasterizer().m_Mask & Override::eCull);
    const vDirectMaterialKey& key = m_Materials.m_Keys.at(0);
    EXPECT_EQ(key.m_ClipVolume, reinterpret_cast<uintptr_t>(&computer));
    EXPECT_EQ(key.m_ClipVolumeUniqueId, 11u);
    EXPECT_EQ(key.m_ClipVolumeMatrixIndex, 12u);
    EXPECT_EQ(key.m_ClipVolumeValue, 13);
    EXPECT_EQ(key.m_ClipVolumeDistanceMode, 1);
    EXPECT_TRUE(key.m_Flags & vDirectMaterialKey::eClipVolumeDebug);
    volume.m_Kinds = 2;
    EXPECT_EQ(BuildKey(cut).m_ClipVolume, 0u);
    // The cache is a local of this test, so the pointer to it must not outlive it.
    m_RenderData.m_ClippingVolumeCache = nullptr;
}

TEST_F(vDirectNodeKeys, InstancesBringTheirBuffers) {
    // Four separate buffers, so that a mix-up between the fields shows.
    std::vector<KelReference<l_RurRawBuffer>> buffers;
    for (uint32_t i = 0; i < 4; ++i) {
        buffers.push_back(KelReference<l_RurRawBuffer>::Adopt(
            new l_RurRawBuffer(RurRawBuffer::eIndexData, std::vector<uint32_t>{i})));
    }
    vGfxAttribSGInstance instances;
    instances.m_Attributes = vGfxAttrib::eOwnColor | vGfxAttrib::eSurface;
    instances.m_InstanceCount = 6;
    instances.m_InstanceBuffer = buffers[0].Get();
    instances.m_BoneTransformationBuffer = buffers[1].Get();
    instances.m_BonePositionBuffer = buffers[2].Get();
    instances.m_BoneCount = 4;
    instances.m_DrawValue = 5;
    instances.m_DrawValueBuffer = buffers[3].Get();
    KelRep& rep = AddRep();
    vDrawDescription draw = MakeDraw(rep);
    draw.m_Attribute = m_Host.GetDrawInfo(rep).AddSGInstanceAttrib(instances);
    m_Host.GetDrawInfo(rep).AddDraws({&draw, 1});
    const vPrimitive* const primitive = BuildDraw(AddNode(rep)).GetPrimitive();
    const vDirectMaterialKey& key = m_Materials.m_Keys.at(0);
    // They may still have waited for their storage.
    EXPECT_NE(key.m_InstanceBuffer, 0u);
    EXPECT_EQ(key.m_InstanceBuffer, buffers[0]->GetStorageID());
    EXPECT_EQ(key.m_BoneTransformationBuffer, buffers[1]->GetStorageID());
    EXPECT_EQ(key.m_BonePositionBuffer, buffers[2]->GetStorageID());
    EXPECT_EQ(key.m_BoneCount, 4u);
    // Counts and the indirect buffer go to the primitive, since they belong to the draw call,
    // while the key has the buffers the material reads from.
    EXPECT_EQ(primitive->m_InstanceCount, 6u);
    EXPECT_EQ(primitive->m_DrawCount, 5u);
    EXPECT_EQ(primitive->m_IndirectBuffer, buffers[3]->GetStorageID());
}

TEST_F(vDirectNodeKeys, OnlyPointsHaveMarkers) {
    KelRep& rep = AddRep();
    vDrawInformation& info = m_Host.GetDrawInfo(rep);
    std::vector<vDrawDescription> draws(2, MakeDraw(rep));
    vGfxAttribPoint attribute;
    attribute.m_MarkerType = 4;
    attribute.m_PointSize = 8;
    // Both draws share one attribute, so the difference between their keys can only come from the
    // topology. For the second, marker and size are cleared, which keeps values without effect
    // from splitting materials.
    draws[0].m_Attribute = draws[1].m_Attribute = info.AddPointAttrib(attribute);
    draws[0].m_Topology = vDrawDescription::ePoints;
    info.AddDraws(draws);
    Build(AddNode(rep));
    ASSERT_EQ(m_Materials.m_Keys.size(), 2u);
    EXPECT_EQ(m_Materials.m_Keys[0].m_Kind, vDirectDrawKind::Point);
    EXPECT_EQ(m_Materials.m_Keys[0].m_PointSize, 8);
    EXPECT_EQ(m_Materials.m_Keys[1].m_PointSize, 0);
    EXPECT_EQ(m_Materials.m_Keys[1].m_MarkerType, 0u);
}

// Without textures there is no local index, but the correction shape still gets a record. The key
// and the probe must name the same slot, or the shape would be looked up in the wrong place.
TEST_F(vDirectNodeKeys, ProbeWithoutTexturesCorrectsTheEnvironment) {
    vNEIBLRecords records;
    m_RenderData.m_AmbianceProbes = &records;
    vDirectNode& node = AddNode(AddDrawnRep());
    auto& probe = node.m_Properties.GetOrCreate<vDirectIBL>();
    probe.m_CorrectionShapeType = 2;
    probe.m_CorrectionSizes = {1, 2, 3};
    const vDirectMaterialKey key = BuildKey(node);
    EXPECT_EQ(key.m_IBLLocalIndex, -1);
    EXPECT_EQ(key.m_IBLCorrectionIndex, static_cast<int32_t>(probe.m_Slot));
    EXPECT_EQ(records.GetCorrection(probe.m_Slot).m_LocalIndex, -1);
    EXPECT_EQ(records.GetCorrection(probe.m_Slot).m_Sizes, probe.m_CorrectionSizes);
}

TEST(vDirectMaterialKey, OrdersWhatMaterialsDependOn) {
    // Compares a default key with an edited one, in both directions. The edited key must never be
    // less, so an expectation of false means that the two count as equal and would share a
    // material.
    const auto expectOrder = [](const auto& edit, bool isLess) {
        const vDirectMaterialKey first;
        vDirectMaterialKey second;
        edit(second);
        EXPECT_EQ(first < second, isLess);
        EXPECT_FALSE(second < first);
    };
    using Key = vDirectMaterialKey;
    expectOrder([](Key&) {}, false);
    // Neither field matters to a material, so they must not tell keys apart.
    expectOrder([](Key& key) { key.m_NoPick = key.m_RenderingStyle = 9; }, false);
    expectOrder([](Key& key) { key.m_BoneCount = 9; }, true);
    // Ids behind the closing -1 are leftovers and are not compared.
    expectOrder([](Key& key) { key.m_ClipPlanes = {-1, 5, 6}; }, false);
    expectOrder([](Key& key) { key.m_ClipPlanes = {1, -1}; }, true);
    // With an ordinary float comparison NaN is neither less nor greater, and the key would pass
    // for equal to the default one. The order has to tell them apart nevertheless.
    expectOrder([](Key& key) { key.m_PointSize = NAN; }, true);
    expectOrder([](Key& key) { key.m_ClipVolumeValue = 0; }, true);

    Key negative;
    // As an unsigned number this would be large and sort last. As a signed word its top bit makes
    // it negative, so it comes before the default.
    negative.m_Color = 0xFF0000FF;
    EXPECT_TRUE(negative < Key()) << "colours compare as signed words";
}

}  // namespace
