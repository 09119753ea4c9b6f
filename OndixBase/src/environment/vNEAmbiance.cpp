/*
 * Turns the host's environment into the values, passes and nodes of a frame. SaveSupportAmbiance
 * comes first: it finds out what has changed, then refreshes ground placement, lights and
 * image-based lighting in the view's data. RefreshBackgroundAndGround later brings the nodes of
 * backgrounds and grounds up to date. Between frames, Dirtify and its relatives only set marks,
 * and each step clears the mark it has dealt with. The copy in m_Saved is what changes are
 * measured against, so it is renewed only after the steps that compare with it.
 */
#include "environment/vNEAmbiance.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelSystem.h>
#include <Kiln/vNodeBase.h>
#include <OndixKernel/vProfiler.h>

#include "environment/vNEPlaneChanges.h"
#include "environment/vNESceneLightSystem.h"
#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemUpdater.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using vMatrix = vNEViewpointRenderData::vMatrix;

bool IsAOReduced(const RurQualityData& quality) {
    return quality.m_AOAllowed && quality.m_AOMode == 3;
}

bool HasSurface(const KelRurPlaneEnvExtendedData& plane) {
    return plane.m_Material && plane.GetTextureType() != KelRurPlaneEnvExtendedData::eNoSurface;
}

// A grid that is switched on still draws nothing unless it has a line count or a spacing above 0.
bool HasGrid(const KelRurPlaneEnvExtendedData& plane) {
    return plane.m_Grid && (plane.m_GridLineCount > 0 || plane.m_GridSpacing > 0);
}

vMatrix MakePlanetMatrix(uint32_t referentialMode, const vNEViewpointRenderData& data) {
    enum ReferentialMode : uint32_t { eScene = 0, eEarth = 1 };
    if (referentialMode != eScene && referentialMode != eEarth) {
        // The caller assigns the result to this same field, so an unknown mode leaves the matrix
        // as it was.
        return data.m_GroundPlanetMatrix;
    }
    vMatrix scale;
    // Only the diagonal is written, which counts on a new matrix being the identity. A unit ratio
    // of 1000 gives a scale of 0.001.
    scale[0] = scale[5] = scale[10] = static_cast<double>(data.m_UnitRatio) * 1e-6;
    if (referentialMode == eEarth) {
        return scale;
    }
    const ONK::vTVec3<double> normal(data.m_GroundNormal);
    // Added to the ground's position, this offset gives the normal times the height: the ground
    // ends up at its height from the origin, measured along the normal.
    const ONK::vTVec3<double> fromCentre =
        normal * static_cast<double>(data.m_GroundHeight) - data.m_GroundPosition;
    vMatrix translation;
    translation[12] = fromCentre.x;
    translation[13] = fromCentre.y;
    translation[14] = fromCentre.z;
    vMatrix matrix;
    vMatrix::MultiplyAB(matrix, scale, translation);
    return matrix;
}

void WriteColors(const KelRurPlaneEnvExtendedData& plane, vNEViewpointRenderData& data) {
    data.m_GroundColor = plane.m_Color;
    // Brightness is multiplied into the copies in the frame's data, so the host's colours stay as
    // they are and repeated frames don't brighten them further.
    data.m_GroundColor.MultiplyRGB(plane.m_Brightness);
    data.m_GroundBackgroundColor = plane.m_ColorMode == 2 ? plane.m_SecondColor : plane.m_Color;
    data.m_GroundBackgroundColor.MultiplyRGB(plane.m_Brightness);
}

// Runs the passes of the grounds that have something to draw.
void SelectGroundPasses(const KelRurInfiniteEnvironmentExtendedData* environment, const l_KelSupport& support,
                        vNEViewpointRenderData& data) {
    using namespace vNEPassSwitches;
    const KelRurPlaneEnvExtendedData* const first = environment ? environment->GetPlane(0) : nullptr;
    const bool hasFirst = first && first->m_Active && data.m_GroundRadius != 0;
    // A set switch on the support holds the pass back. Each condition is passed on even when
    // false, so a ground that has disappeared also reaches RunPasses.
    data.RunPasses(eGround, hasFirst && !support.GetGroundPassSwitch(0) && HasSurface(*first));
    data.RunPasses(eGrid, hasFirst && !support.GetGroundPassSwitch(1) && HasGrid(*first));
    // Surface and grid of the second ground share a pass.
    const KelRurPlaneEnvExtendedData* const second = environment ? environment->GetPlane(1) : nullptr;
    data.RunPasses(eGridOverlay, second && second->m_Active && (HasSurface(*second) || HasGrid(*second)));
}

}  // namespace

vNEAmbiance::vNEAmbiance() {
    for (uint32_t i = 0; i < m_Grounds.size(); ++i) {
        m_Grounds[i].SetIndex(i);
    }
}

vNEAmbiance::~vNEAmbiance() = default;

