/*
 * Holds the engine's one set of shared effects, marker textures and volume noise, together with a
 * reference to the visualization scheduler. CreateInstance may be called repeatedly: it makes the
 * object once and then loads whatever isn't marked as loaded. Lookups hand out what was found at
 * loading and have a missing resource logged when it is first asked for.
 */
#include "engine/vNEDefaultResources.h"

#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Kiln/vEffect.h>
#include <Kiln/vRenderManager.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <new>

#include "engine/vNEMarkerTextures.h"
#include "materials/vNEMaterialBuilders.h"

namespace {

// Null before CreateInstance and after DestroyInstance. No lock guards it, so neither may run
// while other threads look something up.
vNEDefaultResources* s_Instance = nullptr;

constexpr int s_Revision = 558;
constexpr const char* s_VolumeNoise = "volumeNoise3D";

struct EffectSource {
    vNEDefaultResources::Effect m_Effect;
    const char* m_Type;
    const char* m_Name;
};

// In the order in which the resource manager loads them.
constexpr EffectSource s_EffectSources[] = {
    {vNEDefaultResources::Effect::BaseShaded, "PZEFX_1", "BaseShaded"},
    {vNEDefaultResources::Effect::TextDefault, "PZEFX_1", "Text_Default_pzefx"},
    {vNEDefaultResources::Effect::Text2D, "Effect", "Text_2D"},
    {vNEDefaultResources::Effect::Text3D, "Effect", "Text_3D"},
    {vNEDefaultResources::Effect::BasePoint, "PZEFX_1", "BasePoint"},
    {vNEDefaultResources::Effect::Scissor, "Effect", "volScissor"},
    {vNEDefaultResources::Effect::ImagePixelPipeline, "Effect", "volImagePixelPipeline"},
    {vNEDefaultResources::Effect::Image2D, "PZEFX_1", "Image_2D"},
    {vNEDefaultResources::Effect::ShadedPipeline, "Effect", "vidShadedPipeline"},
    {vNEDefaultResources::Effect::DrawClippingMap, "Effect", "DrawClippingMap"},
    {vNEDefaultResources::Effect::SubpixelShadedPipeline, "Effect", "vidSubpixelShadedPipeline"},
    {vNEDefaultResources::Effect::Text2DSubpixel, "Effect", "Text_2D_Subpixel"},
    {vNEDefaultResources::Effect::Text3DAntialiased, "Effect", "Text_3D_AT"},
    {vNEDefaultResources::Effect::DefaultLook, "PZEFX_1", "GASLook0"},
    {vNEDefaultResources::Effect::FixedSize, "PZEFX_1", "FixedSize"},
    {vNEDefaultResources::Effect::CameraFacingArrow, "PZEFX_1", "CameraFacingArrow"},
    {vNEDefaultResources::Effect::ReferencePlane, "PZEFX_1", "RefPlane"},
};
// An effect without a row would send the search in GetEffect past the end of the table. Only the
// counts are compared, so a row entered twice could still hide a missing one.
static_assert(std::size(s_EffectSources) == static_cast<size_t>(vNEDefaultResources::Effect::Count));

constexpr int s_PhysicallyBasedAmbiance = 3;

// The ambiance is asked when the effects are loaded. Switching it later doesn't replace the loaded
// effect, since loading isn't repeated for the same instance.
const char* GetName(const EffectSource& source) {
    const bool isPhysicallyBased = source.m_Effect == vNEDefaultResources::Effect::DefaultLook &&
                                   KelRurBaseEnv::IsAmbianceActivated(s_PhysicallyBasedAmbiance);
    return isPhysicallyBased ? "TaviPBR" : source.m_Name;
}

}  // namespace

vNEDefaultResources::vNEDefaultResources() = default;

// The references are dropped by hand because members are otherwise released only after this body,
// when the render manager would already be gone.
vNEDefaultResources::~vNEDefaultResources() {
    m_Markers = {};
    m_Effects = {};
    m_VolumeNoise.Reset();
    m_Scheduler = {};
    vRenderManager::Destroy();
}

int32_t vNEDefaultResources::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNEDefaultResources;
    }
    if (s_Instance == nullptr) {
        return 1;
    }
    // Runs on each call, so that what couldn't be loaded earlier gets another chance. Missing
    // resources don't change the result, which is 0 whenever the object exists.
    s_Instance->_LoadResources();
    return 0;
}

