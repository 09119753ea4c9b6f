/*
 * Checks what a render target makes of its description: a short key, a JSON entry, an equality and
 * a count of uses. Key and equality leave out what does not matter for the texture, such as the
 * size reference of a fixed size, whereas the entry spells out many defaults. MakeUnique settles
 * the name before a target is printed. Most descriptions start as RGBA8 and have a few fields
 * changed, so the differences in the result can be traced to them.
 */
#include "model/vNEPassSystemRenderTarget.h"

#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

#include "PassSystemTestTools.h"
#include "model/vNEPassSystemNameRegistry.h"

using Desc = vNEPassSystemTextureDesc;
using ELifetime = vNEPassSystemRenderTarget::ELifetime;
using namespace std::string_literals;

namespace {

vNEPassSystemRenderTarget Make(const Desc& desc, ELifetime lifetime = ELifetime::Named) {
    return {"Target", desc, lifetime};
}

// An RGBA8 description, changed.
Desc With(auto change) {
    Desc desc;
    desc.m_Format = vTextureFormat::RGBA8;
    change(desc);
    return desc;
}

}  // namespace

TEST(vNEPassSystemRenderTarget, KeyNamesWhatIsNotUsual) {
    // The format goes in as a raw byte after the F, here a zero. The s suffix keeps that byte in
    // the expected string; a plain literal would end before it.
    EXPECT_EQ(Make({}).BuildKey(), "R::F\0"s);
    const struct {
        const char* key;
        Desc desc;
    } cases[] = {
        {"R:", With([](Desc&) {})},
        {"R::T3:D2:M4:S8:A2:C1:I1", With([](Desc& desc) {
             // Each field off its usual value adds a part of its own. RGBA8 adds none, which is
             // why the unchanged case above is just "R:".
             desc.m_Target = Desc::TextureCube;
             desc.m_Depth = 2;
             desc.m_MipLevels = 4;
             desc.m_SampleCount = 8;
             desc.m_Access = Desc::ReadWrite;
             desc.m_Context = vNEPassSystemContext::Global;
             desc.m_D3DInterop = true;
         })},
        {"R::Fix:H 128:W 256", With([](Desc& desc) {
             // With a fixed size the reference S does not enter the key, and height comes before
             // width. In the scaled case below S does appear, followed by the unusual width alone.
             desc.m_SizeMode = Desc::FixedSize;
             desc.m_SizeReference = "S";
             desc.m_Width = 256;
             desc.m_Height = 128;
         })},
        {"R::FatherS:W0.5", With([](Desc& desc) {
             desc.m_SizeReference = "S";
             desc.m_Width = 0.5f;
         })},
    };
    for (const auto& [key, desc] : cases) {
        EXPECT_EQ(Make(desc).BuildKey(), key);
    }
}

TEST(vNEPassSystemRenderTarget, PrintsItsEntry) {
    auto target = Make(With([](Desc& desc) {
        desc.m_Width = 0.5f;
        desc.m_Context = vNEPassSystemContext::BackBufferPersistent;
    }));
    vNEPassSystemNameRegistry::MakeUnique(target);
    EXPECT_EQ(Print(target), R"({
 "Name": "Target",
 "Type": "RenderTarget",
 "Format": "RGBA8",
 "Target": "Texture2D",
 "SizeReference": "BackBuffer",
 "SizeMode": "ScaleParent",
 "Width": 0.5,
 "Height": 1,
 "Depth": 1,
 "MipLevels": 1,
 "SampleCount": 1,
 "Context": "BackBufferPersistent",
 "SwapchainID": 0
})");

    // ViewOf brings in the whole group of view members, with ViewFirstMip as 0 although it was not
    // set. Zero mip levels drop their line, and SizeReference is printed in spite of the fixed
    // size.
    target = Make(With([](Desc& desc) {
        desc.m_Format = vTextureFormat::D24_S8;
        desc.m_SizeReference = "A";
        desc.m_ViewOf = "A";
        desc.m_ViewFirstSlice = 1;
        desc.m_ViewSliceCount = 1;
        desc.m_ViewMipCount = 2;
        desc.m_SizeMode = Desc::FixedSize;
        desc.m_MipLevels = 0;
        desc.m_Access = Desc::WriteOnly;
        desc.m_D3DInterop = true;
        desc.m_DepthStencilTextureMode = Desc::Stencil;
        desc.m_SwapchainID = 1;
    }));
    vNEPassSystemNameRegistry::MakeUnique(target, "View");
    EXPECT_EQ(Print(target), R"({
 "Name": "View",
 "Type": "RenderTarget",
 "Format": "D24_S8",
 "Target": "Texture2D",
 "SizeReference": "A",
 "TextureView": true,
 "ViewOf": "A",
 "ViewFirstSlice": 1,
 "ViewFirstMip": 0,
 "ViewSliceCount": 1,
 "ViewMipCount": 2,
 "SizeMode": "FixedSize",
 "Width": 1,
 "Height": 1,
 "Depth": 1,
 "SampleCount": 1,
 "Context": "SharedTemporary",
 "Access": "WRITE_ONLY",
 "D3DInterop": true,
 "DepthStencilTextureMode": "Stencil",
 "SwapchainID": 1
})");
}

