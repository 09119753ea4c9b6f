// What the updater writes into the data sources of the render data from frame to frame.

#include "model/vNEEngineTextures.h"
#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemUpdater.h"

#include <Arbor/CustomPassManager.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurSupportRayTracer.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurCustomizeQuality.h>
#include <Arbor/l_KelSupport.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>

namespace {

using vChanges = vNEPassSystemEnvironmentChanges;

// What one frame may filter when it has to filter everything.
constexpr uint32_t s_MaxDiffuseSamples = 4096;
constexpr uint32_t s_MaxSpecularSamples = 128;

// Sets the bit to keep the passes of a filter from running and clears it to let them run, so each
// caller says "skip", not "run".
void Skip(vNEPassSystemUpdater::vSkippedPasses& passes, vNEPassFilter::EType filter, bool skip) {
    passes.set(vNEPassFilter::GetFilter(filter), skip);
}

// Fills a fresh set by one of the Fill functions and writes it.
template <class TFill, class... TArguments>
void Push(vNEPassSystemDataSources& store, TFill fill, const TArguments&... arguments) {
    // The Fill function supplies both the values and the name of the set they belong to. The two
    // must come from the same call, because _UpdateMaterial finds each entry of the store by a
    // hash of set name and key name.
    KelRurParameters parameters;
    std::string name;
    fill(parameters, name, arguments...);
    vNEPassSystemUpdater::_UpdateMaterial(store, name, parameters);
}

// Writes the parameters of the post-process passes at every location. Null entries and passes of
// other kinds are passed over, but they still count towards the index.
void PushCustomPasses(vNEPassSystemDataSources& store, const CustomPassManager& manager) {
    for (uint32_t location = 0; location < CustomPassDesc::s_LocationCount; ++location) {
        const std::vector<CustomPassDesc*>& passes = manager.GetPassesAtLocation(location);
        for (size_t i = 0; i < passes.size(); ++i) {
            if (passes[i] && passes[i]->GetKind() == CustomPassDesc::ePostProcess) {
                const auto& pass = static_cast<const CustomPassPostProcessDesc&>(*passes[i]);
                // The name is built from the location and the position in that location's list.
                // The third entry at location 1 is "CustomPassSystem_1_2", even when the two
                // entries before it are null or of another kind. Counting only the post-process
                // passes would address other sets.
                vNEPassSystemUpdater::_UpdateMaterial(
                    store, "CustomPassSystem_" + std::to_string(location) + "_" + std::to_string(i),
                    pass.GetPostFXParameters());
            }
        }
    }
}

}  // namespace

// Visits every parameter and picks the store's setter by the value's type at compile time.
// Constants are left out, so a change to one does not reach the store this way.
void vNEPassSystemUpdater::_UpdateMaterial(vNEPassSystemDataSources& store, const std::string& set,
                                           const KelRurParameters& parameters) {
    // Being static, the name is registered on the first call only; later calls just reuse the id.
    static const ONK::Profiler::vNameId s_Name =
        ONK::Profiler::RegisterName("vNEPassSystemUpdater::_UpdateMaterial");
    const ONK::Profiler::vProfiler2 profiler(s_Name);

    parameters.Visit([&]<class T>(const KelRurParameters::Key& key, const T& value) {
        // Points keep the value that they had when the text was made.
        if (key.m_Attribute == KelRurParameters::s_Constant || key.m_Type == KelRurParameters::ePosition ||
            key.m_Type == KelRurParameters::ePosition2D) {
            return;
        }
        // Set and key are hashed together, so equal key names in different sets, such as those of
        // the two techniques, have separate entries.
        const uint32_t hash = vNEPassSystemDataSources::Hash(set, key.m_Name.c_str());
        if constexpr (std::is_same_v<T, float>) {
            store.SetFloat(hash, value);
        } else if constexpr (std::is_same_v<T, std::array<float, 2>>) {
            store.SetFloat2(hash, value.data());
        } else if constexpr (std::is_same_v<T, std::array<float, 3>>) {
            store.SetFloat3(hash, value.data());
        } else if constexpr (std::is_same_v<T, std::array<float, 4>>) {
            store.SetFloat4(hash, value.data());
        } else if constexpr (std::is_same_v<T, int32_t>) {
            store.SetInt(hash, value);
        } else if constexpr (std::is_same_v<T, bool>) {
            store.SetBool(hash, value);
        } else if constexpr (std::is_same_v<T, Kel4x4Matrix>) {
            // The store takes a matrix as 16 floats, so it is converted into a local array first.
            float matrix[16];
            value.GetMatrixInFloat(matrix);
            store.SetMatrix(hash, matrix);
        } else if constexpr (!std::is_same_v<T, KelRurParameters::ShaderOption>) {
            vNEEngineTextures* const textures = vNEEngineTextures::GetInstance();
            if (!textures) {
                return;
            }
            ONK::vSmartPtr<vTextureResource> texture;
            if constexpr (std::is_same_v<T, KelString>) {
                texture = textures->CreateTexture(value.c_str());
            } else if (value) {
                texture = textures->GetResource(value);
            }
            // Without a texture nothing is written, so an entry that the store already has under
            // this hash stays as it is.
            if (texture) {
                store.SetTexture(hash, texture);
            }
        }
    });
}

