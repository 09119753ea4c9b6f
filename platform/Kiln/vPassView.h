#pragma once
#include <Anvil/vDrawState.h>
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vTexture.h>
#include <Kiln/vCamera.h>

#include <cstdint>

class vPushContext;

// What the current pass draws into, and the camera that it sees the scene with. A pass that draws several
// views at once has one for each.
class vPassView {
public:
    static uint32_t GetCount(const vPushContext& context);
    vPassView(const vPushContext& context, uint32_t number);

    bool HasTargets() const { return m_Width != vTexture::kAll; }
    // Where clip space lies in the targets.
    vDrawViewport GetViewport() const;
    // In texels. corners: as vStateGroup has them
    vSoftwareDevice::Rectangle GetScissor(const float (&corners)[4]) const;

    const uint32_t m_Number;
    vSoftwareDevice::Output m_Output;
    uint32_t m_Width = vTexture::kAll;   // of the narrowest target
    uint32_t m_Height = vTexture::kAll;  // of the lowest target
    float m_PointScale;                  // texels that a pixel of the screen becomes
    bool m_IsMirrored = false;           // the camera's axes are left-handed
    bool m_IsMirrorImage = false;        // of what its father sees, in a ground
    vCamera::Matrix m_ViewMatrix;
    vCamera::Matrix m_Projection;
    vCamera::Matrix m_ViewProjection;

private:
    void _FindOutput(const vPushContext& context);
};