// The result stays the property of the support; whoever needs it beyond the frame has to clone it,
// as SaveSupportAmbiance does.
KelRurInfiniteEnvironmentExtendedData* vNEAmbiance::FindEnvironment(const KelSupport& support) {
    KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    return environment != nullptr ? environment->GetData() : nullptr;
}

void vNEAmbiance::SaveSupportAmbiance(const KelSupport& support, const vNEShadows* shadows,
                                      vNEViewpointRenderData& data, vNEPassSystemUpdater& updater,
                                      bool approximatesSky) {
    Environment* const environment = FindEnvironment(support);
    // Set before the ground's placement, because the planet matrix is scaled by it. Without an
    // environment the ratio falls back to 1, while the gamma keeps its value.
    data.m_UnitRatio = environment ? environment->m_UnitRatio : 1.0f;
    if (environment) {
        data.m_Gamma = environment->m_Gamma;
    }
    // Goes first, since it sets the marks that the grounds, the lights and the backgrounds act on.
    CheckAmbiance(environment);
    if (m_IsQualityDirty) {
        m_IsQualityDirty = false;
        updater._CompareGlobalLighting(m_Saved.get(), environment,
                                       support.GetLetter()->GetCurrentQuality(true));
    }
    // Comes before the image-based lighting, which reads the ground's position, normal, radius and
    // active state from the data.
    _RefreshGroundPlacementAndAO(environment, shadows, support, data);
    RefreshLighting(environment, support, data);
    m_IBL.RefreshIBL(environment, m_Saved.get(), data, approximatesSky);
    // Last, because the steps above compare with what was saved before.
    if (m_IsSaveDirty) {
        static const auto s_Scope = ONK::Profiler::RegisterName("vNEAmbiance::SaveSupportAmbiance");
        const ONK::Profiler::vProfiler2 scope(s_Scope);
        m_IsSaveDirty = false;
        // A clone, because the host goes on changing its own object and a shared one would never
        // show a difference. The reset releases the previous copy through EnvironmentRelease.
        m_Saved.reset(environment ? environment->Clone() : nullptr);
    }
}

// Narrows the general mark left by Dirtify down to the parts that differ between the saved and the
// current environment.
void vNEAmbiance::CheckAmbiance(const Environment* environment) {
    if (!m_NeedsCheck) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEAmbiance::CheckAmbiance");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    m_NeedsCheck = false;
    if (!m_Saved && !environment) {
        return;
    }
    // Lights are cheap to convert, so they are redone after any check, without comparing them.
    m_IsLightingDirty = true;
    // The environment has just appeared or gone: there is nothing to compare with, so everything
    // is redone.
    if (!m_Saved || !environment) {
        m_AreBackgroundsDirty = true;
        for (vNEGround& ground : m_Grounds) {
            ground.DirtifyAll();
        }
        return;
    }
    for (uint32_t i = 0; i < m_Grounds.size(); ++i) {
        // The kinds of change are independent, and one plane may report several of them.
        const vNEPlaneChanges changes =
            vNEPlaneChanges::Compare(*m_Saved->GetPlane(i), *environment->GetPlane(i));
        if (changes.m_Ground) {
            m_Grounds[i].DirtifyAll();
        }
        if (changes.m_Placement) {
            m_Grounds[i].DirtifyPlacement();
        }
        if (changes.m_Lighting) {
            m_Grounds[i].DirtifyLighting();
        }
        // Adds to the mark instead of replacing it, so that the second plane doesn't wipe out what
        // the first one found.
        m_AreBackgroundsDirty |= changes.m_Backgrounds;
    }
    // Only the first ground reacts, as it is also the one that takes the scene's shadows.
    if (m_Saved->m_Lights != environment->m_Lights) {
        m_Grounds[0].DirtifyLighting();
    }
    m_AreBackgroundsDirty |= m_Saved->m_Backgrounds != environment->m_Backgrounds;
}

void vNEAmbiance::_RefreshGroundPlacementAndAO(const Environment* environment, const vNEShadows* shadows,
                                               const KelSupport& support, vNEViewpointRenderData& data) {
    // The loop below appends, so without this the bounds of earlier frames would pile up.
    data.m_GroundBounds.clear();
    if (environment) {
        const KelRurPlaneEnvExtendedData& plane = *environment->GetPlane(0);
        // Only the first ground takes the scene's shadows.
        m_Grounds[0].UpdatePlacement(plane, shadows, support, data);
        m_Grounds[1].UpdatePlacement(*environment->GetPlane(1), nullptr, support, data);
        m_Grounds[0].WritePlacement(data);
        // Must precede the planet matrix, which reads the height back from the data.
        data.m_GroundHeight = plane.m_Height;
        // A ground with a grid but no surface doesn't count as active here, though its bounds are
        // still collected below.
        data.m_GroundActive = plane.m_Active && HasSurface(plane) && data.m_GroundRadius > 0;
        data.m_GroundPlanetMatrix = MakePlanetMatrix(environment->m_ReferentialMode, data);
        WriteColors(plane, data);
        for (uint32_t i = 0; i < m_Grounds.size(); ++i) {
            const KelRurPlaneEnvExtendedData& drawn = *environment->GetPlane(i);
            if (drawn.m_Active && (HasSurface(drawn) || HasGrid(drawn))) {
                data.m_GroundBounds.push_back(m_Grounds[i].GetBounds());
            }
        }
    } else {
        data.m_GroundActive = 0;
    }
    // Runs without an environment too, so that the ground passes are told to stop.
    SelectGroundPasses(environment, *support.GetLetter(), data);
}

