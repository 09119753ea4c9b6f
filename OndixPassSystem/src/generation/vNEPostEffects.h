#pragma once
#include "generation/vNEGenerator.h"

// Runs full-screen effects over the picture so far.
class vNEPostEffects final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Draws into the current frame buffer; with a target of its own into that, whose content ends up in the
    // current colour target.
    void _ApplyPostEffect(const vNEPostEffectDesc& desc, bool ownTarget);

private:
    using vParameter = KelRurParameters::Key;

    vNEPassSystemTextureDesc _DescribeOwnTarget(const vNEPostEffectDesc& desc) const;
    void _BindParameters(vNEPassRenderFullscreen& pass, const KelRurParameters& parameters);
    // For a parameter that names a texture, or what a texture shows.
    void _BindTexture(vNEPassRenderFullscreen& pass, const vParameter& parameter, const std::string& texture);
    void _BindDepth(vNEPassRenderFullscreen& pass, const char* parameter, bool withTransparency);
    void _BindShadowMap(vNEPassRenderFullscreen& pass, const char* parameter);
    void _CopyEyeMap(bool linear);
    void _SetFrameOptions(vNEPassRenderFullscreen& pass) const;

    // The picture so far, where the effect can read it; empty until it is asked for.
    std::string m_EyeMap;
};