// Acts on m_State, and m_Changes then selects the groups to push. When the state is UpToDate it
// returns at once. When a generation was due, or the viewpoint is not the main 3D one, it pushes
// nothing but still goes on to SetGenerated.
void vNEPassSystemUpdater::UpdateParameters(vNEPassSystemDataSources& store, const KelSupport& support,
                                            bool isMain3D) {
    static const ONK::Profiler::vNameId s_Name =
        ONK::Profiler::RegisterName("vNEPassSystemUpdater::UpdateParameters");
    const ONK::Profiler::vProfiler2 profiler(s_Name);

    if (m_State == EState::UpToDate) {
        return;
    }
    if (m_State == EState::UpdateParameters && isMain3D) {
        const l_KelSupport& letter = *support.GetLetter();
        if (m_Changes & vChanges::eCustomPasses) {
            if (const auto manager = letter.GetCustomPassManager()) {
                PushCustomPasses(store, *manager);
            }
        }
        // The support may have no resulting environment, or one without data. Custom passes and
        // view modes do not depend on it and are therefore handled outside this check.
        const KelRurInfiniteEnvironment* const environment = letter.GetResultInfEnv();
        if (environment && environment->GetData()) {
            _PushOcclusionAndReflections(store, support, *environment->GetData());
            _PushEffects(store, *environment->GetData());
        }
        if (m_Changes & vChanges::eViewModes) {
            Push(store, FillViewModesParameters, letter.GetAppearance());
        }
    }
    SetGenerated();
}

// Writes the occlusion and reflection sets once for the static and once for the dynamic technique,
// since each has its own quality settings and its own sets in the store.
void vNEPassSystemUpdater::_PushOcclusionAndReflections(
    vNEPassSystemDataSources& store, const KelSupport& support,
    const KelRurInfiniteEnvironmentExtendedData& environment) const {
    const KelRurGlobalLightingEnvExtendedData& lighting = *environment.GetGlobalLighting();
    for (const uint32_t technique : {eStatic, eDynamic}) {
        const RurQualityData& quality = support.GetLetter()->GetCurrentQuality(technique == eStatic);
        if ((m_Changes & vChanges::eSSAO) && lighting.GetSSAOData()) {
            // A copy, because the quality is applied to it: neither the environment's own settings
            // nor the pass of the loop for the other technique may see the result.
            KelRurSSAOData data = *lighting.GetSSAOData();
            RurCustomizeAO::ApplyQualityOnData(data, quality);
            // Comes after the quality has been applied, so that the mode the passes were built for
            // has the last word. The index is 0 for static and 1 for dynamic, which relies on
            // eDynamic directly following eStatic. With s_NoMode the mode from the settings stays.
            if (m_SSAOModes[technique - eStatic] != s_NoMode) {
                data.m_Mode = m_SSAOModes[technique - eStatic];
            }
            for (const uint32_t kind : {0u, 1u, 2u}) {
                Push(store, FillSSAOParameters, kind, data, technique);
            }
        }
        if ((m_Changes & vChanges::eVoxelAO) && lighting.GetVoxelAOData()) {
            for (const uint32_t kind : {0u, 1u, 2u}) {
                Push(store, FillVoxelAOParameters, kind, *lighting.GetVoxelAOData(), technique);
            }
        }
        if ((m_Changes & vChanges::eHQAO) && lighting.GetHQAOData()) {
            Push(store, FillHQAOParameters, *lighting.GetHQAOData(), technique);
        }
        // The two flags are true only at level 2 of the ground and of the object reflections. They
        // can differ between the techniques, so here too a copy is changed.
        if ((m_Changes & vChanges::eSSR) && lighting.GetSSRData()) {
            KelRurSSRData data = *lighting.GetSSRData();
            RurCustomizeReflections::DegradeScreenSpaceReflections(
                data, RurCustomizeReflections::Quality::eHalfScale, quality.m_GroundReflectionLevel == 2,
                quality.m_ObjectReflectionLevel == 2);
            Push(store, FillSSRParameters, data, technique);
        }
    }
}

