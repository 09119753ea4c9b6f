#pragma once
#include <Bedrock/KelCallbacks.h>
#include <Kiln/vGPUMemoryParameters.h>
#include <OndixKernel/vPointers.h>

#include <chrono>
#include <cstdint>
#include <vector>

class vDirectCS;

// Keeps the video memory within its limit. While more is in use, it takes geometry that wasn't drawn for a
// while off the GPU and moves the rest of the shared buffers together: a tenth of the scene in each of ten
// passes, with a pause between them. Made and ended by its life-cycle module. Main thread.
class vNEMemoryManager final : public KelEventSubscriber, public vGPUMemoryListener {
public:
    static void CreateInstance();
    static void DestroyInstance();
    static vNEMemoryManager* GetInstance();

    // The second call of either does nothing.
    void StartMonitoring();
    void StopMonitoring();
    void StartMonitoring(void* /*data*/) override { StartMonitoring(); }
    void StopMonitoring(void* /*data*/) override { StopMonitoring(); }

    // Every culling system of the direct path does this while it is being built.
    void RegisterCullingSystem(vDirectCS* system);
    // What the direct path stamps the nodes with that it draws. Wraps.
    uint16_t GetFrameCounter() const { return m_FrameCounter; }

    // Warns the user once when ambient occlusion of high quality has used up its memory.
    void CheckHQAOBudget();

private:
    using Clock = std::chrono::steady_clock;

    vNEMemoryManager();
    ~vNEMemoryManager();

    void OnEndFrame(KelCallbackEvent event, void* notification, void* data);
    void ShowHQAOWarning(KelCallbackEvent event, void* notification, void* data);
    void _Advance(Clock::time_point now);
    void _StartPass(Clock::time_point now);
    void Defragment();
    bool _UnloadOldGeometry(const vDirectCS& system) const;
    void DeleteFreedBuffers();

    const int32_t m_FrameThreshold;              // frames without a draw after which geometry is unloaded
    const std::chrono::seconds m_TimeThreshold;  // from one defragmentation to the next
    const std::chrono::seconds m_PassSeparation;
    std::vector<ONK::vWeakPtr<vDirectCS>> m_CullingSystems;
    std::vector<uint32_t> m_BuffersToFree;
    Clock::time_point m_LastPass;
    Clock::time_point m_LastEnd;
    int m_EndFrameCallback = 0;
    int m_HQAOCallback = 0;
    uint16_t m_FrameCounter = 0;
    uint16_t m_Pass = 0;  // 1 to 10 during a defragmentation
    bool m_HQAOWarned = false;
};
