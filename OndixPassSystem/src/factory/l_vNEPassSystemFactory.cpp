/*
 * Generates the pass system of a frame and keeps it as texts. Setters collect settings; a
 * generation then starts a new frame from them, declares the back buffers, lets the type generator
 * add its passes and finally writes the texts that callers read. The settings and the last frame
 * are shared by these steps, and a few things, such as the resources and the tile state, pass from
 * one frame to the next. Settings changed after a generation do not reach the pass and texture
 * texts until the next one.
 */
#include "factory/l_vNEPassSystemFactory.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/CustomPassManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vProfiler.h>
#include <Windows/Runtime.h>

#include "factory/vNEPassSystemTexts.h"
#include "factory/vNEPassSystemTypes.h"
#include "generation/vNEFrame.h"
#include "generation/vNEMemoryCosts.h"
#include "model/vNEPassSystemUpdater.h"

namespace {

// GetTechniqueName indexes this by the technique's value, so the order must follow the
// enumerators; the assertion checks the number alone.
constexpr std::array s_TechniqueNames = {"Static",       "Dynamic",      "Sprite",       "GPGPU",
                                         "LargeAsmInit", "LargeAsmDraw", "LargeAsmFinal"};
static_assert(s_TechniqueNames.size() == vNEPassSystemFactory::vTechnique::eCount);

vTextureFormat::Type ChooseDepthFormat(const vCapabilitiesManager& capabilities) {
    for (const auto format : {vTextureFormat::D24_S8, vTextureFormat::D32F_S8}) {
        bool isSupported = false;
        // A negative result is a failed query and counts as unsupported; if neither format passes,
        // the first is returned all the same.
        if (capabilities.IsImageFormatSupported(format, isSupported) >= 0 && isSupported) {
            return format;
        }
    }
    return vTextureFormat::D24_S8;
}

}  // namespace

l_vNEPassSystemFactory::l_vNEPassSystemFactory() {
    if (const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance()) {
        if (capabilities->GetMaxOpenGLVersionSupported() < 2) {
            m_Settings.m_Platform = vPlatform::eMobile;
        }
        m_Settings.m_DepthFormat = ChooseDepthFormat(*capabilities);
    }
    // A frame exists from the start, so that GetFrame and the memory estimate have one to read,
    // and the first generation one to take over from.
    m_Frame = std::make_unique<vNEFrame>(m_Settings, nullptr, nullptr);
}

// Defined here because the header merely declares vNEFrame, and unique_ptr needs the complete type
// to delete it.
l_vNEPassSystemFactory::~l_vNEPassSystemFactory() = default;

void l_vNEPassSystemFactory::ActivateTechnique(vTechnique::EType technique, int activate) {
    if (technique == vTechnique::eAll) {
        m_Settings.m_TechniqueEnabled.fill(activate != 0);
    } else if (technique < vTechnique::eCount) {
        m_Settings.m_TechniqueEnabled[technique] = activate != 0;
    }
}

void l_vNEPassSystemFactory::SetRTXAlgoProperties(const RTXAlgoProperties& whenStatic,
                                                  const RTXAlgoProperties& whenDynamic) {
    m_Settings.m_RTXStatic = whenStatic;
    m_Settings.m_RTXDynamic = whenDynamic;
}

void l_vNEPassSystemFactory::SetRenderResolution(int width, int height) {
    m_Settings.m_RenderResolution = {static_cast<float>(width), static_cast<float>(height)};
    // From now on SetViewport leaves the render resolution alone.
    m_HasRenderResolution = true;
}

