/*
 * Checks that a node keeps its dirty bit when a removal moves the last node into the freed index.
 */
#include "drawing/vDirectNullCS.h"

#include <gtest/gtest.h>

namespace {

TEST(vDirectNullCS, KeepsTheDirtyBitsWithTheirNodes) {
    const ONK::vSmartPtr<vDirectNullCS> system = new vDirectNullCS;
    for (int i = 0; i < 3; ++i) {
        system->AddNode3D(vNode3D::CreateInstance());
    }
    system->SetDirty(0, false);
    system->SetDirty(1, false);
    const ONK::vRefPtr<vNode3D> last = system->GetNode(2);
    // Nodes start dirty, so only node 2 still is; it moves to index 0 and node 1 stays.
    system->RemoveNode3D(system->GetNode(0));
    EXPECT_EQ(system->GetNode(0), last.Get());
    EXPECT_TRUE(system->IsDirty(0));
    EXPECT_FALSE(system->IsDirty(1));
    system->RemoveNode3D(last.Get());
    EXPECT_FALSE(system->IsDirty(0));
}

}  // namespace
