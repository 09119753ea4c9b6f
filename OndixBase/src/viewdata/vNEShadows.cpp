/*
 * Works out which lights cast shadows for a support and how their layers are numbered. Update
 * turns the support's settings into a request and collects the lights again when the request
 * differs from the last one or the state is dirty. Collecting empties the layout, adds host
 * lights, then environment lights, shares out the ground's shadow, sorts and cuts the list and
 * counts layers. The order matters: the host count relies on an empty list, the layer numbers on
 * the final one.
 */
#include "viewdata/vNEShadows.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <OndixMath/vTMatrix44.h>

#include <algorithm>
#include <tuple>
#include <utility>

namespace {

using Double3 = ONK::vTVec3<double>;

constexpr uint32_t kMaxLights = 8;
constexpr uint32_t kHostMapSize = 1024;
constexpr uint32_t kPCF = 1;
constexpr uint32_t kESM = 2;

// A light darkens the ground only when it shines from about where the sun does, so that two shadows of the
// sun don't add up.
float Fade(double cosine) {
    // A cosine of -1 means full agreement with the sun, so callers choose the sign to suit. From
    // -0.02 upwards the result is 0, at -0.03 it is 0.5 and from -0.04 down it is 1, which avoids
    // a jump as a light crosses over.
    constexpr double kMargin = 0.02;
    const double t = cosine + kMargin;
    return static_cast<float>(t > 0 ? 0 : t > -kMargin ? -t / kMargin : 1);
}

bool IsDualQuality(const RurQualityData& quality) {
    return quality.m_AOAllowed && quality.m_AOMode == 3;
}

}  // namespace

vNEShadows::vRequest vNEShadows::_GetRequest(const l_KelSupport& support) {
    const RurQualityData& quality = support.GetCurrentQuality(true);
    vRequest request;
    request.m_Scene = quality.m_ShadowMapsAllowed && support.GetLargeAsmRenderComposition() == 0;
    request.m_DualQuality = IsDualQuality(quality) && IsDualQuality(support.GetCurrentQuality(false));
    request.m_MaxMapSize = quality.m_MaxShadowMapSize;
    request.m_CascadeCount = support.GetShadowSettings().m_CascadeCount;
    request.m_Technique = support.GetShadowSettings().m_Technique;

    const bool wantsGround = quality.m_GroundShadowsAllowed != 0;
    if (support.IsEnvironmentActivated(0) && support.GetViewerType() != eKelViewerPlain &&
        (wantsGround || request.m_Scene)) {
        const KelRurInfiniteEnvironment* const environment = support.GetResultInfEnv();
        // Requests compare this pointer by address, so lights edited inside the same environment
        // need Invalidate to be collected again.
        request.m_Environment = environment ? environment->GetData() : nullptr;
    }
    if (const auto* const data = request.m_Environment) {
        request.m_Sun = data->m_SunDirection;
        request.m_Ground = wantsGround && (data->m_Flags & data->eSunShadow) && data->m_SecondSunShadow &&
                           data->m_SunShadowMode == 2;
    }
    return request;
}

bool vNEShadows::Update(const KelSupport& support, const KelViewpoint* viewpoint) {
    const l_KelSupport& letter = *support.GetLetter();
    // Must precede _Collect, which reads the cascade count from here. It also undoes a fallback to
    // kPCF made by an earlier call.
    m_Settings = letter.GetShadowSettings();
    const vRequest request = _GetRequest(letter);
    const vRequest former = std::exchange(m_Request, request);
    // The exchange stands first, so m_Dirty is cleared even when the request differs as well. The
    // viewpoint isn't part of the request: another one alone doesn't start a new collection.
    const bool isOutdated = std::exchange(m_Dirty, uint8_t{0}) || request != former;
    bool changed = isOutdated && _Collect(support, viewpoint, request);
    // The passes of another technique are others, too.
    changed |= request.m_Technique != former.m_Technique && !m_Lights.empty();
    // Without lights there is no map that could be filtered.
    if (m_MainViewLightCount == 0 && m_Settings.m_Technique == kESM) {
        // Changes the settings alone; m_Request keeps the technique asked for, so the fallback
        // doesn't look like a change in the next call.
        m_Settings.m_Technique = kPCF;
    }
    return changed;
}