// For a viewport from (100, 50) to (900, 650) in a target of 1000 by 1000, the size is 800 by 600,
// the normalized rectangle {0.1, 0.05, 0.9, 0.65}, and it is a sub-viewport.
void l_vNEPassSystemFactory::SetViewport(int x0, int y0, int x1, int y1, int targetWidth, int targetHeight) {
    const std::array rectangle = {static_cast<float>(x0), static_cast<float>(y0), static_cast<float>(x1),
                                  static_cast<float>(y1)};
    m_Settings.m_Viewport = rectangle;
    m_Settings.m_ViewportSize = {rectangle[2] - rectangle[0], rectangle[3] - rectangle[1]};
    if (!m_HasRenderResolution) {
        m_Settings.m_RenderResolution = m_Settings.m_ViewportSize;
    }
    if (targetWidth > 0 && targetHeight > 0) {
        const auto width = static_cast<float>(targetWidth);
        const auto height = static_cast<float>(targetHeight);
        m_Settings.m_NormalizedViewport = {rectangle[0] / width, rectangle[1] / height, rectangle[2] / width,
                                           rectangle[3] / height};
        m_Settings.m_SubViewport = x0 != 0 || y0 != 0 || x1 != targetWidth || y1 != targetHeight;
    } else {
        // Without a usable target size there is nothing to divide by, so the viewport counts as
        // the whole target.
        m_Settings.m_NormalizedViewport = {0, 0, 1, 1};
        m_Settings.m_SubViewport = false;
    }
}

const char* l_vNEPassSystemFactory::GetTechniqueName(int technique) {
    return technique >= 0 && technique < static_cast<int>(s_TechniqueNames.size())
               ? s_TechniqueNames[static_cast<size_t>(technique)]
               : nullptr;
}

void l_vNEPassSystemFactory::Generate(KelSupport& support, EType type, vNEShadows* shadows,
                                      vNEPassSystemUpdater* updater, vTextureResource* output) {
    static const ONK::Profiler::vNameId s_Name =
        ONK::Profiler::RegisterName("l_vNEPassSystemFactory::Generate");
    const ONK::Profiler::vProfiler2 profiler(s_Name);
    const NumericLocaleScope locale;

    // This replaces m_Frame, so the reference below must be taken afterwards.
    _ResetFrameState(shadows, updater);
    vNEFrame& frame = *m_Frame;
    // Runs however the function is left. As it is declared before the camera and colour mode
    // scopes, it ends after them and clears the frame once they are undone.
    const vNEScope end([&frame] {
        frame.m_FrameBuffers.m_Stack.Clear();
        // The frame stays, what the caller lent it may not.
        frame.m_Shadows = nullptr;
        frame.m_Updater = nullptr;
        frame.m_Resources.ForgetUpdater();
    });
    const l_KelSupport& letter = *support.GetLetter();
    frame.m_CustomPasses = letter.GetCustomPassManager();
    if (frame.m_CustomPasses) {
        frame.m_CustomPasses->Prepare();
    }
    // _ResetFrameState carries the flag over, so a factory that once drew a tile stays in that
    // state.
    frame.m_State.m_IsTile = frame.m_State.m_IsTile || letter.IsSubSupport();
    frame.m_Passes._SetClearMerging(!m_Settings.IsMobile());
    _DeclareBackBuffers(output);
    const vNEScope camera = frame.m_Stacks._PushCamera(vNEPassSystemCamera::EType::Viewpoint);
    const vNEScope colorMode = frame.m_Stacks._PushColorMode(0);

    // Other types leave the pass and texture texts empty, as the reset made them.
    if (type <= EType::eLargeAssembly) {
        vNEPassSystemTypes(frame)._GenerateType(support, type);
        _FinalizeBuffers();
    }
}

void l_vNEPassSystemFactory::_ResetFrameState(vNEShadows* shadows, vNEPassSystemUpdater* updater) {
    auto frame = std::make_unique<vNEFrame>(m_Settings, shadows, updater);
    // The old frame must still be alive here; the move below destroys it, and references obtained
    // from GetFrame end with it.
    frame->m_Resources.TakeOver(m_Frame->m_Resources);
    frame->m_State.m_IsTile = m_Frame->m_State.m_IsTile;
    frame->m_Algo.TechViz = m_Frame->m_Algo.TechViz;
    m_Frame = std::move(frame);
    m_PassText.clear();
    m_TexturesText.clear();
    if (updater) {
        updater->ClearDataSources();
    }
}

