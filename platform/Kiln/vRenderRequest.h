#pragma once
#include <Kiln/vCamera.h>
#include <Kiln/vNEComputeTask.h>
#include <Kiln/vPassThroughContext.h>
#include <Kiln/vRenderDataRef.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class KelBaseUnknown;
class vPassSystemRuntime;
class vScene;

// The part of a request that is copied as it is.
struct vRenderRequestValues {
    struct ShadowMap {
        const void* m_Data = nullptr;
        std::string m_Name;
        uint32_t m_Offset = 0;
        uint32_t m_Size = 0;
    };

    ONK::vRefPtr<vScene> m_Scene;
    std::vector<ONK::vRefPtr<vCamera>> m_Cameras;  // by the index that passes name; 0 is the main one
    std::shared_ptr<vPassThroughContext> m_PassThrough;
    ONK::vSmartPtr<vPassSystemRuntime> m_Runtime;
    uint32_t m_PassIndex = 0;  // group of the runtime's passes; out of range runs none
    uint32_t m_Device = 0;
    uint32_t m_FrameBuffer = 0;
    vRenderDataRef m_RenderData;
    float m_SceneCenter[3] = {};
    float m_SceneRadius = 0;
    // Texels that a pixel of the screen becomes: where the scene is drawn, and elsewhere
    float m_PointScale = 1;
    float m_PictureScale = 1;
    std::vector<ShadowMap> m_ShadowMaps;
    // Whose data the above are. The render manager holds them while the request runs, and then lets go of
    // them in this order. One that ends before aborts the request.
    std::array<const KelBaseUnknown*, 3> m_Owners = {};

    // Recorded
    ONK::vSmartPtr<ONK::vSmartPtrObject> m_Link;
    float m_Color[4] = {0, 0, 0, 0.1f};
    float m_Distance = 1000.0f;
};

// What one viewpoint wants drawn. The default draws nothing: captures use it to read what the last frame left
// on its frame buffer. Render data and shadow maps stay the caller's: m_Owners keep them while it runs.
class vRenderRequest : public vRenderRequestValues {
public:
    vRenderRequest() = default;
    vRenderRequest(const vRenderRequest& other) : vRenderRequestValues(other) {
        m_ComputeTasks.reserve(other.m_ComputeTasks.size());
        for (const auto& task : other.m_ComputeTasks) {
            m_ComputeTasks.emplace_back(task->Clone());
        }
    }
    vRenderRequest(vRenderRequest&&) noexcept = default;
    vRenderRequest& operator=(vRenderRequest&&) noexcept = default;

    // Lets go of everything but the memory of its lists.
    void Clear() {
        vRenderRequest empty;
        m_Cameras.swap(empty.m_Cameras);
        m_ShadowMaps.swap(empty.m_ShadowMaps);
        m_ComputeTasks.swap(empty.m_ComputeTasks);
        empty.m_Cameras.clear();
        empty.m_ShadowMaps.clear();
        empty.m_ComputeTasks.clear();
        *this = std::move(empty);
    }

    std::vector<std::unique_ptr<vNEComputeTask>> m_ComputeTasks;
};
