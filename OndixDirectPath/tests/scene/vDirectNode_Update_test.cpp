/*
 * Checks how a node takes over what the host scene stores about an occurrence: matrices,
 * materials, render properties, clipping, annotations and priorities. A test changes features with
 * Edit or Remove and then calls Update, which looks at the rep through the observer and passes the
 * result to the node. Features that were taken away matter as much as new ones, since the same
 * node lives through several updates. To play through a lack of memory, the allocation function
 * that returns null is replaced for the whole program and controlled by a switch.
 */
#include <Arbor/KelMaterialIBLParameters.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>

#include <new>

#include "DirectFixture.h"
#include "Reports.h"
#include "scene/vDirectNode.h"

namespace {

// Being local to the thread, the switch does not make allocations of other threads fail.
thread_local bool s_IsMemoryExhausted = false;  // for those who can do without

}  // namespace

// A replacement has to be in the global namespace, which is why the unnamed one is closed before
// it and opened again after it. Ordinary new is untouched, so the test framework and the
// containers can go on allocating while the switch is on.
void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return s_IsMemoryExhausted ? nullptr : ::operator new(size);
}

namespace {

// One rep below a parent bag, watched by an observer, and one node that is to follow it. The
// parent is there for features that are inherited from above.
class vDirectNodeUpdate : public testing::Test {
protected:
    // Brings the node up to date with what the test changed.
    void Update() {
        const HostObserver::Seen seen = m_Observer.Look(m_Rep);
        ASSERT_NE(seen.m_Occurrence, nullptr);
        // Starts from no flags, so that those seen afterwards come from this update and not from
        // an earlier one.
        m_Node.m_Flags = 0;
        // The node has no rep until it is initialised, so the first call takes this way and later
        // ones the other.
        if (m_Node.GetRep() == nullptr) {
            m_Node.Init(*m_Observer, seen.m_Occurrence, seen.m_Flags);
        } else {
            m_Node.Update(&*m_Observer, seen.m_Occurrence, seen.m_Flags);
        }
    }
    template <class Feature>
    Feature& Edit() {
        // Returns the feature itself, to be changed in place. The node does not notice before the
        // next Update.
        return HostScene::Edit<Feature>(m_Rep);
    }
    template <class Feature>
    void Remove() {
        // Takes the whole feature away, which is not the same as resetting its values.
        RurSGOccurrenceHook::Of(m_Rep).Remove(Feature::s_Type);
    }