void l_vNEPassSystemFactory::_DeclareBackBuffers(vTextureResource* output) {
    vNEFrameResources& resources = m_Frame->m_Resources;
    vNEFrameTargets& targets = m_Frame->m_Targets;
    vNEPassSystemTextureDesc depth;
    depth.m_Format = m_Settings.m_DepthFormat;
    depth.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    // Captures depth by reference, so the fixed size set below for an output texture counts as
    // well.
    const auto makeFBO = [&](const std::string& color, const std::string& depthStencil, int32_t slice) {
        vNEPassSystemFBO fbo;
        fbo.SetSizeFrom(depth);
        fbo.AddRenderTarget(vNEFrameTargets::ELocation::eColor, color, slice);
        fbo.SetDepthStencilTarget(depthStencil, slice);
        return fbo;
    };

    targets.m_HasEyeLayers = output || m_Settings.m_HasEyeLayers;
    if (output) {
        const ONK::vSmartPtr<vTextureResource> texture(output);
        if (m_Frame->m_Updater) {
            m_Frame->m_Updater->HoldTexture(texture);
        }
        targets.m_OutputToTexture = true;
        targets.m_BackBufferColor = resources.m_Pool.DeclareTexture("OutputColorBuffer", texture, false);
        depth.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
        depth.m_Width = m_Settings.m_Viewport[2];
        depth.m_Height = m_Settings.m_Viewport[3];
        // One layer for each eye; the eye's number serves as slice in both targets below.
        depth.m_Depth = 2;
        targets.m_BackBufferDepth = resources._AcquireRenderTarget("FacticeBackBufferZ", depth);
        for (int32_t eye = 0; eye < 2; ++eye) {
            targets.m_EyeFBOs[static_cast<size_t>(eye)] =
                makeFBO(targets.m_BackBufferColor, targets.m_BackBufferDepth, eye);
        }
    } else {
        vNEPassSystemTextureDesc color;
        color.m_Format = m_Frame->m_FrameBuffers._GetColorFormat(0);
        color.m_Context = depth.m_Context;
        const auto acquireColor = [&](const char* name) {
            return resources._AcquireRenderTarget(name, color, true);
        };
        const auto acquireDepth = [&](const char* name) {
            return resources._AcquireRenderTarget(name, depth, true);
        };
        targets.m_BackBufferColor = acquireColor("BackBufferColor");
        targets.m_BackBufferDepth = acquireDepth("BackBufferZ");
        // Here each eye has textures of its own, so the slice is 0 for both.
        targets.m_EyeFBOs = {
            makeFBO(acquireColor("BackBufferColor_Left"), acquireDepth("BackBufferZ_Left"), 0),
            makeFBO(acquireColor("BackBufferColor_Right"), acquireDepth("BackBufferZ_Right"), 0)};
    }
    m_Frame->m_FrameBuffers.m_Stack._PushFBO(
        makeFBO(targets.m_BackBufferColor, targets.m_BackBufferDepth, 0));
}

void l_vNEPassSystemFactory::_FinalizeBuffers() {
    // Comes first because the texts are written from the frame as it is at that moment.
    m_Frame->m_Resources._DeclareTextureFiles(m_Frame->m_Passes);
    m_PassText = vNEPassSystemTexts::WritePasses(*m_Frame);
    m_TexturesText = vNEPassSystemTexts::WriteTextures(*m_Frame);
    m_CamerasText = vNEPassSystemTexts::WriteCameras(*m_Frame);
}

const char* l_vNEPassSystemFactory::GetFiltersBuffer() {
    // Written once on the first call; the pointer stays valid, whereas those to the other texts
    // last at most until the next generation.
    static const std::string s_Text = vNEPassSystemTexts::WriteFilters();
    return s_Text.c_str();
}

bool l_vNEPassSystemFactory::EvaluateGPUMemoryCost(GPUMemoryCost& cost, bool precise) const {
    return vNEMemoryCosts(*m_Frame).Evaluate(cost, precise);
}
