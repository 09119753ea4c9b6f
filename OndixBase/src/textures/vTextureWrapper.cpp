/*
 * Creates texture wrappers with nothing but default construction behind them; _Fill later replaces
 * the description, the transfer data and the source image in one step, and copies take over
 * members one by one.
 */
#include <Easel/KelPixelImage.h>
#include <OndixBase/vTextureWrapper.h>

ONK::vRefPtr<vTextureWrapper> vTextureWrapper::Create() {
    return new vTextureWrapper;
}

vTextureWrapper::vTextureWrapper() = default;
vTextureWrapper::vTextureWrapper(const vTextureWrapper& other) = default;
vTextureWrapper& vTextureWrapper::operator=(const vTextureWrapper& other) = default;
vTextureWrapper::~vTextureWrapper() = default;

void vTextureWrapper::_Fill(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer,
                            const KelReference<KelPixelImage>& sourceImage) {
    m_Desc = desc;
    m_Transfer = transfer;
    m_SourceImage = sourceImage;
}
