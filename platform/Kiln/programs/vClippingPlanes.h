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
    }

    std::span<const vProgramMath::Float4> Get() const { return m_Planes; }
    uint32_t GetCount() const { return static_cast<uint32_t>(m_Planes.size()); }

    void Clip(const vProgramMath::Float4& inView, vDrawProgram::VertexOutput& output) const {
        std::transform(m_Planes.begin(), m_Planes.end(), output.m_ClipDistances.begin(),
                       [&](const auto& plane) {
                           return plane[0] * inView[0] + plane[1] * inView[1] + plane[2] * inView[2] +
                                  plane[3] * inView[3];
                       });
    }

private:
    std::vector<vProgramMath::Float4> m_Planes;
};
