#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The transparent elements of the scene, by the method that m_Algo names.
class vNETransparency final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateTransparency(KelSupport& support);
    /// Order-independent; colored lets light take the colour of what it passes.
    void _GenerateOIT(KelSupport& support, vNEPassRenderSceneGraph& pass, bool colored);
    void _GenerateDecalTransparency(KelSupport& support, vNEPassRenderSceneGraph& pass);
    void _GenerateDecalTransparencyInit(KelSupport& support);
    void _GenerateMotionMap(KelSupport& support, const std::string& zMapWithTransparency,
                            const std::string& referenceDepth);
};
