/*
 * Gives the passes their textures, buffers, acceleration structures and programs by name or group.
 * Entries of m_Resources stand at the same index as in the description's list, which is how a name
 * leads to its GPU objects. Render targets and buffers are made when first asked for, after their
 * bytes were counted against a common limit. Following views and size references, _GetTarget and
 * _GetSize call each other. Update carries unchanged entries over and drops the programs, so that
 * they are built again from the new description.
 */
#include "Kiln/vPassSystemRuntime.h"

#include "Kiln/vCutEdges.h"
#include "Kiln/vCutOutlines.h"
#include "Kiln/vDrawMemory.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPassResourceManager.h"
#include "Kiln/vRayTracing.h"
#include "Kiln/vResourceManager.h"
#include "Kiln/vShadowMaps.h"
#include "Kiln/vTextureResource.h"

#include <Anvil/vGraphicsCore.h>
#include <OndixKernel/vLog.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <string>
#include <utility>

using Desc = vPassResourceDesc;

// One entry of the description with the GPU objects made for it. The destructor deletes the
// handles, so a copy would delete them twice; handles never made are still 0 there.
struct vPassSystemRuntime::Resource {
    explicit Resource(const Desc& desc) : m_Desc(desc) {}
    Resource(const Resource&) = delete;
    Resource& operator=(const Resource&) = delete;
    ~Resource() {
        vGraphicsCore::DeleteTexture(nullptr, m_Texture);
        vGraphicsCore::DeleteBuffer(nullptr, m_Buffer);
    }

    // Asks the resource manager once: a missing file isn't searched for in every frame.
    uint32_t GetFileTexture() {
        if (!m_IsFileAsked) {
            vResourceManager* const manager = vResourceManager::GetInstance();
            // Only a question that reached a manager counts as asked. Before the manager exists
            // the call gives 0 and the next one tries again, while a null answer from the manager
            // is kept.
            m_IsFileAsked = manager != nullptr;
            m_File = manager ? dynamic_cast<vTextureResource*>(manager->Get("Texture", m_Desc.m_File.data()))
                             : nullptr;
        }
        return m_File ? m_File->GetHandle() : 0;
    }

    Desc m_Desc;
    uint32_t m_Texture = 0;  // of a render target
    vPassSize m_Size;        // that the texture was made for
    uint32_t m_Buffer = 0;
    uint64_t m_Memory = 0;  // of the texture or buffer
    vBVH m_BVH;
    vShaderBindingTable m_ShaderBindingTable;

private:
    ONK::vSmartPtr<vTextureResource> m_File;
    bool m_IsFileAsked = false;
};

