/*
 * Keeps track of how much of the pass system is out of date: nothing, some parameters, or so much
 * that it needs a new generation. Comparing environments, appearances and custom passes raises
 * change bits or the state, and SetGenerated clears both. The step of the procedural IBL tells how
 * far its filtering has come and starts over when the sky changes. SaveDataSources sets a copy of
 * the current values aside; CopyDataSourcesTo hands the current ones over and drops that copy.
 */
#include "model/vNEPassSystemUpdater.h"

#include <Arbor/CustomPassManager.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/RurAppearance.h>
#include <Arbor/RurQualityData.h>

#include <tuple>
#include <utility>

namespace {

using vChanges = vNEPassSystemEnvironmentChanges;

// Whether what was filtered so far doesn't fit any more.
bool IsAnotherSky(const KelRurProceduralIBLData& previous, const KelRurProceduralIBLData& current) {
    const auto settings = [](const KelRurProceduralIBLData& data) {
        return std::tie(data.m_SourceKind, data.m_DiffuseMapSize, data.m_DiffuseSampleCount,
                        data.m_SpecularMapSize, data.m_SpecularSampleCount, data.m_ClampValue,
                        data.m_ImageName, data.m_SourceTexture, data.m_Filtered);
    };
    return settings(previous) != settings(current) || vChanges::IsCapturedElsewhere(previous, current);
}

}  // namespace

// Bits add up, so 2 after 4 leaves 6, and they are kept even while a regeneration waits; only the
// state is then left alone.
void vNEPassSystemUpdater::_Raise(uint32_t changes) {
    m_Changes |= changes;
    if (changes && m_State != EState::Regenerate) {
        m_State = EState::UpdateParameters;
    }
}

bool vNEPassSystemUpdater::CheckCustomPasses(CustomPassManager* manager) {
    if (!manager) {
        return false;
    }
    if (m_State == EState::Regenerate) {
        return true;
    }
    const bool needsGeneration = manager->NeedGenerate();
    const bool needsValues = manager->NeedUpdateParameters();
    if (needsGeneration) {
        m_State = EState::Regenerate;
    } else if (needsValues) {
        _Raise(vChanges::eCustomPasses);
    }
    // Both answers were read before this reset, since the return value still needs them.
    manager->ResetUpdate();
    return needsGeneration || needsValues;
}

void vNEPassSystemUpdater::SetGenerated() {
    m_State = EState::UpToDate;
    m_Changes = 0;
}

void vNEPassSystemUpdater::_RestartProceduralIBL() {
    m_ProceduralIBLStep = m_SavedProceduralIBLStep = 0;
    m_DiffuseStepCount = m_SpecularStepCount = 1;
}

void vNEPassSystemUpdater::_MarkNotRegenerated() {
    _RestartProceduralIBL();
    m_HasProceduralIBL = false;
}

// Filtering goes on across generations: it starts over only when neither this generation nor the
// one before declared it. SaveDataSources has to run in between, as it moves the flag of the last
// one over.
void vNEPassSystemUpdater::DeclareProceduralIBL() {
    if (!m_HasProceduralIBL && !m_HadProceduralIBL) {
        _RestartProceduralIBL();
    }
    m_HasProceduralIBL = true;
}

void vNEPassSystemUpdater::SaveDataSources() {
    m_HadProceduralIBL = std::exchange(m_HasProceduralIBL, false);
    m_SavedDataSources = m_DataSources;
    m_SavedTextures = m_Textures;
}

void vNEPassSystemUpdater::ClearDataSources() {
    m_DataSources.Clear();
    m_Textures.clear();
}

void vNEPassSystemUpdater::CopyDataSourcesTo(vNEPassSystemDataSources& target, bool keepsTracedPictures) {
    const vNEPassSystemDataSources previous = std::exchange(target, m_DataSources);
    if (keepsTracedPictures) {
        // The ratio and source picture of three eye indices are taken from the target's old
        // values, so up to six entries outlast the overwrite above.
        for (const uint32_t eye : {0u, 1u, 2u}) {
            std::string name;
            FillRayTracerName(name, eye);
            for (const char* const parameter : {"u_Ratio", "s_SourceTex"}) {
                target.TakeFrom(previous, vNEPassSystemDataSources::Hash(name, parameter));
            }
        }
    }
    m_SavedDataSources.Clear();
    m_SavedTextures.clear();
}

void vNEPassSystemUpdater::SetSSAOMode(uint32_t technique, uint32_t mode) {
    // eStatic lands at index 0; techniques other than these two are ignored.
    if (technique == eStatic || technique == eDynamic) {
        m_SSAOModes[technique - eStatic] = mode;
    }
}

void vNEPassSystemUpdater::RestoreSaved() {
    m_ProceduralIBLFrame = m_SavedProceduralIBLFrame;
    m_ProceduralIBLStep = m_SavedProceduralIBLStep;
    m_AmbianceChanged = m_SavedAmbianceChanged;
}

void vNEPassSystemUpdater::_CompareGlobalLighting(const KelRurInfiniteEnvironmentExtendedData* previous,
                                                  KelRurInfiniteEnvironmentExtendedData* current,
                                                  const RurQualityData& staticQuality) {
    _CompareAmbiance(previous, current);
    if (!current) {
        return;
    }
    KelRurProceduralIBLData* const sky = current->GetGlobalLighting()->GetProceduralIBLData();
    // At step 0 nothing has been filtered that could be out of date, so the comparison is skipped
    // and m_Changed keeps its value.
    if (m_ProceduralIBLStep != 0 && sky) {
        const KelRurProceduralIBLData* const previousSky =
            previous ? previous->GetGlobalLighting()->GetProceduralIBLData() : nullptr;
        if (sky->m_Changed || !previousSky || IsAnotherSky(*previousSky, *sky)) {
            _RestartProceduralIBL();
        }
        sky->m_Changed = 0;
    }
    // A restart just above has set the step to 0, so with these settings a changed sky leads to a
    // regeneration in the same call.
    if (current->GetGlobalLighting()->GetSSAOData() && staticQuality.m_AOAllowed &&
        staticQuality.m_AOMode == 3 && m_ProceduralIBLStep == 0) {
        m_State = EState::Regenerate;
    }
}

void vNEPassSystemUpdater::_CompareAmbiance(const KelRurInfiniteEnvironmentExtendedData* previous,
                                            const KelRurInfiniteEnvironmentExtendedData* current) {
    if (m_State == EState::Regenerate) {
        return;
    }
    const vChanges changes = vChanges::Compare(previous, current, m_Platform == 1);
    // The bits go in first; the state is then raised past UpdateParameters if the change calls for
    // a generation.
    _Raise(changes.m_Sets);
    if (changes.m_Regenerate) {
        m_State = EState::Regenerate;
    }
}

bool vNEPassSystemUpdater::_CompareColorSetting(const RurAppearance& previous, const RurAppearance& current) {
    if (previous == current) {
        return false;
    }
    _Raise(vChanges::eViewModes);
    return true;
}
