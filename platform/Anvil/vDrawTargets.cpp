/*
 * Looks up the textures that are drawn into, locks them and finds the area that they all cover.
 * One target that can't be used makes the whole set incomplete: then the bounds are empty and
 * nothing is locked. The locks are kept in a member, so they outlast the constructor.
 */
#include <Anvil/vDrawTargets.h>
#include <Anvil/vHandleTable.h>

#include <algorithm>
#include <limits>

vDrawTargets::vDrawTargets(const vSoftwareDevice::Output& output, bool hasSurfaces) {
    constexpr int32_t kLargest = std::numeric_limits<int32_t>::max();
    m_Bounds = {0, 0, kLargest, kLargest};
    const size_t count = std::min(output.m_Colors.size(), m_Colors.size());
    for (size_t i = 0; i < count; ++i) {
        m_Colors[i] = _Find(output.m_Colors[i], false);
    }
    m_DepthStencil = _Find(output.m_DepthStencil, true);
    if (!m_IsComplete || m_Textures.empty()) {
        m_Bounds = {};
        return;
    }
    // _Find appended the depth texture last, so back() is that one only until the textures are
    // sorted.
    const auto depthTexture = m_DepthStencil.m_Texels != nullptr ? m_Textures.back() : nullptr;
    // One order for all threads, and each texture once.
    std::sort(m_Textures.begin(), m_Textures.end());
    // A texture may be bound twice, say with two of its layers, and one thread locking its mutex
    // twice could block forever.
    m_Textures.erase(std::unique(m_Textures.begin(), m_Textures.end()), m_Textures.end());
    for (const auto& texture : m_Textures) {
        m_Locks.emplace_back(texture->m_Mutex);
    }
    if (depthTexture != nullptr) {
        m_HasSurfaces = hasSurfaces;
        const vSoftwareDevice::Target& depth = output.m_DepthStencil;
        const vTexelImage image = depthTexture->GetImage(depth.m_Level, depth.m_Layer);
        m_Surfaces = {depthTexture->GetSurfaces(depth.m_Level, depth.m_Layer, hasSurfaces), 0, 0,
                      static_cast<int32_t>(image.m_Width), static_cast<int32_t>(image.m_Height)};
        if (m_Surfaces.m_First != nullptr) {
            m_Surfaces.m_Middles = depthTexture->GetMiddles(depth.m_Layer);
        }
        m_SurfaceAge = depthTexture->GetSurfaceAge(depth.m_Layer);
        m_HasScaledDepths = depthTexture->m_HasScaledDepths;
    }
}

vDrawTargets::~vDrawTargets() {
    // The body runs before the members are destroyed, so locks in m_Locks are still held here.
    std::ranges::for_each(m_Textures, [](const auto& texture) { texture->OnTexelsChanged(); });
}

vDrawTargets::Image vDrawTargets::_Find(const vSoftwareDevice::Target& target, bool isDepth) {
    // Having no texture leaves the set complete, unlike a handle that isn't found.
    if (target.m_Texture == 0) {
        return {};
    }
    const auto texture = GetHandleTable<vGraphicsTexture>().Find(target.m_Texture);
    if (texture == nullptr || texture->GetData(target.m_Level, target.m_Layer) == nullptr ||
        !vTexelCodec::IsSupported(texture->GetDesc().m_Format) ||
        vTextureFormat::GetInfo(texture->GetDesc().m_Format).IsDepth() != isDepth) {
        m_IsComplete = false;
        return {};
    }
    m_Textures.push_back(texture);
    const vTexelImage image = texture->GetImage(target.m_Level, target.m_Layer);
    // Colours 1024 wide with depths 512 wide leave 512. The bound starts at the largest int32_t
    // and only shrinks, so the cast back fits.
    m_Bounds.m_Right = static_cast<int32_t>(std::min<uint32_t>(m_Bounds.m_Right, image.m_Width));
    m_Bounds.m_Bottom = static_cast<int32_t>(std::min<uint32_t>(m_Bounds.m_Bottom, image.m_Height));
    return {image.m_Format, image.m_Texels, image.m_Width, vTextureFormat::GetInfo(image.m_Format).m_Bytes};
}
