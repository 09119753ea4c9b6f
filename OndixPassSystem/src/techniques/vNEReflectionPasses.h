#pragma once
#include "generation/vNEGenerator.h"
#include "generation/vNEPostEffectDesc.h"

class KelSupport;

// The passes that reflections have in common, however they are found: in the picture or by tracing rays.
class vNEReflectionPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Of the current frame buffer's size, with one sample per pixel.
    vNEPassSystemTextureDesc _DescribeMap(vTextureFormat::Type format) const;
    const std::string& _GetDepthMap() const;

    // Computes the direction in which each pixel reflects. The caller completes the pass and hands it back,
    // to be drawn into a new target, m_Targets.m_Reflections.m_Vectors.
    vNEPassRenderFullscreen _MakeVectorPass();
    void _RenderVectors(const vNEPassRenderFullscreen& pass, const std::string& target);

    // The target that keeps the reflections for the next frame.
    std::string _DeclareHistory();
    // Blends new reflections with those of the last frame. The description has what is to be blended and
    // how.
    void _FilterOverTime(vNEPostEffectDesc desc, const std::string& history);

    // Traces rays from the positions. The caller adds the pass.
    vNEPassTraceRays _MakeRayPass(const char* material, const std::string& positions,
                                  const std::string& output) const;
    // Lets the rays find lit and shadowed surfaces.
    void _BindScene(vNEPassTraceRays& pass, KelSupport& support);
};

// Lets the names of the maps that reflections read stand for the slices of the view in work, for the length
// of the scope.
class [[nodiscard]] vNEReflectionMapsScope {
public:
    explicit vNEReflectionMapsScope(vNEFrame& frame);

private:
    vNESliceViewNameScope m_Depth;
    vNESliceViewNameScope m_Normal;
    vNESliceViewNameScope m_IBLReflection;
    vNESliceViewNameScope m_F0Roughness;
    vNESliceViewNameScope m_MotionVector;
};
