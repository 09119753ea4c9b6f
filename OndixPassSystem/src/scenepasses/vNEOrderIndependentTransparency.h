#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Draws transparent elements in any order: images keep the nearest fragments of each pixel, one pass sorts
// their depths, a second one their colours, and the resolve blends them over the picture.
class vNEOrderIndependentTransparency final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Draws what the pass describes. Colored lets light take the colour of what it passes.
    void _GenerateOIT(KelSupport& support, vNEPassRenderSceneGraph& pass, bool colored);

private:
    // One of the frame's outputs, which the passes write as an image.
    struct vOutputCopy {
        uint32_t m_Location;
        const char* m_Parameter;
        std::string m_Image;
    };

    void _DeclareImages(uint32_t layerCount);
    void _ClearImages(uint32_t layerCount);
    void _CopyOutputs();
    void _RestoreOutputs();
    void _SortDepths(vNEPassRenderSceneGraph& pass);
    void _SortColors(vNEPassRenderSceneGraph& pass);

    bool m_IsColored = false;
    bool m_HasTail = false;  // fragments that find no room are averaged
    uint16_t m_FragmentCount = 0;
    std::string m_Depths;
    std::vector<std::string> m_Colors;  // of the fragments; colored also Fresnel factors and attenuations
    std::vector<vOutputCopy> m_Outputs;
};