TEST(vNEPassSystemRenderTarget, ImportedTextureGivesTheShape) {
    // A cube array of 2 with 3 mip levels: 2 times 6 faces gives the 12 slices expected below.
    const ONK::vSmartPtr<vTextureResource> texture = vTextureResource::CreateInstance(
        {vTexture::TypeCube, vTextureFormat::RGBA8, vTexture::UsageDefault, 8, 8, 2, 3, false});
    ASSERT_TRUE(texture);
    Desc desc;
    desc.m_ImportedTexture = texture;
    // Overruled by the texture, which makes the size a fixed 8; the reference shows up neither in
    // the key nor in the text.
    desc.m_SizeReference = "A";
    desc.m_Access = Desc::ReadWrite;
    auto target = Make(desc);
    vNEPassSystemNameRegistry::MakeUnique(target, "Imported");
    EXPECT_EQ(target.GetDesc().m_Width, 8.0f);
    EXPECT_EQ(target.GetDesc().m_SizeMode, Desc::FixedSize);
    EXPECT_EQ(target.GetDesc().m_MipLevels, 3u);
    EXPECT_EQ(target.GetSliceNumber(), 12u);

    // The address is known only at run time, so it is spliced into the expected text. The key is
    // built on it and not on the shape.
    std::string address;
    vNEPassSystemJSONWriter::AppendPointer(address, texture.Get());
    EXPECT_EQ(target.BuildKey(), "AT" + address);
    EXPECT_EQ(Print(target), R"({
 "Name": "Imported",
 "Type": "Texture",
 "File": "TextureResource_)" + address +
                                 R"(",
 "GenerateMips": false,
 "Context": "Global",
 "Access": "READ_WRITE"
})");
}

TEST(vNEPassSystemTextureDesc, ComparesWhatMakesAnotherTexture) {
    const ONK::vSmartPtr<vTextureResource> texture = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 1, 1, 1, 1, false});
    const struct {
        // Tells whether the changed description still equals the plain one. The depth stencil mode
        // does not count, the other three changes do.
        bool equal;
        void (*change)(Desc&);
    } cases[] = {
        {true, [](Desc& desc) { desc.m_DepthStencilTextureMode = Desc::Stencil; }},
        {false, [](Desc& desc) { desc.m_SizeReference = "A"; }},
        {false, [](Desc& desc) { desc.m_SwapchainID = 1; }},
        {false, [](Desc& desc) { desc.m_ViewOf = "A"; }},
    };
    for (const auto& [equal, change] : cases) {
        EXPECT_EQ(With(change) == With([](Desc&) {}), equal);
    }
    // A fixed size does not depend on a reference, so "A" makes no difference here, as it did for
    // the scaled size above.
    Desc fixed = With([](Desc& desc) { desc.m_SizeMode = Desc::FixedSize; });
    Desc other = fixed;
    other.m_SizeReference = "A";
    EXPECT_EQ(fixed, other);
    // A texture on one side only makes the two differ. With the same one on both, neither the
    // width of 7 nor the reference counts.
    fixed.m_ImportedTexture = texture;
    EXPECT_NE(fixed, other);
    other.m_ImportedTexture = texture;
    other.m_Width = 7;
    EXPECT_EQ(fixed, other);
}

TEST(vNEPassSystemRenderTarget, OnlyTemporariesCountTheirUses) {
    // A temporary starts with one use. Use(true) makes it 2 and the two Use(false) bring it to 1
    // and then 0, where it becomes free.
    auto temporary = Make({}, ELifetime::Temporary);
    temporary.Use(true);
    temporary.Use(false);
    EXPECT_TRUE(temporary.IsInUse());
    temporary.Use(false);
    EXPECT_FALSE(temporary.IsInUse());
    KelReports::Clear();
    // One release too many is reported and the count stays at 0; at -1, the next Use(true) would
    // not put the target back in use.
    temporary.Use(false);
    EXPECT_EQ(TakeReports(), std::vector<std::string>{"Too much release"});
    temporary.Use(true);
    EXPECT_TRUE(temporary.IsInUse() && temporary.IsUsedThisFrame());
    // Drops the open use together with the mark for this frame, so a forgotten release does not
    // outlast the frame.
    temporary.ResetFrame();
    EXPECT_FALSE(temporary.IsInUse() || temporary.IsUsedThisFrame());

    auto named = Make({});
    // Releases without a use bring no report here and the target stays in use; ResetFrame clears
    // just the mark for the frame.
    named.Use(false);
    named.Use(false);
    named.ResetFrame();
    EXPECT_TRUE(named.IsInUse());
    EXPECT_FALSE(named.IsUsedThisFrame());
    EXPECT_TRUE(TakeReports().empty());
}
