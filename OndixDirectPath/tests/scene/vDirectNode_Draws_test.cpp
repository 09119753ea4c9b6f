/*
 * Checks how a host draw, its node and the appearance decide what is asked of the material cache
 * and what ends up in the primitive record. Kind and colour are read from the material keys; line
 * style, filter group and cull mode come from the built draw, and the decal test looks at both.
 * The table tests add a new rep and node for each case, so nothing set on an earlier node carries
 * over, while the appearance is shared and is set again where a case depends on it.
 */
#include <Arbor/KelDecalTree.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>

#include <optional>

#include "NodeBuildTest.h"

namespace {

using vDirectNodeDraws = NodeBuildTest;

TEST_F(vDirectNodeDraws, TypeFollowsTheHostsDraw) {
    using enum vDirectDrawKind;
    // An empty optional, which stands for a draw that never asks for a material.
    constexpr std::optional<vDirectDrawKind> kNotDrawn;
    struct Case {
        uint8_t m_DrawType;
        uint32_t m_Element;
        uint8_t m_DrawFlags;
        uint32_t m_ViewMode;
        std::optional<vDirectDrawKind> m_Kind;
    };
    // The draw type alone doesn't settle the kind. Type 1 with element 3 is a Face, becomes HRD
    // when the view mode is 1u << 5, and Skin when the draw flags are 4. Type 14 is a Skin in view
    // mode 1 but isn't drawn in view mode 0.
    constexpr Case kCases[] = {
        {1, 3, 0, 1, Face},        {1, 3, 0, 1u << 5, HRD},
        {1, 3, 4, 1, Skin},        {4, 2, 0, 1, Skin},
        {4, 1, 0, 1, Edge},        {4, 0, 0, 1, Other},
        {2, 0, 0, 1, Wire},        {2, 0, 1, 1, Other},
        {3, 2, 0, 1, Skin},        {3, 0, 1, 1, Wire},
        {5, 0, 0, 1, Edge},        {7, 0, 1, 1, Other},
        {8, 0, 1, 1u << 6, Other}, {8, 0, 1, 1u << 6 | 1u << 12, Grid},
        {9, 0, 0, 1, Wire},        {9, 2, 0, 1, Edge},
        {10, 0, 0, 1, Point},      {14, 3, 0, 1, Skin},
        {14, 3, 0, 0, kNotDrawn},  {13, 3, 0, 1, kNotDrawn},
        {15, 2, 0, 1, Wire},       {16, 3, 0, 1, Other},
    };
    for (const Case& c : kCases) {
        // The casts to int make the stream print numbers; a uint8_t would come out as a character.
        SCOPED_TRACE(testing::Message() << int{c.m_DrawType} << ", element " << c.m_Element << ", flags "
                                        << int{c.m_DrawFlags} << ", view mode " << c.m_ViewMode);
        m_Appearance.m_ViewMode = c.m_ViewMode;
        // The element sits in the attributes from bit 4 up, so element 3 becomes 0x30. The colour
        // 255 is opaque black.
        Build(AddNode(AddDrawnRep(c.m_DrawType, c.m_Element << 4, 255, c.m_DrawFlags)));
        EXPECT_EQ(m_Materials.m_Keys.size(), c.m_Kind == kNotDrawn ? 0u : 1u);
        // Besides the cases that aren't drawn, this covers a failed count above, where front()
        // would be undefined.
        if (!m_Materials.m_Keys.empty()) {
            EXPECT_EQ(m_Materials.m_Keys.front().m_Kind, c.m_Kind);
        }
    }
}

TEST_F(vDirectNodeDraws, ColorComesFromTheDrawTheNodeOrItsAnnotation) {
    using Look = RurSGAttributesFeature;
    constexpr uint32_t kAlphaCounts = vGfxAttrib::eAlphaCounts;
    constexpr uint32_t kGhosts = eKelBackgroundGhosts | eKelBackgroundIsOther;
    struct Case {
        const char* m_Name;
        uint32_t m_DrawAttributes;
        uint32_t m_RenderFlags;
        std::map<uint32_t, uint32_t> m_Annotation;  // property and value
        uint32_t m_ViewMode;
        uint32_t m_Settings;
        uint32_t m_Color;
    };
    // Colours are written as RRGGBBAA. An alpha that doesn't count becomes FF, so 0x10203040 turns
    // into 0x102030FF. A node colour brings its own alpha, 80, unless that of the draw counts, and
    // then 40 wins. The annotated alpha 25 is 0x19, while 256 doesn't fit and leaves the draw
    // opaque.
    const Case cases[] = {
        {"draw, opaque", 0, 0, {}, 1, 0, 0x102030FF},
        {"draw, with alpha", kAlphaCounts, 0, {}, 1, 0, 0x10203040},
        {"node", 0, Look::eColor, {}, 1, 0, 0x0A0B0C80},
        {"node, alpha of the draw", kAlphaCounts, Look::eColor, {}, 1, 0, 0x0A0B0C40},
        {"alpha of the node", 0, Look::eAlpha, {}, 1, 0, 0x10203080},
        {"annotated colour", 0, 0, {{4, 0}, {0xFFFFFF00, 0x11223300}}, 1, 0, 0x112233FF},
        {"annotated alpha", 0, 0, {{8, 0}, {0xFF, 25}}, 1, 0, 0x10203019},
        {"annotated alpha beyond the range", 0, 0, {{8, 0}, {0xFF, 256}}, 1, 0, 0x102030FF},
        {"half transparent faces", 0, 0, {}, eKelViewTransparent, 0, 0x10203080},
        {"ghost", 0, Look::eOtherSpace, {}, eKelViewTransparent, kGhosts, 0xFFFFFF19},
        {"ghosts are the others", 0, 0, {}, 1, kGhosts, 0x102030FF},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.m_Name);
        vDirectNode& node = AddNode(AddDrawnRep(1, vGfxAttrib::eSurface | c.m_DrawAttributes, 0x10203040));
        // Every node gets a colour that differs from the draw's in all four bytes, but it only
        // shows where the render flags ask for it. The first two cases would fail if it were used
        // without them.
        node.m_AttributesA = vGfxAttrib::eOwnColor | kAlphaCounts;
        node.m_AttributesB = 0x0A0B0C80;
        // Added to the flags the node already has, which are kept.
        node.m_RenderFlags |= c.m_RenderFlags;
        // The other cases must not create the property at all, so that they cover nodes without an
        // annotation.
        if (!c.m_Annotation.empty()) {
            auto& annotation = node.m_Properties.GetOrCreate<vDirectAnnotation>();
            for (const auto& [property, value] : c.m_Annotation) {
                annotation.m_Value.m_Properties[property] = {true, value, 0};
            }
        }
        m_Appearance.m_ViewMode = c.m_ViewMode;
        m_Appearance.m_Background3DViewMode = c.m_Settings;
        EXPECT_EQ(BuildKey(node).m_Color, c.m_Color);
    }
}

