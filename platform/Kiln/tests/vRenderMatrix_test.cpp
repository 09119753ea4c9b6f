/*
 * Follows matrix handles through reference counts and frame ends, and checks what dead and invalid
 * handles give back.
 */
#include <Kiln/vRenderMatrix.h>
#include <gtest/gtest.h>

TEST(vRenderMatrix, CountsReferencesAndEndsVolatileOnes) {
    const double value[16] = {2, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1, 0, 8, 0, 0, 1};
    const uint32_t kept = vRenderMatrix::Create();
    vRenderMatrix::Set(kept, value);
    vRenderMatrix::AddRef(kept);
    EXPECT_FALSE(vRenderMatrix::Delete(kept));
    const uint32_t passing = vRenderMatrix::CreateVolatile(value);
    const uint32_t saved = vRenderMatrix::CreateVolatile(value);
    vRenderMatrix::AddRef(saved);
    EXPECT_EQ(vRenderMatrix::Get(passing)[12], 8);

    // A volatile matrix that gained no reference is gone after two frame ends, and its handle then
    // reads as the identity.
    vRenderMatrix::EndFrame();
    vRenderMatrix::EndFrame();
    EXPECT_EQ(vRenderMatrix::Get(passing)[12], 0);
    EXPECT_EQ(vRenderMatrix::Get(saved)[12], 8);
    EXPECT_EQ(vRenderMatrix::Get(kept)[12], 8);

    double normals[16];
    vRenderMatrix::GetInverseTranspose(kept, normals);
    EXPECT_EQ(normals[0], 0.5);
    // The inverse moves x by -8 / 2 = -4, and transposing takes that from element 12 to element 3.
    EXPECT_EQ(normals[3], -4);
    EXPECT_TRUE(vRenderMatrix::Delete(saved));
    EXPECT_TRUE(vRenderMatrix::Delete(kept));
    EXPECT_FALSE(vRenderMatrix::Delete(kept));
    for (const uint32_t none : {0u, 0xFFFFFFFFu}) {
        vRenderMatrix::Set(none, value);
        EXPECT_FALSE(vRenderMatrix::Delete(none));
        EXPECT_EQ(vRenderMatrix::Get(none)[0], 1);
    }
}
