#include "vPhysicalMaterial.h"

HRESULT vPhysicalMaterial::LoadFromResource(const char*, float*) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::LoadFromBuffer(const char*, float*) {
    return E_NOTIMPL;
}
HRESULT vPhysicalMaterial::SaveToBuffer(KelUnicodeString&) {
    return E_NOTIMPL;
}
