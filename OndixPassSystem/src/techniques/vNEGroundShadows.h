#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct vNEShadowLayer;

// The shadows that the scene casts onto the ground, as maps of their own.
class vNEGroundShadows final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // From the shadow maps, which must be complete.
    void _GenerateGroundShadows(KelSupport& support);

private:
    // Where a layer comes from: slices of these two. The second may be empty.
    struct vSource {
        std::string m_Map;
        std::string m_TransparentMap;
        uint32_t m_Slice;
    };

    void _DeclareTarget();
    // A cube map as an array of its faces.
    std::string _AcquireArrayView(const char* name, const std::string& cubes);
    void _GenerateGroundShadowLayer(const vNEShadowLayer& layer, const vSource& source);

    // The steps of a layer
    void _Project(const vNEShadowLayer& layer, const vSource& source);
    void _Clip(const vNEShadowLayer& layer, const vSource& source);
    void _AddTransparentShadows(const vNEShadowLayer& layer, const vSource& source);
    void _Blur(const vNEShadowLayer& layer);
    void _BlurSpot();

    void _SelectSource(vNEPassRenderFullscreen& pass, const vNEShadowLayer& layer, uint32_t slice) const;
    // Has the pass read the layer in work.
    void _ReadLayer(vNEPassRenderFullscreen& pass) const;
    // Adds a pass that writes the layer in work.
    void _DrawLayer(const vNEPassRenderFullscreen& pass);
    void _DrawTemporary(const vNEPassRenderFullscreen& pass);

    vNEPassSystemTextureDesc m_LayerDesc;
    std::string m_Temporary;  // as large as a layer
    uint32_t m_LayerCount = 0;
    uint32_t m_Layer = 0;  // in work
};
