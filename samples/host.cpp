// A small host: starts the engine the way an application does, and prints what it learns.
#include <OndixBase/Driver.h>
#include <OndixBase/vNELifeCycle.h>

#include <cstdio>
#include <cstdlib>

namespace {

const char* ToText(bool answer) {
    return answer ? "yes" : "no";
}

void PrintDevice() {
    const char* vendor = "";
    const char* renderer = "";
    Driver_GetOpenGLVendorAndRenderer(&vendor, &renderer);
    std::printf("Device:           %s, %s\n", vendor, renderer);

    std::uint32_t textureSize = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    Driver_GetMaxTextureSize(&textureSize);
    Driver_GetMaxViewportSize(&width, &height);
    std::printf("Largest texture:  %u\n", textureSize);
    std::printf("Largest viewport: %u x %u\n", width, height);

    RurVRAMStatus memory;
    Driver_GetVRAMStatus(&memory);
    std::printf("GPUs:             %u\n", memory.m_Count);
}

void PrintFeatures() {
    for (const char* feature : {"BindlessTextures", "VaribaleRateShading", "DLSS"}) {
        std::printf("%-17s %s\n", feature, ToText(Driver_IsFeatureSupported(feature)));
    }
    std::printf("%-17s %s\n", "Ray tracing", ToText(Driver_IsAlgoSupported("Raytracing")));
}

}  // namespace

int main() {
    if (Driver_InitializeRenderEngine() != 0 || !vNELifeCycle::IsInitialized()) {
        std::fputs("The engine did not start.\n", stderr);
        return EXIT_FAILURE;
    }
    PrintDevice();
    PrintFeatures();
    const bool ended = vNELifeCycle::Terminate();
    std::printf("Engine ended:     %s\n", ToText(ended));
    return ended ? EXIT_SUCCESS : EXIT_FAILURE;
}