TEST_F(vDirectNodeDraws, LinesHaveWidthAndStipple) {
    m_Appearance.m_PointToPixelScale = 2;
    // Each call makes a new node and reads the appearance at that moment, so the changes further
    // down apply to the later calls only.
    const auto build = [this](uint32_t attributes, uint8_t drawFlags) {
        return BuildDraw(AddNode(AddDrawnRep(5, attributes, 255, drawFlags))).GetRasterizer();
    };
    using Override = vRasterizerState::Override;
    constexpr uint32_t kSolid = 1u << 18;
    constexpr uint32_t kDashed = 2u << 18;
    // The width sits from bit 12 up: 3 at a scale of 2 gives 6 pixels.
    EXPECT_EQ(build(3u << 12 | kSolid, 0).m_LineWidth, 6);
    // Compares the whole mask, so a solid line must not set the stipple bit either.
    EXPECT_EQ(build(3u << 12 | kSolid, 0).m_Mask, Override::eLineWidth | Override::eSmoothLines);
    EXPECT_TRUE(build(3u << 12 | kDashed, 0).m_Mask & Override::eStipple);
    EXPECT_TRUE(build(3u << 12 | kSolid, 1).m_Mask & Override::eStipple);
    // With draw flag 1 the width of 3 in the attributes doesn't count, and the line is stippled
    // although they say solid.
    EXPECT_EQ(build(3u << 12 | kSolid, 1).m_LineWidth, 2);

    m_Appearance.m_AntiAliasingMode = 1;
    g_KelVisuSettings.m_AntiAliasingOffset = 0.5f;
    // Without width bits the line is 2 pixels wide at this scale, and the offset adds 0.5.
    EXPECT_EQ(build(kSolid, 0).m_LineWidth, 2.5f);
    EXPECT_EQ(build(kSolid, 0).m_SmoothLines, 1);
}

