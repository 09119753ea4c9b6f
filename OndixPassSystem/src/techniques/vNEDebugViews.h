#pragma once
#include "generation/vNEGenerator.h"
#include "generation/vNEMapDrawing.h"

class KelSupport;
struct RurDebugTextureInfo;

// Shows the render targets of a pass group over the frame: small ones in a column with the memory that they
// take, or a single one in full size.
class vNEDebugViews final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateTextureDebugView(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);

private:
    using vRectangle = vNEMapDrawing::vRectangle;

    enum class EAnchor : uint32_t { TopLeft, TopRight };

    struct vShownTarget {
        const vNEPassSystemRenderTarget* m_Target;
        const RurDebugTextureInfo* m_Info;  // null when the user set nothing
    };
    struct vText {
        float m_Scale;
        EAnchor m_Anchor;
        bool m_HasBackground = false;
    };

    // Tells the support the names of all that could be shown.
    std::vector<vShownTarget> _SelectTargets(KelSupport& support) const;

    // False when shaders can't read the target.
    bool _DrawTarget(const vShownTarget& shown, const vRectangle& tile);
    // A copy of a target of integers as fractions; empty when there can't be one.
    std::string _ConvertIntegers(const vShownTarget& shown);
    void _DrawLayers(const vShownTarget& shown, const std::string& source, const vRectangle& tile);
    void _DrawColumnCaption(const vShownTarget& shown, float top, uint64_t bytes, bool isDrawn);
    void _DrawFullScreenCaption(const vShownTarget& shown);
    void _DrawSummary(vNEPassSystemFactory::vTechnique::EType technique);

    void _DrawPanel(const vRectangle& rectangle);
    // The place is in fractions of the frame buffer.
    void _DrawDebugText(const std::string& text, float x, float y, const vText& format);

    // In fractions of the frame buffer
    float _GetLineHeight() const { return _FromPixels(14, 1); }
    float _GetTopMargin() const { return _FromPixels(80, 1); }
    float _FromPixels(float pixels, size_t axis) const;

    uint64_t m_Bytes = 0;
    uint64_t m_PersistentBytes = 0;
};
