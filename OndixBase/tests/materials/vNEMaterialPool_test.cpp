/*
 * Checks the static pool that lends out materials per effect and shares matrices by value.
 * Acquiring gives a bare pointer, and releasing puts the material into a bounded free list from
 * which the longest waiting one is reused. The tests watch lifetimes through weak pointers, since
 * a pooled material may vanish on release, on a purge or when the engine stops. Destroying the
 * pool makes acquiring give null until it is created again.
 */
#include "materials/vNEMaterialPool.h"

#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <OndixBase/vNELifeCycle.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <vector>

#include "engine/vNEStopRestart.h"

namespace {

using Matrix = vNEMaterialPool::Matrix;

// The pool is shared through static methods, while each test gets two new effects of its own to
// ask with.
class MaterialPool : public testing::Test {
protected:
    vMaterial* Acquire() { return vNEMaterialPool::AcquireMaterial(m_Effect.Get()); }

    const ONK::vSmartPtr<vEffect> m_Effect = vEffect::CreateInstance();
    const ONK::vSmartPtr<vEffect> m_OtherEffect = vEffect::CreateInstance();
};

TEST_F(MaterialPool, HandsOutTheLongestFreeMaterialOfTheEffect) {
    vMaterial* const first = Acquire();
    vMaterial* const second = Acquire();
    ASSERT_NE(first, second);
    // Marks the material, so that the failing read after its reuse proves that the parameters were
    // cleared.
    first->SetParameterInt("used", 1);
    vNEMaterialPool::ReleaseMaterial(first);
    vNEMaterialPool::ReleaseMaterial(second);

    // Two materials are free at this point, but they belong to the first effect and must not be
    // handed out here.
    vMaterial* const other = vNEMaterialPool::AcquireMaterial(m_OtherEffect.Get());
    EXPECT_EQ(other->GetEffect(), m_OtherEffect.Get());
    EXPECT_EQ(Acquire(), first);
    int32_t used = 0;
    EXPECT_LT(first->GetParameterInt("used", used), 0) << "the former user's";
    EXPECT_EQ(Acquire(), second);
    // The bare pointer handed out adds no reference; the single one counted is the pool's.
    EXPECT_EQ(second->GetReferenceCount(), 1);
}

TEST_F(MaterialPool, KeepsAsManyFreeMaterialsAsAreInUseAndSomeWithoutAny) {
    std::vector<ONK::vWeakPtr<vMaterial>> materials;
    for (int i = 0; i < 10000; ++i) {
        materials.emplace_back(Acquire());
    }
    const auto release = [&](int first) {
        for (int i = first; i < first + 5000; ++i) {
            // The locked pointer lives until the end of the statement, so the material can't die
            // during the release call itself.
            vNEMaterialPool::ReleaseMaterial(materials[i].Lock().Get());
        }
        return std::ranges::count_if(materials, [](const auto& material) { return bool(material.Lock()); });
    };
    // After the first half, 5000 are free and 5000 in use, so the limit isn't passed and none is
    // dropped. After the second half none is in use, and a small reserve between 100 and 2000
    // remains.
    EXPECT_EQ(release(0), 10000);
    const auto kept = release(5000);
    EXPECT_GT(kept, 100);
    EXPECT_LT(kept, 2000);
}

TEST_F(MaterialPool, ForgetsMaterialsThatOutliveAPurge) {
    // This smart pointer is a reference from outside the pool and carries the material through the
    // purge. Its later release must not bring it back into circulation.
    const ONK::vSmartPtr<vMaterial> kept = Acquire();
    const ONK::vWeakPtr<vMaterial> dropped = Acquire();
    EXPECT_EQ(vNEMaterialPool::Purge(), 0);
    EXPECT_FALSE(dropped.Lock());
    vNEMaterialPool::ReleaseMaterial(kept.Get());
    EXPECT_NE(Acquire(), kept.Get());
}

TEST_F(MaterialPool, SharesMatricesOfOneValue) {
    Matrix matrix;
    // One value has one address. Counting the references: two acquires and two AddRef make 4, the
    // release leaves 3, so the value is still shared afterwards.
    const Matrix* const shared = vNEMaterialPool::AcquireMatrix(matrix);
    ASSERT_NE(shared, &matrix);
    EXPECT_EQ(vNEMaterialPool::AcquireMatrix(matrix), shared);
    vNEMaterialPool::AddRefMatrix(shared);
    vNEMaterialPool::AddRefMatrix(shared);
    vNEMaterialPool::ReleaseMatrix(shared);
    EXPECT_EQ(vNEMaterialPool::AcquireMatrix(matrix), shared);

    matrix[15] = 2;
    EXPECT_NE(vNEMaterialPool::AcquireMatrix(matrix), shared);
    // NaN is unequal to itself, so a lookup with plain == would never find this matrix again and
    // would add a new entry each time.
    matrix[0] = std::numeric_limits<double>::quiet_NaN();
    const Matrix* const odd = vNEMaterialPool::AcquireMatrix(matrix);
    EXPECT_NE(odd, shared);
    EXPECT_EQ(vNEMaterialPool::AcquireMatrix(matrix), odd);

    vNEMaterialPool::ReleaseMatrix(shared);
    matrix[15] = 3;
    // The pool never gave out this address and never saw this value; the release has to ignore it.
    vNEMaterialPool::ReleaseMatrix(&matrix);
}

TEST_F(MaterialPool, DoesNothingOnceDestroyed) {
    vMaterial* const material = Acquire();
    vNEMaterialPool::Destroy();
    EXPECT_EQ(Acquire(), nullptr);
    vNEMaterialPool::ReleaseMaterial(material);
    EXPECT_EQ(vNEMaterialPool::AcquireMatrix({}), nullptr);
    // Purge returns 1 without a pool and 0 with one, as the test above shows.
    EXPECT_EQ(vNEMaterialPool::Purge(), 1);
    EXPECT_EQ(vNEMaterialPool::Create(), 0);
    EXPECT_NE(Acquire(), nullptr);
}

TEST_F(MaterialPool, KeepsNoMaterialOverAStopOfTheEngine) {
    vNELifeCycle::Initialize();
    const ONK::vWeakPtr<vMaterial> material = Acquire();
    // The material is still acquired here, and the stop drops it all the same, so a user has to
    // acquire anew after the restart.
    vNEStopRenderEngine();
    EXPECT_FALSE(material.Lock());
    vNERestartRenderEngine();
    EXPECT_NE(Acquire(), nullptr);
    EXPECT_TRUE(vNELifeCycle::Terminate());
    EXPECT_EQ(Acquire(), nullptr);
}

}  // namespace
