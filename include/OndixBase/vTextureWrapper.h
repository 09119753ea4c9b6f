#pragma once
#include <Anvil/vTexture.h>
#include <Arbor/KelReference.h>
#include <OndixBase/Export.h>
#include <OndixKernel/vPointers.h>

class KelPixelImage;

// Everything that it takes to create one texture: its description, its texels and the host image that they
// came from. Filled by vImageConverter, held by count.
class ONDIXBASE_API vTextureWrapper : public ONK::vRefPtrObject {
public:
    static ONK::vRefPtr<vTextureWrapper> Create();

    // Copies share the texels and the image.
    vTextureWrapper(const vTextureWrapper& other);
    vTextureWrapper& operator=(const vTextureWrapper& other);
    ~vTextureWrapper() override;

    vTexture::ResourceDesc GetDesc() const { return m_Desc; }
    vTexture::TransferDesc GetTransferDesc() const { return m_Transfer; }

private:
    friend class vImageConverter;

    vTextureWrapper();
    void _Fill(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer,
               const KelReference<KelPixelImage>& sourceImage = {});

    vTexture::ResourceDesc m_Desc;
    vTexture::TransferDesc m_Transfer;
    KelReference<KelPixelImage> m_SourceImage;
};