    // The order matters: the reps belong to the host and the observer is built from it, so the
    // host comes first and is destroyed last.
    HostScene m_Host;
    KelRep& m_Parent = m_Host.Add<Kel3DBagRep>();
    KelRep& m_Rep = m_Host.Add(&m_Parent, {1, 2, 3});
    HostObserver m_Observer{m_Host};
    vDirectNode m_Node;
};

// Values can come from further up the chain: the matrix id of the linked feature goes first and
// the rep's own second. The nearer material feature has no id, so that of the next one counts,
// while the mapping value is taken from the nearer.
TEST_F(vDirectNodeUpdate, TakesOverMatrixMaterialAndGeometry) {
    const RurSGMatrixFeature linked{{}, 0, 5, nullptr};
    auto& matrix = Edit<RurSGMatrixFeature>();
    matrix.m_MatrixId = 6;
    matrix.m_State = RurSGMatrixFeature::eLinked;
    matrix.m_Linked = &linked;
    RurSGMaterialFeature far;
    far.m_MaterialId = 8;
    // The first two values are an offset and the last is a scale, so the point (1, 0, 0) lands at
    // x = 1 x 4 + 2 = 6 and y = 3.
    far.m_TextureTransform = {2, 3, 0, 4};
    auto& near = Edit<RurSGMaterialFeature>();
    near.m_MappingValue = 9;
    near.m_Next = &far;
    Edit<RurSGGeometryFeature>().m_Ids = {10, 11};
    Update();
    const auto* const ids = m_Node.m_Properties.Get<vDirectMatrixIds>();
    ASSERT_NE(ids, nullptr);
    EXPECT_EQ(ids->m_First, 5u);
    EXPECT_EQ(ids->m_Second, 6u);
    EXPECT_EQ(m_Node.m_MaterialId, 8u);
    EXPECT_EQ(m_Node.m_Properties.Get<vDirectMapping>()->m_Value, 9u);
    const auto& texture = m_Node.m_Properties.Get<vDirectTextureMatrix>()->m_Matrix;
    EXPECT_EQ(texture.TransformPoint({1, 0, 0}), (ONK::vTVec3<float>(6, 3, 0)));
    EXPECT_EQ(m_Node.m_Properties.Get<vDirectGeometryIds>()->m_Ids.size(), 2u);
    // The y of the position the rep was given in the fixture.
    EXPECT_EQ(m_Node.m_BoundingSphere[1], 2);
    EXPECT_FALSE(m_Node.m_RenderFlags & vDirectNode::eNoMaterial);

    // Without the feature the id returns to 0 and the mapping disappears. The draws must be made
    // again, but the matrix did not change, so no new transform is pending.
    Remove<RurSGMaterialFeature>();
    Update();
    EXPECT_EQ(m_Node.m_MaterialId, 0u);
    EXPECT_FALSE(m_Node.m_Properties.Has(vDirectMapping::kId));
    EXPECT_TRUE(m_Node.m_RenderFlags & vDirectNode::eNoMaterial);
    EXPECT_TRUE(m_Node.HasFlag(vDirectNode::eContentDirty));
    EXPECT_FALSE(m_Node.HasFlag(vDirectNode::eTransformPending));
}

// One feature is spread over four properties of the node, each of which is created only for its
// part. The numbers differ from field to field, so a mix-up would show.
TEST_F(vDirectNodeUpdate, TakesOverRenderProperties) {
    KelMaterialIBLParameters probe;
    probe.m_SecondFactor = 3;
    probe.m_CorrectionShapeType = 2;
    probe.m_CorrectionShapeSizes[1] = 4;
    probe.m_CorrectionShapeValue = 5;
    auto& properties = Edit<RurSGRenderPropBitfield>();
    properties.m_State = 1 << 5 | 1 << 9 | 1 << 11;
    properties.m_Override = 6;
    properties.m_IBLParameters = &probe;
    properties.m_Textures = {{2, {}}};
    properties.m_CustomPassFilters = {{70}};
    Update();
    const vDirectPropertyList& list = m_Node.m_Properties;
    // Stops here if one is absent, because the lines below use the pointers without asking.
    ASSERT_TRUE(list.Has(vDirectRenderOverrides::kId) && list.Has(vDirectIBL::kId) &&
                list.Has(vDirectLightMap::kId) && list.Has(vDirectCustomPassFilters::kId));
    EXPECT_EQ(list.Get<vDirectRenderOverrides>()->m_LightChannels, 6u);
    EXPECT_EQ(list.Get<vDirectRenderOverrides>()->m_Flags,
              uint32_t{vDirectRenderOverrides::eCastsShadow | vDirectRenderOverrides::eFlag4});
    EXPECT_EQ(list.Get<vDirectIBL>()->m_Factors[1], 3);
    EXPECT_EQ(list.Get<vDirectIBL>()->m_CorrectionShapeType, 2u);
    EXPECT_EQ(list.Get<vDirectIBL>()->m_CorrectionSizes[1], 4);
    EXPECT_EQ(list.Get<vDirectIBL>()->m_CorrectionShapeValue, 5);
    EXPECT_TRUE(list.Get<vDirectLightMap>()->m_Flag);
    EXPECT_EQ(list.Get<vDirectCustomPassFilters>()->m_Filters.size(), 1u);
    EXPECT_FALSE(m_Node.m_RenderFlags & vDirectNode::eNoRenderProps);

    // Without filters the list stays, empty.
    Edit<RurSGRenderPropBitfield>() = {};
    // The feature is still there but holds nothing except defaults, unlike the removal further
    // down.
    Edit<RurSGRenderPropBitfield>().m_IsDefault = true;
    Update();
    ASSERT_TRUE(list.Has(vDirectCustomPassFilters::kId));
    EXPECT_TRUE(list.Get<vDirectCustomPassFilters>()->m_Filters.empty());
    Remove<RurSGRenderPropBitfield>();
    Update();
    // The custom pass filters are not in this list, because that property is kept and merely
    // emptied.
    for (const uint32_t id : {vDirectRenderOverrides::kId, vDirectIBL::kId, vDirectLightMap::kId}) {
        EXPECT_FALSE(list.Has(id)) << id;
    }
    EXPECT_TRUE(m_Node.m_RenderFlags & vDirectNode::eNoRenderProps);
    EXPECT_TRUE(m_Node.HasFlag(vDirectNode::eContentDirty));
}

// Fills a node with all sorts of values, takes their sources away and compares it with a node that
// never had any. Whatever an update sets, it must also be able to take back.
TEST_F(vDirectNodeUpdate, ForgetsWhatWasTakenAway) {
    auto& properties = Edit<RurSGRenderPropBitfield>();
    properties.m_State = 1 << 11;
    properties.m_CustomPassFilters = {{70}};
    properties.m_Textures = {{2, {}}};
    auto& material = Edit<RurSGMaterialFeature>();
    material.m_MaterialId = 8;
    material.m_Layer = 2;
    material.m_Value = 3;
    material.m_InheritMode = RurSGMaterialFeature::eInherited;
    material.m_TextureTransform = {2, 3, 0, 4};
    Edit<RurSGGeometryFeature>().m_Ids = {9};
    auto& priority = Edit<RurSGLayerPriorityFeature>();
    // The layer priority is stored above the lowest nine bits, which are left to flags, so 5 << 9
    // means priority 5.
    priority.m_State = 5 << 9 | RurSGLayerPriorityFeature::eHasIsoPriority;
    priority.m_IsoPriority = 2;
    Update();
    const vDirectPropertyList& list = m_Node.m_Properties;
    EXPECT_TRUE(m_Node.HasFlag(vDirectNode::eGeometryFlag));

    // The material goes first and alone, to show that it does not take the light map with it,
    // whose textures come from the render properties.
    Remove<RurSGMaterialFeature>();
    Update();
    EXPECT_TRUE(list.Has(vDirectLightMap::kId)) << "it belongs to the render properties";
    Remove<RurSGRenderPropBitfield>();
    Remove<RurSGGeometryFeature>();
    Remove<RurSGLayerPriorityFeature>();
    Update();
    // Supplies the defaults, so the test need not repeat their values.
    const vDirectNode fresh;
    EXPECT_EQ(m_Node.m_RenderFlags, fresh.m_RenderFlags);
    EXPECT_EQ(m_Node.m_RenderingStyle, fresh.m_RenderingStyle);
    EXPECT_EQ(m_Node.m_MaterialLayer, fresh.m_MaterialLayer);
    EXPECT_FALSE(m_Node.HasFlag(vDirectNode::eGeometryFlag));
    EXPECT_TRUE(list.Get<vDirectCustomPassFilters>()->m_Filters.empty());
    for (const uint32_t id : {vDirectTextureMatrix::kId, vDirectLightMap::kId, vDirectGeometryIds::kId,
                              vDirectLayerPriority::kId, vDirectRenderOverrides::kId}) {
        EXPECT_FALSE(list.Has(id)) << id;
    }
}

// The node's list has six places for planes, filled from the outer filter to the inner one. Planes
// are identified by their collection in the upper 16 bits and their index in the lower ones.
TEST_F(vDirectNodeUpdate, ListsAsManyClippingPlanesAsThereIsRoomFor) {
    RurSGClippingPlanes& planes = *m_Observer->GetClippingPlanes();
    const float vector[3] = {0, 0, 1};
    const uint32_t outer = planes.CreateCollection(this);
    const uint32_t inner = planes.CreateCollection(this);
    planes.AddClippingPlane(outer, vector, vector);
    for (int i = 0; i < 4; ++i) {
        planes.AddClippingPlane(inner, vector, vector);
    }
    RurSGFilterFeature above;
    // The second value chooses the kinds of draws that are clipped. Here 1 << 2 becomes the mask
    // 0x0FFF and 1 << 4 further down becomes 0x0C7F; the volume uses the same translation.
    above.m_Planes = {outer, 1 << 2};
    auto& filter = Edit<RurSGFilterFeature>();
    filter.m_Planes = {inner, 1 << 4};
    // The inner filter points to the outer one, so the node has to follow the chain to find all
    // planes.
    filter.m_Next = &above;
    filter.m_Any = 1;
    KelRurClipVolOctreeDataComputer computer;
    // Signed distances lead to distance mode 2 in the node.
    computer.m_IsSignedDistances = true;
    filter.m_Volumes = {m_Observer->GetClippingVolumes()->Add({this, &computer, 7}, Kel4x4Matrix()), 1 << 2};
    RurSGClippingCurves& curves = *m_Observer->GetClippingCurves();
    filter.m_Curves = {curves.CreateCollection(this), 0};
    const uint32_t curve = curves.AddClippingCurve(filter.m_Curves.m_Id, {});
    Update();
    const auto* const volume = m_Node.m_Properties.Get<vDirectClipVolume>();
    ASSERT_NE(volume, nullptr);
    EXPECT_EQ(volume->m_VolumeData, this);
    EXPECT_EQ(volume->m_DistanceMode, 2);
    EXPECT_EQ(volume->m_Kinds, 0x0FFF);
    const auto* const curveList = m_Node.m_Properties.Get<vDirectClipCurves>();
    ASSERT_NE(curveList, nullptr);
    EXPECT_EQ(curveList->m_Ids[0], curve);
    EXPECT_EQ(curveList->m_Ids[1], vDirectClipCurves::kEnd);
    const auto* const list = m_Node.m_Properties.Get<vDirectClipPlanes>();
    ASSERT_NE(list, nullptr);
    // One outer and four inner planes take five places, so there is still room for the end mark in
    // the sixth.
    EXPECT_EQ(list->m_Ids,
              (std::array<uint32_t, 6>{outer << 16, inner << 16, inner << 16 | 1, inner << 16 | 2,
                                       inner << 16 | 3, vDirectClipPlanes::kEnd}));
    EXPECT_EQ(list->m_Kinds[0], 0x0FFF);
    EXPECT_EQ(list->m_Kinds[1], 0x0C7F);
    EXPECT_EQ(list->m_Flags[0], 0);
    EXPECT_EQ(list->m_Flags[1], 1);
    EXPECT_EQ(list->m_Any, 1);

    // Now there are nine planes for six places. The outer one and inner 0 to 4 get in, and the
    // list is full without an end mark, so a reader must also stop at its size.
    for (int i = 0; i < 4; ++i) {
        planes.AddClippingPlane(inner, vector, vector);
    }
    Edit<RurSGFilterFeature>().m_Any = 0;
    Update();
    EXPECT_EQ(m_Node.m_Properties.Get<vDirectClipPlanes>()->m_Ids[5], inner << 16 | 4);
    EXPECT_EQ(m_Node.m_Properties.Get<vDirectClipPlanes>()->m_Any, 0) << "capping can be switched off";
    Remove<RurSGFilterFeature>();
    Update();
    EXPECT_FALSE(m_Node.m_Properties.Has(vDirectClipPlanes::kId));
}

// Optional properties may be missing when memory runs out, but the update has to finish: the
// failures are reported, the material id is taken over and the node is marked dirty.
TEST_F(vDirectNodeUpdate, DoesWithoutWhatThereIsNoMemoryFor) {
    Edit<RurSGMaterialFeature>().m_MaterialId = 8;
    Edit<RurSGGeometryFeature>().m_Ids = {1, 2};
    Edit<RurSGFilterFeature>();
    // Made while there is still memory, so the planes are in place and the list of spheres is what
    // cannot be had.
    m_Node.m_Properties.GetOrCreate<vDirectClipPlanes>();
    s_IsMemoryExhausted = true;
    Update();
    // Turned off again before the checks, which should not run under the shortage.
    s_IsMemoryExhausted = false;
    EXPECT_TRUE(WasReported("pfMat"));
    EXPECT_TRUE(WasReported("spheresdata"));
    EXPECT_EQ(m_Node.m_MaterialId, 8u);
    EXPECT_TRUE(m_Node.HasFlag(vDirectNode::eContentDirty));
    EXPECT_FALSE(m_Node.m_Properties.Has(vDirectGeometryIds::kId));
}

// Visibility is kept apart for mode 1 and for the other modes, and picking has a flag of its own.
// The result depends on the node's annotation values, on the filters of the node and its parent,
// and on whether it lies below an annotation parent.
TEST_F(vDirectNodeUpdate, AnnotationsDecideWhatIsShown) {
    constexpr uint32_t kMode1 = vDirectNode::eAnnotated | vDirectNode::eHiddenInMode1;
    constexpr uint32_t kOthers = vDirectNode::eAnnotated | vDirectNode::eHiddenInOtherModes;
    constexpr uint32_t kNotPickable = vDirectNode::eNotPickable;
    // The number given to each annotation decides how it behaves in the cases: a filter with the
    // first hides a node without values in mode 1 too, while one with the second does not.
    const KelRurAnnotation plain(1);
    const KelRurAnnotation second(2);
    const KelRurAnnotation shown(3);
    const KelRurAnnotation byParents(4);
    using Annotations = std::vector<const KelRurAnnotation*>;
    const struct {
        uint8_t m_ValueFlags;
        Annotations m_Values, m_Filter, m_ParentFilter;
        bool m_IsBelowAnnotationParent;
        // A filter on the parent works like one on the node itself. Below an annotation parent the
        // fourth annotation swaps its result, from hidden in the other modes to hidden in mode 1.
        // A null entry among the values is tolerated and still counts as a value.
        uint32_t m_Expected;
    } cases[] = {
        {0, {&plain}, {}, {}, false, kOthers},
        {0, {&plain}, {&plain}, {}, false, kOthers},
        {0, {&plain}, {}, {&plain}, false, kOthers},
        {0, {}, {&plain}, {}, false, kMode1 | kOthers | kNotPickable},
        {0, {}, {}, {&plain}, false, kMode1 | kOthers | kNotPickable},
        {0, {&second}, {&second}, {}, false, kOthers},
        {0, {}, {&second}, {}, false, kOthers | kNotPickable},
        {1, {}, {}, {}, false, kMode1 | kOthers | kNotPickable},
        {2, {}, {}, {}, false, kOthers | kNotPickable},
        {0, {&shown}, {}, {}, false, kOthers},
        {0, {&byParents}, {}, {}, false, kOthers},
        {0, {&byParents}, {}, {}, true, kMode1 | kNotPickable},
        {0, {nullptr}, {}, {}, false, kOthers},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        auto& value = Edit<RurSGAnnotationValueFeature>();
        value.m_Value.m_Flags = c.m_ValueFlags;
        value.m_Annotations = c.m_Values;
        Edit<RurSGAnnotationFilterFeature>().m_Annotations = c.m_Filter;
        // Written in every case, even when empty, so that no filter of an earlier case stays on
        // the parent.
        HostScene::Edit<RurSGAnnotationFilterFeature>(m_Parent).m_Annotations = c.m_ParentFilter;
        m_Parent.m_AnnotationParent = c.m_IsBelowAnnotationParent;
        // The cases share one node, so what it remembers of the attributes is cleared as well.
        m_Node.m_AttributesA = 0;
        Update();
        EXPECT_EQ(m_Node.m_Flags & (kMode1 | kOthers | kNotPickable), c.m_Expected);
    }
    // Each case above expects the annotated flag. It goes once the features are gone from both the
    // rep and its parent.
    Remove<RurSGAnnotationValueFeature>();
    Remove<RurSGAnnotationFilterFeature>();
    RurSGOccurrenceHook::Of(m_Parent).Remove(RurSGAnnotationFilterFeature::s_Type);
    Update();
    EXPECT_FALSE(m_Node.HasFlag(vDirectNode::eAnnotated));
}

TEST_F(vDirectNodeUpdate, TakesOverAttributesAndPriorities) {
    auto& attributes = Edit<RurSGAttributesFeature>();
    attributes.m_State = RurSGAttributesFeature::eHidden;
    attributes.m_FourthWord = 2;
    // Only the low part is taken over. The upper bits of the node's render flags hold fields of
    // its own, so 0xFFF00000 must not get through and 0x100 remains.
    attributes.m_FlagsForRender = 0xFFF00100;
    attributes.m_ZModeFilterValue = 0;
    auto& priority = Edit<RurSGLayerPriorityFeature>();
    // 300 does not fit into eight bits, so a priority cut down to a byte would be noticed.
    priority.m_State = 300 << 9 | RurSGLayerPriorityFeature::eHasIsoPriority;
    priority.m_IsoPriority = 2;
    Update();
    EXPECT_TRUE(m_Node.HasFlag(vDirectNode::eHidden) && m_Node.HasFlag(vDirectNode::eZModeZero));
    // The expected value is the complete word: the flag from the host, the two shifted fields with
    // 2 in each, and the marks for absent render properties and material.
    EXPECT_EQ(m_Node.m_RenderFlags, 0x100u | 2u << vDirectNode::eAttributeWordShift |
                                        2u << vDirectNode::eIsoPriorityShift | vDirectNode::eNoRenderProps |
                                        vDirectNode::eNoMaterial);
    EXPECT_EQ(m_Node.m_Properties.Get<vDirectLayerPriority>()->m_Priority, 300);
    // The feature stays, but a state of 0 holds no priority, so the property has to go.
    Edit<RurSGLayerPriorityFeature>().m_State = 0;
    Update();
    EXPECT_FALSE(m_Node.m_Properties.Has(vDirectLayerPriority::kId));
}

}  // namespace
