/*
 * Checks how an appearance is compared, copied and reduced to a view mode mask. The comparison
 * tells whether the picture has changed, and a table separates fields that matter from fields that
 * don't. Copies share the reference-counted materials and the render matrix, so the tests read the
 * counts that AddRef and Release return to see who still holds an object.
 */
#include "viewdata/vNEAppearance.h"

#include <Arbor/CustomPassDesc.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/RurMaterialApplication.h>
#include <gtest/gtest.h>

#include <functional>
#include <limits>

namespace {

TEST(vNEAppearance, NoticesWhatChangesThePicture) {
    const KelReference material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    const KelReference style = KelReference<KelRurRenderingStyleSet>::Adopt(new KelRurRenderingStyleSet);
    // Each change is applied alone to a fresh appearance and compared with an untouched one. NaN
    // is unequal to every number, so it has to count as a change.
    const std::pair<bool, std::function<void(vNEAppearance&)>> cases[] = {
        {false, [](vNEAppearance&) {}},
        {false, [](vNEAppearance& a) { a.m_RayTracingInCurrentMode = 1; }},
        {false, [](vNEAppearance& a) { a.m_AlternateRepVisu = 1; }},
        {true, [](vNEAppearance& a) { a.m_HostAppearance.m_ViewModeAlpha = 0.5f; }},
        {true, [](vNEAppearance& a) { a.m_ClippingPlaneIds[5] = 1; }},
        {true, [](vNEAppearance& a) { a.m_WorldScale.z = 1; }},
        {true, [](vNEAppearance& a) { a.m_CustomFilters[3] = 0; }},
        {true, [](vNEAppearance& a) { a.m_TextureLodBias = std::numeric_limits<float>::quiet_NaN(); }},
        {true, [&](vNEAppearance& a) { a.SetGASLookMaterial(material.Get()); }},
        {true, [&](vNEAppearance& a) { a.m_CustomRenderingStyle = style; }},
    };
    for (const auto& [expected, change] : cases) {
        vNEAppearance current;
        change(current);
        // On failure the pointer difference prints the index of the case.
        EXPECT_EQ(vNEAppearance::HasChanged(current, vNEAppearance()), expected)
            << &change - &cases[0].second;
    }
}

TEST(vNEAppearance, CopiesShareWhatIsHeld) {
    const KelReference material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    vNEAppearance appearance;
    appearance.SetGASLookMaterial(material.Get());
    appearance.m_HostAppearance.m_ViewModeAlpha = 0.5f;
    appearance.m_CustomFilters = {{7, 0}, {8, 1}, {9, 2}};
    const vNEAppearance scene(appearance);
    // The copy constructor leaves the host appearance at its default, while assignment takes it
    // over, as the comparison below needs.
    EXPECT_EQ(scene.m_HostAppearance, RurAppearance());
    vNEAppearance snapshot;
    snapshot = appearance;
    // Assigning to itself must not release what it holds.
    snapshot = *&snapshot;
    EXPECT_FALSE(vNEAppearance::HasChanged(snapshot, appearance));
    EXPECT_EQ(snapshot.GetCustomPassFilterIndex(CustomPassFilter{8}), 1);
    // Filter 1 isn't among the three, and the number of filters stands for not found.
    EXPECT_EQ(snapshot.GetCustomPassFilterIndex(CustomPassFilter{1}), 3);

    appearance.m_WorldScale = {1, 2, 3};
    appearance.UpdateRenderMatrix();
    // The scene was copied before the scale was set, yet sees it: both use one matrix. Element 5
    // is the scale along y.
    EXPECT_EQ(vRenderMatrix::Get(scene.m_RenderMatrix.GetHandle())[5], 2);

    appearance.SetGASLookMaterial(nullptr);
    // AddRef returns the new count. The appearance has given up its own reference, or this would
    // be 5.
    EXPECT_EQ(material->AddRef(), 4);  // ours, two copies, this one
    material->Release();
}

// Otherwise a new one could take the address of an old one, and wouldn't be seen.
TEST(vNEAppearance, HoldsTheMaterialsOfItsStyles) {
    const KelReference material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    KelRurRenderingStyleSet styles;
    styles.m_Styles[0].m_MeshMaterial = material.Get();
    vNEAppearance appearance;
    appearance.SetCustomRenderingStyle(&styles);
    // Ours, the appearance's and this one. The style set itself only has a plain pointer.
    EXPECT_EQ(material->AddRef(), 3);
    appearance.SetCustomRenderingStyle(nullptr);
    // Drops the reference taken for the count above; only ours is left, so the appearance has let
    // go.
    EXPECT_EQ(material->Release(), 1);
}

TEST(vNEAppearance, DerivesTheMaskOfTheViewMode) {
    // Each mode clears some of the four lowest bits of -1. 0x102 clears 5, giving -6, and 0x2000
    // clears 8, giving -9. Together they clear 13, giving -14. With all four cleared the mask is
    // -16.
    const struct {
        uint32_t m_Mode;
        int32_t m_Mask;
    } cases[] = {{0x103, -1},    {0x102, -6},    {0x2103, -9},   {0x2102, -14},  {0xA103, -16}, {0x101, -16},
                 {0x20103, -12}, {0x20102, -16}, {0x22103, -12}, {0x80103, -16}, {0x3, -16}};
    for (const auto& c : cases) {
        vNEAppearance appearance;
        appearance.m_ViewMode = c.m_Mode;
        appearance.ComputeViewModeMask();
        EXPECT_EQ(appearance.GetViewModeMask(), c.m_Mask) << std::hex << c.m_Mode;
    }
}

}  // namespace
