#pragma once
#include <Arbor/KelReference.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <bitset>
#include <cstdint>

class KelVisualizationScheduler;
class RurMaterialBuilder;
struct RurMaterialTypeDesc;
class vEffect;
class vTextureResource;

// What the engine always has at hand: the effects of its own drawing, the textures of point markers and a
// volume of noise. One instance, made when the engine starts and made anew by a restart. Main thread.
class vNEDefaultResources {
public:
    enum class Effect : uint32_t {
        BaseShaded,
        TextDefault,
        Text2D,
        Text3D,
        Scissor,
        DrawClippingMap,
        Image2D,
        BasePoint,
        ImagePixelPipeline,
        ShadedPipeline,
        SubpixelShadedPipeline,
        Text2DSubpixel,
        Text3DAntialiased,
        DefaultLook,  // physically based when the host's installation asks for it
        FixedSize,
        CameraFacingArrow,
        ReferencePlane,
        Count
    };
    static constexpr uint32_t kMarkerCount = 23;

    // Loads what an existing instance still misses, too. 1 when memory runs out.
    static int32_t CreateInstance();
    static void DestroyInstance();
    static vNEDefaultResources* GetInstance();

    // Null when the installation doesn't have it, which only those are told who ask for it.
    vEffect* GetEffect(Effect effect) const;
    // The same, and null while there is no instance.
    static vEffect* FindEffect(Effect effect);
    vTextureResource* GetVolumeNoise() const;
    // Empty for markers that are plain squares. Unknown types are type 0. The factor scales the point size.
    ONK::vSmartPtr<vTextureResource> GetMarkerTexture(uint32_t type, float& factor) const;

    // Null for a type without builder. The caller owns the builder.
    static RurMaterialBuilder* CreateMaterialBuilder(const RurMaterialTypeDesc& descriptor);

    vNEDefaultResources(const vNEDefaultResources&) = delete;
    vNEDefaultResources& operator=(const vNEDefaultResources&) = delete;

private:
    vNEDefaultResources();
    ~vNEDefaultResources();

    void _LoadResources();
    void _LoadEffects();
    void _LoadVolumeNoise();
    void _HoldScheduler();
    void _TellMissing(size_t index, const char* type, const char* name) const;

    std::array<ONK::vSmartPtr<vEffect>, static_cast<size_t>(Effect::Count)> m_Effects;
    mutable std::bitset<static_cast<size_t>(Effect::Count) + 1> m_ToldMissing;  // the noise comes last
    std::array<ONK::vSmartPtr<vTextureResource>, kMarkerCount> m_Markers;
    ONK::vSmartPtr<vTextureResource> m_VolumeNoise;
    KelReference<KelVisualizationScheduler> m_Scheduler;
    bool m_EffectsLoaded = false;
    bool m_MarkersBuilt = false;
    bool m_NoiseLoaded = false;
};
