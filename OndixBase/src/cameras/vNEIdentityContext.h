#pragma once
#include <Kiln/vPassThroughContext.h>

// Shows the cameras as they were computed. The viewpoint makes one for each request whose views nothing
// moves, though the renderer needs a pass-through context.
class vNEIdentityContext final : public vPassThroughContext {
public:
    vNEIdentityContext(uint32_t passes, uint32_t viewsPerPass, bool isMultiView, uint8_t modeFlag)
        : vPassThroughContext(passes * viewsPerPass, viewsPerPass),
          m_IsMultiView(isMultiView),
          m_ModeFlag(modeFlag) {}

    uint8_t Update() override;
    uint32_t GetStereoLayout() override { return m_IsMultiView ? 1 : 0; }

private:
    bool m_IsMultiView;
    bool m_IsFirstUpdate = true;
    uint8_t m_ModeFlag;
};

// Empty without views.
std::shared_ptr<vPassThroughContext> CreateIdentityContext(uint32_t passes, uint32_t views, bool isSinglePass,
                                                           uint8_t modeFlag);
