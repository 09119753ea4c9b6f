#pragma once
#include <Anvil/vDrawState.h>
#include <Anvil/vGraphicsMesh.h>
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/programs/vProgramMath.h>

#include <array>
#include <limits>
#include <optional>

// Around a box in clip space, after the division by w: how far what lies in the box reaches in a picture.
struct vClipBox {
    // From the box's space to clip space. None when some of it lies at the eye or behind it. Empty when all
    // does, or when the picture lies beside it.
    static std::optional<vClipBox> Find(const vGraphicsMesh::Box& box, const vProgramMath::Double16& matrix);

    // Around the texels, with a margin. viewport: where the device lays clip space
    vSoftwareDevice::Rectangle GetTexels(const vDrawViewport& viewport, double margin) const;

    static constexpr double kInfinite = std::numeric_limits<double>::infinity();
    std::array<double, 3> m_Least = {kInfinite, kInfinite, kInfinite};
    std::array<double, 3> m_Greatest = {-kInfinite, -kInfinite, -kInfinite};
    double m_Rounding = 0;  // how far that of the mesh may have moved its depths
};
