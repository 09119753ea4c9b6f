#include <OndixBase/Driver.h>

int main() {
    Driver_InitializeRenderEngine();
    uint32_t size = 0;
    Driver_GetMaxTextureSize(&size);
    return size != 0 ? 0 : 1;
}
