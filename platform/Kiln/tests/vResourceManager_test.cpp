/*
 * Checks how the resource manager finds, loads, keeps and releases resources, using real files in
 * a test folder and a loader that counts its calls. A name is resolved through the folders and
 * extensions of its type, the loader makes the object, and later requests get the same one. Weak
 * pointers show when the last reference is gone, which tells the manager's hold from the tests'
 * own.
 */
#include <Kiln/vEffect.h>

#include "ResourceFolder.h"

namespace {

class Text : public vResource {};

// Loads any file but "bad" ones and counts its work.
class TextLoader : public vResourceLoader {
public:
    // The whole path is searched, so a test root with "bad" in its own name would make each load
    // fail. Failed loads are counted too.
    vResource* Load(const char* path) const override {
        ++m_Loads;
        return std::string(path).find("bad") == std::string::npos ? new Text : nullptr;
    }
    int32_t Unload(vResource*) const override { return ++m_Unloads; }

    mutable int m_Loads = 0;
    mutable int m_Unloads = 0;
};

class vResourceManagerTest : public ResourceFolder {
protected:
    // The order of these calls is the search order the tests rely on: .one before .two, and first
    // before second.
    vResourceManagerTest() {
        Manager().RegisterLoader("Text", m_Loader.Get());
        Manager().RegisterExtension("Text", ".one");
        Manager().RegisterExtension("Text", ".two");
        AddFolder("Text", "first");
        AddFolder("Text", "second");
    }

    // Gives the path relative to the root. On failure the text put in beforehand comes back, which
    // also shows that a failed search leaves its output alone.
    std::string Find(const char* name) const {
        std::string path = "untouched";
        return Manager().FindResourceW("Text", name, path) >= 0
                   ? std::filesystem::path(path).lexically_relative(m_Root).string()
                   : path;
    }

