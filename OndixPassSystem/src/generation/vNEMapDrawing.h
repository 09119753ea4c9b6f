#pragma once
#include <Arbor/KelRurColor.h>

#include "generation/vNEGenerator.h"
#include "model/vNEPassDevice.h"

// Draws maps and colours over the current frame buffer, and hands the finished frame to its output.
class vNEMapDrawing final : public vNEGenerator {
public:
    using vRectangle = std::array<float, 4>;  // x0, y0, x1, y1

    enum EMode : uint32_t { eAlpha, eAlphaPreMultiplied, eReplace, eReplaceNearest };

    static constexpr vRectangle s_Whole{0, 0, 1, 1};

    using vNEGenerator::vNEGenerator;

    // The map is a render target or a texture file. The rectangle is in fractions of the frame buffer.
    void _DrawMap(const std::string& map, EMode mode, const vRectangle& rectangle = s_Whole,
                  uint32_t slice = 0, bool invertY = false);
    // By a pass whose material reads it as its input. False: it isn't a render target.
    bool _DrawTarget(const std::string& map, vNEPassRenderFullscreen pass, const vRectangle& rectangle,
                     uint32_t slice);
    void _DrawColor(const KelRurColorf& color, const vRectangle& rectangle = s_Whole);

    // Ends the rendering of a viewport that is a part of its target.
    void _BlitColorAndDepth();
    // The rectangle is in pixels of the current frame buffer. Resolve targets may be empty.
    void _BlitColorAndDepthTo(const std::string& color, const std::string& depth,
                              const std::string& colorResolve, const std::string& depthResolve,
                              const vRectangle& rectangle);

private:
    void _DrawFile(const std::string& file, EMode mode, const vRectangle& rectangle);
    // From the lower left corner of the sources into the rectangle of the current frame buffer.
    void _Blit(const std::string& color, const std::string& depth, const vRectangle& rectangle);
};
