/*
 * Slides an orange triangle from left to right through a window and writes the last of its 21
 * positions as a PPM file. The viewpoint gets the part and the window gets the viewpoint, while
 * colour and matrix go through the part's occurrence hook. The scheduler has its new-frame
 * function before the loop, which moves the part, draws and runs frames until no work is left; the
 * capture comes after that.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <Plinth/KelGraphicWindow.h>

#include <fstream>

int main() {
    Driver_InitializeRenderEngine();
    const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-1, -1, 0, 1, -1, 0, 0, 1, 0});
    part->m_Triangles = std::vector<uint16_t>{0, 1, 2};
    auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
    look.m_AttributesB = 0xFF8000FF;  // orange

    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->SetProjectionType(eKelProjectionConic);
    viewpoint->Set({0, 0, 8}, {0, 0, -1}, {0, 1, 0});
    viewpoint->AddRootRep(part.Get());

    const auto window = KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(640, 480, 0));
    window->m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
    window->m_Settings.m_BackgroundColor = {0.9f, 0.9f, 0.9f, 1};
    window->m_Settings.m_GlobalAmbientLight = {1, 1, 1};
    window->m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
    window->AddViewpoint(viewpoint.Get());
    window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 640, 480})));
    window->Expose();

    auto* const scheduler = KelVisualizationScheduler::GetInstance();
    scheduler->SetNewFrameFunction(
        [](::list<KelGraphicWindow>& windows) { Driver_NotifyNewFrame(&windows); });
    for (int i = -10; i <= 10; ++i) {  // from left to right
        // The fourth vector is the offset, from x = -1 at i = -10 to x = 1 at i = 10. It is
        // computed from i, not from the last position.
        RurSGOccurrenceHook::Of(*part).SetMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.1 * i, 0, 0}});
        window->Draw();
        do {
            scheduler->RunFrame();
        } while (window->HasVolatileWork());  // a picture comes one frame late
    }

    KelPixelImage picture(640, 480, RGBA_8BIT);
    window->CapturePixelImage(0, 0, 640, 480, &picture, 0);
    std::ofstream file("first_window.ppm", std::ios::binary);
    file << "P6 640 480 255\n";
    for (int row = 479; row >= 0; --row) {  // an image begins with its lowest row
        for (int column = 0; column < 640; ++column) {
            // The image has 4 bytes per pixel and P6 takes 3, so alpha is dropped pixel by pixel.
            file.write(reinterpret_cast<const char*>(picture.GetPixels()) + (row * 640 + column) * 4, 3);
        }
    }
}