bool vNEShadows::_Collect(const KelSupport& support, const KelViewpoint* viewpoint, const vRequest& request) {
    // Swaps the base part alone, so settings, buffer names and the request survive. The counters
    // must restart at zero because the steps below add to them.
    const vNEShadowLayout before = std::exchange(static_cast<vNEShadowLayout&>(*this), {});

    uint32_t groundCount = 0;
    if (request.m_Scene || request.m_Ground) {
        groundCount += _AddHostLights(viewpoint, request);
    }
    if (request.m_Environment && support.GetLetter()->IsEnvironmentActivated(13)) {
        groundCount += _AddEnvironmentLights(request);
    }
    if (groundCount != 0) {
        for (vNEShadowLight& light : m_Lights) {
            // With two host lights and one environment light on the ground, each keeps a third of
            // its faded intensity.
            light.m_Intensity /= static_cast<float>(groundCount);
        }
    }
    std::ranges::stable_sort(m_Lights, {}, _GetSortKey);
    // Cutting after the sort drops omni lights first, and cutting before _CountLayers keeps the
    // layer numbers matched to the remaining lights. The shares above still include the lights cut
    // here.
    m_Lights.resize(std::min<size_t>(m_Lights.size(), kMaxLights));
    _CountLayers();
    if (request.m_MaxMapSize != 0) {
        m_ShadowMapSize = std::min(m_ShadowMapSize, request.m_MaxMapSize);
        m_GroundShadowMapSize = std::min(m_GroundShadowMapSize, request.m_MaxMapSize);
    }
    return _HasChanged(before);
}

uint32_t vNEShadows::_AddHostLights(const KelViewpoint* viewpoint, const vRequest& request) {
    const KelRurLightSourceManager* const manager = KelRurLightSourceManager::Get();
    if (manager == nullptr || viewpoint == nullptr) {
        return 0;
    }
    list<Kel3DLightSourceRep> reps;
    std::vector<KelRurLightSourceManager::Matrix> matrices;
    manager->GetLightList(KelSysDynamicCast<Kel3DViewpoint>(viewpoint), reps, matrices);
    // If the counts differ, matrices can't be paired with lights, and the identity leaves each
    // light's own coordinates as they are.
    const bool arePlaced = matrices.size() == reps.GetCount();
    const bool hasOtherSun = request.m_Environment && (request.m_Environment->m_Flags &
                                                       KelRurInfiniteEnvironmentExtendedData::eSunShadow);

    for (uint32_t i = 0; i < reps.GetCount(); ++i) {
        const Kel3DLightSourceRep* const rep = reps[i];
        if (rep == nullptr || !rep->GetShadowFlag() || (hasOtherSun && rep->GetApplicativeMode() == 1)) {
            continue;
        }
        if (rep->GetType() == Kel3DLightSourceRep::eArea) {
            ++m_SkippedPointLightCount;
            continue;
        }
        const bool isSpot = rep->GetType() == Kel3DLightSourceRep::eSpot;
        if (!isSpot && rep->GetType() != Kel3DLightSourceRep::eDirectional) {
            continue;
        }
        const auto placement =
            arePlaced ? ONK::vTMatrix44<double>(matrices[i].data()) : ONK::vTMatrix44<double>::kIdentity;
        float position[3] = {};
        float direction[3] = {};
        rep->GetLocationParameters(position, direction);

        vNEShadowLight light;
        light.m_HostLight = rep;
        light.m_MainView = request.m_Scene;
        light.m_Ground = request.m_Ground;
        light.m_Position = {position[0], position[1], position[2]};
        if (isSpot) {
            float exponent = 0;
            // An angle of exactly 180 is taken as no cone: the light becomes omni and needs six
            // layers instead of one.
            float angle = 180;
            rep->GetSpotLightParameters(exponent, angle);
            light.m_Kind = angle == 180 ? vNEShadowLight::eOmni : vNEShadowLight::eSpot;
            light.m_Position = placement.TransformPoint(light.m_Position);
        } else {
            const Double3 sun(request.m_Sun.x, request.m_Sun.y, request.m_Sun.z);
            const Double3 shining = placement.TransformDirection({direction[0], direction[1], direction[2]});
            light.m_Intensity = Fade(-shining.Dot(sun));
        }
        m_Lights.push_back(light);
        m_ShadowMapSize = m_GroundShadowMapSize = kHostMapSize;
    }
    // Holds because this runs first on an emptied list: m_Lights contains host lights alone, each
    // marked for the ground when the request is.
    return request.m_Ground ? static_cast<uint32_t>(m_Lights.size()) : 0;
}

