#pragma once
#include "generation/vNEGenerator.h"

class CustomPassClearDesc;
class KelSupport;

// Shader options and resources that passes over the scene have in common.
class vNEScenePassOptions final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // All options of a kind of pass

    void _SetSceneEffectOptions(vNEPassRenderSceneGraph& pass, KelSupport& support, vNEFilter::EType filter,
                                bool addFilter);
    void _SetCustomPassSceneOptions(vNEPassRenderSceneGraph& pass, KelSupport& support);
    void _SetHighlightPassOptions(vNEPassRenderSceneGraph& pass);

    // Those of one matter

    // What all of the scene's elements need, whatever their kind.
    void _SetElementOptions(vNEPassRenderSceneGraph& pass, const KelSupport& support);
    // The same without variable-rate shading.
    void _SetSurfaceOptions(vNEPassRenderSceneGraph& pass, const KelSupport& support);
    void _SetLightingOptions(vNEPassRenderSceneGraph& pass, KelSupport& support, bool doubleSided);
    void _SetClippingOptions(vNEPassRenderSceneGraph& pass);
    void _SetCappingOptions(vNEPassRenderSceneGraph& pass);
    void _SetGPUSectionProfileOptions(vNEPassRenderSceneGraph& pass);
    void _SetDepthOffsetOptions(vNEPassRenderSceneGraph& pass);
    // Only when the host smooths its picture.
    void _SetAntiAliasingOptions(vNEPassRenderSceneGraph& pass);

    void _ApplyCustomPassClear(const CustomPassClearDesc& desc);

private:
    void _SetRayTracingOptions(vNEPassRenderSceneGraph& pass);
    void _SetSupersamplingOption(vNEPassRenderSceneGraph& pass) const;
    void _SetSampleOption(vNEPassRenderSceneGraph& pass, uint32_t samples) const;
    void _Bind(vNEPassRenderSceneGraph& pass, const std::string& target, const char* parameter);
};
