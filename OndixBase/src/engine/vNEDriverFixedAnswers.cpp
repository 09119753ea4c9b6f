#include <OndixBase/Driver.h>

// Entries that the host still looks up: what stood behind them is done elsewhere, or no longer needed.

void Driver_ApiMarker() {}
void Driver_DeleteDLTexture() {}
void Driver_DeleteFBO() {}
void Driver_DeleteRenderAllData() {}
void Driver_DeleteRenderBuffer() {}
void Driver_RemoveRurMaterial() {}
void Driver_UnmapBuffer() {}

void* Driver_CreateGraphicWindowAux() {
    return nullptr;
}
void* Driver_CreateHardOcclusionSupport() {
    return nullptr;
}
void* Driver_CreateSupportDC() {
    return nullptr;
}
void* Driver_GetOGLVendor() {
    return nullptr;
}
void* Driver_LoadShaderTexture() {
    return nullptr;
}
void* Driver_LoadShaderTextureFile() {
    return nullptr;
}
void* Driver_MapBuffer() {
    return nullptr;
}
void* Driver_UncompressDXTNPixelImage() {
    return nullptr;
}

int32_t Driver_GetNonPowerOfTwoSupport() {
    return 1;
}
int32_t Driver_GetPBufferSupport() {
    return 1;
}
int32_t Driver_GetShadowMappingAbilityFlag() {
    return 1;
}
int32_t Driver_GetTextureRectangleAbilityFlag() {
    return 1;
}
int32_t Driver_IsOSMesaMode() {
    return 1;
}
int32_t Driver_IsOpenGLExtensionPresent() {
    return 1;
}
int32_t ORVALIS_Tarn2_INTERNAL_OndixBase() {
    return 1;
}