uint32_t vNEShadows::_AddEnvironmentLights(const vRequest& request) {
    enum ETarget : uint32_t { eGround, eScene, eBoth };

    uint32_t groundCount = 0;
    for (const KelRurLightEnvExtendedData& source : request.m_Environment->m_Lights) {
        const uint32_t target = source.m_ShadowTarget;
        const bool isInMainView = request.m_Scene && (target == eScene || target == eBoth);
        const bool isOnGround = request.m_Ground && (target == eGround || target == eBoth);
        if (!source.m_Shadow || (!isInMainView && !isOnGround)) {
            continue;
        }
        // Also those left out next: the shares of the others stay the same in both qualities.
        groundCount += isOnGround;
        if (request.m_DualQuality && !source.m_DualQuality) {
            continue;
        }
        const uint32_t groundMapSize = source.GetShadowGroundMapSize();
        // A light on the ground alone raises the common size too, by its ground size. After a host
        // light has set 1024, a size of 2048 gives 2048 and 512 changes nothing.
        m_ShadowMapSize = std::max(m_ShadowMapSize, isInMainView ? source.GetShadowMapSize() : groundMapSize);
        if (isOnGround) {
            m_GroundShadowMapSize = std::max(m_GroundShadowMapSize, groundMapSize);
        }

        vNEShadowLight light;
        light.m_HostLight = static_cast<const KelRurLightEnvData*>(&source);
        if (source.IsCascadedShadowMapActivated() && isInMainView) {
            // At least one, as a light with zero cascades would get no layer.
            light.m_CascadeCount = std::max(m_Settings.m_CascadeCount, 1u);
        }
        light.m_MainView = isInMainView;
        light.m_Ground = isOnGround;
        light.m_DualQualityExcluded = !source.m_DualQuality;
        light.m_GroundBlurRatio =
            groundMapSize != 0 ? source.m_GroundBlurSize / static_cast<float>(groundMapSize) : 0;
        light.m_GroundBlurMode = source.m_GroundBlurMode;
        light.m_Intensity = KelRurColor::GetRatioToFloat() * static_cast<float>(source.m_ShadowIntensity) *
                            Fade(request.m_Sun.Dot(source.m_Direction));
        m_Lights.push_back(light);
    }
    return groundCount;
}

uint32_t vNEShadows::_GetSortKey(const vNEShadowLight& light) {
    // Main-view lights get 0 to 3, those that also reach the ground 2 or 3, and lights for the
    // ground alone 4 or 5. Omni lights follow with 8, 10 or 12. Within one key the stable sort
    // keeps the order of collection.
    uint32_t key = light.m_Kind == vNEShadowLight::eSpot ? 1 : 0;
    if (light.m_Ground) {
        key += light.m_MainView ? 2 : 4;
    }
    return key + (light.m_Kind == vNEShadowLight::eOmni ? 8 : 0);
}

void vNEShadows::_CountLayers() {
    for (uint32_t i = 0; i < m_Lights.size(); ++i) {
        vNEShadowLight& light = m_Lights[i];
        // A directional light with four cascades, a spot and an omni light start at layers 0, 4
        // and 5; the total is 11, of which 5 are not omni.
        light.m_FirstLayer = m_TotalLayerCount;
        m_TotalLayerCount += light.GetLayerCount();
        m_MainViewLightCount += light.m_MainView;
        // The index is 0 without ground lights, too, so m_GroundShadowCount must be checked before
        // it is used.
        if (light.m_Ground && m_GroundShadowCount++ == 0) {
            m_FirstGroundLightIndex = i;
        }
        if (light.m_CascadeCount > 1 && m_CascadedLightIndex < 0) {
            m_CascadedLightIndex = static_cast<int32_t>(i);
        }
        if (light.m_Kind == vNEShadowLight::eOmni) {
            ++m_PointLightCount;
            m_GroundPointLightCount += light.m_Ground;
        } else {
            m_NonPointLayerCount += light.m_CascadeCount;
        }
    }
}

bool vNEShadows::_HasChanged(const vNEShadowLayout& before) const {
    const auto getCounts = [](const vNEShadowLayout& layout) {
        return std::tie(layout.m_NonPointLayerCount, layout.m_GroundShadowCount,
                        layout.m_GroundPointLightCount, layout.m_GroundShadowMapSize,
                        layout.m_MainViewLightCount, layout.m_SkippedPointLightCount, layout.m_ShadowMapSize);
    };
    const auto isAlike = [](const vNEShadowLight& a, const vNEShadowLight& b) {
        return a.m_Kind == b.m_Kind && a.m_MainView == b.m_MainView && a.m_Ground == b.m_Ground;
    };
    // Intensities, positions, blur and host pointers are left out: the layout holds their new
    // values, but they don't make the passes follow.
    return getCounts(*this) != getCounts(before) || !std::ranges::equal(m_Lights, before.m_Lights, isAlike);
}
