/*
 * Draws the back of a lit triangle into a picture of one pixel, once with two-sided lighting and
 * once without, to show that a variable set by the host changes what the library draws. The lights
 * aren't handed over either: the library has to find them through the layer that both share.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "Library.h"

namespace {

// Host and library share the layer's variables.
TEST(Settings, OfTheHostReachTheEngine) {
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
    const Library library;
    library.Call<int32_t()>("Driver_InitializeRenderEngine");
    KelRurLightSourceManager lights;
    const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
    // The lamp has the same direction as the view below, while the normals point away from the
    // eye.
    lamp->m_Diffuse = {1, 1, 1};
    lamp->m_Direction = {0, 0, -1};
    lights.AddLight(lamp.Get());
    // An open surface that shows its back
    const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-9, -9, 0, 9, -9, 0, 0, 9, 0});
    part->m_Vertices.Set(KelVizVertexBuffer::eNormals, {0, 0, -1, 0, 0, -1, 0, 0, -1});
    // Seen from the eye at z = 8, the corners 0, 1, 2 run counterclockwise; this order turns the
    // back towards it.
    part->m_Triangles = std::vector<uint16_t>{0, 2, 1};
    auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = vGfxAttrib::eOpenSurface | vGfxAttrib::eOwnColor;
    look.m_AttributesB = 0xFFFFFFFF;
    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->Set({0, 0, 8}, {0, 0, -1}, {0, 1, 0});
    viewpoint->AddRootRep(part.Get());

    // Each round has its own model, picture and support, but the viewpoint and the part stay, so
    // only the setting differs.
    for (const uint32_t isTwoSided : {1u, 0u}) {
        g_KelVisuSettings.m_TwoSideLightingMode = isTwoSided;
        KelSupport model(1, 1, nullptr);
        model.m_Settings.m_ViewMode = eKelViewShading;
        KelPixelImage picture(1, 1, RGB_8BIT);
        using Create = KelSupport*(const KelSupport*, KelPixelImage*, uint64_t, uint32_t);
        const auto support = KelReference<KelSupport>::Adopt(
            library.Call<Create>("Driver_CreateSupport", &model, &picture, uint64_t{0}, 2u));
        support->AddViewpoint(viewpoint.Get());
        support->Draw();
        // The triangle covers the view's centre, so the pixel is lit in the first round and
        // exactly 0 in the second.
        EXPECT_EQ(picture.GetPixels()[0] > 0, isTwoSided != 0);
    }
}

}  // namespace
