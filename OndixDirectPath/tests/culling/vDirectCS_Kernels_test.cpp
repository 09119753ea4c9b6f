/*
 * Checks each culling kernel against a plain reference that handles one slot at a time. Two blocks
 * built from the same arguments hold the same data; Reference works on one and the kernel on the
 * other, and ExpectEqual compares all that they wrote. This is repeated for each mode, several
 * camera counts and slot counts with every remainder by four. Scalar and wide kernels treat limits
 * and NaN differently, so the reference takes a flag that picks the comparisons to follow.
 */
#include <OndixKernel/vSystem.h>
#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <random>

#include "culling/vDirectCS.h"

namespace {

constexpr uint32_t kStamp = 7;
constexpr uint32_t kMaxSlots = 1024;
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// A block of slots on a coarse grid, so that many spheres touch planes and limits exactly, and all that a
// kernel writes.
struct Block {
    Block(uint32_t slotCount, uint32_t cameraCount, double screenSize) : m_SlotCount(slotCount) {
        // The seed depends on the arguments alone, which is what makes two blocks of the same size
        // equal.
        std::mt19937 random(slotCount + cameraCount);
        const auto pick = [&](auto... values) {
            const std::common_type_t<decltype(values)...> all[] = {values...};
            return all[random() % sizeof...(values)];
        };
        // What lies behind the last slot looks like a visible node that has the id of another.
        const uint32_t paddedCount = (slotCount + 3) & ~3u;
        // Slots are filled up to a multiple of four: 1001 becomes 1004, while 1000 stays.
        for (uint32_t i = 0; i < paddedCount; ++i) {
            const bool isPadding = i >= slotCount;
            m_X[i] = isPadding ? 0 : pick(-3, -2, -1, 0, 0, 1, 2, 3) * 8.0;
            m_Y[i] = isPadding ? 0 : pick(-3, -2, -1, 0, 0, 1, 2, 3) * 8.0;
            m_Z[i] = isPadding ? -64 : pick(0, 0, 1, 2, 16, 64, 128, 200) * -1.0;
            m_Radius[i] = isPadding ? 8 : pick(0.f, -1.f, .25f, .5f, 1.f, 1.f, 4.f, 8.f, 8.f, 16.f);
            m_Flags[i] = isPadding ? 4 : pick(4, 4, 4, 4, 5, 6, 0, 2);
            m_Stamp[i] = isPadding ? 0 : pick(0u, kStamp - 1, kStamp - 2, kStamp);
            // Ids run against the slots, so a kernel that mixes up the two writes to the wrong
            // entry.
            m_Id[i] = isPadding ? 0 : slotCount - 1 - i;
            // Made-up addresses, distinct and not null. They may be copied and compared, but not
            // followed.
            m_Node[i] = reinterpret_cast<vDirectNode*>(uintptr_t{i + 1} * 16);
            // ~0u ends the list, so what comes behind it must be ignored; 0 and 1 are indices into
            // m_SlotPlanes.
            m_ClipSlots[i] = {pick(0u, 1u, ~0u), pick(0u, 1u, ~0u), 1, 0, 1, 0};
        }
        // NaN times 0 is NaN too, so this slot has no valid distance to any plane, even to those
        // that don't use x.
        m_X[5] = kNaN;
        m_Radius[6] = static_cast<float>(kNaN);

        vDirectCullContext& c = m_Context;
        c.x = m_X;
        c.y = m_Y;
        c.z = m_Z;
        c.radius = m_Radius;
        c.node = m_Node;
        c.flags = m_Flags;
        c.stamp = m_Stamp;
        c.buildQueue = m_BuildQueue;
        c.id = m_Id;
        c.clipSlots = m_ClipSlots;
        c.jobCount = &m_Queued;
        // The two ends differ where there is padding: for 1001 slots the ids end at 1004 and the
        // coordinates at 1001.
        c.idEnd = m_Id + paddedCount;
        c.xEnd = m_X + slotCount;
        // Room for the case that every slot is visible. The bytes start as zero, so parts that
        // neither side writes compare equal.
        m_Records.resize(size_t{slotCount} * vDirectCullRecord::GetSize(cameraCount));
        c.records = m_Records.data();
        c.visibilityStamp = kStamp;
        c.cameraCount = cameraCount;
        c.fixedSizeThreshold = 1;
        c.screenSizeThreshold.fill(screenSize);
        for (uint32_t i = 0; i < cameraCount; ++i) {
            const double side = 16 + i % 3 * 4.0;
            // Plane 0 looks along -z and doubles as the measure of depth: z = -64 gives a distance
            // of 64, from which the eye offset is then taken.
            c.frustum[i] = {{{0, 0, -1, -1},
                             {0, 0, 1, 128},
                             {1, 0, 0, side},
                             {-1, 0, 0, side},
                             {.6, .8, 0, side},
                             {0, -1, 0, side}}};
            c.eyeOffset[i] = i * 2.0;
            c.perspective[i] = i % 2 == 0;
        }
        c.globalPlanes = &m_GlobalPlanes;
        c.slotPlanes = &m_SlotPlanes;
        // A third state besides null and a record, which reveals ids that a kernel has left out.
        std::fill_n(m_RecordOf, kMaxSlots, &m_Untouched);
        c.recordOf = m_RecordOf;
    }
    // The context points into the block's own arrays, so a copy would still work on the
    // original's.
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;

