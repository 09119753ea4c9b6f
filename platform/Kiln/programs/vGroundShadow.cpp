/*
 * Finds how much of the light reaches a ground, for each colour channel. A white surface is lit
 * twice, with shadows and without, and the quotient leaves only what the shadows take away.
 * GetFindShadow decides which shadows count and how strongly.
 */
#include "Kiln/programs/vGroundShadow.h"

#include <Bedrock/KelWideLoop.h>

#include <algorithm>

namespace {

vLighting::FindShadow GetFindShadow(const vProgramInputs& inputs) {
    if (inputs.HasOption("ShadowMap")) {
        return inputs.m_FindShadow;
    }
    if (!inputs.HasOption("GROUND_SHADOW")) {
        return {};
    }
    // Each lamp has its share of the ground's shadow: none unless it shines as the sun does.
    using Float4 = vProgramMath::Float4;
    const std::array<Float4, 2> shares = {inputs.GetVariable<Float4>("GroundShadowIntensity"),
                                          inputs.GetVariable<Float4>("GroundShadowIntensity2")};
    const int32_t count =
        inputs.GetOption("NonPointGroundShadows") + std::max(inputs.GetOption("PointGroundShadows"), 0);
    const int32_t first = inputs.GetOption("GROUND_FIRST_SHADOW");
    // Holds the inputs by reference, so they must outlive the function.
    return [&inputs, shares, count, first](int32_t layer) {
        vLampShadow shadow = inputs.m_FindShadow(layer < -1 ? vLightRecords::GetGroundLayer(layer) : layer);
        if (!shadow.IsEmpty()) {
            const uint32_t lamp = shadow.GetLamp();
            // Lamp 5 takes the second value of the second four. A share of 0.25 with a count of 2
            // gives 0.5; 0.4 with 3 would be 1.2 and is held at 1.
            const float strength = std::min(shares[lamp / 4 % 2][lamp % 4] * static_cast<float>(count), 1.0f);
            shadow.SetStrength(static_cast<int32_t>(lamp) < first ? 0 : strength);  // the scene's alone
        }
        return shadow;
    };
}

}  // namespace

vGroundShadow::vGroundShadow(const vProgramInputs& inputs)
    : m_Lighting(inputs, GetFindShadow(inputs)), m_OpenLighting(m_Lighting) {
    // A copy with the same lamps, so that both differ in their shadows alone. m_Lighting must be
    // declared before it, as it is copied from there.
    m_OpenLighting.RemoveShadows();
}

void vGroundShadow::FindShares(const Each<float>* positions, uint32_t count,
                               const vProgramMath::Float3& normal, Shares& shares) const {
    Shares white;
    vLighting::Surfaces surfaces;
    surfaces.m_Count = count;
    surfaces.m_Positions = positions;
    surfaces.m_Ambient = white.data();
    surfaces.m_HasHighlights = false;
    surfaces.m_Specular = {};  // it still counts, 0 times, which a NaN would survive
    for (size_t c = 0; c < white.size(); ++c) {
        white[c].fill(1);
        surfaces.m_ToEye[c].fill(0);  // only highlights depend on it
        surfaces.m_Normals[c].fill(normal[c]);
    }
    Shares open = white;
    shares = white;
    const auto light = [](const vLighting* lighting, const vLighting::Surfaces* from, Each<float>* colors) {
        lighting->Light(*from, colors);
    };
    KelRunWideLoop(light, &m_OpenLighting, &surfaces, open.data());
    KelRunWideLoop(light, &m_Lighting, &surfaces, shares.data());
    for (size_t c = 0; c < shares.size(); ++c) {
        for (uint32_t i = 0; i < count; ++i) {
            // Light of 0.2 where 0.8 would come without shadows gives 0.25. Where none would come
            // anyway the share is 1, which also avoids dividing by 0.
            shares[c][i] = open[c][i] > 0 ? shares[c][i] / open[c][i] : 1;
        }
    }
}
