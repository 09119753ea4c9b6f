/*
 * Tests a store that maps hashes to values of different types and sizes. Setters write or replace
 * an entry, Find reports its type and either a pointer to the bytes or a texture, and Clear drops
 * the contents. Get wraps Find for the plain values and copies the bytes out.
 */
#include "model/vNEPassSystemDataSources.h"

#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

namespace {

template <typename T>
T Get(const vNEPassSystemDataSources& store, uint32_t hash, uint32_t expectedType) {
    uint32_t type = 0;
    const void* value = nullptr;
    vTextureResource* texture = nullptr;
    T result{};
    if (store.Find(hash, type, value, texture) && type == expectedType) {
        // Values are expected on 4-byte boundaries whatever lies before them. A missing entry or
        // another type fails the test and gives a zero value.
        EXPECT_EQ(reinterpret_cast<uintptr_t>(value) % 4, 0u);
        std::memcpy(&result, value, sizeof result);
    } else {
        ADD_FAILURE() << hash;
    }
    return result;
}

}  // namespace

TEST(vNEPassSystemDataSources, KeepsEveryEntryWhileItGrowsAndInCopies) {
    vNEPassSystemDataSources store;
    store.SetBool(7, true);
    for (int i = 0; i < 100; ++i) {
        store.SetInt(static_cast<uint32_t>(i) * 8, i);  // all in few buckets
    }
    vNEPassSystemDataSources copy;
    copy.SetInt(1, 1);
    // The assignment must drop the entry 1 set before and take bytes of its own: hash 8 is
    // overwritten in the source and the source cleared, yet the copy still has 1 there.
    copy = store;
    store.SetInt(8, -1);
    store.Clear();
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(Get<int>(copy, static_cast<uint32_t>(i) * 8, vNEPassSystemDataSources::eInt), i);
    }
    EXPECT_TRUE(Get<bool>(copy, 7, vNEPassSystemDataSources::eBool));
    uint32_t type;
    const void* value;
    vTextureResource* texture;
    EXPECT_FALSE(copy.Find(1, type, value, texture));
    EXPECT_FALSE(store.Find(8, type, value, texture));
}

TEST(vNEPassSystemDataSources, AnotherTypeNeverTouchesTheNeighbours) {
    std::array<float, 16> matrix;
    std::iota(matrix.begin(), matrix.end(), 1.0f);
    const ONK::vSmartPtr<vTextureResource> texture = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::Type(5), vTexture::UsageDefault, 1, 1, 1, 1, false});
    ASSERT_TRUE(texture.Get());

    vNEPassSystemDataSources store;
    store.SetBool(1, true);
    store.SetFloat(2, 0.5f);
    store.SetTexture(3, texture);
    // A matrix of 64 bytes replaces a bool and must not spill into other entries. The vector then
    // replaces a texture, whose reference has to be given back, so the count returns to the one
    // held here.
    store.SetMatrix(1, matrix.data());
    store.SetFloat3(3, matrix.data());
    EXPECT_EQ(texture->GetReferenceCount(), 1);
    store.SetTexture(2, texture);
    store.SetFloat(1, 7.0f);

    EXPECT_EQ(Get<float>(store, 1, vNEPassSystemDataSources::eFloat), 7.0f);
    EXPECT_EQ((Get<std::array<float, 3>>(store, 3, vNEPassSystemDataSources::eFloat3)),
              (std::array<float, 3>{1, 2, 3}));
    uint32_t type;
    const void* value;
    vTextureResource* found;
    EXPECT_TRUE(store.Find(2, type, value, found));
    EXPECT_EQ(found, texture.Get());
    EXPECT_EQ(value, nullptr);
    store.Clear();
    EXPECT_EQ(texture->GetReferenceCount(), 1);
}