    // -1 for null, -2 for what wasn't written.
    int64_t GetRecordOffset(uint32_t id) const {
        const vDirectCullRecord* const record = m_RecordOf[id];
        return record == nullptr        ? -1
               : record == &m_Untouched ? -2
                                        : reinterpret_cast<const uint8_t*>(record) - m_Records.data();
    }

    const uint32_t m_SlotCount;
    double m_X[kMaxSlots];
    double m_Y[kMaxSlots];
    double m_Z[kMaxSlots];
    float m_Radius[kMaxSlots];
    uint8_t m_Flags[kMaxSlots];
    uint16_t m_Stamp[kMaxSlots];
    uint32_t m_Id[kMaxSlots];
    vDirectNode* m_Node[kMaxSlots];
    vDirectCullContext::ClipSlots m_ClipSlots[kMaxSlots];
    std::vector<vDirectPlane> m_GlobalPlanes = {{0, 1, 0, 8}, {0, 0, -1, 0}};
    std::vector<vDirectPlane> m_SlotPlanes = {{1, 0, 0, 0}, {-1, 0, 0, 9}};

    vDirectNode* m_BuildQueue[kMaxSlots] = {};
    std::vector<uint8_t> m_Records;
    vDirectCullRecord m_Untouched = {};
    vDirectCullRecord* m_RecordOf[kMaxSlots];
    uint32_t m_Queued = 0;
    uint32_t m_Visible = 0;
    bool m_IsNewBuild = false;
    vDirectCullContext m_Context;
};

// One slot after the other, one test after the other.
class Reference {
public:
    Reference(Block& block, uint32_t mode, bool isWide)
        : m_Block(block), m_Context(block.m_Context), m_Mode(mode), m_IsWide(isWide) {}

