#pragma once
#include <Arbor/RurTexture.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

// The engine texture behind every IRurTexturePtr that the library hands out.
class vNETexture : public RurTexture {
public:
    explicit vNETexture(ONK::vSmartPtr<vTextureResource> resource) : m_Resource(std::move(resource)) {}

    // Empty while the texture has no GPU side.
    const ONK::vSmartPtr<vTextureResource>& GetResource() const { return m_Resource; }

private:
    ONK::vSmartPtr<vTextureResource> m_Resource;
};
