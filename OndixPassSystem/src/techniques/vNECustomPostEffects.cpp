/*
 * Takes the post effects of an environment through two steps that share the frame's lists. The
 * first loads the materials, binds the frame's maps to their samplers, records which maps are
 * required and stores finished descriptions by layout and placement. The second picks the list for
 * the current mirror level and stage and applies it in order. The first step has to run before the
 * algorithms are decided, because they depend on the required maps.
 */
#include "techniques/vNECustomPostEffects.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelFiles.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceManager.h>
#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

#include "generation/vNEPostEffects.h"
#include "generation/vNETargetCopies.h"

namespace {

// The environment comes from files, and each repetition is a pass.
constexpr uint32_t s_MaxRepeatCount = 256;

// Materials are known by the name of their file, without folder and extension.
std::string GetMaterialName(const KelString& path) {
    KelString folder;
    KelString file;
    KelSplitPath(path, folder, file);
    const std::string& name = file;
    // "Glow.v2.mat" becomes "Glow.v2", as only the last dot counts. Without a dot, rfind gives
    // npos and the whole name remains.
    return name.substr(0, name.rfind('.'));
}

// Null with a report when it can't be loaded.
ONK::vSmartPtr<vMaterial> LoadMaterial(vResourceManager& manager, const std::string& name) {
    // The cast also gives null when the manager answers with a resource that isn't a material, so
    // that case is reported too.
    ONK::vSmartPtr<vMaterial> material(dynamic_cast<vMaterial*>(manager.Get("Material", name.c_str())));
    if (!material) {
        ONK::LogDefault(4, "Pass System error : Apply Post Effect (%s)", name.c_str());
        ONK::LogDefault(4, "The material can't be load \n");
        CheckFailure__("Pass System error(Apply Post Effect): material can't be built");
    }
    return material;
}

// Has the effect read the frame's maps through the samplers that it has for them.
void BindInputs(const vMaterial& material, KelRurParameters& parameters, vNERequiredMaps& requiredMaps) {
    const auto bind = [&](const std::string& sampler, const char* input) {
        parameters.SetParamTexture(sampler, KelString(input), KelRurParameters::s_Constant);
    };
    // Samplers with other names keep whatever the effect's own parameters give them.
    for (const std::string& sampler : material.GetSamplerNames()) {
        if (sampler == "s_EyeMap" || sampler == "s_SourceTex") {
            bind(sampler, "EyeMap");
        } else if (sampler == "s_NormalMap") {
            bool isSet = false;
            uint32_t value = 0;
            parameters.GetParamShaderOption("NORMAL_MAP_HDR", isSet, value);
            bind(sampler, "NormalMap");
            requiredMaps.set(vNERequiredMap::NormalMap);
            // The HDR variant is required on top of the normal map, and only if the effect sets
            // the option to a value above 0.
            if (isSet && value > 0) {
                requiredMaps.set(vNERequiredMap::NormalMapHDR);
            }
        } else if (sampler == "s_ZMap") {
            bind(sampler, "ZMap");
            requiredMaps.set(vNERequiredMap::ZMap);
        } else if (sampler == "s_ShadowMap") {
            bind(sampler, "ShadowMap");
        }
    }
}

}  // namespace

void vNECustomPostEffects::_GenerateCustomPostEffects(KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    const KelRurInfiniteEnvironmentExtendedData* const data = environment ? environment->GetData() : nullptr;
    if (!data) {
        return;
    }
    // The list ends at the first null. Disabled effects still count, so the effect at index 1 is
    // "PostEffectCustom1" even when the one at index 0 is off.
    for (uint32_t i = 0; const KelRurEffectData* const effect = data->GetEffects()->CustomEffect(i); ++i) {
        if (effect->m_Enabled) {
            _AddEffect(*effect, "PostEffectCustom" + std::to_string(i));
        }
    }
}

