/*
 * Decides when two descriptions ask for the same target and brings them into a comparable form.
 * Normalize has to run on a request before operator==, or differences without meaning would count.
 * An imported texture overrides the requested shape with its own.
 */
#include "model/vNEPassSystemTextureDesc.h"

#include <Kiln/vTextureResource.h>

#include <algorithm>
#include <tuple>

namespace {

// A new member counts in comparisons only when listed here. The size reference and the imported
// texture are missing because operator== treats them apart.
auto GetComparedFields(const vNEPassSystemTextureDesc& desc) {
    return std::tie(desc.m_Access, desc.m_SizeMode, desc.m_Width, desc.m_Height, desc.m_Depth,
                    desc.m_MipLevels, desc.m_SampleCount, desc.m_Format, desc.m_Target, desc.m_Context,
                    desc.m_D3DInterop, desc.m_ViewOf, desc.m_ViewFirstSlice, desc.m_ViewFirstMip,
                    desc.m_ViewSliceCount, desc.m_ViewMipCount, desc.m_SwapchainID);
}

vNEPassSystemTextureDesc::ETarget GetTarget(vTexture::Type type) {
    switch (type) {
        case vTexture::Type1D:
            return vNEPassSystemTextureDesc::Texture1D;
        case vTexture::TypeCube:
            return vNEPassSystemTextureDesc::TextureCube;
        case vTexture::Type3D:
            return vNEPassSystemTextureDesc::Texture3D;
        default:
            return vNEPassSystemTextureDesc::Texture2D;
    }
}

}  // namespace

bool vNEPassSystemTextureDesc::operator==(const vNEPassSystemTextureDesc& other) const {
    if (m_ImportedTexture || other.m_ImportedTexture) {
        return m_ImportedTexture == other.m_ImportedTexture;
    }
    // Two fixed sizes of 512 by 512 can be equal whatever reference they name, since it only
    // matters with ScaleParent.
    return GetComparedFields(*this) == GetComparedFields(other) &&
           (m_SizeMode != ScaleParent || m_SizeReference == other.m_SizeReference);
}

void vNEPassSystemTextureDesc::Normalize() {
    if (m_ImportedTexture) {
        const vTexture::ResourceDesc& texture = m_ImportedTexture->GetDesc();
        m_Target = GetTarget(texture.m_Type);
        // The texture's size is in texels, so a request that scaled the back buffer must stop
        // doing so: a width of 1024 would else be a factor.
        m_SizeMode = FixedSize;
        m_SizeReference.clear();
        m_Width = static_cast<float>(texture.m_Width);
        m_Height = static_cast<float>(texture.m_Height);
        m_Depth = std::max(texture.m_Depth, 1u);
        m_MipLevels = texture.m_MipCount;
        m_SampleCount = texture.m_SampleCount;
        m_Format = texture.m_Format;
        m_Context = vNEPassSystemContext::Global;
    }
    m_SampleCount = std::max(m_SampleCount, 1u);
    m_Width = std::max(0.0f, m_Width);  // in this order not-a-number becomes 0 too
    m_Height = std::max(0.0f, m_Height);
}
