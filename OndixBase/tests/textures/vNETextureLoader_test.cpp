/*
 * Writes small picture files, loads them through the two loaders and checks the textures that come
 * back. The plain loader's result for compressed blocks depends on the capabilities manager, so
 * the first test loads one file before the manager exists, with it, and with block compression
 * switched off. The other loader is checked for the sides it gives.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETexturePOTLoader.h>
#include <gtest/gtest.h>

#include "PictureFiles.h"

namespace {

using Texture = ONK::vSmartPtr<vTextureResource>;

Texture Load(const vNETextureLoader& loader, const std::string& path) {
    return static_cast<vTextureResource*>(loader.Load(path.c_str()));
}

TEST(vNETextureLoader, LoadsWhatTheHardwareCanUse) {
    const PictureFiles files;
    const ONK::vRefPtr<vNETextureLoader> loader = new vNETextureLoader;
    const std::string blocks =
        files.Write("a.dds", PictureFiles::MakeDDS(4, 4, 1, {1, 2, 3, 4, 5, 6, 7, 8}, true));
    // Without a capabilities manager nothing says that blocks are supported, so the load gives
    // null.
    EXPECT_FALSE(Load(*loader, blocks));

    vCapabilitiesManager::CreateInstance();
    EXPECT_TRUE(Load(*loader, blocks));
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eBlockCompressedTextures,
                                                             false);
    EXPECT_FALSE(Load(*loader, blocks));
    EXPECT_FALSE(Load(*loader, files.Write("b.png", {})));

    const Texture texture = Load(*loader, files.Write("c.dds", PictureFiles::MakeDDS(1, 1, 1, {1, 2, 3})));
    ASSERT_TRUE(texture);
    // Unload answers with zero for a loaded texture and with a negative value for null.
    EXPECT_EQ(loader->Unload(texture.Get()), 0);
    EXPECT_LT(loader->Unload(nullptr), 0);
}

TEST(vNETexturePOTLoader, RaisesSidesToPowersOfTwo) {
    const PictureFiles files;
    const ONK::vRefPtr<vNETexturePOTLoader> loader = new vNETexturePOTLoader;
    // The first size must grow, 300 to 512 and 200 to 256, while the second is already there and
    // must stay as it is.
    for (const auto& [width, height] : {std::pair(300u, 200u), std::pair(512u, 256u)}) {
        const Texture texture =
            Load(*loader,
                 files.Write("a.dds", PictureFiles::MakeDDS(width, height, 1,
                                                            PictureFiles::Bytes(width * height * 3, 100))));
        ASSERT_TRUE(texture);
        EXPECT_EQ(texture->GetDesc().m_Width, 512u);
        EXPECT_EQ(texture->GetDesc().m_Height, 256u);
        EXPECT_TRUE(texture->Prepare());
    }
}

}  // namespace
