/*
 * Fills the render data of a viewpoint with the lights of a frame and decides whether its shadow
 * maps are drawn again. Update gathers the light sources when they are dirty, adds the
 * visualization scene's lights, converts the remaining records, and only then writes what depends
 * on converted lights: the main light, the profile slices and the shadow lights. Changes collect
 * in the dirty flags until SelectShadowPasses, which belongs after Update, turns them into passes
 * and clears them. The records passed between the steps are pointers into m_Reps and the
 * ambiance's records, so they are collected anew each frame.
 */
#include "environment/vNESceneLightSystem.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSceneGraph.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <utility>

#include "environment/vNEAmbiance.h"
#include "environment/vNESceneObserver.h"
#include "model/vNEPassSwitches.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

void WriteColors(const KelSupport& support, vNEViewpointRenderData& data) {
    ONK::vTVec3<float>& ambient = data.m_AmbientLighting;
    support.GetGlobalAmbientLight(ambient.x, ambient.y, ambient.z);
    if (const KelColorMap* const colors = support.GetColorMap()) {
        ONK::vTVec3<float>& color = data.m_Lowlighting;
        colors->GetColor(KelColorMap::eSecondState, &color.x, &color.y, &color.z);
    }
}

void WriteMainLight(const std::vector<vNELightRecord*>& records, vNEViewpointRenderData& data) {
    data.m_MainLightDirection = {0, 0, 0};
    // The first candidate wins, and as _CollectRecords puts the ambiance's lights first, they go
    // before the light sources. Lights of the visualization scene are not among the records.
    const auto main = std::ranges::find_if(records, &vNELightRecord::IsMainLightCandidate);
    if (main != records.end()) {
        const vLight& light = *(*main)->m_Light;
        const auto& [x, y, z] = light.m_Direction;
        // Turned round: a light direction of (0, 0, -1) is handed on as (0, 0, 1).
        data.m_MainLightDirection = {-x, -y, -z};
        data.m_MainLightColor = {light.m_Color[0], light.m_Color[1], light.m_Color[2]};
        data.m_MainLightIntensity = light.m_Power;
    }
}

}  // namespace

vNESceneLightSystem::vNESceneLightSystem() : m_LightSystem(vLightSystem::CreateInstance()) {}

vNESceneLightSystem::~vNESceneLightSystem() = default;

void vNESceneLightSystem::DirtifyAll() {
    DirtifyLightsAndSprites();
    m_AreRepsDirty = true;
}

void vNESceneLightSystem::ResetProfiles() {
    m_Profiles.Clear();
    // Only a conversion hands in the images of light sources again.
    m_AreRepsDirty = true;
}

void vNESceneLightSystem::Update(vNEViewpointRenderData& data, const KelSupport& support,
                                 KelViewpoint& viewpoint, vNEAmbiance* ambiance, const vCamera& mainCamera,
                                 vNEShadows* shadows) {
    data.ClearLights();
    _GatherReps(viewpoint);
    _UpdateScene(viewpoint, mainCamera, data);

    const std::vector<vNELightRecord*> records = _CollectRecords(ambiance);
    // Conversion comes before everything that reads m_Light, which is null in a new record of a
    // light source.
    for (vNELightRecord* const record : records) {
        _ConvertLight(*record, mainCamera, m_Profiles);
        data.AddLight(record->m_Light);
    }
    WriteMainLight(records, data);
    WriteColors(support, data);
    data.m_HasGlobalAmbient = ambiance != nullptr && ambiance->GetSunShadowSwitch();

    // Now that all lights have handed in their profiles, each gets its slice.
    m_Profiles.Update();
    data.m_ClipAndProbes.m_LightProfileMap = m_Profiles.GetTexture();
    for (const auto& light : data.m_ProfileLights) {
        data.m_ProfileMapIndices.push_back(
            static_cast<uint32_t>(m_Profiles.GetSliceIndex(static_cast<uint32_t>(light->m_ProfileIndex))));
    }

    if (shadows != nullptr) {
        _UpdateShadowLights(records, *shadows, data);
    }
    if (!support.GetLetter()->GetUpToDateFlag(l_KelSupport::eLights)) {
        DirtifyLightsAndSprites();
    }
}

void vNESceneLightSystem::_GatherReps(const KelViewpoint& viewpoint) {
    // The flag is cleared even when there is no manager or no 3D viewpoint. The list then stays
    // empty until DirtifyAll or ResetProfiles asks for it again.
    if (!std::exchange(m_AreRepsDirty, false)) {
        return;
    }
    m_Reps.clear();
    const KelRurLightSourceManager* const manager = KelRurLightSourceManager::Get();
    const auto* const viewpoint3D = KelSysDynamicCast<Kel3DViewpoint>(&viewpoint);
    if (manager == nullptr || viewpoint3D == nullptr) {
        return;
    }
    list<Kel3DLightSourceRep> reps;
    std::vector<KelRurLightSourceManager::Matrix> matrices;
    manager->GetLightList(viewpoint3D, reps, matrices);
    // Matrices are matched by index, which needs exactly one per light source, null ones included.
    // Otherwise the records get no matrix, which counts as the identity.
    const bool arePlaced = matrices.size() == reps.GetCount();
    // Growing the vector later would copy the records, so the room is made beforehand.
    m_Reps.reserve(reps.GetCount());
    for (uint32_t i = 0; i < reps.GetCount(); ++i) {
        if (reps[i] == nullptr) {
            continue;
        }
        vNELightRecord& record = m_Reps.emplace_back();
        record.SetRep(*reps[i]);
        if (arePlaced) {
            record.SetMatrix(vNELightRecord::Matrix(matrices[i].data()));
        }
    }
}

