/*
 * Culls one slot after another, with a separate kernel compiled for each combination of mode bits
 * so that tests switched off cost nothing in the loop. A kernel loads a slot into a vScalarTest,
 * runs the clipping planes if asked, then the cameras, and writes the slot as hidden or visible.
 * The test object outlives the slots because it gathers the rejection counts, so its camera mask
 * has to be reset for each slot.
 */
#include <array>
#include <utility>

#include "culling/vDirectCS.h"
#include "culling/vDirectCullOutput.h"

// One slot and what the tests say about it.
struct vDirectCS::vScalarTest {
    // The sphere lies wholly on the outer side of the plane. False for a NaN.
    bool IsOutside(const vDirectPlane& plane) const {
        // For the plane x - 10 and a centre at x = 7, a radius of 2 gives -1, which is outside. A
        // radius of 3 gives 0, which still touches the plane and is kept.
        return plane.x * m_X + plane.y * m_Y + plane.z * m_Z + plane.w + m_Radius < 0;
    }

    template <uint32_t Mode>
    void TestCameras(const vDirectCullContext& context);

    double m_X;
    double m_Y;
    double m_Z;
    double m_Radius;
    bool m_IsFixedSize;
    bool m_IsSpared;  // by the global clipping planes
    const ClipSlots* m_ClipSlots;

    // Bit i is set if camera i sees the slot.
    uint32_t m_Cameras = 0;
    // Zero for a camera that rejects the slot. Left over from an earlier slot if a clipping plane
    // hides this one, but then the mask is 0 and nobody reads them.
    float m_Depths[vDirectCullContext::kMaxCameras];

    // Of all slots so far
    uint32_t m_ScreenSizeRejections = 0;
    uint32_t m_FrustumRejections = 0;
    uint32_t m_ClippingRejections = 0;
};

template <uint32_t Mode>
[[gnu::always_inline]] inline void vDirectCS::vScalarTest::TestCameras(const vDirectCullContext& context) {
    for (uint32_t i = 0; i < context.cameraCount; ++i) {
        const ONK::vTFrustum<double>& frustum = context.frustum[i];
        const vDirectPlane& axis = frustum.m_Planes[0];
        const double distance = axis.x * m_X + axis.y * m_Y + axis.z * m_Z;
        const double depth = distance - context.eyeOffset[i];
        m_Depths[i] = 0;

        if constexpr ((Mode & vDirectCullMode::ScreenSize) != 0) {
            // In perspective the limit grows with the depth: a threshold of 0.01 at depth 500
            // rejects radii below 5. Behind the eye the depth is negative, so no size is rejected
            // there and the frustum has to decide. A fixed size has the same limit at any depth.
            const double limit = m_IsFixedSize                 ? context.fixedSizeThreshold
                                 : context.perspective[i] != 0 ? context.screenSizeThreshold[i] * depth
                                                               : context.screenSizeThreshold[i];
            if (m_Radius < limit) {
                ++m_ScreenSizeRejections;
                continue;
            }
        }
        if constexpr ((Mode & vDirectCullMode::Frustum) != 0) {
            // Reuses the distance for plane 0, without the eye offset. A slot that failed the size
            // test doesn't get here, so it counts as one rejection for this camera, not two.
            if (distance + axis.w + m_Radius < 0 || IsOutside(frustum.m_Planes[1]) ||
                IsOutside(frustum.m_Planes[2]) || IsOutside(frustum.m_Planes[3]) ||
                IsOutside(frustum.m_Planes[4]) || IsOutside(frustum.m_Planes[5])) {
                ++m_FrustumRejections;
                continue;
            }
        }
        m_Cameras |= 1u << i;
        m_Depths[i] = static_cast<float>(depth);
    }
}

// Clipping planes hide a node from all cameras at once.
template <uint32_t Mode>
[[gnu::always_inline]] inline void vDirectCS::_TestClippedScalar(const vDirectCullContext& context,
                                                                 vScalarTest& test) {
    for (const vDirectPlane& plane : *context.globalPlanes) {
        // A spared slot ignores the global planes but is still cut by its own below.
        if (!test.m_IsSpared && test.IsOutside(plane)) {
            ++test.m_ClippingRejections;
            return;
        }
    }
    for (const uint32_t planeSlot : *test.m_ClipSlots) {
        // The list ends at this mark, or at the array's end if it is full.
        if (planeSlot == vDirectCullContext::kNoClipSlot) {
            break;
        }
        if (test.IsOutside(context.slotPlanes->at(planeSlot))) {
            ++test.m_ClippingRejections;
            return;
        }
    }
    test.TestCameras<Mode>(context);
}

template <uint32_t Mode>
void vDirectCS::_CullKernelScalar(vDirectCullContext& context, uint32_t& visible, bool& isNewBuild) {
    const double* const x = context.x;
    const double* const y = context.y;
    const double* const z = context.z;
    const float* const radius = context.radius;
    const uint32_t cameraCount = context.cameraCount;
    const uint32_t slotCount = vDirectCullOutput::CountSlots(context);
    vDirectCullOutput output(context);
    vScalarTest test;

    for (uint32_t slot = 0; slot < slotCount; ++slot) {
        test.m_Radius = radius[slot];
        // Hidden without any test, so it isn't counted as a rejection either.
        if (test.m_Radius < 0) {
            output.WriteHidden(slot);
            continue;
        }
        test.m_X = x[slot];
        test.m_Y = y[slot];
        test.m_Z = z[slot];
        test.m_IsFixedSize = (context.flags[slot] & vDirectCullFlags::RadiusInMillimetres) != 0;
        test.m_Cameras = 0;
        if constexpr ((Mode & vDirectCullMode::Clipping) != 0) {
            test.m_ClipSlots = context.clipSlots + slot;
            test.m_IsSpared = context.sparesUncut && (context.flags[slot] & vDirectCullFlags::Uncut) != 0;
            _TestClippedScalar<Mode>(context, test);
        } else {
            test.TestCameras<Mode>(context);
        }
        if (test.m_Cameras == 0) {
            output.WriteHidden(slot);
            continue;
        }
        float* const depths = output.WriteVisible(slot, test.m_Cameras);
        // Writes a depth for every camera, so the index stays the camera's number even if some
        // don't see the slot.
        for (uint32_t i = 0; i < cameraCount; ++i) {
            depths[i] = test.m_Depths[i];
        }
    }

    output.Finish(context, visible, isNewBuild);
    if constexpr ((Mode & vDirectCullMode::Statistics) != 0) {
        context.screenSizeRejections += test.m_ScreenSizeRejections;
        context.frustumRejections += test.m_FrustumRejections;
        context.clippingRejections += test.m_ClippingRejections;
    }
}

vDirectCS::CullKernel vDirectCS::GetScalarKernel(uint32_t mode) {
    // The mode is the index, so the instances have to stand in the order of their bits. Four bits
    // make 16 kernels.
    static constexpr auto s_Kernels = []<uint32_t... Modes>(std::integer_sequence<uint32_t, Modes...>) {
        return std::array<CullKernel, sizeof...(Modes)>{&_CullKernelScalar<Modes>...};
    }
    (std::make_integer_sequence<uint32_t, 16>());
    return s_Kernels[mode];
}
