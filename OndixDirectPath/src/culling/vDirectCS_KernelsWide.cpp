#include <immintrin.h>

#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "culling/vDirectCS.h"
#include "culling/vDirectCullOutput.h"

// Four slots at a time, by intrinsics: each slot takes its own way through the tests, so that the compiler
// leaves the plain loop as it is, and that takes about three times as long (6.3 against 2.1 ms for a million
// slots with a tenth in view, benchmarks/direct_culling).

// Only what carries this is compiled for AVX. A whole file of it could leave copies of inline functions that
// the rest of the program then shares.
#define ONDIX_AVX [[gnu::target("avx")]]
#define ONDIX_AVX_INLINE [[gnu::target("avx"), gnu::always_inline]]

// Four slots and what the tests say about them.
struct vDirectCS::vWideTest {
    __m256d m_X;
    __m256d m_Y;
    __m256d m_Z;
    __m256d m_Radius;
    __m256d m_Candidates;  // all bits of those that have a size
    uint32_t m_Flags;      // of the four slots, a byte each

    __m128i m_Cameras;  // by slot
    __m128 m_Depths[vDirectCullContext::kMaxCameras];

    // Of all slots so far
    uint32_t m_ScreenSizeRejections = 0;
    uint32_t m_FrustumRejections = 0;
};

namespace {

ONDIX_AVX_INLINE inline uint32_t CountLanes(__m256d mask) {
    return static_cast<uint32_t>(std::popcount(static_cast<uint32_t>(_mm256_movemask_pd(mask))));
}

ONDIX_AVX_INLINE inline __m256d DotNormal(const vDirectPlane& plane, __m256d x, __m256d y, __m256d z) {
    return _mm256_add_pd(_mm256_add_pd(_mm256_mul_pd(_mm256_broadcast_sd(&plane.x), x),
                                       _mm256_mul_pd(_mm256_broadcast_sd(&plane.y), y)),
                         _mm256_mul_pd(_mm256_broadcast_sd(&plane.z), z));
}

// The candidates whose sphere isn't wholly on the outer side of the plane. A NaN is outside.
ONDIX_AVX_INLINE inline __m256d KeepInside(__m256d candidates, __m256d distance, const vDirectPlane& plane,
                                           __m256d radius) {
    const __m256d value = _mm256_add_pd(_mm256_add_pd(distance, _mm256_broadcast_sd(&plane.w)), radius);
    return _mm256_and_pd(candidates, _mm256_cmp_pd(value, _mm256_setzero_pd(), _CMP_GE_OQ));
}

// From four masks of 64 bits to four of 32.
ONDIX_AVX_INLINE inline __m128 NarrowMask(__m256d mask) {
    const __m256 halves = _mm256_castpd_ps(mask);
    return _mm_shuffle_ps(_mm256_castps256_ps128(halves), _mm256_extractf128_ps(halves, 1),
                          _MM_SHUFFLE(2, 0, 2, 0));
}

// All bits of the slots whose radius is in millimetres. flags: a byte for each slot.
ONDIX_AVX_INLINE inline __m256d GetFixedSizeMask(uint32_t flags) {
    const __m128i bytes = _mm_cvtsi32_si128(static_cast<int>(flags));
    const __m128i bits =
        _mm_and_si128(_mm_cvtepu8_epi32(bytes), _mm_set1_epi32(vDirectCullFlags::RadiusInMillimetres));
    const __m128i mask = _mm_cmpgt_epi32(bits, _mm_setzero_si128());
    return _mm256_insertf128_pd(_mm256_castpd128_pd256(_mm_castsi128_pd(_mm_unpacklo_epi32(mask, mask))),
                                _mm_castsi128_pd(_mm_unpackhi_epi32(mask, mask)), 1);
}

// All bits of the first slots.
ONDIX_AVX_INLINE inline __m256d GetFirstLanes(uint32_t count) {
    return _mm256_cmp_pd(_mm256_set_pd(3, 2, 1, 0), _mm256_set1_pd(count), _CMP_LT_OQ);
}

}  // namespace

