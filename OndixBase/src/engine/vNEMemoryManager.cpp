/*
 * Watches the video memory at the end of each frame and, when the limit is reached, runs a
 * defragmentation spread over several passes. OnEndFrame drives it: _Advance decides by the clock
 * whether a pass is due, and Defragment unloads old geometry, compacts the shared buffers and lets
 * the culling systems drop outdated draw data. Buffers given up on the way are collected in a list
 * and handed to the scheduler for later deletion. m_Pass holds the state between frames, with 0
 * for idle. The ambient occlusion warning is separate and shares just the callback mechanism.
 */
#include "engine/vNEMemoryManager.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/vDrawInformation.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixKernel/vLog.h>
#include <OndixKernel/vProfiler.h>
#include <Plinth/KelFrameManager.h>
#include <Windows/Windows.h>

#include <new>
#include <utility>

#include "culling/vDirectCS.h"
#include "scene/vDirectNode.h"
#include "vNESettings.h"

namespace {

vNEMemoryManager* s_Instance = nullptr;

constexpr uint32_t s_PassCount = 10;

// Null until the host has a scheduler.
KelFrameManager* GetFrameManager() {
    auto* scheduler = KelVisualizationScheduler::GetInstance();
    return scheduler != nullptr ? scheduler->GetFrameManager() : nullptr;
}

// While it lives, the room that other users free in the shared buffer isn't given out again.
class AllocatorUse {
public:
    explicit AllocatorUse(vBufferAlloc_v2& allocator) : m_Allocator(allocator) { m_Allocator.AddUse(); }
    ~AllocatorUse() { m_Allocator.ReleaseUse(); }
    AllocatorUse(const AllocatorUse&) = delete;
    AllocatorUse& operator=(const AllocatorUse&) = delete;

private:
    vBufferAlloc_v2& m_Allocator;
};

}  // namespace

// Members are initialised in the order of their declaration, so m_TimeThreshold and m_LastPass
// have to stay declared before m_LastEnd, which is computed from them.
vNEMemoryManager::vNEMemoryManager()
    : m_FrameThreshold(vNESettings::GetInt("RurGPUMemoryFrameThreshold", 203)),
      m_TimeThreshold(vNESettings::GetInt("RurGPUMemoryTimeThreshold", 20)),
      m_PassSeparation(vNESettings::GetInt("RurGPUMemoryDefragSeparation", 10)),
      m_LastPass(Clock::now()),
      // The first defragmentation needs no pause before it.
      m_LastEnd(m_LastPass - m_TimeThreshold) {
    auto& parameters = vGPUMemoryParameters::s_instance;
    if ((parameters.m_Flags & vGPUMemoryParameters::eUnloadingOff) == 0) {
        StartMonitoring();
    }
    // A plain pointer, which the destructor has to take back.
    parameters.m_Listener = this;
}

vNEMemoryManager::~vNEMemoryManager() {
    vGPUMemoryParameters::s_instance.m_Listener = nullptr;
    StopMonitoring();
}

void vNEMemoryManager::CreateInstance() {
    if (s_Instance == nullptr) {
        // If the allocation fails the pointer stays null, so users of GetInstance have to check
        // it.
        s_Instance = new (std::nothrow) vNEMemoryManager;
    }
}

void vNEMemoryManager::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vNEMemoryManager* vNEMemoryManager::GetInstance() {
    return s_Instance;
}

void vNEMemoryManager::StartMonitoring() {
    KelFrameManager* frames = GetFrameManager();
    // A handle other than 0 means registered, which prevents a second callback and thereby a frame
    // counter that runs twice as fast. Without a frame manager nothing is registered and a later
    // call can try again.
    if (m_EndFrameCallback != 0 || frames == nullptr) {
        return;
    }
    m_EndFrameCallback = AddCallback(frames->GetCallbackManager(), KelFrameManager::FRAMEMANAGER_ENDFRAME(),
                                     &vNEMemoryManager::OnEndFrame);
    ONK::LogDefault(5, "Start monitoring VRAM");
}

void vNEMemoryManager::StopMonitoring() {
    KelFrameManager* frames = GetFrameManager();
    if (m_EndFrameCallback == 0 || frames == nullptr) {
        return;
    }
    RemoveCallback(frames->GetCallbackManager(), m_EndFrameCallback);
    m_EndFrameCallback = 0;
    ONK::LogDefault(5, "End monitoring VRAM");
}

