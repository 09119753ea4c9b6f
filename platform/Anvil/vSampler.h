#pragma once
#include <OndixKernel/handletd.h>

#include <array>
#include <cstdint>

// How textures are sampled.

struct vFilter {
    enum Type : uint32_t {
        Nearest = 0,
        Linear = 1,
        None = 2,  // no mipmaps
    };
};

struct vWrapMode {
    enum Type : uint32_t {
        Repeat = 0,
        ClampToEdge = 1,
        ClampToBorder = 2,
        Mirror = 3,
        MirrorOnce = 4,
    };
};

// Named by handletd<vSampler>; vGraphicsCore keeps the descriptions.
struct vSampler {
    // Sixteen 32-bit words, which some callers also fill by position.
    struct Desc {
        std::array<float, 4> BorderColor = {};
        vWrapMode::Type WrapU = vWrapMode::ClampToEdge;
        vWrapMode::Type WrapV = vWrapMode::ClampToEdge;
        vWrapMode::Type WrapW = vWrapMode::ClampToEdge;
        vFilter::Type MagFilter = vFilter::Linear;
        vFilter::Type MinFilter = vFilter::Linear;
        vFilter::Type MipFilter = vFilter::Linear;
        float LODBias = 0.0f;
        float MinLOD = -1000.0f;
        float MaxLOD = 1000.0f;
        int32_t MaxAnisotropy = 1;
        std::array<uint32_t, 2> Reserved = {};

        bool operator==(const Desc&) const = default;
    };
    static_assert(sizeof(Desc) == 64);

    // One that mixes nothing.
    static Desc GetNearest() {
        Desc desc;
        desc.MagFilter = desc.MinFilter = desc.MipFilter = vFilter::Nearest;
        return desc;
    }
};