template <uint32_t Mode>
ONDIX_AVX_INLINE inline void vDirectCS::_TestGroupWide(const vDirectCullContext& context, vWideTest& test) {
    constexpr bool hasScreenSize = (Mode & vDirectCullMode::ScreenSize) != 0;
    constexpr bool hasFrustum = (Mode & vDirectCullMode::Frustum) != 0;
    constexpr bool hasStatistics = (Mode & vDirectCullMode::Statistics) != 0;
    constexpr uint32_t fixedSizeFlags = vDirectCullFlags::RadiusInMillimetres * 0x01010101u;

    for (uint32_t i = 0; i < context.cameraCount; ++i) {
        const ONK::vTFrustum<double>& frustum = context.frustum[i];
        const __m256d distance = DotNormal(frustum.m_Planes[0], test.m_X, test.m_Y, test.m_Z);
        const __m256d depth = _mm256_sub_pd(distance, _mm256_broadcast_sd(&context.eyeOffset[i]));
        __m256d candidates = test.m_Candidates;
        test.m_Depths[i] = _mm_setzero_ps();

        // Without the size test its limit isn't above 0, and only sizes in millimetres can fail it.
        if constexpr (hasScreenSize || hasFrustum) {
            __m256d limit = _mm256_broadcast_sd(&context.screenSizeThreshold[i]);
            if (hasScreenSize && context.perspective[i] != 0) {
                limit = _mm256_mul_pd(limit, depth);
            }
            if ((test.m_Flags & fixedSizeFlags) != 0) {
                limit = _mm256_blendv_pd(limit, _mm256_set1_pd(context.fixedSizeThreshold),
                                         GetFixedSizeMask(test.m_Flags));
            }
            candidates = _mm256_and_pd(candidates, _mm256_cmp_pd(test.m_Radius, limit, _CMP_GT_OQ));
            if constexpr (hasStatistics) {
                (hasScreenSize ? test.m_ScreenSizeRejections : test.m_FrustumRejections) +=
                    CountLanes(test.m_Candidates) - CountLanes(candidates);
            }
            if (_mm256_movemask_pd(candidates) == 0) {
                continue;
            }
        }
        if constexpr (hasFrustum) {
            const uint32_t candidateCount = hasStatistics ? CountLanes(candidates) : 0;
            candidates = KeepInside(candidates, distance, frustum.m_Planes[0], test.m_Radius);
            for (int p = 1; p < 6 && _mm256_movemask_pd(candidates) != 0; ++p) {
                const vDirectPlane& plane = frustum.m_Planes[p];
                candidates = KeepInside(candidates, DotNormal(plane, test.m_X, test.m_Y, test.m_Z), plane,
                                        test.m_Radius);
            }
            if constexpr (hasStatistics) {
                test.m_FrustumRejections += candidateCount - CountLanes(candidates);
            }
            if (_mm256_movemask_pd(candidates) == 0) {
                continue;
            }
        }
        const __m128 seen = NarrowMask(candidates);
        test.m_Depths[i] = _mm_and_ps(_mm256_cvtpd_ps(depth), seen);
        test.m_Cameras = _mm_or_si128(
            test.m_Cameras, _mm_and_si128(_mm_castps_si128(seen), _mm_set1_epi32(static_cast<int>(1u << i))));
    }
}

template <uint32_t Mode>
ONDIX_AVX void vDirectCS::_CullKernelWide(vDirectCullContext& context, uint32_t& visible, bool& isNewBuild) {
    const double* const x = context.x;
    const double* const y = context.y;
    const double* const z = context.z;
    const float* const radius = context.radius;
    const uint8_t* const flags = context.flags;
    const uint32_t cameraCount = context.cameraCount;
    const uint32_t slotCount = vDirectCullOutput::CountSlots(context);
    vDirectCullOutput output(context);
    vWideTest test;

    for (uint32_t first = 0; first < slotCount; first += 4) {
        const uint32_t groupSize = slotCount - first < 4 ? slotCount - first : 4;
        test.m_Radius = _mm256_cvtps_pd(_mm_loadu_ps(radius + first));
        test.m_Candidates = _mm256_cmp_pd(test.m_Radius, _mm256_setzero_pd(), _CMP_GT_OQ);
        if (groupSize != 4) {
            test.m_Candidates = _mm256_and_pd(test.m_Candidates, GetFirstLanes(groupSize));
        }
        test.m_Cameras = _mm_setzero_si128();
        if (_mm256_movemask_pd(test.m_Candidates) != 0) {
            test.m_X = _mm256_loadu_pd(x + first);
            test.m_Y = _mm256_loadu_pd(y + first);
            test.m_Z = _mm256_loadu_pd(z + first);
            std::memcpy(&test.m_Flags, flags + first, sizeof(test.m_Flags));
            _TestGroupWide<Mode>(context, test);
        }

        // The usual case
        if (groupSize == 4 && _mm_testz_si128(test.m_Cameras, test.m_Cameras) != 0) {
            output.WriteHidden(first);
            output.WriteHidden(first + 1);
            output.WriteHidden(first + 2);
            output.WriteHidden(first + 3);
            continue;
        }
        alignas(16) uint32_t cameras[4];
        _mm_store_si128(reinterpret_cast<__m128i*>(cameras), test.m_Cameras);
        for (uint32_t lane = 0; lane < groupSize; ++lane) {
            if (cameras[lane] == 0) {
                output.WriteHidden(first + lane);
                continue;
            }
            float* const depths = output.WriteVisible(first + lane, cameras[lane]);
            for (uint32_t i = 0; i < cameraCount; ++i) {
                depths[i] = test.m_Depths[i][lane];
            }
        }
    }

    output.Finish(context, visible, isNewBuild);
    if constexpr ((Mode & vDirectCullMode::Statistics) != 0) {
        context.screenSizeRejections += test.m_ScreenSizeRejections;
        context.frustumRejections += test.m_FrustumRejections;
    }
}

vDirectCS::CullKernel vDirectCS::GetWideKernel(uint32_t mode) {
    static constexpr auto s_Kernels = []<uint32_t... Modes>(std::integer_sequence<uint32_t, Modes...>) {
        return std::array<CullKernel, sizeof...(Modes)>{&_CullKernelWide<Modes>...};
    }
    (std::make_integer_sequence<uint32_t, 8>());
    return s_Kernels[mode];
}
