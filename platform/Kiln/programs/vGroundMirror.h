#pragma once
#include <Anvil/vGraphicsCore.h>
#include <Kiln/programs/vMaterialProgram.h>

// The scene as a ground mirrors it: a picture of the whole screen, whose colours are multiplied by their
// alpha. That is 0 where nothing is mirrored.
class vGroundMirror {
public:
    explicit vGroundMirror(const vProgramInputs& inputs) : m_Strength(inputs.GetFloat("u_MirrorCoef")) {
        const auto* const target = vGraphicsCore::GetTextureDesc(inputs.m_Targets.front());
        if (m_Strength > 0 && target != nullptr && inputs.HasOption("GROUND_MIRRORING")) {
            m_Map = inputs.GetTexture("mirrorMapTex", "mirrorMapTex");
            m_Layer = inputs.GetView();
            m_TexelSize = {1 / static_cast<float>(target->m_Width), 1 / static_cast<float>(target->m_Height)};
        }
    }

    // Lays it over the ground's colour in a texel. share: how much of the ground is seen at all
    void Cover(int32_t x, int32_t y, float share, vProgramMath::Float4& ground) const {
        if (!m_Map.HasTexture()) {
            return;
        }
        const float u = (static_cast<float>(x) + 0.5f) * m_TexelSize[0];
        const float v = (static_cast<float>(y) + 0.5f) * m_TexelSize[1];
        const vProgramMath::Float4 mirrored = m_Map.Sample({u, v, 0, m_Layer});
        const float alpha = mirrored[3] * m_Strength * share;
        const float sum = alpha + ground[3] * (1 - alpha);
        for (size_t c = 0; c < 3 && alpha > 0; ++c) {
            ground[c] = (mirrored[c] * m_Strength * share + ground[c] * (sum - alpha)) / sum;
        }
        ground[3] = sum;
    }

private:
    float m_Strength;
    vTextureSampler m_Map;
    uint32_t m_Layer = 0;
    std::array<float, 2> m_TexelSize = {};  // as a part of the screen
};