void vNEMemoryManager::RegisterCullingSystem(vDirectCS* system) {
    // Entries of systems that have gone are dropped here too, so the list doesn't grow when scenes
    // come and go without any defragmentation.
    std::erase_if(m_CullingSystems, [](const auto& entry) { return !entry.Lock(); });
    m_CullingSystems.emplace_back(system);
}

void vNEMemoryManager::OnEndFrame(KelCallbackEvent /*event*/, void* /*notification*/, void* /*data*/) {
    // Counts at each monitored frame end, also while memory is plentiful, because the age of the
    // geometry is measured against it.
    ++m_FrameCounter;
    const auto& parameters = vGPUMemoryParameters::s_instance;
    // What has begun is brought to its end, also when there is enough memory again.
    if (m_Pass != 0 || parameters.m_Used >= parameters.m_Limit) {
        _Advance(Clock::now());
    }
    // Comes after the pass, so that buffers given up in this frame are handed over at once. It
    // runs every time, since a list that found no scheduler is still waiting.
    DeleteFreedBuffers();
}

// With the default times, passes start at 0, 10, and so on to 90 seconds. At 100 the run ends, as
// the last pass is followed by a pause too, and at 120 the next one may begin. Frames have to end
// for any of this to happen.
void vNEMemoryManager::_Advance(Clock::time_point now) {
    if (m_Pass == 0) {
        if (now - m_LastEnd >= m_TimeThreshold) {
            m_LastEnd = now;
            _StartPass(now);
        }
    } else if (now - m_LastPass >= m_PassSeparation) {
        if (m_Pass < s_PassCount) {
            _StartPass(now);
        } else {
            m_LastEnd = now;
            m_Pass = 0;
        }
    }
}

void vNEMemoryManager::_StartPass(Clock::time_point now) {
    // Raised before the work, because _UnloadOldGeometry derives its share of the nodes from it
    // and needs 1 to 10.
    ++m_Pass;
    m_LastPass = now;
    Defragment();
}

void vNEMemoryManager::Defragment() {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEMemoryManager::Defragment");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const vNERenderEngine* engine = vNERenderEngine::GetInstance();
    vBufferAlloc_v2* vertices = engine != nullptr ? engine->GetBufferAllocVBO() : nullptr;
    vBufferAlloc_v2* indices = engine != nullptr ? engine->GetBufferAllocIBO() : nullptr;
    if (vertices == nullptr || indices == nullptr) {
        // The pass still counts as done, since its number and time were set before.
        return;
    }
    const AllocatorUse vertexUse(*vertices);
    const AllocatorUse indexUse(*indices);

    std::vector<ONK::vSmartPtr<vDirectCS>> systems;
    bool hasChanged = false;
    for (const ONK::vWeakPtr<vDirectCS>& entry : m_CullingSystems) {
        if (ONK::vSmartPtr<vDirectCS> system = entry.Lock()) {
            // The call is made for each system, whatever the earlier ones returned; a
            // short-circuiting "or" would skip the rest after the first change.
            hasChanged |= _UnloadOldGeometry(*system);
            // The strong references keep the systems alive until the purge at the end of the
            // method.
            systems.push_back(std::move(system));
        }
    }
    m_CullingSystems.assign(systems.begin(), systems.end());

    // Has to follow the unloading, which is what frees room in this pass, and precede the
    // compaction.
    vertices->CommitFreedChunks();
    indices->CommitFreedChunks();
    for (vBufferAlloc_v2* allocator : {vertices, indices}) {
        if (allocator->Defragment() != 0) {
            hasChanged = true;
            const std::vector<uint32_t> buffers = allocator->GetBuffersToFree();
            // Just noted here. DeleteFreedBuffers passes them on once the draw data has been
            // purged.
            m_BuffersToFree.insert(m_BuffersToFree.end(), buffers.begin(), buffers.end());
        }
    }
    // All of them: scenes share their geometry, so that one may have lost what another one let go.
    if (hasChanged) {
        for (const ONK::vSmartPtr<vDirectCS>& system : systems) {
            system->PurgeDrawInfos(nullptr);
        }
    }
}