void vNEPassSystemUpdater::_PushEffects(vNEPassSystemDataSources& store,
                                        const KelRurInfiniteEnvironmentExtendedData& environment) const {
    const KelRurEffectsEnvExtendedData& effects = *environment.GetEffects();
    if (m_Changes & vChanges::eCustomEffects) {
        // The loop ends at the first index without an effect, so the effects must be numbered
        // without gaps. Two effects give the sets "PostEffectCustom0" and "PostEffectCustom1".
        for (uint32_t i = 0; const KelRurEffectData* const effect = effects.CustomEffect(i); ++i) {
            _UpdateMaterial(store, "PostEffectCustom" + std::to_string(i), effect->m_Parameters);
        }
    }
    if ((m_Changes & vChanges::eBloom) && effects.GetBloomBasicData()) {
        Push(store, FillBloomPreProcessParameters, *effects.GetBloomBasicData());
    }
    // Only one kind of depth of field is written: the bokeh data win, and the custom shader's data
    // count only when there are none.
    if (m_Changes & vChanges::eDepthOfField) {
        if (const auto* const bokeh = effects.GetDOFBokehData()) {
            Push(store, FillDOFBokehParameters, *bokeh);
        } else if (const auto* const shader = effects.GetDOFShaderData()) {
            Push(store, FillDOFCustomParameters, *shader);
        }
    }
    // The basic automatic exposure takes precedence over the histogram one. The histogram fills
    // two sets, 0 and 1, from the same data. With neither present, nothing is written.
    if (m_Changes & vChanges::eExposure) {
        if (const auto* const basic = effects.GetExposureAutomaticBasicData()) {
            Push(store, FillLuminanceParameters, *basic);
        } else if (const auto* const histogram = effects.GetExposureAutomaticHistoData()) {
            Push(store, FillLuminanceHistogramParameters, 0u, *histogram);
            Push(store, FillLuminanceHistogramParameters, 1u, *histogram);
        }
    }
    if (m_Changes & vChanges::eToneMapper) {
        Push(store, FillToneMapperParameters, environment);
    }
    if ((m_Changes & vChanges::eColorGrading) && effects.GetColorGradingSMHData()) {
        Push(store, FillColorGradingParameters, *effects.GetColorGradingSMHData());
    }
    if ((m_Changes & vChanges::eSkyScattering) && environment.GetMediaSkyScatteringData()) {
        Push(store, FillMediaSkyScatteringParameters, *environment.GetMediaSkyScatteringData());
    }
}

// Asks the ray tracer which ids of this viewpoint have news, writes a picture or a ratio for each,
// and then reports the id as refreshed. The early return comes before the question, so an inactive
// tracer or a viewpoint other than the main 3D one takes nothing from it.
void vNEPassSystemUpdater::UpdateRayTracing(vNEPassSystemDataSources& store, const KelSupport& support,
                                            KelViewpoint* viewpoint, bool isMain3D) {
    static const ONK::Profiler::vNameId s_Name = ONK::Profiler::RegisterName("PassSystem::UpdateRayTracing");
    const ONK::Profiler::vProfiler2 profiler(s_Name);

    KelRurSupportRayTracer* const rayTracer = support.GetLetter()->GiveSupportRayTracer();
    if (!rayTracer || !rayTracer->IsActivated() || !isMain3D) {
        return;
    }
    int stereoMode = 0;
    float stereoValue = 0.0f;
    support.GetStereoMode(&stereoMode, &stereoValue);
    // An id that stays negative means that there is nothing to refresh for that eye.
    int ids[2] = {-1, -1};
    int modes[2] = {0, 0};
    rayTracer->GiveViewpointIDToRefresh(viewpoint, ids, modes);
    for (uint32_t eye = 0; eye < 2; ++eye) {
        const int id = ids[eye];
        if (id < 0) {
            continue;
        }
        std::string name;
        // Without stereo the name is made for index 0. In stereo the first eye has index 1 and the
        // second index 2, so their pictures go to separate sets.
        FillRayTracerName(name, stereoMode != 0 ? eye + 1 : 0);
        if (modes[eye] == KelRurSupportRayTracer::ePushTexture) {
            if (const IRurTexturePtr texture = rayTracer->GetResultTexturePtr(id)) {
                const bool isWeighted = rayTracer->GetProperties().m_WeightedResults != 0;
                KelRurParameters parameters;
                // Weighted results come with a ratio computed for this id; otherwise the picture
                // counts in full, with 1.
                parameters.SetParamValue("u_Ratio",
                                         isWeighted ? rayTracer->GetWeightedComputingRatio(id) : 1.0f, 0);
                parameters.SetParamTexture("s_SourceTex", texture, 0);
                _UpdateMaterial(store, name, parameters);
            }
        } else if (modes[eye] == KelRurSupportRayTracer::ePushRatioZero) {
            // Only the ratio changes here; the texture entry of the set is left alone. The hash is
            // formed as in _UpdateMaterial, so this reaches the same entry as the "u_Ratio"
            // written with a picture.
            store.SetFloat(vNEPassSystemDataSources::Hash(name, "u_Ratio"), 0.0f);
        }
        rayTracer->SetViewpointRefreshed(id);
    }
}

