#pragma once
#include "generation/vNEGenerator.h"

// Transparent elements that decals lie on: a buffer keeps the nearest surfaces of each pixel, so that a
// decal finds the one it belongs to.
class vNEDecalTransparency final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Declares and empties what the passes write. False when the buffer would be too large.
    bool _GenerateDecalTransparencyInit();
    // Draws what the pass describes.
    void _GenerateDecalTransparency(vNEPassRenderSceneGraph& pass);

private:
    void _AddBarrier();
    void _AddStep(vNEPassRenderSceneGraph& pass, vNEPassRenderSceneGraph& edges, const char* option);

    std::string m_ZMap;
    std::string m_GPUPickingMap;  // empty without picking
    std::string m_Data;
};
