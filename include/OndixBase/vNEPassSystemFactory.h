#pragma once
#include <Arbor/KelViewpoint.h>
#include <OndixBase/Export.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>

class IRurTexture;
class KelSupport;
class l_vNEPassSystemFactory;
class vNEPassSystemUpdater;
class vNEShadows;
class vTextureResource;
using IRurTexturePtr = ONK::vSmartPtr<IRurTexture>;

// Decides how a support's frame is drawn and describes it in four texts, which the renderer reads. The
// viewpoint makes one for each generation: it sets what the frame depends on, calls Generate, copies the
// texts and destroys it. Copies share one implementation. Used on the host's main thread.
class ONDIXBASE_API vNEPassSystemFactory {
public:
    enum class EType : uint32_t {
        eBackground,
        eLogo,
        eDefault3D,
        eDefault2D,
        eMainCID,
        eMain,
        e2DWithDepth,
        eCID3D,
        eLargeAssembly,
    };

    // The groups of passes that the viewpoint runs apart.
    struct vTechnique {
        enum EType : uint32_t {
            eStatic,
            eDynamic,
            eSprite,
            eGPGPU,
            eLargeAsmInit,
            eLargeAsmDraw,
            eLargeAsmFinal,
            eCount,
            eAll,
        };
    };

    struct vPlatform {
        enum EType : int32_t { eNone = -1, eDefault, eMobile };
    };

    struct vWindow {
        enum EType : uint32_t { eDefault, eSlaveGraphicWindow };
    };

    // Which ray-traced algorithms a viewpoint asks for.
    struct RTXAlgoProperties {
        // Whether the algorithms differ that a generation depends on: both screen-space flags don't count.
        bool operator!=(const RTXAlgoProperties& other) const;

        bool m_ScreenSpaceReflections = false;
        bool m_AmbientOcclusion = false;  // through the scene's acceleration structure
        bool m_HashGridAO = false;
        bool m_HashGridShadows = false;
        bool m_HashGridAOWithIBL = false;
        bool m_Reflections = false;
        bool m_SpecularShadows = false;
        bool m_TransparentScreenSpaceReflections = false;
    };

    // In bytes.
    struct GPUMemoryCost {
        uint64_t m_RenderTargets = 0;
        uint64_t m_UnorderedBuffers = 0;
        uint64_t m_TextureBuffers = 0;
        uint64_t m_TextureFiles = 0;
        uint64_t m_Total = 0;
        uint32_t m_AccelerationStructureCount = 0;
    };

    vNEPassSystemFactory();
    vNEPassSystemFactory(const vNEPassSystemFactory&);
    vNEPassSystemFactory& operator=(const vNEPassSystemFactory&);
    ~vNEPassSystemFactory();

    void ActivateDeferredDraw(bool activate);
    void ActivateTechnique(vTechnique::EType technique, int activate);
    void SetAAMode(KelViewpoint::RurAAMode mode);
    // How many samples a pixel such a viewpoint's plain scene has.
    static uint32_t GetSampleCount(const KelSupport& support, KelViewpoint::RurAAMode mode);
    void SetDecalEnabled(bool enabled);
    // False, and no change, for a number that is no platform.
    bool SetPlatform(vPlatform::EType platform);
    vPlatform::EType GetPlatform() const;
    // What hides a plain scene: all that was drawn before it (eCommon), nothing else (eClear), or only what
    // was drawn since the last eClear (eApart). Nothing hides one with several samples; with eApart it leaves
    // the depths of the others as they are.
    enum class EDepths : uint8_t { eCommon, eClear, eApart };
    void SetDepths(EDepths depths);
    // Whether the back buffer has a layer for each eye.
    void SetEyeLayers(bool has);
    // Whether that of a support has, unless it is a texture of the host's.
    static bool HasEyeLayers(KelSupport& support);
    void SetProjectionType(KelProjectionType type);
    void SetRTXAlgoProperties(RTXAlgoProperties whenStatic, RTXAlgoProperties whenDynamic);
    void SetRaytracingOutput(const IRurTexturePtr& texture);
    // The viewport's size until it is set.
    void SetRenderResolution(int width, int height);
    // The rectangle x0, y0, x1, y1 of a target, in pixels.
    void SetViewport(int x0, int y0, int x1, int y1, int targetWidth, int targetHeight);
    void SetWindowType(vWindow::EType type);

    // All but the support may be null. With an output the frame is drawn into that texture.
    void Generate(KelSupport& support, EType type, vNEShadows* shadows, vNEPassSystemUpdater* updater,
                  vTextureResource* output);

    // Valid until the next generation or the end of the last copy.
    const char* GetPassBuffer() const;
    const char* GetTexturesBuffer() const;
    const char* GetCamerasBuffer() const;
    // The same for every factory, for ever.
    const char* GetFiltersBuffer() const;

    // What the resources of the last generation take. Precise reads the headers of the texture files.
    bool EvaluateGPUMemoryCost(GPUMemoryCost& cost, bool precise) const;

    // Null for a number that is no technique.
    static const char* GetTechniqueName(int technique);

private:
    std::shared_ptr<l_vNEPassSystemFactory> m_Letter;
};

// The same for callers that have none of the host's classes. A handle is made by VNEPS_CreateFactory and ends
// with VNEPS_DeleteFactory; null handles are ignored.
extern "C" {
// The platform is "Default" or "Mobile"; any other text leaves the choice to the hardware.
ONDIXBASE_API vNEPassSystemFactory* VNEPS_CreateFactory(const char* platform, int staticOn, int dynamicOn,
                                                        int spriteOn);
ONDIXBASE_API void VNEPS_DeleteFactory(vNEPassSystemFactory* factory);
// For the support as it is; when it becomes a stereo one or ceases to be, the passes are to be generated
// anew. The type is "Background", "Default3D", "Default2D", "Main" or "CID3D".
ONDIXBASE_API void VNEPS_Generate(vNEPassSystemFactory* factory, KelSupport* support, const char* typeName,
                                  int width, int height);
// "Pass", "Textures", "Cameras" or "Filters"; null for any other name.
ONDIXBASE_API const char* VNEPS_GetBufferPtr(vNEPassSystemFactory* factory, const char* name);
ONDIXBASE_API bool VNEPS_EvaluateGPUMemoryCost(vNEPassSystemFactory* factory, bool precise,
                                               uint64_t* totalBytes, uint32_t* accelerationStructureCount);
}
