/*
 * Applies the colour grading of an environment to the current picture as a post effect. An
 * environment has its grading either as a lookup table or as a set of correction parameters, and
 * the table is tried first. The table path also serves callers that fill in the data themselves,
 * so it doesn't depend on an environment.
 */
#include "techniques/vNEColorGrading.h"

#include <Arbor/KelRurInfiniteEnvironment.h>

#include "generation/vNEPostEffects.h"
#include "model/vNEPassSystemEffectSets.h"
#include "techniques/vNELookupTables.h"

namespace {

enum EFiltering : uint32_t { eLinear, eNearest };

}  // namespace

void vNEColorGrading::_GenerateColorSMH(KelRurInfiniteEnvironment* environment) {
    if (!environment) {
        return;
    }
    KelRurColorGradingLUTData table;
    KelRurColorGradingSMHData correction;
    // A negative result means that the environment has no data of this kind. When it has neither
    // kind, no pass is added.
    if (environment->GetColorGradingData(table) >= 0) {
        _GenerateColorLookupTable(table);
    } else if (environment->GetColorGradingData(correction) >= 0) {
        vNEPostEffectDesc effect;
        effect.m_MaterialName = "PostEffect_Color_SMH";
        vNEPassSystemEffectSets::FillColorGradingParameters(effect.m_Parameters, effect.m_DataSourceName,
                                                            correction);
        effect.SetTexture("s_EyeMap", "EyeMap");
        vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
    }
}

void vNEColorGrading::_GenerateColorLookupTable(const KelRurColorGradingLUTData& data) {
    // An empty name means that there is no table to read, and the picture then stays as it is.
    const std::string table = vNELookupTables(m_Frame)._DeclareLookupTable(data);
    if (table.empty()) {
        return;
    }
    vNEPostEffectDesc effect;
    effect.m_MaterialName = "PostEffect_Color_LookupTable";
    effect.SetTexture("s_EyeMap", "EyeMapLinear");
    if (data.m_Filtering == eLinear) {
        // From the middle of the first texel to that of the last.
        const auto size = static_cast<float>(data.m_Size);
        effect.m_InstanceTechnique = "Linear";
        // For a table of 16 texels a side, the pair is 0.03125 and 0.9375. Their sum is 0.96875,
        // the middle of the last texel.
        effect.m_Parameters.SetParamVector2D("u_CorrectLinearInterpolation", {0.5f / size, (size - 1) / size},
                                             0);
    } else if (data.m_Filtering == eNearest) {
        effect.m_InstanceTechnique = "Nearest";
    }
    if (data.m_CorrectLinearInterpolation) {
        effect.m_Options.emplace_back("CORRECT_LINEAR_INTERPOLATION");
    }
    effect.SetTexture("s_LookupTable", table);
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
}