    const ONK::vRefPtr<TextLoader> m_Loader = new TextLoader;
};

TEST_F(vResourceManagerTest, FoldersComeBeforeExtensions) {
    Write("first/a.two", "");
    Write("second/a", "");
    Write("second/a.one", "");
    Write("first/b.two", "");
    Write("first/b.one", "");
    Write("second/c.one", "");
    Write("second/sub/c.one", "");
    // The file a.two in first beats both a and a.one in second, since a folder is tried with all
    // endings before the next folder.
    EXPECT_EQ(Find("a"), "first/a.two");
    EXPECT_EQ(Find("a.one"), "second/a.one");
    EXPECT_EQ(Find("b"), "first/b.one");
    EXPECT_EQ(Find("sub\\c"), "second/sub/c.one");
}

TEST_F(vResourceManagerTest, NamesStayInTheirFolder) {
    Write("first/a.one", "");
    Write("outside.one", "");
    // Joined to an empty folder, an absolute name would still lead to outside.one, so the name
    // itself has to be rejected.
    Manager().RegisterPath("Text", "");
    const std::string absolute = (m_Root / "outside.one").string();
    for (const char* name :
         {"", "../outside", "..\\outside.one", "sub/../../outside", absolute.c_str(), "none"}) {
        EXPECT_EQ(Find(name), "untouched") << name;
        EXPECT_EQ(Manager().Get("Text", name), nullptr) << name;
    }
    EXPECT_EQ(Find(nullptr), "untouched");
}

TEST_F(vResourceManagerTest, LoadsOnceAndForgetsOnPurgeOnlyWhatNobodyHolds) {
    const std::string path = Write("first/a.one", "");
    Write("first/b.one", "");
    Write("first/bad.one", "");
    EXPECT_EQ(Manager().Get("Text", "a", false), nullptr);
    EXPECT_EQ(Manager().Get("Text", "bad"), nullptr);
    EXPECT_FALSE(Manager().IsLoaded("Text", "bad"));

    const ONK::vSmartPtr<vResource> a = Manager().Get("Text", "a");
    ASSERT_TRUE(a);
    EXPECT_EQ(a->GetResourceType(), "Text");
    EXPECT_EQ(a->GetDeclaredName(), "a");
    EXPECT_EQ(a->GetResourcePath(), path);
    const ONK::vWeakPtr<vResource> b = Manager().Get("Text", "b");
    EXPECT_EQ(Manager().Get("Text", "a"), a.Get());
    // One load each for bad, a and b; the request with false and the second one for a load
    // nothing.
    EXPECT_EQ(m_Loader->m_Loads, 3);

    Manager().PurgeCache();
    // Both loaded objects are unloaded, but a survives through the test's pointer and is found
    // again without a load.
    EXPECT_EQ(m_Loader->m_Unloads, 2);
    EXPECT_FALSE(b.Lock());
    EXPECT_FALSE(Manager().IsLoaded("Text", "b"));
    EXPECT_EQ(Manager().Get("Text", "a"), a.Get());
    EXPECT_EQ(m_Loader->m_Loads, 3);
}

TEST_F(vResourceManagerTest, EffectsOutliveThePurgeAndTheManager) {
    class EffectLoader : public vResourceLoader {
        vResource* Load(const char*) const override { return vEffect::CreateInstance(); }
        int32_t Unload(vResource*) const override { return 0; }
    };
    Write("first/e.xml", "");
    Manager().RegisterLoader("Effect", new EffectLoader);
    AddFolder("Effect", "first");
    // With just a weak pointer here, the effect needs another holder to survive, and after
    // DestroyInstance that can't be the manager.
    const ONK::vWeakPtr<vResource> effect = Manager().Get("Effect", "e.xml");
    Manager().PurgeCache();
    Manager().UndeclareAll();
    EXPECT_TRUE(Manager().IsLoaded("Effect", "e.xml"));
    vResourceManager::DestroyInstance();
    EXPECT_TRUE(effect.Lock());
}

TEST_F(vResourceManagerTest, DeclaredNamesKeepTheirObjectUntilAllAreUndeclared) {
    // The lambda's own pointer ends with it, which leaves the manager as the holder. Declaring
    // second under the same name doesn't replace this object.
    const ONK::vWeakPtr<vResource> first = [] {
        const ONK::vSmartPtr<vResource> object = new Text;
        Manager().Declare("Text", "name", object.Get());
        return object;
    }();
    const ONK::vSmartPtr<vResource> second = new Text;
    Manager().Declare("Text", "name", second.Get());
    Manager().PurgeCache();
    ASSERT_TRUE(first.Lock());
    EXPECT_EQ(Manager().Access("Text", "name"), first.Lock().Get());

    Manager().UndeclareAll();
    EXPECT_FALSE(first.Lock());
    EXPECT_TRUE(Manager().IsTypeRegistered("Text"));
    Manager().Declare("Text", "name", second.Get());
    EXPECT_EQ(Manager().Access("Text", "name"), second.Get());
}

TEST_F(vResourceManagerTest, NamesMadeOfAnAddressOutliveTheTextureOnlyWhenHeld) {
    constexpr const char* kName = "TextureResource_0x1234";
    ONK::vSmartPtr<vResource> texture = new Text;
    Manager().Declare("Texture", kName, texture.Get());
    // The count of 1 is the test's own pointer: Declare added no reference for a name that ends in
    // an address.
    EXPECT_EQ(texture->GetReferenceCount(), 1);
    EXPECT_EQ(Manager().Get("Texture", kName), texture.Get());
    texture.Reset();
    EXPECT_EQ(Manager().Get("Texture", kName), nullptr);

    texture = new Text;
    Manager().Declare("Texture", kName, texture.Get());
    EXPECT_EQ(Manager().Get("Texture", kName), texture.Get());
    Manager().Hold("Texture", kName);
    texture.Reset();
    EXPECT_NE(Manager().Get("Texture", kName), nullptr);

    // Made of a file's name
    texture = new Text;
    Manager().Declare("Texture", "LUT_warm_png", texture.Get());
    texture.Reset();
    EXPECT_NE(Manager().Get("Texture", "LUT_warm_png"), nullptr);
}

}  // namespace
