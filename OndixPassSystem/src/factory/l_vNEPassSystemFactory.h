#pragma once
#include <OndixBase/vNEPassSystemFactory.h>

#include <memory>
#include <string>

#include "generation/vNEAlgoProperties.h"
#include "generation/vNEFactorySettings.h"

class vNEFrame;

// What stands behind the exported factory: keeps the settings and the texts, and has a vNEFrame built for
// each generation. The passes themselves are made by the generators, see vNEGenerator.h.
class l_vNEPassSystemFactory {
public:
    using EType = vNEPassSystemFactory::EType;
    using vTechnique = vNEPassSystemFactory::vTechnique;
    using vPlatform = vNEPassSystemFactory::vPlatform;
    using vWindow = vNEPassSystemFactory::vWindow;
    using EDepths = vNEPassSystemFactory::EDepths;
    using RTXAlgoProperties = vNEPassSystemFactory::RTXAlgoProperties;
    using GPUMemoryCost = vNEPassSystemFactory::GPUMemoryCost;
    using AlgoProperties = vNEAlgoProperties;

    l_vNEPassSystemFactory();
    l_vNEPassSystemFactory(const l_vNEPassSystemFactory&) = delete;
    l_vNEPassSystemFactory& operator=(const l_vNEPassSystemFactory&) = delete;
    ~l_vNEPassSystemFactory();

    void ActivateDeferredDraw(bool activate) { m_Settings.m_DeferredDraw = activate; }
    void ActivateTechnique(vTechnique::EType technique, int activate);
    void SetAAMode(KelViewpoint::RurAAMode mode) { m_Settings.m_AAMode = mode; }
    void SetDecalEnabled(bool enabled) { m_Settings.m_DecalEnabled = enabled; }
    void SetDepths(EDepths depths) { m_Settings.m_Depths = depths; }
    void SetEyeLayers(bool has) { m_Settings.m_HasEyeLayers = has; }
    void SetPlatform(vPlatform::EType platform) { m_Settings.m_Platform = platform; }
    vPlatform::EType GetPlatform() const { return m_Settings.m_Platform; }
    void SetProjectionType(KelProjectionType type) { m_Settings.m_ProjectionType = type; }
    void SetRTXAlgoProperties(const RTXAlgoProperties& whenStatic, const RTXAlgoProperties& whenDynamic);
    void SetRaytracingOutput(const IRurTexturePtr& texture) { m_Settings.m_RaytracingOutput = texture; }
    void SetRenderResolution(int width, int height);
    void SetViewport(int x0, int y0, int x1, int y1, int targetWidth, int targetHeight);
    void SetWindowType(vWindow::EType type) { m_Settings.m_WindowType = type; }
    const vNEFactorySettings& GetSettings() const { return m_Settings; }
    // What the last generation made.
    const vNEFrame& GetFrame() const { return *m_Frame; }

    void Generate(KelSupport& support, EType type, vNEShadows* shadows, vNEPassSystemUpdater* updater,
                  vTextureResource* output);
    bool EvaluateGPUMemoryCost(GPUMemoryCost& cost, bool precise) const;

    const char* GetPassBuffer() const { return m_PassText.c_str(); }
    const char* GetTexturesBuffer() const { return m_TexturesText.c_str(); }
    const char* GetCamerasBuffer() const { return m_CamerasText.c_str(); }
    static const char* GetFiltersBuffer();
    static const char* GetTechniqueName(int technique);

private:
    // Starts a new frame, empty but for what a factory keeps from one generation to the next.
    void _ResetFrameState(vNEShadows* shadows, vNEPassSystemUpdater* updater);
    // Also makes them the frame's first frame buffer.
    void _DeclareBackBuffers(vTextureResource* output);
    void _FinalizeBuffers();

    vNEFactorySettings m_Settings;
    bool m_HasRenderResolution = false;  // otherwise it is the viewport's size
    std::unique_ptr<vNEFrame> m_Frame;   // of the last generation, never null
    std::string m_PassText;
    std::string m_TexturesText;
    std::string m_CamerasText;
};
