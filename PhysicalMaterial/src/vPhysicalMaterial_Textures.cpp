#include "vPhysicalMaterial.h"

HRESULT vPhysicalMaterial::SetMapTexture(VPM::ParameterMap::Type, KelPixelImage*) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloat3Texture(VPM::ParameterFloat3::Type, KelPixelImage*) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloatTexture(VPM::ParameterFloat::Type, KelPixelImage*) {
    return E_NOTIMPL;
}
KelPixelImage* vPhysicalMaterial::GetMapTexture(VPM::ParameterMap::Type) {
    return nullptr;
}
const KelPixelImage* vPhysicalMaterial::GetMapTexture(VPM::ParameterMap::Type) const {
    return nullptr;
}
KelPixelImage* vPhysicalMaterial::GetFloat3Texture(VPM::ParameterFloat3::Type) {
    return nullptr;
}
const KelPixelImage* vPhysicalMaterial::GetFloat3Texture(VPM::ParameterFloat3::Type) const {
    return nullptr;
}
KelPixelImage* vPhysicalMaterial::GetFloatTexture(VPM::ParameterFloat::Type) {
    return nullptr;
}
const KelPixelImage* vPhysicalMaterial::GetFloatTexture(VPM::ParameterFloat::Type) const {
    return nullptr;
}
bool vPhysicalMaterial::HasMapTexture(VPM::ParameterMap::Type) {
    return false;
}
bool vPhysicalMaterial::HasFloat3Texture(VPM::ParameterFloat3::Type) {
    return false;
}
bool vPhysicalMaterial::HasFloatTexture(VPM::ParameterFloat::Type) {
    return false;
}
HRESULT vPhysicalMaterial::UpdateMapTexture(VPM::ParameterMap::Type) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::UpdateFloat3Texture(VPM::ParameterFloat3::Type) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::UpdateFloatTexture(VPM::ParameterFloat::Type) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetMapTextureName(VPM::ParameterMap::Type, const char*) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloat3TextureName(VPM::ParameterFloat3::Type, const char*) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloatTextureName(VPM::ParameterFloat::Type, const char*) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetMapTextureName(VPM::ParameterMap::Type, KelString&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetFloat3TextureName(VPM::ParameterFloat3::Type, KelString&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetFloatTextureName(VPM::ParameterFloat::Type, KelString&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetMapSampling(VPM::ParameterMap::Type, const VPM::SamplingDesc&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloat3Sampling(VPM::ParameterFloat3::Type, const VPM::SamplingDesc&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloatSampling(VPM::ParameterFloat::Type, const VPM::SamplingDesc&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetMapSampling(VPM::ParameterMap::Type, VPM::SamplingDesc&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetFloat3Sampling(VPM::ParameterFloat3::Type, VPM::SamplingDesc&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetFloatSampling(VPM::ParameterFloat::Type, VPM::SamplingDesc&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetMapsSampling(const VPM::SamplingDesc&) {
    return E_NOTIMPL;
}
const VPM::SamplingDesc* vPhysicalMaterial::GetMapsSampling() {
    return &m_MapsSampling;
}
HRESULT vPhysicalMaterial::SetMapUvTransform(VPM::ParameterMap::Type, const Kel3x3Matrix&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloat3UvTransform(VPM::ParameterFloat3::Type, const Kel3x3Matrix&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFloatUvTransform(VPM::ParameterFloat::Type, const Kel3x3Matrix&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetMapUvTransform(VPM::ParameterMap::Type, Kel3x3Matrix&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetFloat3UvTransform(VPM::ParameterFloat3::Type, Kel3x3Matrix&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::GetFloatUvTransform(VPM::ParameterFloat::Type, Kel3x3Matrix&) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SetFlakesTexture(const char*) {
    return E_NOTIMPL;
}
void vPhysicalMaterial::_TakeDeclaredSamplings() {}
void vPhysicalMaterial::_RestoreTextures() {}
