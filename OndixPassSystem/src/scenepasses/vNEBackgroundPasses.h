#pragma once
#include "generation/vNEGenerator.h"
#include "model/vNEPassDevice.h"

class KelSupport;
class l_KelSupport;

// What lies behind the scene.
class vNEBackgroundPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateBackground(KelSupport& support);
    // Leaves out the environment's elements: the host's ray tracer shows them itself.
    void _BeginPicture(const KelSupport& support);
    // From a colour above to a paler one below.
    static vNEPassRenderFullscreen _MakeGradient(const KelRurColorf& color);

private:
    using ECamera = vNEPassSystemCamera::EType;

    // In a mirror that of the camera which it mirrors.
    ECamera _GetCameraType() const;
    void _ClearForHMD(const KelRurColorf& color);
    // For supports that draw over the picture that they already have.
    void _DrawExistingPicture(const l_KelSupport& letter, const KelRurColorf& color);
    void _DrawBackgroundElements();
};