void vNECustomPostEffects::_AddEffect(const KelRurEffectData& effect, const std::string& dataSourceName) {
    vResourceManager* const manager = vResourceManager::GetInstance();
    if (!manager) {
        return;
    }
    const std::array names = {GetMaterialName(effect.m_MaterialFile),
                              GetMaterialName(effect.m_SecondMaterialFile)};
    const ONK::vSmartPtr<vMaterial> material = LoadMaterial(*manager, names[0]);
    // An effect is added whole or not at all: a second material that is named but can't be loaded
    // drops the first one too.
    if (!material || (!names[1].empty() && !LoadMaterial(*manager, names[1]))) {
        return;
    }
    vNEPostEffectDesc desc;
    if (!effect.m_InstanceTechnique.empty()) {
        desc.m_InstanceTechnique = effect.m_InstanceTechnique;
    }
    desc.m_DataSourceName = dataSourceName;
    desc.m_Parameters = effect.m_Parameters;
    // Only the samplers of the first material are looked at. The second one runs with the same
    // parameters.
    BindInputs(*material, desc.m_Parameters, m_Frame.m_CustomEffectMaps);

    // The index of the layout is the first index of the frame's lists: 0 is read for the main
    // view, 1 for mirrors.
    for (size_t i = 0; i < effect.m_Layouts.size(); ++i) {
        desc.m_Scale = effect.m_Layouts[i].m_Scale;
        desc.m_SingleSample = effect.m_Layouts[i].m_SingleSample != 0;
        // A scale of 0 switches the effect off for this layout.
        if (desc.m_Scale == 0.0f) {
            continue;
        }
        std::vector<vNEPostEffectDesc>& effects = m_Frame.m_CustomEffects[i][effect.m_Placement == 1];
        // The materials alternate: A and B with a count of 2 give A, B, A, B. A count of 0 adds
        // nothing.
        for (uint32_t round = 0; round < std::min(effect.m_RepeatCount, s_MaxRepeatCount); ++round) {
            for (const std::string& name : names) {
                if (!name.empty()) {
                    desc.m_MaterialName = name;
                    effects.push_back(desc);
                }
            }
        }
    }
}

void vNECustomPostEffects::_ApplySceneCustomPostEffects(int32_t stage) {
    const auto& effects = m_Frame.m_CustomEffects[m_Algo.MirrorLevel != 0][stage == 1];
    if (!m_Algo.EnvironmentEffect || effects.empty()) {
        return;
    }
    // The effects of main rendering expect linear colours.
    vNETargetCopies copies(m_Frame);
    // The scopes are declared out here because they must stay open while the effects run, beyond
    // the block that fills them.
    vNEScope colorMode;
    vNEScope linearCopy;
    const bool isConverted = stage == 1 && m_Stacks._GetCurrentColorMode() == 1;
    if (isConverted) {
        const vNEPassSystemFBO& fbo = m_FrameBuffers.GetCurrentFBO();
        // Name and slice are read before the push, since afterwards the current frame buffer is
        // the new one.
        const std::string color = m_FrameBuffers._GetColorBufferName(0);
        const uint32_t slice = m_FrameBuffers._GetColorBufferSlice(0);
        colorMode = m_Stacks._PushColorMode(0);
        // The depth buffer and sample count are carried over, so the effects work against the same
        // depth as the scene.
        linearCopy =
            m_FrameBuffers._PushFBO("Auto", fbo.GetDepthStencilTarget(), fbo.GetSize().m_SampleCount);
        copies._BlitToCurrentFBO(color, slice);
    }
    for (const vNEPostEffectDesc& effect : effects) {
        vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
    }
    if (isConverted) {
        // The name has to be taken while the linear copy is still current. Once both scopes have
        // ended, the blit goes to the original buffer in its original colour mode.
        const std::string result = m_FrameBuffers._GetColorBufferName(0);
        colorMode.End();
        linearCopy.End();
        copies._BlitToCurrentFBO(result);
    }
}
