/*
 * Draws a single orange triangle off-screen and saves it as a PPM. The engine is started first;
 * then the part goes into a viewpoint, the viewpoint into a support made from a model's settings,
 * and after Draw the pixels are copied out of the picture row by row.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>

#include <fstream>

int main() {
    Driver_InitializeRenderEngine();
    const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    // Counter-clockwise for the viewer, who looks down the z axis from 8.
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-1, -1, 0, 1, -1, 0, 0, 1, 0});
    part->m_Triangles = std::vector<uint16_t>{0, 1, 2};
    auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
    // Highest byte first: red 255, green 128, blue 0, alpha 255.
    look.m_AttributesB = 0xFF8000FF;  // orange

    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->SetProjectionType(eKelProjectionConic);
    viewpoint->Set({0, 0, 8}, {0, 0, -1}, {0, 1, 0});
    viewpoint->AddRootRep(part.Get());

    KelSupport model(640, 480, nullptr);
    model.m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
    model.m_Settings.m_BackgroundColor = {0.9f, 0.9f, 0.9f, 1};
    model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
    model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
    // Three bytes a pixel, so a row has 1920, as the writing below assumes.
    KelPixelImage picture(640, 480, RGB_8BIT);
    const auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, &picture, 0, Driver_RetainScene));
    support->AddViewpoint(viewpoint.Get());
    support->Draw();

    std::ofstream file("first_part.ppm", std::ios::binary);
    file << "P6 640 480 255\n";
    for (int row = 479; row >= 0; --row) {  // an image begins with its lowest row
        file.write(reinterpret_cast<const char*>(picture.GetPixels()) + row * 640 * 3, 640 * 3);
    }
}
