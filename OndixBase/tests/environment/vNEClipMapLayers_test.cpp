/*
 * Checks how placed clipping filters are gathered into layers, whose slices share an image and a
 * data buffer, and what is kept of them between frames. A layer goes through a fixed order:
 * NextLayer opens it, its material is acquired, matrices and items are added, and BuildImages
 * closes it. Reset starts a new frame, in which the layers are gone through again from the first.
 */
#include "environment/vNEClipMapLayers.h"

#include <Anvil/vGraphicsCore.h>
#include <Kiln/vEffect.h>
#include <Kiln/vResourceManager.h>
#include <gtest/gtest.h>

#include "engine/vNEDefaultResources.h"

namespace {

using vMatrix = vNEClipMapLayers::vMatrix;

// Differs from a default matrix in element 12 alone, so matrices of different x stand for
// different placements.
vMatrix MoveBy(double x) {
    vMatrix matrix;
    matrix[12] = x;
    return matrix;
}

class ClipMapLayers : public testing::Test {
protected:
    ClipMapLayers() {
        vResourceManager::CreateInstance();
        vResourceManager::GetInstance()->Declare("Effect", "DrawClippingMap", vEffect::CreateInstance());
        vNEDefaultResources::CreateInstance();
    }
    ~ClipMapLayers() override { vNEDefaultResources::DestroyInstance(); }

    // A layer with so many slices, drawn by one material, which it gives.
    vMaterial* Build(int sliceCount, uint32_t size = 16) {
        m_Layers.NextLayer();
        vMaterial* const material = m_Layers.AcquireLayerMaterial();
        for (int i = 0; i < sliceCount; ++i) {
            m_Layers.AddMatrix(MoveBy(i), 1);
            m_Layers.AddItem({1, 2, 3, 4});
        }
        EXPECT_TRUE(m_Layers.BuildImages(size, size));
        return material;
    }

    static uint32_t GetImage(const vMaterial& material) {
        uint32_t image = 0;
        material.GetParameterImage("clippingMap", image);
        return image;
    }

    vNEClipMapLayers m_Layers{"clippingVolumeTex", "clippingVolumeData"};
};

// Follows a single layer from before it is opened until after it is built, when it refuses new
// matrices but can still be searched.
TEST_F(ClipMapLayers, GiveEachPlacedFilterASlice) {
    EXPECT_EQ(m_Layers.AddMatrix(MoveBy(0), 1), -1) << "no layer is current";
    m_Layers.NextLayer();
    EXPECT_EQ(m_Layers.AddMatrix(MoveBy(0), 1), 0);
    // A shift of 1e-13 counts as the same placement and gets the same slice, whereas another
    // second argument gets a slice of its own.
    EXPECT_EQ(m_Layers.AddMatrix(MoveBy(1e-13), 1), 0);
    EXPECT_EQ(m_Layers.AddMatrix(MoveBy(0), 2), 1);
    EXPECT_FALSE(m_Layers.BuildImages(16, 16)) << "there are no data";
    m_Layers.AddItem({});
    EXPECT_TRUE(m_Layers.BuildImages(16, 16));

    // Building closes the layer: it can't be built twice, gives no material and takes no new
    // placement.
    EXPECT_FALSE(m_Layers.BuildImages(16, 16));
    EXPECT_EQ(m_Layers.AcquireLayerMaterial(), nullptr);
    EXPECT_EQ(m_Layers.AddMatrix(MoveBy(5), 1), -1);
    EXPECT_TRUE(m_Layers.Contains(MoveBy(0), 2));

    uint32_t slice = 9;
    EXPECT_EQ(m_Layers.Find(MoveBy(0), 2, 16, 16, slice), 0);
    EXPECT_EQ(slice, 1);
    // The size has to match too. A failed search also sets the slice to 0, so a caller's old value
    // doesn't survive.
    EXPECT_EQ(m_Layers.Find(MoveBy(0), 2, 16, 17, slice), -1);
    EXPECT_EQ(slice, 0);
}

// Checks that layers of the next frame get the materials back by position, and that an image is
// replaced only when it has too few slices.
TEST_F(ClipMapLayers, KeepTexturesAndMaterialsFromFrameToFrame) {
    vMaterial* const first = Build(2);
    vMaterial* const second = Build(1);
    const uint32_t image = GetImage(*first);
    EXPECT_NE(image, 0);
    EXPECT_TRUE(m_Layers.IsLayerReady(0));
    EXPECT_FALSE(m_Layers.IsLayerReady(1)) << "it has one slice";

    const ONK::vSmartPtr<vMaterial> user = vMaterial::CreateInstance(vEffect::CreateInstance());
    m_Layers.BindLayer(user.Get(), 0);
    uint32_t data = 0;
    user->GetParameterBuffer("clippingVolumeData", data);
    // Two items of 16 bytes each, one for every slice of the layer.
    EXPECT_EQ(vGraphicsCore::GetBufferSize(data), 32);

    m_Layers.Reset();
    // One slice fits into the image made for two, so the image stays as well as the material.
    EXPECT_EQ(Build(1), first);
    EXPECT_EQ(GetImage(*first), image);
    EXPECT_EQ(Build(1, 8), second);
    m_Layers.Reset();
    // Three slices don't fit into two. The material stays, but it gets a new image and the old one
    // is released.
    EXPECT_EQ(Build(3), first);
    EXPECT_NE(GetImage(*first), image);
    EXPECT_EQ(vGraphicsCore::GetImageDesc(image), nullptr) << "the old view has ended";
}

}  // namespace