TEST_F(vDirectNodeDraws, MaterialDecidesTheGroupOfFaces) {
    using Flags = vDirectMaterialFlags;
    using EType = vNEFilter::EType;
    const std::pair<uint32_t, EType> cases[] = {
        {0, EType::Opaque},
        {Flags::eTransparent, EType::Transparent},
        {Flags::eAlphaTest, EType::AlphaTest},
        {Flags::eTransparent | Flags::eAlphaTest, EType::Transparent},
        {Flags::eSparseTexture, EType::SparseTexture},
    };
    // The flags reach the node through SetupMaterial. When a material is both transparent and
    // alpha tested, Transparent wins. The caster filters are expected for every group, since the
    // group only replaces the main filter.
    for (const auto& [flags, type] : cases) {
        m_Materials.m_Answer = flags;
        const uint64_t casters =
            (vNEFilter::GetFilter(EType::ShadowsCaster) | vNEFilter::GetFilter(EType::ReflectionsCaster))
                .to_ullong();
        EXPECT_EQ(BuildDraw(AddNode(AddDrawnRep())).m_Mask, vNEFilter::GetFilter(type).to_ullong() | casters);
    }
}

// So that the decal is only seen on them.
TEST_F(vDirectNodeDraws, DrawsUnderADecalMarkTheirPixels) {
    KelDecalItem decal;
    decal.m_DecalId = 0x105;
    decal.m_DecalIndex = 3;
    vDirectNode& node = AddNode(AddDrawnRep());
    // The property holds the plain address as an integer, so the decal has to live until the build
    // is done.
    node.m_Properties.GetOrCreate<vDirectMapping>().m_Value = reinterpret_cast<uintptr_t>(&decal);
    m_Appearance.m_ViewMode = eKelViewMaterials;
    const vDirectPrimitiveRecord record = BuildDraw(node).m_Levels.at(0);
    // The decal index 3 arrives as four times its value.
    EXPECT_EQ(record.m_GeometryIndex, 12u);
    const auto* const states = vStatesOverride::Get(record.m_StatesOverride);
    // Has to stop the test, because the next lines dereference the pointer.
    ASSERT_NE(states, nullptr);
    EXPECT_EQ(states->m_DepthStencil.m_Stencil, 1);
    // The reference is the low byte of the id, 0x05 of 0x105, as a stencil value has eight bits.
    // The material key below keeps the full id.
    EXPECT_EQ(states->m_DepthStencil.m_StencilReference, 5);
    EXPECT_EQ(m_Materials.m_Keys.at(0).m_DecalId, 0x105u);
    EXPECT_TRUE(m_Materials.m_Keys[0].m_Flags & vDirectMaterialKey::eDecal);
}

TEST_F(vDirectNodeDraws, MaterialsCanForceBackFaces) {
    KelRep& rep = AddRep();
    HostMaterial material({}, {HostParameter::Integers("BackFaceCullingForced", {1})});
    const auto application = MakeHostApplication(&material);
    vGfxAttribMat attribute;
    attribute.m_Attributes = vGfxAttrib::eOwnColor | vGfxAttrib::eSurface;
    attribute.m_Material = application.Get();
    vDrawDescription draw = MakeDraw(rep);
    // Replaces the plain colour attribute from MakeDraw with one that carries the material
    // application.
    draw.m_Attribute = m_Host.GetDrawInfo(rep).AddMatAttrib(attribute);
    m_Host.GetDrawInfo(rep).AddDraws({&draw, 1});
    m_Appearance.m_ViewMode = eKelViewMaterials;
    vDirectNode& node = AddNode(rep);
    // The same node is built three times with only the parameter edited, which works because Build
    // marks its content dirty again.
    for (const int32_t forced : {1, 2, 3}) {
        material.EditValue(0).m_Integers = {forced};
        const vRasterizerState::Override states = BuildDraw(node).GetRasterizer();
        EXPECT_EQ(m_Materials.m_Keys.at(0).m_MaterialApplication, application.Get());
        // The mask tells 2 and 3 apart, as both end with cull mode 0: for 2 that is an override,
        // for 3 just the default of an unset field.
        EXPECT_EQ((states.m_Mask & vRasterizerState::Override::eCull) != 0, forced != 3);
        EXPECT_EQ(states.m_CullMode, forced == 1 ? 2u : 0u);
    }
}

}  // namespace
