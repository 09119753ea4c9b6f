// A small host: starts the engine the way an application does, has an off-screen support draw its scene and
// writes the picture. With --draws it also prints what the device can do, and the passes and draws of a
// frame.
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNELifeCycle.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string_view>

#include "Picture.h"
#include "Scene.h"

namespace {

const char* ToText(bool answer) {
    return answer ? "yes" : "no";
}

void PrintDevice() {
    const char* vendor = "";
    const char* renderer = "";
    Driver_GetOpenGLVendorAndRenderer(&vendor, &renderer);
    std::printf("Device            %s, %s\n", vendor, renderer);

    // These start at 0, so a query that leaves them alone prints 0 rather than a random number.
    uint32_t textureSize = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    Driver_GetMaxTextureSize(&textureSize);
    Driver_GetMaxViewportSize(&width, &height);
    std::printf("Largest texture   %u\n", textureSize);
    std::printf("Largest viewport  %u x %u\n", width, height);
    std::printf("Ray tracing       %s\n", ToText(Driver_IsAlgoSupported("Raytracing")));
    std::printf("Bindless textures %s\n", ToText(Driver_IsFeatureSupported("BindlessTextures")));
}

void PrintDraw(const vFrameRecord::Packet& packet) {
    const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(packet.m_Packet.m_Mesh);
    const vCommandList* const commands =
        vCmdGroupManager::GetCommands(static_cast<uint32_t>(packet.m_Packet.m_DrawCommand));
    // A packet whose mesh or commands can't be found is passed over without a line, so the listing
    // may have fewer draws than the pass has packets.
    if (mesh == nullptr || commands == nullptr) {
        return;
    }
    // Adds up plain and indexed draws alike: commands with counts of 6 and 36 print as 42
    // vertices. For an indexed draw that is the number of indices, so shared vertices count more
    // than once.
    uint32_t count = 0;
    for (const vCommand& command : commands->GetCommands()) {
        if (const auto* const draw = std::get_if<vDrawCommand>(&command.m_Values)) {
            count += draw->m_Count;
        } else if (const auto* const indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
            count += indexed->m_Count;
        }
    }
    // Stays black when the material is gone by now, as the packet has to lock it before use.
    float color[4] = {};
    if (const ONK::vSmartPtr<vMaterial> material = packet.m_Material.Lock()) {
        material->GetParameterFloat4("u_DiffuseColor", color);
    }
    // Depends on the order of the enumerators: whatever comes before TriangleList is printed as
    // lines.
    const bool isSurface = mesh->m_Topology >= vGeometryTopology::TriangleList;
    std::printf("      %4u vertices of %-9s at (%g, %g, %g), colour (%.2f, %.2f, %.2f)\n", count,
                isSurface ? "triangles" : "lines", packet.m_Matrix[12], packet.m_Matrix[13],
                packet.m_Matrix[14], color[0], color[1], color[2]);
}

void PrintFrame(const vFrameRecord& frame) {
    for (const vFrameRecord::Request& request : frame.GetRequests()) {
        // The names are passed with their lengths, since the data of a string_view needn't end
        // with a zero. The precision has to be an int, hence the casts.
        std::printf("  %.*s: %zu passes\n", static_cast<int>(request.m_GroupName.size()),
                    request.m_GroupName.data(), request.m_Passes.size());
        for (const vFrameRecord::Pass& pass : request.m_Passes) {
            std::printf("    %-20.*s %-32.*s", static_cast<int>(pass.m_Action.size()), pass.m_Action.data(),
                        static_cast<int>(pass.m_Name.size()), pass.m_Name.data());
            for (const std::string_view target : pass.m_Targets) {
                std::printf(" %.*s", static_cast<int>(target.size()), target.data());
            }
            std::printf("%s\n", pass.m_Outcome == vFrameRecord::Outcome::Run ? "" : " (left out)");
            for (const vFrameRecord::Packet& packet : pass.m_Packets) {
                PrintDraw(packet);
            }
        }
    }
}

bool DrawPicture(const char* path, bool printsDraws) {
    constexpr int kWidth = 960;
    constexpr int kHeight = 600;
    KelPixelImage picture(kWidth, kHeight, RGB_8BIT);
    Scene scene;
    const KelReference<KelSupport> support = scene.ShowIn(picture);
    support->GetLetter()->m_Settings.m_StaticQuality.m_SupersamplingMode = 1;  // smooth edges
    const ::list<KelGraphicWindow> noWindows;
    constexpr int kFrames = 4;
    for (int i = 1; i <= kFrames; ++i) {
        // Pulls the bolt to 10, 14, 18 and 22, so that each frame differs from the one before.
        // This happens ahead of the clock and isn't part of the time.
        scene.PullBolt(6.0 + 4.0 * i);
        const auto start = std::chrono::steady_clock::now();
        Driver_NotifyNewFrame(&noWindows);  // frees the images that were drawn before
        support->Draw();
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        std::printf("Frame %d           %.1f ms\n", i, time.count());
    }
    // Printed after the loop, so that the listing doesn't add to the measured times.
    if (printsDraws) {
        PrintFrame(vRenderManager::GetFrameRecord());
    }
    return WritePicture(path, picture);
}

}  // namespace

int main(int argumentCount, char** arguments) {
    const char* path = "frame.png";
    bool printsDraws = false;
    for (int i = 1; i < argumentCount; ++i) {
        if (std::string_view(arguments[i]) == "--draws") {
            printsDraws = true;
        } else {
            // Any other argument is the path, and the last one counts: "a.png --draws b.png"
            // writes b.png.
            path = arguments[i];
        }
    }
    // The final 0 keeps a value that the environment already has. This comes before the engine
    // starts, so that the variable is there from the beginning.
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 0);
    Driver_InitializeRenderEngine();
    if (!vNELifeCycle::IsInitialized()) {
        std::fputs("The engine did not start.\n", stderr);
        return EXIT_FAILURE;
    }
    if (printsDraws) {
        PrintDevice();
    }
    // The scene, the support and the picture are locals of DrawPicture, so they are released
    // before the engine is terminated. Termination follows even when writing has failed.
    const bool isWritten = DrawPicture(path, printsDraws);
    const bool hasEnded = vNELifeCycle::Terminate();
    if (!isWritten || !hasEnded) {
        // When both have failed, only the message about the picture appears.
        std::fputs(isWritten ? "The engine did not end.\n" : "The picture could not be written.\n", stderr);
        return EXIT_FAILURE;
    }
    std::printf("%s\n", std::filesystem::absolute(path).c_str());
    return EXIT_SUCCESS;
}
