/*
 * Draws the outline of a black rectangle into a 640 by 480 image in memory and writes it as a PPM
 * file. The viewpoint gets the rep, the support gets the viewpoint, and Draw has to come before
 * the pixels are read.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>

#include <fstream>

class Plan : public Kel2DRep {
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        const auto draw = [](KelDrawRender& render) {
            // Five x, y pairs: the last repeats the first to close the outline, and the 5 below
            // counts points, not floats.
            constexpr float corners[] = {-200, -100, 200, -100, 200, 100, -200, 100, -200, -100};
            render.SetColor(0, 0, 0, 1);
            render.ImmediateDraw2DLine(corners, 5, 1, eTessNone);
        };
        displayList.m_Entries[eDL2DFirst].push_back({0, nullptr, draw});
    }
};

int main() {
    Driver_InitializeRenderEngine();
    const auto viewpoint = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    viewpoint->AddRep(KelReference<Plan>::Adopt(new Plan).Get());

    KelSupport model(640, 480, nullptr);
    model.m_Settings.m_BackgroundColor = {0.9f, 0.9f, 0.9f, 1};
    KelPixelImage picture(640, 480, RGB_8BIT);
    const auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, &picture, 0, Driver_RetainScene));
    support->AddViewpoint(viewpoint.Get());
    support->Draw();

    std::ofstream file("first_sheet.ppm", std::ios::binary);
    file << "P6 640 480 255\n";
    for (int row = 479; row >= 0; --row) {  // an image begins with its lowest row
        // Row 479 starts at byte 479 * 1920 = 919680.
        file.write(reinterpret_cast<const char*>(picture.GetPixels()) + row * 640 * 3, 640 * 3);
    }
}