void vNESceneLightSystem::_UpdateScene(const KelViewpoint& viewpoint, const vCamera& mainCamera,
                                       vNEViewpointRenderData& data) {
    if (KelSysDynamicCast<Kel3DViewpoint>(&viewpoint) == nullptr) {
        return;
    }
    // Made in the first frame that finds a scene and kept from then on; until then each frame
    // tries again.
    if (!m_Scene) {
        const KelSceneGraph* const graph = viewpoint.GetSceneGraph();
        KelRurScene* const scene = graph != nullptr ? graph->GetRurScene() : nullptr;
        if (scene == nullptr) {
            return;
        }
        m_Scene = std::make_unique<vNESceneObserver>(*scene->GetImpl(), m_Profiles);
    }
    m_Scene->Update(mainCamera, data);
}

std::vector<vNELightRecord*> vNESceneLightSystem::_CollectRecords(vNEAmbiance* ambiance) {
    std::vector<vNELightRecord*> records;
    if (ambiance != nullptr) {
        ambiance->GetLightRecords(records);
    }
    // While the ambiance's sun shadow switch is on, light sources that cast the sun's shadow are
    // left out altogether. They don't light the frame, and _UpdateShadowLights finds no record for
    // them.
    const bool hasOtherSun = ambiance != nullptr && ambiance->GetSunShadowSwitch();
    for (vNELightRecord& record : m_Reps) {
        if (!hasOtherSun || !record.IsSunShadowCaster()) {
            records.push_back(&record);
        }
    }
    return records;
}

void vNESceneLightSystem::_UpdateShadowLights(const std::vector<vNELightRecord*>& records,
                                              vNEShadows& shadows, vNEViewpointRenderData& data) {
    constexpr size_t kMaxLights = 8;
    // Shadow lights beyond the eighth are passed over: of ten, the last two are neither given a
    // renderer's light nor added here.
    for (size_t i = 0; i < std::min(shadows.m_Lights.size(), kMaxLights); ++i) {
        vNEShadowLight& shadow = shadows.m_Lights[i];
        const auto record = std::ranges::find(records, shadow.m_HostLight, &vNELightRecord::m_HostLight);
        if (record == records.end() || !(*record)->m_Light) {
            continue;
        }
        shadow.m_RenderLight = (*record)->m_Light;
        // Reading the flag also resets it, so one change makes the maps dirty once. If two shadow
        // lights share a renderer's light, only the first sees the change, which is enough because
        // the dirty flags cover all maps.
        if (std::exchange(shadow.m_RenderLight->m_Changed, uint8_t{0})) {
            DirtifyLightsAndSprites();
        }
        if (shadow.m_MainView) {
            data.AddIndexedLight(shadow.m_RenderLight, shadow.m_FirstLayer);
        } else {
            data.m_Shadow.m_GroundLights.push_back({shadow.m_RenderLight, shadow.m_FirstLayer});
        }
    }
}

void vNESceneLightSystem::SelectShadowPasses(vNEViewpointRenderData& data, const KelSupport& support,
                                             KelViewpoint& viewpoint, const vNEShadows& shadows,
                                             bool showsEarlierScene) {
    const l_KelSupport& letter = *support.GetLetter();
    const RurQualityData& quality = letter.GetCurrentQuality(!letter.IsDynamicMode());
    const bool hasGround = quality.m_GroundShadowsAllowed && shadows.m_GroundShadowCount != 0;
    // A ground may show the scene's shadows where parts have none.
    const KelRurInfiniteEnvironment* const environment = letter.GetResultInfEnv();
    const bool areOnGround = quality.m_GroundShadowsAllowed && environment != nullptr &&
                             environment->GetData() != nullptr &&
                             environment->GetData()->m_SunShadowMode == 1;
    const bool hasScene = (quality.m_ShadowMapsAllowed || areOnGround) && shadows.m_MainViewLightCount != 0;

    if (letter.GetLargeAsmRenderComposition() == 1) {
        DirtifyLightsAndSprites();  // each portion of the assembly adds to the maps
    }
    // A view in motion may draw smaller maps, which are too coarse once it rests.
    const uint32_t most = quality.m_MaxShadowMapSize;
    // Zero sets no limit. With maps of 4096 and a limit of 1024 in motion, 1024 is drawn; once the
    // limit is gone, 4096 exceeds m_MapSize and the maps are drawn again. A smaller size by itself
    // leaves the larger maps in use.
    const uint32_t mapSize = most != 0 ? std::min(shadows.m_ShadowMapSize, most) : shadows.m_ShadowMapSize;
    if (mapSize > m_MapSize) {
        DirtifyLightsAndSprites();
    }
    // A pass that doesn't run keeps its dirty flag, so the change waits for a frame that can draw
    // it.
    const auto select = [&](vNEPassFilter::EType filter, bool runs, bool& isDirty) {
        data.RunPasses(filter, runs);
        if (runs) {
            viewpoint.SetSpriteUpToDateFlag(0);
            isDirty = isDirty && showsEarlierScene;
        }
    };
    // Cascades follow the camera, so every frame looks whether they need other maps.
    const bool areMapsDrawn =
        shadows.m_CascadedLightIndex >= 0 || (m_AreShadowsDirty && (hasGround || hasScene));
    // m_MapSize tells the size of the maps last drawn, so a frame that draws none must leave it
    // alone.
    if (areMapsDrawn) {
        m_MapSize = mapSize;
    }
    select(vNEPassSwitches::eSceneShadows, areMapsDrawn, m_AreShadowsDirty);
    select(vNEPassSwitches::eGroundShadows, m_AreGroundShadowsDirty && hasGround, m_AreGroundShadowsDirty);
}
