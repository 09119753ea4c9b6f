#include <Easel/KelPixelImage.h>
#include <OndixBase/vTextureWrapper.h>

ONK::vRefPtr<vTextureWrapper> vTextureWrapper::Create() {
    return new vTextureWrapper;
}

vTextureWrapper::vTextureWrapper() = default;
vTextureWrapper::vTextureWrapper(const vTextureWrapper& other) = default;
vTextureWrapper& vTextureWrapper::operator=(const vTextureWrapper& other) = default;
vTextureWrapper::~vTextureWrapper() = default;
