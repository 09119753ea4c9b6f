/*
 * Gives callers the public face of the factory: its methods forward to a letter object that does
 * the work, and the free functions at the end wrap them for callers that hold just a pointer and
 * pass names as text. Platform, techniques, viewport and the other settings are made first,
 * Generate then builds the pass system from them, and the buffers are read last. The free
 * functions check pointers and names before they use the factory.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <OndixBase/vNEPassSystemFactory.h>
#include <Plinth/KelGraphicWindow.h>

#include <algorithm>
#include <array>
#include <memory>
#include <string_view>

#include "factory/l_vNEPassSystemFactory.h"
#include "factory/vNEStereoViews.h"
#include "viewdata/vNEShadows.h"

using EType = vNEPassSystemFactory::EType;
using vTechnique = vNEPassSystemFactory::vTechnique;
using vPlatform = vNEPassSystemFactory::vPlatform;

// One differing member is enough. A new member has to be added here as well, or a change in it
// goes unnoticed.
bool vNEPassSystemFactory::RTXAlgoProperties::operator!=(const RTXAlgoProperties& other) const {
    return m_AmbientOcclusion != other.m_AmbientOcclusion || m_HashGridAO != other.m_HashGridAO ||
           m_HashGridShadows != other.m_HashGridShadows || m_HashGridAOWithIBL != other.m_HashGridAOWithIBL ||
           m_Reflections != other.m_Reflections || m_SpecularShadows != other.m_SpecularShadows;
}

vNEPassSystemFactory::vNEPassSystemFactory() : m_Letter(std::make_shared<l_vNEPassSystemFactory>()) {}
// A copy shares the letter, so a setting made through one factory also holds for its copies.
vNEPassSystemFactory::vNEPassSystemFactory(const vNEPassSystemFactory&) = default;
vNEPassSystemFactory& vNEPassSystemFactory::operator=(const vNEPassSystemFactory&) = default;
vNEPassSystemFactory::~vNEPassSystemFactory() = default;

void vNEPassSystemFactory::ActivateDeferredDraw(bool activate) {
    m_Letter->ActivateDeferredDraw(activate);
}

void vNEPassSystemFactory::ActivateTechnique(vTechnique::EType technique, int activate) {
    m_Letter->ActivateTechnique(technique, activate);
}

void vNEPassSystemFactory::SetAAMode(KelViewpoint::RurAAMode mode) {
    m_Letter->SetAAMode(mode);
}

uint32_t vNEPassSystemFactory::GetSampleCount(const KelSupport& support, KelViewpoint::RurAAMode mode) {
    const l_KelSupport& letter = *support.GetLetter();
    // Takes precedence over the mode and the factor of the support.
    if (letter.IsAlgoActivated(KelRurAlgo::eOneSample)) {
        return 1;
    }
    // Raised to 1 before it is used as unsigned: a factor of 0 gives 1, and a negative one does
    // not turn into a huge count.
    const auto factor = static_cast<uint32_t>(std::max(letter.GetAAFactor(), 1));
    switch (mode) {
        case KelViewpoint::eSupportFactor:
            return factor;
        case KelViewpoint::eSupportFactorAtLeast4:
            // A factor of 1 becomes 4, while 2 and above are taken as they are.
            return factor < 2 ? 4 : factor;
        default:
            return 1;
    }
}

// Two supports are asked: the effective one for its pictures, the given one for the large
// assembly.
bool vNEPassSystemFactory::HasEyeLayers(KelSupport& support) {
    // A large assembly is put together in one picture.
    return vNEStereoViews::HasPictureForEachEye(KelGraphicWindow::GetEffectiveSupport(support)) &&
           support.GetLetter()->GetLargeAsmRenderComposition() == 0;
}

void vNEPassSystemFactory::SetDecalEnabled(bool enabled) {
    m_Letter->SetDecalEnabled(enabled);
}

bool vNEPassSystemFactory::SetPlatform(vPlatform::EType platform) {
    // Any other value is refused, and the platform set before stays in force.
    if (platform != vPlatform::eDefault && platform != vPlatform::eMobile) {
        return false;
    }
    m_Letter->SetPlatform(platform);
    return true;
}

vPlatform::EType vNEPassSystemFactory::GetPlatform() const {
    return m_Letter->GetPlatform();
}

void vNEPassSystemFactory::SetDepths(EDepths depths) {
    m_Letter->SetDepths(depths);
}

void vNEPassSystemFactory::SetEyeLayers(bool has) {
    m_Letter->SetEyeLayers(has);
}

void vNEPassSystemFactory::SetProjectionType(KelProjectionType type) {
    m_Letter->SetProjectionType(type);
}

void vNEPassSystemFactory::SetRTXAlgoProperties(RTXAlgoProperties whenStatic, RTXAlgoProperties whenDynamic) {
    m_Letter->SetRTXAlgoProperties(whenStatic, whenDynamic);
}

void vNEPassSystemFactory::SetRaytracingOutput(const IRurTexturePtr& texture) {
    m_Letter->SetRaytracingOutput(texture);
}

void vNEPassSystemFactory::SetRenderResolution(int width, int height) {
    m_Letter->SetRenderResolution(width, height);
}

void vNEPassSystemFactory::SetViewport(int x0, int y0, int x1, int y1, int targetWidth, int targetHeight) {
    m_Letter->SetViewport(x0, y0, x1, y1, targetWidth, targetHeight);
}

void vNEPassSystemFactory::SetWindowType(vWindow::EType type) {
    m_Letter->SetWindowType(type);
}

void vNEPassSystemFactory::Generate(KelSupport& support, EType type, vNEShadows* shadows,
                                    vNEPassSystemUpdater* updater, vTextureResource* output) {
    m_Letter->Generate(support, type, shadows, updater, output);
}

const char* vNEPassSystemFactory::GetPassBuffer() const {
    return m_Letter->GetPassBuffer();
}

const char* vNEPassSystemFactory::GetTexturesBuffer() const {
    return m_Letter->GetTexturesBuffer();
}

const char* vNEPassSystemFactory::GetCamerasBuffer() const {
    return m_Letter->GetCamerasBuffer();
}

const char* vNEPassSystemFactory::GetFiltersBuffer() const {
    // Called on the class and not on the letter, so the filters do not depend on the settings of
    // this factory.
    return l_vNEPassSystemFactory::GetFiltersBuffer();
}

bool vNEPassSystemFactory::EvaluateGPUMemoryCost(GPUMemoryCost& cost, bool precise) const {
    return m_Letter->EvaluateGPUMemoryCost(cost, precise);
}

const char* vNEPassSystemFactory::GetTechniqueName(int technique) {
    return l_vNEPassSystemFactory::GetTechniqueName(technique);
}

namespace {

// A string view must not be made from a null pointer. Null becomes an empty text, which matches
// none of the names in this file.
std::string_view GetText(const char* text) {
    return text ? text : "";
}

struct vTypeName {
    std::string_view m_Name;
    EType m_Type;
};
// The types that can be asked for by name. Others, such as eMainCID, cannot be reached through
// VNEPS_Generate.
constexpr std::array s_TypeNames = {vTypeName{"Background", EType::eBackground},
                                    vTypeName{"Default3D", EType::eDefault3D},
                                    vTypeName{"Default2D", EType::eDefault2D},
                                    vTypeName{"Main", EType::eMain}, vTypeName{"CID3D", EType::eCID3D}};

// Pairs a name with the method to call, so that another buffer needs just a new row in the table.
struct vBufferName {
    std::string_view m_Name;
    const char* (vNEPassSystemFactory::*m_Get)() const;
};
constexpr std::array s_BufferNames = {vBufferName{"Pass", &vNEPassSystemFactory::GetPassBuffer},
                                      vBufferName{"Textures", &vNEPassSystemFactory::GetTexturesBuffer},
                                      vBufferName{"Cameras", &vNEPassSystemFactory::GetCamerasBuffer},
                                      vBufferName{"Filters", &vNEPassSystemFactory::GetFiltersBuffer}};

}  // namespace

// The caller owns the result and gives it back through VNEPS_DeleteFactory. A null or unknown
// platform name is no error: the factory keeps the platform it was created with.
vNEPassSystemFactory* VNEPS_CreateFactory(const char* platform, int staticOn, int dynamicOn, int spriteOn) {
    auto factory = std::make_unique<vNEPassSystemFactory>();
    if (GetText(platform) == "Default") {
        factory->SetPlatform(vPlatform::eDefault);
    } else if (GetText(platform) == "Mobile") {
        factory->SetPlatform(vPlatform::eMobile);
    }
    factory->ActivateTechnique(vTechnique::eStatic, staticOn);
    factory->ActivateTechnique(vTechnique::eDynamic, dynamicOn);
    factory->ActivateTechnique(vTechnique::eSprite, spriteOn);
    // Until here the pointer owns the factory, so an exception in the setup would still free it.
    return factory.release();
}

// Null is allowed, as delete does nothing with it.
void VNEPS_DeleteFactory(vNEPassSystemFactory* factory) {
    delete factory;
}

void VNEPS_Generate(vNEPassSystemFactory* factory, KelSupport* support, const char* typeName, int width,
                    int height) {
    if (!factory || !support) {
        return;
    }
    // The viewport fills the whole target: 800 by 600 gives the corners (0, 0) and (800, 600) in a
    // target of the same size. This and the eye layers are set even if the type name turns out to
    // be unknown, in which case nothing is generated.
    factory->SetViewport(0, 0, width, height, width, height);
    factory->SetEyeLayers(vNEPassSystemFactory::HasEyeLayers(*support));
    const auto type = std::ranges::find(s_TypeNames, GetText(typeName), &vTypeName::m_Name);
    if (type != s_TypeNames.end()) {
        // Lives just for this call, so what Generate gets is a pointer to a local object.
        vNEShadows shadows;
        const auto& viewpoints = support->GetListOfViewpoint();
        const auto* const main = std::ranges::find_if(viewpoints, Kel3DViewpoint::IsMain3D);
        // Without a main 3D viewpoint the shadows are updated with null in its place. They are
        // taken from the support as given, while the passes are generated for its effective
        // support.
        shadows.Update(*support, main != viewpoints.end() ? *main : nullptr);
        factory->Generate(KelGraphicWindow::GetEffectiveSupport(*support), type->m_Type, &shadows, nullptr,
                          nullptr);
    }
}

const char* VNEPS_GetBufferPtr(vNEPassSystemFactory* factory, const char* name) {
    const auto buffer = std::ranges::find(s_BufferNames, GetText(name), &vBufferName::m_Name);
    // Null stands for a missing factory as well as for a null or unknown name; the table entry is
    // used only after both tests.
    return factory && buffer != s_BufferNames.end() ? (factory->*buffer->m_Get)() : nullptr;
}

bool VNEPS_EvaluateGPUMemoryCost(vNEPassSystemFactory* factory, bool precise, uint64_t* totalBytes,
                                 uint32_t* accelerationStructureCount) {
    vNEPassSystemFactory::GPUMemoryCost cost;
    // The pointers are tested first, so the estimate is made only when there is a place for its
    // result. On failure both outputs keep the values the caller gave them.
    if (!factory || !totalBytes || !accelerationStructureCount ||
        !factory->EvaluateGPUMemoryCost(cost, precise)) {
        return false;
    }
    *totalBytes = cost.m_Total;
    *accelerationStructureCount = cost.m_AccelerationStructureCount;
    return true;
}