bool vNEMemoryManager::_UnloadOldGeometry(const vDirectCS& system) const {
    const uint64_t count = system.GetNodeCount();
    // Multiplying before dividing makes the shares meet without gaps: 25 nodes give slots 0 to 1,
    // then 2 to 4, and in the last pass 22 to 24. The 64-bit count keeps the product from
    // overflowing.
    const auto begin = static_cast<uint32_t>((m_Pass - 1) * count / s_PassCount);
    const auto end = static_cast<uint32_t>(m_Pass * count / s_PassCount);
    const std::vector<uint16_t>& stamps = vDirectCS::GetDrawStamps();
    const auto isOld = [&](const vDirectNode& node) {
        // A stamp from before the counter wrapped gives a huge age.
        const uint32_t age = uint32_t{m_FrameCounter} - stamps[node.m_Id];
        // With the default of 203, counter 300 and stamp 90 give an age of 210, which is old,
        // while stamp 97 gives 203, which is not. A negative threshold becomes a huge unsigned
        // number, so nothing is ever old.
        return age > static_cast<uint32_t>(m_FrameThreshold);
    };
    std::vector<vDrawInformation*> old;
    for (uint32_t slot = begin; slot < end; ++slot) {
        // Slots can be empty. The slot is the place in this system, whereas the stamps are looked
        // up by the node's m_Id.
        const vDirectNode* node = system.GetNode(slot);
        if (node != nullptr && isOld(*node)) {
            node->CollectDrawInfo(old);
        }
    }
    if (old.empty()) {
        return false;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vDirectScene::PurgeDrawInfos");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    for (vDrawInformation* drawInfo : old) {
        drawInfo->UnloadVertexAssembliesFromGPU();
    }
    return true;
}

// Frames in flight may still read the buffers, so they end with the next frame. The call owns the list: it
// may come after this object's end, and later passes add buffers that must wait longer.
void vNEMemoryManager::DeleteFreedBuffers() {
    auto* scheduler = KelVisualizationScheduler::GetInstance();
    if (m_BuffersToFree.empty() || scheduler == nullptr) {
        return;
    }
    // The exchange leaves the member empty, so that no buffer is handed over twice.
    scheduler->RegisterGenericDelayedDestructor(
        [buffers = std::exchange(m_BuffersToFree, {})] { vGraphicsCore::DeleteBuffers(nullptr, buffers); });
}

void vNEMemoryManager::CheckHQAOBudget() {
    const auto* rasterizer = vRasterizerManager::GetInstance();
    if (rasterizer == nullptr || m_HQAOWarned) {
        return;
    }
    uint32_t blockSize = 0;
    uint64_t total = 0;
    uint32_t blocksInUse = 0;
    rasterizer->GetHQAOMemory(blockSize, total, blocksInUse);
    constexpr uint64_t usualBlockSize = 65536;
    // Half the number of blocks that fit into the total: 1048576 with blocks of 65536 gives 8. The
    // fallback size makes the divisor 64 bits wide and never zero.
    const uint64_t budget = total / (2 * (blockSize != 0 ? blockSize : usualBlockSize));
    KelFrameManager* frames = GetFrameManager();
    // Without a known total nobody can say that the memory is used up.
    if (total == 0 || blocksInUse < budget || frames == nullptr) {
        return;
    }
    m_HQAOCallback = AddCallback(frames->GetCallbackManager(), KelFrameManager::FRAMEMANAGER_ENDFRAME(),
                                 &vNEMemoryManager::ShowHQAOWarning);
    // Set only after the callback is registered, so a check that found no frame manager can be
    // repeated.
    m_HQAOWarned = true;
}

void vNEMemoryManager::ShowHQAOWarning(KelCallbackEvent /*event*/, void* /*notification*/, void* /*data*/) {
    // First, because further frames may end while the box is up.
    if (KelFrameManager* frames = GetFrameManager()) {
        RemoveCallback(frames->GetCallbackManager(), m_HQAOCallback);
    }
    constexpr const char* text =
        "High quality ambient occlusion will be have reduced quality because we have run out of GPU memory. "
        "This is to prevent application crash.";
    // Logged before the box opens, because MessageBoxA returns only when the user has closed it.
    ONK::LogDefault(4, "%s", text);
    constexpr unsigned errorIcon = 16;
    MessageBoxA(nullptr, text, "Warning", errorIcon);
}