namespace {

struct BackBufferName {
    std::string_view m_Name;
    uint32_t m_Eye;  // layer of a target with two
    // Empty where the name fits both uses and the caller's choice decides.
    std::optional<vPassSystemRuntime::Use> m_Use;
    bool m_IsApart = false;
};

constexpr std::array<BackBufferName, 10> kBackBuffers = {{
    {"BackBuffer", 0, std::nullopt},
    {"BackBufferLeft", 0, std::nullopt},
    {"BackBufferRight", 1, std::nullopt},
    {"BackBufferColor", 0, vPassSystemRuntime::Use::Color},
    {"BackBufferColor_Left", 0, vPassSystemRuntime::Use::Color},
    {"BackBufferColor_Right", 1, vPassSystemRuntime::Use::Color},
    {"BackBufferZ", 0, vPassSystemRuntime::Use::Depth},
    {"BackBufferZ_Left", 0, vPassSystemRuntime::Use::Depth},
    {"BackBufferZ_Right", 1, vPassSystemRuntime::Use::Depth},
    {"BackBufferZ_Apart", 0, vPassSystemRuntime::Use::Depth, true},
}};

const BackBufferName* FindBackBuffer(std::string_view name) {
    // The prefix turns away ordinary names before the table is searched. It isn't enough by
    // itself: a name that only begins this way and isn't in the table gives null too.
    if (!name.starts_with("BackBuffer")) {
        return nullptr;
    }
    const auto found = std::ranges::find(kBackBuffers, name, &BackBufferName::m_Name);
    return found != kBackBuffers.end() ? &*found : nullptr;
}

uint32_t Scale(uint32_t size, float factor) {
    // Fractions are cut off, and the limits apply before the cast, so the result always fits: 1080
    // by 0.5 gives 540, 3 by 0.25 gives 0.75 and so 1. With a size of 1 the factor is itself the
    // size in texels.
    return static_cast<uint32_t>(std::clamp(static_cast<double>(size) * factor, 1.0, 32768.0));
}

uint32_t GetLayerCount(uint32_t texture) {
    const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(texture);
    return desc != nullptr ? static_cast<uint32_t>(vTexture::GetLevelExtent(*desc, 0).m_Layers) : 0;
}

vTexturePart GetWholeTexture(uint32_t texture) {
    const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(texture);
    return desc != nullptr
               ? vTexturePart{texture, 0, vTexture::GetLevelCount(*desc), 0, GetLayerCount(texture)}
               : vTexturePart();
}

// The part of a texture that a view sees; none when it lies outside.
vTexturePart GetView(const vTexturePart& parent, const Desc& desc) {
    // Has to come before the subtractions below, which are unsigned and would wrap. An empty
    // parent has no levels and ends here as well.
    if (desc.m_ViewFirstMip >= parent.m_LevelCount || desc.m_ViewFirstSlice >= parent.m_LayerCount) {
        return {};
    }
    const auto getCount = [](uint32_t asked, uint32_t rest) {
        return asked == 0 ? rest : std::min(asked, rest);
    };
    // Places count from the whole texture, not from the parent, so views of views add up. With 10
    // levels in the parent and a first mip of 2, an asked count of 0 or 20 gives 8 levels, and 3
    // gives 3.
    return {parent.m_Texture, parent.m_FirstLevel + desc.m_ViewFirstMip,
            getCount(desc.m_ViewMipCount, parent.m_LevelCount - desc.m_ViewFirstMip),
            parent.m_FirstLayer + desc.m_ViewFirstSlice,
            getCount(desc.m_ViewSliceCount, parent.m_LayerCount - desc.m_ViewFirstSlice)};
}

vTexture::ResourceDesc Describe(const Desc& desc, vPassSize size) {
    // Indexed by the value of m_Target, so the order must follow that enumeration.
    static constexpr std::array kTypes = {vTexture::Type1D, vTexture::Type2D, vTexture::Type3D,
                                          vTexture::TypeCube};

    // As GPUs do, and for the same reason: texels of four bytes are faster.
    const vTextureFormat::Type format = desc.m_Format == vTextureFormat::None  ? vTextureFormat::RGBA8
                                        : desc.m_Format == vTextureFormat::D24 ? vTextureFormat::D24_S8
                                                                               : desc.m_Format;
    // A depth, mip count or sample count of 0 in the entry stands for 1.
    vTexture::ResourceDesc texture(kTypes[static_cast<size_t>(desc.m_Target)], format, vTexture::UsageDefault,
                                   size.m_Width, size.m_Height, std::max(desc.m_Depth, 1u),
                                   std::max(desc.m_MipLevels, 1u), false);
    texture.m_SampleCount = std::max(desc.m_SampleCount, 1u);
    return texture;
}

}  // namespace

vPassSystemRuntime::vPassSystemRuntime()
    : m_DrawMemory(std::make_unique<vDrawMemory>()),
      m_CutEdges(std::make_unique<vCutEdges>()),
      m_CutOutlines(std::make_unique<vCutOutlines>()),
      m_ShadowMaps(std::make_unique<vShadowMaps>()) {}

// Defined here, where Resource and the types behind the unique pointers are complete; the header
// only declares them.
vPassSystemRuntime::~vPassSystemRuntime() = default;

vPassSystemRuntime* vPassSystemRuntime::CreateInstance(const vPassSystemDesc& desc, uint32_t renderBuffer) {
    auto* const runtime = new vPassSystemRuntime;
    runtime->Update(desc, renderBuffer);
    return runtime;
}

void vPassSystemRuntime::Update(const vPassSystemDesc& desc, uint32_t renderBuffer) {
    std::vector<std::unique_ptr<Resource>> resources;
    resources.reserve(desc.GetResources().size());
    for (const Desc& entry : desc.GetResources()) {
        // _FindPlace still searches the former description and its resources, so neither member
        // may be replaced before this loop ends.
        std::unique_ptr<Resource>* const former = _FindPlace(entry.m_Name);
        // The place is null once its resource was moved out. If a name occurs twice in the new
        // list, the second entry therefore gets a resource of its own.
        if (former != nullptr && *former && (*former)->m_Desc == entry) {
            (*former)->m_Desc = entry;  // equal, but its texts are those that stay
            resources.push_back(std::move(*former));
        } else {
            resources.push_back(std::make_unique<Resource>(entry));
        }
    }
    // Deletes the resources that no new entry took over, with their textures and buffers. The sum
    // is then made anew from those that remain.
    m_Resources = std::move(resources);
    m_Memory = 0;
    for (const std::unique_ptr<Resource>& resource : m_Resources) {
        m_Memory += resource->m_Memory;
    }
    m_Desc = desc;
    m_RenderBuffer = renderBuffer;
    // Programs were made from the former description, so every group starts with an empty slot
    // that GetProgram fills.
    m_Programs.assign(m_Desc.GetGroupCount(), nullptr);
    *m_ShadowMaps = {};
}

