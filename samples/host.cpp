// A small host: starts the engine the way an application does, prints what it learns, has an off-screen
// support draw some frames of a small scene, prints what each one did and writes the picture.
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelColorMap.h>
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
    if (mesh == nullptr || commands == nullptr) {
        return;
    }
    uint32_t count = 0;
    for (const vCommand& command : commands->GetCommands()) {
        if (const auto* const draw = std::get_if<vDrawCommand>(&command.m_Values)) {
            count += draw->m_Count;
        } else if (const auto* const indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
            count += indexed->m_Count;
        }
    }
    float color[4] = {};
    if (const ONK::vSmartPtr<vMaterial> material = packet.m_Material.Lock()) {
        material->GetParameterFloat4("u_DiffuseColor", color);
    }
    const bool isSurface = mesh->m_Topology >= vGeometryTopology::TriangleList;
    std::printf("      %2u vertices of %-9s at (%g, %g, %g), colour (%.2f, %.2f, %.2f)\n", count,
                isSurface ? "triangles" : "lines", packet.m_Matrix[12], packet.m_Matrix[13],
                packet.m_Matrix[14], color[0], color[1], color[2]);
}

void PrintDraws(const vFrameRecord& frame) {
    for (const vFrameRecord::Request& request : frame.GetRequests()) {
        for (const vFrameRecord::Pass& pass : request.m_Passes) {
            if (!pass.m_Packets.empty()) {
                std::printf("    %.*s\n", static_cast<int>(pass.m_Name.size()), pass.m_Name.data());
            }
            for (const vFrameRecord::Packet& packet : pass.m_Packets) {
                PrintDraw(packet);
            }
        }
    }
}

void PrintPasses(const vFrameRecord& frame) {
    for (const vFrameRecord::Request& request : frame.GetRequests()) {
        std::printf("  %.*s: %zu passes\n", static_cast<int>(request.m_GroupName.size()),
                    request.m_GroupName.data(), request.m_Passes.size());
        for (const vFrameRecord::Pass& pass : request.m_Passes) {
            std::printf("    %-20.*s %-32.*s", static_cast<int>(pass.m_Action.size()), pass.m_Action.data(),
                        static_cast<int>(pass.m_Name.size()), pass.m_Name.data());
            for (const std::string_view target : pass.m_Targets) {
                std::printf(" %.*s", static_cast<int>(target.size()), target.data());
            }
            std::printf("%s\n", pass.m_Outcome == vFrameRecord::Outcome::Run ? "" : " (left out)");
        }
    }
}

KelReference<KelPixelImage> DrawFrames(int width, int height) {
    KelColorMap colors;
    KelSupport model(width, height, nullptr);
    model.m_Settings.m_ColorMap = &colors;
    model.m_Settings.m_BackgroundColor = KelRurColorf(0.2f, 0.3f, 0.45f, 1.0f);

    const auto support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, nullptr, 0, 0));
    Scene scene;
    support->AddViewpoint(scene.GetViewpoint());

    constexpr int frames = 4;
    for (int i = 1; i <= frames; ++i) {
        const auto start = std::chrono::steady_clock::now();
        support->Draw();
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        const vFrameRecord& frame = vRenderManager::GetFrameRecord();
        std::printf("Frame %d           %zu views in %.2f ms\n", i, frame.GetRequests().size(), time.count());
        if (i == 1) {
            PrintPasses(frame);
        }
        PrintDraws(frame);
        if (i == frames / 2) {
            scene.MovePyramid(0.5, 0.25, 0);
        }
    }
    return KelReference<KelPixelImage>::Adopt(support->CapturePixelImage(
        0, 0, static_cast<uint32_t>(width), static_cast<uint32_t>(height), nullptr, 0));
}

}  // namespace

int main(int argumentCount, char** arguments) {
    const char* path = argumentCount > 1 ? arguments[1] : "frame.png";
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 0);
    if (Driver_InitializeRenderEngine() != 0 || !vNELifeCycle::IsInitialized()) {
        std::fputs("The engine did not start.\n", stderr);
        return EXIT_FAILURE;
    }
    PrintDevice();

    bool written = false;
    if (const auto image = DrawFrames(640, 360)) {
        written = WritePicture(path, *image);
    }
    std::printf("\nPicture           %s\n", written ? path : "could not be written");

    const bool ended = vNELifeCycle::Terminate();
    std::printf("Engine ended      %s\n", ToText(ended));
    return written && ended ? EXIT_SUCCESS : EXIT_FAILURE;
}
