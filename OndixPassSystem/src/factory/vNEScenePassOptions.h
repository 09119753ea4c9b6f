/*
 * Declares one generator for the settings that scene passes share. The setters return nothing and
 * take the pass by non-const reference, so it has to exist before they are called.
 * CustomPassClearDesc and KelSupport are only declared, which is enough for references; code that
 * uses their members must include their headers.
 */
#pragma once
#include "factory/vNEGenerator.h"

class CustomPassClearDesc;
class KelSupport;

/// Shader options and resources that passes over the scene have in common.
class vNEScenePassOptions final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _SetSceneEffectOptions(vNEPassRenderSceneGraph& pass, KelSupport& support, vNEFilter::EType filter,
                                bool addFilter);
    void _SetCustomPassSceneOptions(vNEPassRenderSceneGraph& pass, KelSupport& support);
    void _SetHighlightPassOptions(vNEPassRenderSceneGraph& pass);
    void _SetClippingOptions(vNEPassRenderSceneGraph& pass);
    void _SetCappingOptions(vNEPassRenderSceneGraph& pass);
    void _SetGPUSectionProfileOptions(vNEPassRenderSceneGraph& pass);
    void _SetDepthOffsetOptions(vNEPassRenderSceneGraph& pass);
    void _ApplyCustomPassClear(const CustomPassClearDesc& desc);
};