    void Run() {
        for (uint32_t slot = 0; slot < m_Block.m_SlotCount; ++slot) {
            const float r = m_Block.m_Radius[slot];
            // Radius 0 and NaN pass the scalar test and fail the wide one; negative radii fail
            // both.
            const bool hasSize = m_IsWide ? r > 0 : !(r < 0);
            uint32_t cameras = 0;
            float depths[vDirectCullContext::kMaxCameras] = {};
            // Clipping comes before the cameras, so a clipped slot adds nothing to the counts of
            // the frustum and size tests.
            if (hasSize && (!Has(vDirectCullMode::Clipping) || !IsClipped(slot))) {
                for (uint32_t i = 0; i < m_Context.cameraCount; ++i) {
                    if (IsSeen(slot, i)) {
                        cameras |= 1u << i;
                        depths[i] = static_cast<float>(GetDepth(slot, i));
                    }
                }
            }
            Write(slot, cameras, depths);
        }
    }

private:
    bool Has(uint32_t test) const { return (m_Mode & test) != 0; }
    double GetDistance(uint32_t slot, const vDirectPlane& plane) const {
        return plane.x * m_Block.m_X[slot] + plane.y * m_Block.m_Y[slot] + plane.z * m_Block.m_Z[slot];
    }
    double GetDepth(uint32_t slot, uint32_t camera) const {
        return GetDistance(slot, m_Context.frustum[camera][0]) - m_Context.eyeOffset[camera];
    }
    bool IsOutside(uint32_t slot, const vDirectPlane& plane) const {
        const double value = GetDistance(slot, plane) + plane.w + m_Block.m_Radius[slot];
        // A sphere that just touches the plane gives 0 and counts as inside in both. NaN is inside
        // for the scalar kernels and outside for the wide ones.
        return m_IsWide ? !(value >= 0) : value < 0;
    }
    bool IsClipped(uint32_t slot) {
        bool isOutside = false;
        for (const vDirectPlane& plane : m_Block.m_GlobalPlanes) {
            isOutside = isOutside || IsOutside(slot, plane);
        }
        for (const uint32_t plane : m_Block.m_ClipSlots[slot]) {
            if (plane == ~0u) {
                break;
            }
            isOutside = isOutside || IsOutside(slot, m_Block.m_SlotPlanes[plane]);
        }
        // Counts once per slot, however many planes hide it.
        m_Context.clippingRejections += Has(vDirectCullMode::Statistics) && isOutside;
        return isOutside;
    }
    bool IsSeen(uint32_t slot, uint32_t camera) {
        const bool hasSize = Has(vDirectCullMode::ScreenSize);
        // The wide kernels compare the radius in the frustum test as well, even without the size
        // test. The limit is then not scaled by depth, and a rejection counts for the frustum.
        if (hasSize || (m_IsWide && Has(vDirectCullMode::Frustum))) {
            double limit = m_Context.screenSizeThreshold[camera];
            if ((m_Block.m_Flags[slot] & vDirectCullFlags::RadiusInMillimetres) != 0) {
                limit = m_Context.fixedSizeThreshold;
            } else if (hasSize && m_Context.perspective[camera] != 0) {
                // The limit grows with depth: 1/128 at depth 64 is 0.5. A radius of exactly 0.5
                // then passes the scalar test below but fails the wide one.
                limit *= GetDepth(slot, camera);
            }
            const double r = m_Block.m_Radius[slot];
            if (m_IsWide ? !(r > limit) : r < limit) {
                (hasSize ? m_Context.screenSizeRejections : m_Context.frustumRejections) +=
                    Has(vDirectCullMode::Statistics);
                return false;
            }
        }
        // Stops at the first plane that has the sphere outside, so a slot counts at most once per
        // camera.
        for (int p = 0; p < 6 && Has(vDirectCullMode::Frustum); ++p) {
            if (IsOutside(slot, m_Context.frustum[camera][p])) {
                m_Context.frustumRejections += Has(vDirectCullMode::Statistics);
                return false;
            }
        }
        return true;
    }
    void Write(uint32_t slot, uint32_t cameras, const float* depths) {
        vDirectCullRecord*& recordOf = m_Block.m_RecordOf[m_Block.m_Id[slot]];
        if (cameras == 0) {
            recordOf = nullptr;
            return;
        }
        const uint32_t size = vDirectCullRecord::GetSize(m_Context.cameraCount);
        // Records lie without gaps in the order of visible slots, and their size depends on the
        // number of cameras; the id leads to them through the table.
        recordOf = reinterpret_cast<vDirectCullRecord*>(&m_Block.m_Records[size_t{m_Block.m_Visible} * size]);
        *recordOf = {cameras, m_Block.m_Id[slot], 0, m_Block.m_Radius[slot]};
        std::copy_n(depths, m_Context.cameraCount, recordOf->GetDepths());
        ++m_Block.m_Visible;
        const uint16_t stamp = std::exchange(m_Block.m_Stamp[slot], uint16_t{kStamp});
        // A stamp of kStamp - 1 means seen in the frame before, which asks for no new build. Any
        // other, such as 5 or 0, does. NoBuildRequest keeps the node out of the queue, but the new
        // build is still noted.
        if (stamp != kStamp - 1 && (m_Block.m_Flags[slot] & vDirectCullFlags::BuildOnVisible) != 0) {
            m_Block.m_IsNewBuild = true;
            if ((m_Block.m_Flags[slot] & vDirectCullFlags::NoBuildRequest) == 0) {
                m_Block.m_BuildQueue[m_Block.m_Queued++] = m_Block.m_Node[slot];
            }
        }
    }