void vNEAmbiance::RefreshLighting(const Environment* environment, const KelSupport& support,
                                  vNEViewpointRenderData& data) {
    // The conversion waits for a change, but the quality below is read each frame, because it can
    // change while the environment stays the same.
    if (m_IsLightingDirty) {
        static const auto s_Scope = ONK::Profiler::RegisterName("vNEAmbiance::RefreshLighting");
        const ONK::Profiler::vProfiler2 scope(s_Scope);
        m_IsLightingDirty = false;
        _ConvertLights(environment);
    }
    // A reduced quality silences the ground shadows of the lights that are marked for it.
    const l_KelSupport& letter = *support.GetLetter();
    const bool isStaticReduced = IsAOReduced(letter.GetCurrentQuality(true));
    // The second value needs both qualities to be reduced: if only the one asked for with true is,
    // the pair is true and false.
    data.m_GroundShadowQuality = {isStaticReduced,
                                  isStaticReduced && IsAOReduced(letter.GetCurrentQuality(false))};
}

void vNEAmbiance::_ConvertLights(const Environment* environment) {
    m_SunShadowSwitch = environment && (environment->m_Flags & Environment::eSunShadow) != 0;
    size_t count = 0;
    if (environment) {
        // Sized for the largest possible outcome, so that writing at count stays within the
        // vector.
        m_LightRecords.resize(environment->GetLightCount());
        for (uint32_t i = 0; const KelRurLightEnvExtendedData* const light = environment->Light(i); ++i) {
            // What gives neither light nor shadow leaves its record to the next one.
            if (vNESceneLightSystem::_BuildSunLight(m_LightRecords[count], *light)) {
                // With three lights of which the second gives nothing, the third overwrites record
                // 1 and the vector is cut to two.
                ++count;
            }
        }
    }
    // Also empties the list when there is no environment.
    m_LightRecords.resize(count);
}

void vNEAmbiance::RefreshBackgroundAndGround(const KelSupport& support, const KelViewpoint& viewpoint,
                                             const vNEShadows* shadows, vNEViewpointRenderData& data,
                                             uint32_t directMode, vNullCS& nodes) {
    const Environment* const environment = FindEnvironment(support);
    RefreshBackgrounds(support, environment, directMode, nodes);
    for (uint32_t i = 0; i < m_Grounds.size(); ++i) {
        if (environment) {
            m_Grounds[i].Refresh(*environment->GetPlane(i), *environment, viewpoint, shadows, data, nodes);
        } else {
            // The nodes of a ground outlive a frame, so they have to be hidden once the
            // environment is gone.
            m_Grounds[i].Hide(nodes);
        }
    }
}

void vNEAmbiance::Dirtify() {
    // Read once per process. The variable only has to exist; its value doesn't matter.
    static const bool s_IsOptimised = KelGetEnv("AMBIANCE_OTIM_UPDATE") != nullptr;
    if (s_IsOptimised) {
        // Leaves the choice to CheckAmbiance in the next frame; the other branch redoes everything
        // without comparing.
        m_NeedsCheck = true;
    } else {
        for (vNEGround& ground : m_Grounds) {
            ground.DirtifyAll();
        }
        m_IsLightingDirty = m_AreBackgroundsDirty = true;
    }
    // Needed in both cases: the image-based lighting compares image names with the saved copy even
    // when CheckAmbiance has nothing to do.
    m_IsSaveDirty = m_IsQualityDirty = true;
}

// This and the next three mark both grounds directly. They don't ask for a new saved copy, since
// the environment itself hasn't changed.
void vNEAmbiance::DirtifyGroundColor() {
    for (vNEGround& ground : m_Grounds) {
        ground.DirtifyColor();
    }
}

void vNEAmbiance::DirtifyGroundShadows() {
    for (vNEGround& ground : m_Grounds) {
        ground.DirtifyShadows();
    }
}

void vNEAmbiance::DirtifyGroundLighting() {
    for (vNEGround& ground : m_Grounds) {
        ground.DirtifyLighting();
    }
}

void vNEAmbiance::DirtifyGroundPosition() {
    for (vNEGround& ground : m_Grounds) {
        ground.DirtifyPlacement();
    }
}

void vNEAmbiance::GetLightRecords(std::vector<vNELightRecord*>& records) {
    // The pointers lead into the vector, so they have to be collected again after a conversion.
    for (vNELightRecord& record : m_LightRecords) {
        records.push_back(&record);
    }
}