void vNEDefaultResources::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vNEDefaultResources* vNEDefaultResources::GetInstance() {
    return s_Instance;
}

void vNEDefaultResources::_LoadResources() {
    if (!m_EffectsLoaded) {
        _LoadEffects();
    }
    if (!m_MarkersBuilt) {
        for (uint32_t type = 0; type < kMarkerCount; ++type) {
            m_Markers[type] = vNECreateMarkerTexture(type);
        }
        m_MarkersBuilt = true;
    }
    if (!m_NoiseLoaded) {
        _LoadVolumeNoise();
    }
    if (!m_Scheduler) {
        _HoldScheduler();
    }
}

void vNEDefaultResources::_LoadEffects() {
    auto* resources = vResourceManager::GetInstance();
    if (resources == nullptr) {
        // The flag stays unset, so the next CreateInstance tries again, and until then GetEffect
        // returns null without logging anything.
        return;
    }
    for (const EffectSource& source : s_EffectSources) {
        // A resource that isn't there, or is of another class, leaves its slot null.
        m_Effects[static_cast<size_t>(source.m_Effect)] =
            dynamic_cast<vEffect*>(resources->GetIfThere(source.m_Type, GetName(source)));
    }
    m_EffectsLoaded = true;
}

void vNEDefaultResources::_LoadVolumeNoise() {
    if (auto* resources = vResourceManager::GetInstance()) {
        m_VolumeNoise = dynamic_cast<vTextureResource*>(resources->GetIfThere("Texture", s_VolumeNoise));
    }
    // Asked for once: without the texture, noise is left out until the engine restarts.
    m_NoiseLoaded = true;
}

// Asks once more, for the line that it leaves in the log.
void vNEDefaultResources::_TellMissing(size_t index, const char* type, const char* name) const {
    auto* const resources = vResourceManager::GetInstance();
    // The bit is set only when there is a manager to ask, so that the one line in the log isn't
    // used up for nothing.
    if (resources != nullptr && !m_ToldMissing[index]) {
        m_ToldMissing.set(index);
        resources->Get(type, name);
    }
}

// May return null, which callers have to expect. Count has no slot and no row and must not be
// passed.
vEffect* vNEDefaultResources::GetEffect(Effect effect) const {
    const auto index = static_cast<size_t>(effect);
    if (m_EffectsLoaded && !m_Effects[index]) {
        const EffectSource& source = *std::ranges::find(s_EffectSources, effect, &EffectSource::m_Effect);
        _TellMissing(index, source.m_Type, GetName(source));
    }
    return m_Effects[index].Get();
}

vEffect* vNEDefaultResources::FindEffect(Effect effect) {
    const vNEDefaultResources* const resources = GetInstance();
    return resources != nullptr ? resources->GetEffect(effect) : nullptr;
}

vTextureResource* vNEDefaultResources::GetVolumeNoise() const {
    if (m_NoiseLoaded && !m_VolumeNoise) {
        // The noise uses the bit behind those of the effects: with 17 effects at 0 to 16 it is bit
        // 17, so m_ToldMissing needs 18 bits.
        _TellMissing(static_cast<size_t>(Effect::Count), "Texture", s_VolumeNoise);
    }
    return m_VolumeNoise.Get();
}

void vNEDefaultResources::_HoldScheduler() {
    ONK::LogAbendTrace(3, "HLX_LAST_REVISION = %d\n", s_Revision);
    m_Scheduler = KelReference(KelVisualizationScheduler::CreateInstance());
}

// An unknown type is treated as type 0. The factor is set in any case, but a texture comes back
// only when it is exactly 1; for other factors the caller gets null and has to go by the factor.
ONK::vSmartPtr<vTextureResource> vNEDefaultResources::GetMarkerTexture(uint32_t type, float& factor) const {
    if (type >= kMarkerCount) {
        type = 0;
    }
    factor = vNEGetMarkerFactor(type);
    return factor == 1.0f ? m_Markers[type] : ONK::vSmartPtr<vTextureResource>();
}

RurMaterialBuilder* vNEDefaultResources::CreateMaterialBuilder(const RurMaterialTypeDesc& descriptor) {
    return vNECreateMaterialBuilder(descriptor);
}
