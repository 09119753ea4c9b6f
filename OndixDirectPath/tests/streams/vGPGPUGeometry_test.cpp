/*
 * Follows the lifetime of primitives that a geometry and its compute tasks hold, and what a task
 * passes on when it is executed. The primitive used here counts its deletions and records the
 * contexts it sees inside Compute.
 */
#include "streams/vGPGPUGeometry.h"

#include <gtest/gtest.h>

namespace {

class Primitive : public RurGPGPUPrimitive {
public:
    explicit Primitive(int& deletions) : m_Deletions(deletions) {}
    ~Primitive() override { ++m_Deletions; }
    // Keeps a copy, since the task changes the first context back afterwards.
    void Compute() override { m_Seen = {m_FirstContext, m_SecondContext, m_ThirdContext}; }

    std::vector<void*> m_Seen;

private:
    int& m_Deletions;
};

TEST(vGPGPUGeometry, HoldsItsPrimitivesAndTheirTasks) {
    int deletions = 0;
    std::unique_ptr<vNEComputeTask> clone;
    {
        const ONK::vRefPtr<vGPGPUGeometry> geometry = vGPGPUGeometry::CreateInstance();
        for (int i = 0; i < 3; ++i) {
            const auto primitive = KelReference<Primitive>::Adopt(new Primitive(deletions));
            // The local reference ends with each round, so from here on the primitive lives
            // through the geometry and its task.
            geometry->AddPrimitive(primitive.Get());
        }
        ASSERT_EQ(geometry->m_ComputeTasks.size(), 3u);
        clone.reset(geometry->m_ComputeTasks[1]->Clone());
    }
    // The geometry is gone, but the clone of the second task still holds its primitive, so 2 of 3
    // are deleted.
    EXPECT_EQ(deletions, 2);
    clone.reset();
    EXPECT_EQ(deletions, 3);
}

TEST(vGPGPUPrimitiveComputeTask, HandsTheContextToThePrimitive) {
    int deletions = 0;
    const auto primitive = KelReference<Primitive>::Adopt(new Primitive(deletions));
    int before = 0, context = 0, data = 0, prepareContext = 0;
    // A value that must be back after Execute: the data replace it just while Compute runs,
    // whereas the other two contexts stay set.
    primitive->m_FirstContext = &before;
    vGPGPUPrimitiveComputeTask task(primitive.Get());
    task.Execute(reinterpret_cast<vExecutionContext*>(&context), &data,
                 reinterpret_cast<vPrepareContext*>(&prepareContext));
    EXPECT_EQ(primitive->m_Seen, (std::vector<void*>{&data, &context, &prepareContext}));
    EXPECT_EQ(primitive->m_FirstContext, &before);
    EXPECT_EQ(primitive->m_SecondContext, &context);
    EXPECT_EQ(primitive->m_ThirdContext, &prepareContext);
}

}  // namespace
