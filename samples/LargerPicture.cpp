#include "LargerPicture.h"

#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/l_KelSupport.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>

KelReference<KelPixelImage> DrawLarger(const KelSupport& window, int scale) {
    float width = 0;
    float height = 0;
    window.GetWidthAndHeight(width, height);
    auto picture = KelReference<KelPixelImage>::Adopt(
        new KelPixelImage(scale * static_cast<int>(width), scale * static_cast<int>(height), RGB_8BIT));

    KelSupport model(&window);  // its settings, without its viewpoints
    KelSupportSettings& settings = model.m_Settings;
    const auto factor = static_cast<float>(scale);
    settings.m_PointToPixelScale *= factor;
    settings.m_MMInSupportUnit /= factor;
    settings.m_SagPrecision /= factor;
    settings.m_CullingPrecision *= scale;
    settings.m_CullingPrecisionf /= factor;
    // Smooth, even if the window moves. Unless parts are dense, FXAA (m_PostAntiAliasingMode) is enough in
    // place of supersampling, and takes a third of the time.
    model.GetLetter()->m_Settings.m_DynamicMode = false;
    // A host that has set KelVisuSettings::m_AntiAliasingOffset multiplies it by the scale meanwhile.
    const auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, picture.Get(), 0, Driver_RetainScene));
    for (const KelViewpoint* const viewpoint : window.GetListOfViewpoint()) {
        const auto copy = KelReference<KelViewpoint>::Adopt(viewpoint->FullClone());  // shares the reps
        int place[4];
        copy->GetGLViewport(place[0], place[1], place[2], place[3]);
        copy->SetGLViewport(scale * place[0], scale * place[1], scale * place[2], scale * place[3]);
        support->AddViewpoint(copy.Get());
    }
    support->Draw();
    return picture;
}