    Block& m_Block;
    vDirectCullContext& m_Context;
    const uint32_t m_Mode;
    const bool m_IsWide;
};

void ExpectEqual(const Block& block, const Block& expected) {
    EXPECT_EQ(block.m_Visible, expected.m_Visible);
    EXPECT_EQ(block.m_IsNewBuild, expected.m_IsNewBuild);
    EXPECT_EQ(block.m_Queued, expected.m_Queued);
    EXPECT_TRUE(std::ranges::equal(block.m_BuildQueue, expected.m_BuildQueue));
    EXPECT_EQ(std::memcmp(block.m_Stamp, expected.m_Stamp, block.m_SlotCount * sizeof(uint16_t)), 0);
    // Compared as bytes, because depths can be NaN, which as a float doesn't equal itself.
    EXPECT_EQ(block.m_Records, expected.m_Records);
    for (uint32_t id = 0; id < kMaxSlots; ++id) {
        // Offsets instead of pointers, since each block has its own record memory.
        ASSERT_EQ(block.GetRecordOffset(id), expected.GetRecordOffset(id)) << "id " << id;
    }
    EXPECT_EQ(block.m_Context.screenSizeRejections, expected.m_Context.screenSizeRejections);
    EXPECT_EQ(block.m_Context.frustumRejections, expected.m_Context.frustumRejections);
    EXPECT_EQ(block.m_Context.clippingRejections, expected.m_Context.clippingRejections);
}

void CompareKernels(bool isWide) {
    for (uint32_t mode = 0; mode < (isWide ? 8 : 16); ++mode) {
        for (const uint32_t cameraCount : {0, 1, 3, 32}) {
            for (const uint32_t slotCount : {1000, 1001, 1002, 1003}) {
                SCOPED_TRACE(testing::Message()
                             << "mode " << mode << ", cameras " << cameraCount << ", slots " << slotCount);
                // A power of two keeps the products with depth exact, so that radii can meet the
                // limit precisely. Without the size test the limit is 0, which the wide comparison
                // still uses.
                const double screenSize = (mode & vDirectCullMode::ScreenSize) != 0 ? 1 / 128. : 0;
                Block expected(slotCount, cameraCount, screenSize);
                Reference(expected, mode, isWide).Run();
                // Guards against data in which nothing is visible, where the comparison would
                // prove little.
                ASSERT_EQ(expected.m_Visible != 0, cameraCount != 0);

                Block block(slotCount, cameraCount, screenSize);
                const auto kernel =
                    isWide ? vDirectCS::GetWideKernel(mode) : vDirectCS::GetScalarKernel(mode);
                kernel(block.m_Context, block.m_Visible, block.m_IsNewBuild);
                ExpectEqual(block, expected);
                // The kernel moves the context's id pointer along and must stop at the padded end.
                EXPECT_EQ(block.m_Context.id, block.m_Context.idEnd);
                if (testing::Test::HasFailure()) {
                    // Ends at the first combination that fails, as the others would mostly repeat
                    // its messages.
                    return;
                }
            }
        }
    }
}

TEST(vDirectCSKernels, ScalarOnesGiveWhatEachSlotGivesAlone) {
    CompareKernels(false);
}

TEST(vDirectCSKernels, WideOnesGiveWhatEachSlotGivesAlone) {
    ONK::vCPUInfos cpu;
    ONK::GetCPUInfos(cpu);
    // Wide kernels need 256-bit instructions, which a processor without them can't execute.
    if ((cpu.m_Features & ONK::vCPUInfos::s_256BitVectors) == 0) {
        GTEST_SKIP() << "The processor has no 256-bit vectors";
    }
    CompareKernels(true);
}

}  // namespace
