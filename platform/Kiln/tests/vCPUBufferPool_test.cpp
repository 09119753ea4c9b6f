/*
 * Follows one buffer through a pool: returned, lent again for a smaller request, and still
 * writable once the pool is gone.
 */
#include <Kiln/vCPUBufferPool.h>
#include <gtest/gtest.h>

#include <cstring>

TEST(vCPUBufferPool, LendsReturnedBuffersAgainUntilTheyAge) {
    auto pool = vCPUBufferPool::Create();
    auto buffer = pool->AllocateBuffer(1000);
    void* const address = buffer.get();
    buffer.reset();
    EXPECT_EQ(pool->GetIdleSize(), 1000u);
    buffer = pool->AllocateBuffer(900);
    EXPECT_EQ(buffer.get(), address);
    // The first buffer is still lent. This temporary returns to the pool at once, so the ageing
    // below has something to drop.
    EXPECT_NE(pool->AllocateBuffer(900).get(), address);

    for (int i = 0; i < 100; ++i) {
        pool->DecreaseLifetime();
    }
    EXPECT_EQ(pool->GetIdleSize(), 0u);

    pool.reset();
    std::memset(buffer.get(), 1, 900);  // lent buffers outlive the pool
}