// Reads the flag and clears it in one go. After a change the first call lets the reset passes run
// and returns true; the next call skips them and returns false. The value read is saved so that
// RestoreSaved can bring it back.
bool vNEPassSystemUpdater::UpdateAmbianceFlag(vSkippedPasses& skippedPasses) {
    const bool changed = m_AmbianceChanged;
    Skip(skippedPasses, vNEPassSwitches::eHistoryReset, !changed);
    m_SavedAmbianceChanged = changed;
    m_AmbianceChanged = false;
    return changed;
}

// Works as a counter of steps that persists between frames. Step 0 also runs the source passes and
// fixes the number of steps; each step then filters its share of the diffuse and specular
// lighting.
void vNEPassSystemUpdater::UpdateProceduralIBL(vNEPassSystemDataSources& store, vSkippedPasses& skippedPasses,
                                               uint32_t frameIndex, const KelSupport& support,
                                               bool deferred) {
    // A further call with the same frame index changes neither the step nor the skip bits, so all
    // draws of one frame agree.
    if (frameIndex == m_ProceduralIBLFrame) {
        return;
    }
    m_SavedProceduralIBLFrame = m_ProceduralIBLFrame;
    m_ProceduralIBLFrame = frameIndex;

    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    KelRurProceduralIBLData data;
    if (!environment || FAILED(environment->GetSkyLightingData(data))) {
        return;
    }
    const uint32_t step = m_ProceduralIBLStep;
    m_SavedProceduralIBLStep = step;
    // All three groups are skipped by default, and the code below lets in those that this step
    // needs. Once the filtering is complete they therefore stay skipped.
    Skip(skippedPasses, vNEPassSwitches::eSkySource, true);
    Skip(skippedPasses, vNEPassSwitches::eSkyDiffuse, true);
    Skip(skippedPasses, vNEPassSwitches::eSkySpecular, true);

    if (step == 0) {
        Skip(skippedPasses, vNEPassSwitches::eSkySource, false);
        constexpr uint32_t background = 2;  // whose picture the passes capture themselves
        if (data.m_SourceKind != background) {
            Push(store, FillIBLProceduralParameters, 0u, data, 0u, 0u, 1u);
        }
        // The counts are kept in members because later steps must divide the work in the same way.
        // They are set at step 0 only, so a different value of deferred during the later steps
        // does not alter them.
        if (deferred) {
            m_DiffuseStepCount = data.ComputeDiffuseDeferredNumStep();
            m_SpecularStepCount = data.ComputeSpecularDeferredNumStep();
        } else {
            // Everything is filtered in a single frame here, so the samples are capped: 10000
            // diffuse samples become 4096, while 1000 stay 1000. Only the local data change.
            data.m_DiffuseSampleCount = std::min(data.m_DiffuseSampleCount, s_MaxDiffuseSamples);
            data.m_SpecularSampleCount = std::min(data.m_SpecularSampleCount, s_MaxSpecularSamples);
            m_DiffuseStepCount = m_SpecularStepCount = 1;
        }
    }
    // The longer of the two sequences decides the end. With 8 diffuse and 32 specular steps, steps
    // 0 to 7 filter both, steps 8 to 31 only the specular part, and from step 32 on nothing is
    // done.
    if (step >= std::max(m_DiffuseStepCount, m_SpecularStepCount)) {
        return;
    }
    if (step < m_DiffuseStepCount) {
        Skip(skippedPasses, vNEPassSwitches::eSkyDiffuse, false);
        Push(store, FillIBLProceduralParameters, 1u, data, 0u, step, m_DiffuseStepCount);
    }
    if (step < m_SpecularStepCount) {
        Skip(skippedPasses, vNEPassSwitches::eSkySpecular, false);
        // Every mip level has its own push, and each step covers all levels, adding one share of
        // the samples to each.
        for (uint32_t mip = 0; mip < data.ComputeSpecularMipLevel(); ++mip) {
            Push(store, FillIBLProceduralParameters, 2u, data, mip, step, m_SpecularStepCount);
        }
    }
    m_ProceduralIBLStep = step + 1;
}
