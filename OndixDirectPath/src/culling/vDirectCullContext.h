#pragma once
#include <Kiln/vPushContext.h>
#include <OndixMath/vVolumes.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

class vDirectNode;

// What the culling jobs of one vDirectCS::Cull share and leave behind.

// Of each slot, one byte.
struct vDirectCullFlags {
    enum : uint8_t {
        RadiusInMillimetres = 1,  // the radius is a size on the screen
        NoBuildRequest = 2,
        BuildOnVisible = 4,  // of every node; padding has none
        Uncut = 8,           // global planes that spare such nodes don't hide it
    };
};

// The tests that a kernel runs; each combination has a kernel of its own.
struct vDirectCullMode {
    enum : uint32_t { ScreenSize = 1, Frustum = 2, Statistics = 4, Clipping = 8 };
};

// A visible node. As many depths follow as there are cameras, and at once the next record. They lie in the
// frame memory of the push context.
struct vDirectCullRecord {
    static constexpr uint32_t kMaxCameras = 32;  // that are tested

    // In bytes.
    static constexpr uint32_t GetSize(uint32_t cameraCount) { return 16 + 4 * cameraCount; }
    // Of the centre in front of each camera, 0 for one that doesn't see the node.
    const float* GetDepths() const { return reinterpret_cast<const float*>(this + 1); }
    float* GetDepths() { return reinterpret_cast<float*>(this + 1); }
    // Further ones see what any tested one sees, as if it were near.
    bool IsSeenBy(uint32_t camera) const { return camera >= kMaxCameras || (m_Cameras >> camera & 1) != 0; }
    float GetDepth(uint32_t camera) const { return camera < kMaxCameras ? GetDepths()[camera] : 0; }

    uint32_t m_Cameras;  // bit i: camera i sees it
    uint32_t m_NodeId;
    uint32_t m_Unused;  // not written
    float m_Radius;
};
static_assert(sizeof(vDirectCullRecord) == 16);

// Where a job's records begin, and their number.
using vDirectCullJobRecord = vCullJobRecord;

using vDirectPlane = ONK::vTVec4<double>;

// A sum over all jobs. It isn't copied with its context, since other jobs may be adding to it: a copy starts
// at 0 and counts for one job.
class vDirectCullCounter {
public:
    vDirectCullCounter() = default;
    vDirectCullCounter(const vDirectCullCounter&) {}
    vDirectCullCounter& operator=(const vDirectCullCounter&) = delete;

    // From any job.
    void AddShared(uint32_t count) { std::atomic_ref(m_Count).fetch_add(count, std::memory_order_relaxed); }
    void operator+=(uint32_t count) { m_Count += count; }
    operator uint32_t() const { return m_Count; }

private:
    uint32_t m_Count = 0;
};

// Each job works on a copy of its own, whose cursors it moves to its block; it writes into the shared one
// only through the counters.
struct vDirectCullContext {
    static constexpr uint32_t kMaxCameras = vDirectCullRecord::kMaxCameras;
    using ClipSlots = std::array<uint32_t, 6>;
    static constexpr uint32_t kNoClipSlot = 0xFFFFFFFF;

    // Cursors into the columns of the culling system.
    const double* x = nullptr;
    const double* y = nullptr;
    const double* z = nullptr;
    const float* radius = nullptr;
    vDirectNode* const* node = nullptr;
    const uint8_t* flags = nullptr;
    uint16_t* stamp = nullptr;           // of the last frame that saw the slot, 0: never
    vDirectNode** buildQueue = nullptr;  // output: from the first slot of the block on
    const uint32_t* id = nullptr;
    const ClipSlots* clipSlots = nullptr;  // ends at the first kNoClipSlot

    uint32_t* jobCounts = nullptr;    // queued nodes, by job
    uint32_t* jobCount = nullptr;     // this job's
    const uint32_t* idEnd = nullptr;  // end of the block
    const double* xEnd = nullptr;     // end of the real slots: nothing is written for those behind it

    uint8_t* records = nullptr;  // output
    uint32_t visibilityStamp = 0;
    uint32_t recordBase = 0;  // byte offset of the record buffer
    uint32_t cameraCount = 0;
    float fixedSizeThreshold = 0;
    // Of each camera. The size is tested when that of the first one is above 0.
    std::array<double, kMaxCameras> screenSizeThreshold = {};
    std::array<double, kMaxCameras> eyeOffset = {};  // position on the viewing axis
    std::array<uint8_t, kMaxCameras> perspective = {};
    std::array<ONK::vTFrustum<double>, kMaxCameras> frustum = {};  // plane 0 gives the viewing axis
    vDirectCullJobRecord* jobRecords = nullptr;
    vDirectCullRecord** recordOf = nullptr;  // output: by node id, null for what no camera sees
    const std::vector<vDirectPlane>* globalPlanes = nullptr;
    const std::vector<vDirectPlane>* slotPlanes = nullptr;

    vDirectCullCounter jobsWithNewBuilds;
    vDirectCullCounter jobsRun;
    vDirectCullCounter screenSizeRejections;
    vDirectCullCounter frustumRejections;
    vDirectCullCounter clippingRejections;

    uint32_t grain = 0;  // slots per job
    bool frustumCulling = false;
    bool statistics = false;
    bool clipping = false;
    bool sparesUncut = false;  // the global planes do
    bool wideVectors = false;  // the processor runs AVX
};
