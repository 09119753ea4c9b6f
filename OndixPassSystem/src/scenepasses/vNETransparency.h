#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// The transparent elements of the scene, by the method that m_Algo names.
class vNETransparency final : public vNEGenerator {
public:
    // m_Algo.TransparencyMode
    enum EMode : uint32_t {
        eSorted = 0,
        eSortedToo = 1,
        eWeightedAverage = 2,
        eOrderIndependent = 4,
        eUnsorted = 5,
        eColored = 6,  // order-independent, and light takes the colour of what it passes
    };

    using vNEGenerator::vNEGenerator;

    void _GenerateTransparency(KelSupport& support);

    // For the methods

    // Has the pass draw the edges of transparent elements, no longer the elements.
    static void _TurnIntoEdgePass(vNEPassRenderSceneGraph& pass);
    // Adds the pass, then one for the edges; the pass itself stays as it is.
    void _AddWithEdges(const vNEPassRenderSceneGraph& pass);

    struct vAccumulation {
        std::string m_Color;
        std::string m_Depth;
        vNEScope m_FBO;
    };
    // Pushes the targets that weighted averages are summed up in, over the depth of the scene.
    vAccumulation _PushAccumulation();

private:
    std::string _DeclareDepthImage();
    void _SetOptions(vNEPassRenderSceneGraph& pass, KelSupport& support);
    void _SetTechnique(vNEPassRenderSceneGraph& pass);
    void _Draw(KelSupport& support, vNEPassRenderSceneGraph& pass);
    void _DrawWeightedAverage(vNEPassRenderSceneGraph& pass);
    void _GenerateZMapWithTransparency(vNEPassRenderSceneGraph& pass);
    void _GenerateMotionMap(const std::string& zMapWithTransparency, const std::string& referenceDepth);
    const char* _ChooseMaterial(const char* single, const char* multisampled) const {
        return m_Algo.MSAASamples >= 2 ? multisampled : single;
    }

    std::string m_Technique;
    std::string m_DepthImage;  // transparent passes write their depth into it; empty when they don't
};