const char* vPassSystemRuntime::GetFilterName(uint32_t bit) const {
    const std::vector<std::string_view>& names = m_Desc.GetFilterNames();
    return bit < names.size() ? names[bit].data() : nullptr;
}

vTexturePart vPassSystemRuntime::FindTarget(std::string_view name, Use use) {
    // Names of back buffers go first, so a listed resource with such a name is never reached from
    // here.
    if (const BackBufferName* const backBuffer = FindBackBuffer(name)) {
        // A use fixed by the name wins over the caller's: "BackBufferColor" gives the color target
        // even when depth is asked for, while "BackBuffer" follows the caller.
        const bool isDepth = backBuffer->m_Use.value_or(use) == Use::Depth;
        const auto getTarget = backBuffer->m_IsApart ? vPassResourceManager::GetApartDepthTarget
                               : isDepth             ? vPassResourceManager::GetDepthTarget
                                                     : vPassResourceManager::GetColorTarget;
        const vRenderBufferTarget target = getTarget(m_RenderBuffer);
        // The right eye takes the next layer. Where the target has no such layer, both eyes share
        // the target's own one.
        const uint32_t layer = target.m_Layer + backBuffer->m_Eye;
        return {target.m_Texture, 0, 1, layer < GetLayerCount(target.m_Texture) ? layer : target.m_Layer, 1};
    }
    std::unique_ptr<Resource>* const place = _FindPlace(name);
    return place != nullptr ? _GetTarget(**place) : vTexturePart();
}

uint32_t vPassSystemRuntime::GetBuffer(std::string_view name) {
    std::unique_ptr<Resource>* const place = _FindPlace(name);
    if (place == nullptr) {
        return 0;
    }
    Resource& resource = **place;
    const Desc& desc = resource.m_Desc;
    const bool isBuffer =
        desc.m_Type == Desc::Type::UnorderedBuffer || desc.m_Type == Desc::Type::TextureBuffer;
    // A buffer that couldn't be made is tried again on the next call. _TakeMemory first gives back
    // what this resource had counted, so repeated attempts don't add up.
    if (resource.m_Buffer == 0 && isBuffer && _TakeMemory(resource, desc.m_Size)) {
        vBuffer::Desc buffer;
        buffer.m_Size = desc.m_Size;
        buffer.m_Kind = 5;
        vGraphicsCore::CreateBuffer(nullptr, buffer, resource.m_Buffer);
    }
    return resource.m_Buffer;
}

vBVH* vPassSystemRuntime::GetBVH(std::string_view name) {
    std::unique_ptr<Resource>* const place = _FindPlace(name);
    // The address stays good while the entry is kept, because Update moves the pointer to the
    // resource and not the resource itself.
    return place != nullptr && (*place)->m_Desc.m_Type == Desc::Type::AS ? &(*place)->m_BVH : nullptr;
}

vShaderBindingTable* vPassSystemRuntime::GetShaderBindingTable(std::string_view name) {
    return GetBVH(name) != nullptr ? &(*_FindPlace(name))->m_ShaderBindingTable : nullptr;
}

std::shared_ptr<const vPassProgram> vPassSystemRuntime::GetProgram(uint32_t group) {
    if (group >= m_Programs.size()) {
        return nullptr;
    }
    // Callers share ownership, so a program that is still in use outlives an Update that empties
    // its slot. A null result isn't remembered and is asked for again.
    if (!m_Programs[group]) {
        m_Programs[group] = vPassProgram::Create(m_Desc, group);
    }
    return m_Programs[group];
}

std::unique_ptr<vPassSystemRuntime::Resource>* vPassSystemRuntime::_FindPlace(std::string_view name) {
    const Desc* const desc = m_Desc.GetResource(name);
    // The distance from the start of the description's list is the index in m_Resources. The
    // returned address aims into that vector and ends when Update replaces it.
    return desc != nullptr ? &m_Resources[static_cast<size_t>(desc - m_Desc.GetResources().data())] : nullptr;
}

// All textures and buffers together may take as much; what goes beyond is a damaged text. The richest frames
// have about sixteen targets of the size that they are drawn at, of 16 bytes a texel. A quarter of the
// machine's memory is left to all else: without any, the system would end the process.
uint64_t vPassSystemRuntime::_GetMostMemory() const {
    constexpr uint64_t kGigabyte = uint64_t{1} << 30;
    vPassSize buffer;
    vPassResourceManager::GetSize(m_RenderBuffer, buffer.m_Width, buffer.m_Height);
    const uint64_t texels = std::max(uint64_t{buffer.m_Width} * buffer.m_Height,
                                     uint64_t{m_DrawSize.m_Width} * m_DrawSize.m_Height);
    static const uint64_t s_Machine =
        static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGE_SIZE));
    // For 3840 x 2160 texels this is 8294400 * 256 bytes, about 2 GB; 1920 x 1080 would give about
    // 0.5 GB and is raised to 1 GB. The inner clamp keeps the upper limit from falling below the
    // lower one on small machines, which std::clamp doesn't allow.
    return std::clamp(texels * 16 * 16, kGigabyte, std::clamp(s_Machine / 4 * 3, kGigabyte, 16 * kGigabyte));
}

