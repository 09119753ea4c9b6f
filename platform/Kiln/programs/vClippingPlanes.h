#pragma once
#include <Kiln/programs/vMaterialProgram.h>

#include <algorithm>

// The planes that cut a draw, in the camera's space. What lies behind one of them is cut off.
class vClippingPlanes {
public:
    explicit vClippingPlanes(const vProgramInputs& inputs) {
        if (inputs.HasOption(vShaderOptions::eClippingPlanes)) {
            const int32_t count = std::max(inputs.GetOption(vShaderOptions::eClippingPlaneCount), 0);
            m_Planes = inputs.GetRecords<vProgramMath::Float4>(
                "ClippingPlanes", std::min(static_cast<uint32_t>(count), vDrawProgram::kMaxClipDistances));
        }
        // What lies below a ground isn't mirrored in it.
        if (inputs.HasOption("GroundClipping") && m_Planes.size() < vDrawProgram::kMaxClipDistances) {
            m_Planes.push_back(inputs.GetVariable<vProgramMath::Float4>("GroundClippingPlane"));
        }
    }

    std::span<const vProgramMath::Float4> Get() const { return m_Planes; }
    uint32_t GetCount() const { return static_cast<uint32_t>(m_Planes.size()); }
    // Of those that may cut the draw, and any before them.
    uint32_t GetCount(const vDrawValues& draw) const {
        uint32_t count = GetCount();
        while (count > 0 && draw.m_PlaneShifts[count - 1] == kFarBack) {
            --count;
        }
        return count;
    }

    using Shifts = std::array<float, vDrawProgram::kMaxClipDistances>;
    // The shift of a plane that doesn't cut the draw.
    static constexpr float kFarBack = 1e30f;

    // All that must agree on what is cut off calls this.
    static void Clip(std::span<const vProgramMath::Float4> planes, const Shifts& shifts,
                     const vProgramMath::Float4& inView, vDrawProgram::VertexOutput& output) {
        std::transform(planes.begin(), planes.end(), shifts.begin(), output.m_ClipDistances.begin(),
                       [&](const auto& plane, float shift) {
                           return plane[0] * inView[0] + plane[1] * inView[1] + plane[2] * inView[2] +
                                  plane[3] * inView[3] + shift;
                       });
    }

private:
    std::vector<vProgramMath::Float4> m_Planes;
};
