#pragma once
#include <Arbor/KelRurHighlightRenderingData.h>

#include <array>

#include "generation/vNEGenerator.h"

class KelSupport;

// Outlines, halos and the like around selected elements. The elements are drawn once more, into a map that
// effects turn into what lies over the picture.
class vNEHighlight final : public vNEGenerator {
public:
    enum EKind : uint32_t { eHighlight, ePreHighlight };

    using vNEGenerator::vNEGenerator;

    void _GenerateHighlight(KelSupport& support, EKind kind);

private:
    struct vKind;

    void _DrawInverted(const vKind& kind);

    void _DrawAdvanced(const vKind& kind);
    // Fills a map with glow around what the other one shows.
    void _DrawGlow(const std::string& map, const std::string& glow);
    void _Compose(const std::string& glow);

    // What lies before the elements stays visible.
    void _DrawPolite(const vKind& kind);

    void _DrawAdvancedPolite(const vKind& kind);
    void _DrawAdvancedPoliteElements(const vKind& kind);
    void _ComposeAdvancedPolite(const std::string& map, const std::string& depth, float viewportRatio);
    // Where pixels of the map and of the picture don't match, the effect looks at those around too: how far,
    // and in which of the two. Until both scopes end.
    std::array<vNEScope, 2> _PushNeighborhoodOptions(float viewportRatio);
    bool _ShowsLinesAndMarkers() const {
        return m_Data.m_PoliteData.m_Line != 0 || m_Data.m_PoliteData.m_Marker != 0;
    }
    // The viewport's size in that of the rendered picture.
    float _GetViewportRatio() const;

    void _DrawScene(const char* technique, const char* effectPass, vNEFilter::EType filter,
                    const char* option, uint16_t value);
    vNEPassRenderSceneGraph _MakeScenePass(const std::string& technique, const char* effectPass);
    std::string _AcquireMap(const std::string& name, uint32_t samples);

    KelRurHighlightRenderingData m_Data;
};
