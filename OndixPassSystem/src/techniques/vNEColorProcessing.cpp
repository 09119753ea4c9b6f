/*
 * Sets up the pass that turns scene colours into output colours, and afterwards grades the result.
 * The setup only fills in a pass that the caller owns and adds, turning the environment's settings
 * into shader options and textures. The correction adds its own passes through one grading
 * generator: the environment's grading first, then the lookup table of the screen's colour
 * profile.
 */
#include "techniques/vNEColorProcessing.h"

#include <Arbor/KelRenderingQualityManager.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "model/vNEPassSystemEffectSets.h"
#include "techniques/vNEColorGrading.h"

void vNEColorProcessing::_SetupColorProcessing(const KelRurInfiniteEnvironmentExtendedData& environment,
                                               const std::string& source, vNEPassRenderFullscreen& pass) {
    // By the environment's types
    static constexpr std::array s_ToneMappings = {"", "TONEMAPPING_REINHARD", "TONEMAPPING_FILMICALU",
                                                  "TONEMAPPING_PHOTOGRAPHIC"};
    // Types 2 and 3 share an option. The type is the index, and at() throws for one beyond the
    // table.
    static constexpr std::array s_Exposures = {"", "EXPOSURE_FIX", "EXPOSURE_AUTO", "EXPOSURE_AUTO"};

    const KelRurEffectsEnvExtendedData& effects = *environment.GetEffects();
    pass.m_MaterialName = "PostEffect_ColorProcessing";
    pass.m_InstanceTechnique = "PostProcess";
    vNEPassSystemEffectSets::FillToneMapperParameters(pass.m_Parameters, pass.m_DataSourceName, environment);
    pass.SetTexture("s_SourceTex", source);
    // Both must agree: the frame's algorithms decide whether bloom runs at all, the environment
    // whether it is wanted here.
    if (m_Algo.Bloom && effects.GetBloomType() == 1) {
        pass.SetShaderOption("BLOOM", 1);
        pass.SetTexture("s_BloomTex", m_Targets.m_BloomMap);
    }
    // Type 0 stands for no tone mapping. Its entry is empty and must not become an option.
    if (const uint32_t type = effects.GetToneMappingType(); type != 0) {
        pass.SetShaderOption(s_ToneMappings.at(type), 1);
    }
    if (const uint32_t type = effects.GetExposureType(); type != 0) {
        pass.SetShaderOption(s_Exposures.at(type), 1);
        // A fixed exposure needs no map, while the automatic types read the one in the frame's
        // targets.
        if (type != 1) {
            pass.SetTexture("s_ExposureTex", m_Targets.m_ExposureMap);
        }
    }
    if (effects.GetVignettingType() == 1) {
        pass.SetShaderOption("VIGNETTING_PHOTOGRAPHIC", 1);
    }
    if (environment.m_GammaCorrection != 0) {
        pass.SetShaderOption("GAMMACORRECTION", 1);
    }
}

void vNEColorProcessing::_CorrectColors(const KelSupport& support) {
    vNEColorGrading grading(m_Frame);
    grading._GenerateColorSMH(support.GetLetter()->GetResultInfEnv());

    const KelRenderingQualityManager* const manager = KelRenderingQualityManager::GetInstance();
    const KelICCProfile* const profile = manager ? manager->GetICCProfile(support) : nullptr;
    // This comes after the environment's grading, so that the profile corrects the picture that is
    // really going to the screen. Without a manager, a profile or a file name, nothing is added.
    if (profile && !profile->m_LookupTableFile.empty()) {
        KelRurColorGradingLUTData table;
        table.m_FileName = profile->m_LookupTableFile;
        table.m_Size = profile->m_Size;
        table.m_TilesPerRow = profile->m_TilesPerRow;
        table.m_FlipY = profile->m_FlipY;
        grading._GenerateColorLookupTable(table);
    }
}