// In place of what the resource had. False when there isn't enough left.
bool vPassSystemRuntime::_TakeMemory(Resource& resource, uint64_t size) {
    // The old share is given back even if the new one is refused, so a caller must have deleted
    // the old object before.
    m_Memory -= std::exchange(resource.m_Memory, 0);
    const uint64_t most = _GetMostMemory();
    // Written without a sum that could overflow; the first test keeps the subtraction from
    // wrapping. With a limit of 1000 and 700 taken, 400 is refused because 700 > 600.
    if (size > most || m_Memory > most - size) {
        return false;
    }
    m_Memory += size;
    resource.m_Memory = size;
    return true;
}

// The chain of references was found to end when the texts were read.
vTexturePart vPassSystemRuntime::_GetTarget(Resource& resource) {
    const Desc& desc = resource.m_Desc;
    if (desc.m_Type == Desc::Type::Texture) {
        return GetWholeTexture(resource.GetFileTexture());
    }
    if (desc.m_Type != Desc::Type::RenderTarget) {
        return {};
    }
    if (!desc.m_ViewOf.empty()) {
        // The view's own format picks the use, which matters when it looks at a back buffer whose
        // name leaves that open.
        const bool isDepth = vTextureFormat::GetInfo(desc.m_Format).IsDepth();
        return GetView(FindTarget(desc.m_ViewOf, isDepth ? Use::Depth : Use::Color), desc);
    }
    const vPassSize size = _GetSize(resource);
    // Compared on every call, so a target follows its reference when that changes size. While
    // there is no texture each call tries again, hence the message that is logged once.
    if (resource.m_Texture == 0 || resource.m_Size != size) {
        vGraphicsCore::DeleteTexture(nullptr, resource.m_Texture);
        resource.m_Texture = 0;
        resource.m_Size = size;
        const vTexture::ResourceDesc texture = Describe(desc, size);
        // Without a reference size no texture is made. Asking for 0 bytes still gives back the
        // share of the texture deleted above. The width is enough to test, since _GetSize gives a
        // target either two zeros or two sizes of at least 1.
        const bool isEmpty = size.m_Width == 0;
        const bool isAllowed = _TakeMemory(resource, isEmpty ? 0 : vTexture::GetBufferSize(texture, 0));
        if (!isAllowed ||
            (!isEmpty && !vGraphicsCore::CreateTexture(nullptr, texture, {}, resource.m_Texture))) {
            ONK::LogOnce(4, "Target \"%s\" of %u x %u texels isn't made: too much memory for one picture",
                         desc.m_Name.data(), size.m_Width, size.m_Height);
        }
    }
    return GetWholeTexture(resource.m_Texture);
}

// The size of a target that is no view comes from its entry alone, without touching its texture;
// _GetTarget relies on this when it asks for the size before making one. Views and files are
// measured on the texture itself, at the first level that the view sees.
vPassSize vPassSystemRuntime::_GetSize(Resource& resource) {
    const Desc& desc = resource.m_Desc;
    if (desc.m_Type != Desc::Type::RenderTarget || !desc.m_ViewOf.empty()) {
        const vTexturePart target = _GetTarget(resource);
        const vTexture::ResourceDesc* const texture = vGraphicsCore::GetTextureDesc(target.m_Texture);
        if (texture == nullptr) {
            return {};
        }
        const vTexture::LevelExtent extent = vTexture::GetLevelExtent(*texture, target.m_FirstLevel);
        return {extent.m_Width, extent.m_Height};
    }
    if (desc.m_SizeMode == Desc::SizeMode::FixedSize) {
        return {Scale(1, desc.m_Width), Scale(1, desc.m_Height)};
    }
    vPassSize reference;
    if (desc.m_SizeReference.empty() || FindBackBuffer(desc.m_SizeReference) != nullptr) {
        vPassResourceManager::GetSize(m_RenderBuffer, reference.m_Width, reference.m_Height);
    } else if (std::unique_ptr<Resource>* const place = _FindPlace(desc.m_SizeReference)) {
        // References may chain: half of a target that is half of 1920 wide gives 960, then 480. An
        // unknown name leaves the reference at zero.
        reference = _GetSize(**place);
    }
    // Zero must be caught here, because Scale would raise it to 1 and a target of one texel would
    // be made.
    return reference.m_Width == 0 || reference.m_Height == 0
               ? vPassSize()
               : vPassSize{Scale(reference.m_Width, desc.m_Width), Scale(reference.m_Height, desc.m_Height)};
}
