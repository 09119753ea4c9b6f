/*
 * Checks when the GPU buffers of clipping volumes are made, shared and released. An update uploads
 * the computer's buffers under a volume's number unless that version is already there. Volumes
 * used by the volatile path end after some frames without an update, those of the direct path when
 * Purge names them.
 */
#include "environment/vNEClippingVolumeCache.h"

#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <gtest/gtest.h>

namespace {

constexpr auto kVolatile = vNEClippingVolumeCache::eVolatilePath;
constexpr auto kDirect = vNEClippingVolumeCache::eDirectPath;

class ClippingVolumes : public testing::Test {
protected:
    ClippingVolumes() {
        m_Computer.m_UniqueIdentifier = 1;
        // One volume element and two triangles give buffers of 80 and 64 bytes; the vertices stay
        // empty.
        m_Computer.m_Buffers.m_Volume.resize(1);
        m_Computer.m_Buffers.m_Triangles.resize(2);
    }

    // GPU buffer that a material gets under the name, 0 without one.
    uint32_t GetBuffer(uint64_t volume, const char* name = "ClippingVolumeData") const {
        const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance());
        uint32_t buffer = 0;
        if (m_Cache.BindBuffers(*material, volume)) {
            material->GetParameterUnorderedBuffer(name, buffer);
        }
        return buffer;
    }

    // Goes on by some frames; gives whether the volume is still there.
    bool Survives(uint64_t volume, int frames) {
        for (int i = 0; i < frames; ++i) {
            m_Cache.NextFrame();
            m_Cache.Purge({});
        }
        return GetBuffer(volume) != 0;
    }

    KelRurClipVolOctreeDataComputer m_Computer;
    vNEClippingVolumeCache m_Cache;
};

TEST_F(ClippingVolumes, AreUploadedOnceForEachVersion) {
    m_Cache.UpdateDistanceField(m_Computer, 7, kVolatile);
    EXPECT_EQ(GetBuffer(7), 0) << "it has no distances";
    m_Cache.UpdateTriangleList(m_Computer, 7, kVolatile);
    const uint32_t buffer = GetBuffer(7);
    EXPECT_EQ(vGraphicsCore::GetBufferSize(buffer), 80);
    EXPECT_EQ(vGraphicsCore::GetBufferSize(GetBuffer(7, "TriangleData")), 64);
    EXPECT_EQ(GetBuffer(7, "VertexData"), 0) << "it is empty";

    // The identifier hasn't changed, so the other path finds the same buffer instead of uploading
    // it again.
    m_Cache.UpdateTriangleList(m_Computer, 7, kDirect);
    EXPECT_EQ(GetBuffer(7), buffer);

    // A new identifier marks a new version: the two elements need 2 * 80 = 160 bytes, and the
    // buffer of the former version is released.
    m_Computer.m_UniqueIdentifier = 2;
    m_Computer.m_Buffers.m_Volume.resize(2);
    m_Cache.UpdateTriangleList(m_Computer, 7, kDirect);
    EXPECT_EQ(vGraphicsCore::GetBufferSize(GetBuffer(7)), 160);
    EXPECT_EQ(vGraphicsCore::GetBufferSize(buffer), 0) << "the old one has ended";
}

TEST_F(ClippingVolumes, EndWhenNobodyUsesThem) {
    m_Cache.UpdateTriangleList(m_Computer, 1, kVolatile);
    // Two frames are survived and the third is not. The frames of both calls add up, because the
    // binding in Survives doesn't count as a use.
    EXPECT_TRUE(Survives(1, 2));
    EXPECT_FALSE(Survives(1, 1));

    m_Cache.UpdateTriangleList(m_Computer, 2, kDirect);
    EXPECT_TRUE(Survives(2, 10));
    // Naming a volume that isn't in the cache, like 3, does no harm.
    m_Cache.Purge({2, 3});
    EXPECT_EQ(GetBuffer(2), 0);

    // Volume 4 is used by both paths. Purge ends the direct use alone, so the volatile one keeps
    // the buffers for its usual two frames.
    m_Cache.UpdateTriangleList(m_Computer, 4, kDirect);
    m_Cache.UpdateTriangleList(m_Computer, 4, kVolatile);
    m_Cache.Purge({4});
    EXPECT_TRUE(Survives(4, 2)) << "the other path may need it";
    EXPECT_FALSE(Survives(4, 1));
}

}  // namespace
