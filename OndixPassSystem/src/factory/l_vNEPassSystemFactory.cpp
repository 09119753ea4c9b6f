#include "factory/l_vNEPassSystemFactory.h"

#include <Anvil/vCapabilitiesManager.h>

#include "factory/vNEFrame.h"

namespace {

constexpr std::array s_TechniqueNames = {"Static",       "Dynamic",      "Sprite",       "GPGPU",
                                         "LargeAsmInit", "LargeAsmDraw", "LargeAsmFinal"};
static_assert(s_TechniqueNames.size() == vNEPassSystemFactory::vTechnique::eCount);

vTextureFormat::Type ChooseDepthFormat(const vCapabilitiesManager& capabilities) {
    for (const auto format : {vTextureFormat::D24_S8, vTextureFormat::D32F_S8}) {
        bool isSupported = false;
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
    m_Frame = std::make_unique<vNEFrame>(m_Settings, nullptr, nullptr);
}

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
}

void l_vNEPassSystemFactory::SetViewport(int x0, int y0, int x1, int y1, int targetWidth, int targetHeight) {
    const std::array rectangle = {static_cast<float>(x0), static_cast<float>(y0), static_cast<float>(x1),
                                  static_cast<float>(y1)};
    m_Settings.m_Viewport = rectangle;
    m_Settings.m_ViewportSize = {rectangle[2] - rectangle[0], rectangle[3] - rectangle[1]};
    if (targetWidth > 0 && targetHeight > 0) {
        const auto width = static_cast<float>(targetWidth);
        const auto height = static_cast<float>(targetHeight);
        m_Settings.m_NormalizedViewport = {rectangle[0] / width, rectangle[1] / height, rectangle[2] / width,
                                           rectangle[3] / height};
        m_Settings.m_SubViewport = x0 != 0 || y0 != 0 || x1 != targetWidth || y1 != targetHeight;
    } else {
        m_Settings.m_NormalizedViewport = {0, 0, 1, 1};
        m_Settings.m_SubViewport = false;
    }
}

const char* l_vNEPassSystemFactory::GetTechniqueName(int technique) {
    return technique >= 0 && technique < static_cast<int>(s_TechniqueNames.size())
               ? s_TechniqueNames[static_cast<size_t>(technique)]
               : nullptr;
}
