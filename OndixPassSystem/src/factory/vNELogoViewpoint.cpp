/*
 * Places a logo in the corner of the viewport where both coordinates reach 1, once for each eye,
 * and brackets the drawing with watermark passes when TechViz is on.
 */
#include "factory/vNELogoViewpoint.h"

#include "generation/vNEMapDrawing.h"
#include "model/vNEPassDevice.h"

namespace {

struct vLogo {
    const char* m_File;
    float m_Width;  // pixels
    float m_Height;
};
constexpr vLogo s_Logo{"HLX_Logo.png", 250, 113};
constexpr vLogo s_SmallLogo{"HLX_Logo_small.png", 101, 31};

}  // namespace

void vNELogoViewpoint::_GenerateLogoViewpoint() {
    m_Passes._BeginPassGroup("Default");
    if (m_Algo.TechViz) {
        m_Passes._AddPass(vNEPassTechViz(vNEPassTechViz::BeginWatermarkViewpoint));
    }
    const auto [x0, y0, x1, y1] = m_Settings.m_Viewport;
    const float width = x1 - x0;
    const float height = y1 - y0;
    const vLogo& logo = width < 300 || height < 500 ? s_SmallLogo : s_Logo;
    // Keeps the logo at its pixel size: a viewport 1000 wide gives left = 1 - 250 / 1000 = 0.75. A
    // zero extent would divide by zero, so the rectangle then starts at 0.
    const float left = width == 0 ? 0 : 1 - logo.m_Width / width;
    const float bottom = height == 0 ? 0 : 1 - logo.m_Height / height;
    m_Frame._ForEachEye([&, rectangle = std::array{left, bottom, 1.0f, 1.0f}] {
        vNEMapDrawing(m_Frame)._DrawMap(logo.m_File, vNEMapDrawing::eAlpha, rectangle);
    });
    if (m_Algo.TechViz) {
        m_Passes._AddPass(vNEPassTechViz(vNEPassTechViz::EndWatermarkViewpoint));
    }
    m_Passes._EndPassGroup();
}
