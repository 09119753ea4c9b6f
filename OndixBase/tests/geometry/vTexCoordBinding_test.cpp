/*
 * Texture coordinate sets are followed from the material to the final vertex stream. The set names
 * of the material become a binding of hash keys, the binding picks streams from a vertex assembly,
 * and the picked streams are joined with the vertices into one composite. The slots are taken in
 * the order 1, 4, 2, which corresponds to the attributes TexCoord0, LegacyUV and LightMapCoord.
 */
#include "geometry/vTexCoordBinding.h"

#include <Arbor/KelRurTextureCoordinateSet.h>
#include <OndixBase/vVertexAssembly.h>
#include <gtest/gtest.h>

#include <string>

#include "streams/vImplDrawable_RawStreams.h"

namespace {

using StreamPtr = KelReference<vImplDrawable_RawVStream>;

// Three vertices with attributes of two floats.
StreamPtr MakeStream(std::initializer_list<const char*> attributes) {
    vVertexDeclaration::Desc desc;
    for (const char* name : attributes) {
        // Two floats take 8 bytes, so the second attribute starts at offset 8, still in stream 0.
        desc.m_Attributes[desc.m_Count] = {name, vAttribFormat::Float2, 0, desc.m_Count * 8};
        ++desc.m_Count;
    }
    const ONK::vRefPtr<vVertexDeclaration> declaration = vVertexDeclaration::CreateInstance(desc);
    const StreamPtr stream(vImplDrawable_RawVStream::CreateInstance());
    stream->Create(3, declaration.Get());
    return stream;
}

// References and not copies: binding them is valid even if these static objects of another source
// file are constructed later.
const KelUnicodeString& kDefault = KelRurTextureCoordinateSet::s_DefaultTCSet;
const KelUnicodeString& kLegacy = KelRurTextureCoordinateSet::s_LegacyUVSet;

TEST(vTexCoordBinding, TakesTheFirstSetThatTheMaterialNamesForASlot) {
    const vTexCoordBinding plain = vTexCoordBinding_FromMaterial({});
    const uint32_t key = vTexCoordBinding_DefaultSetKey();
    // Slots 1, 2 and 4 fall back to the default set, and the other entries stay 0.
    EXPECT_EQ(plain, (vTexCoordBinding{0, key, key, 0, key}));

    // Slot 3 has no effect, slot 4 keeps the legacy name against the later "Second", and slot 1,
    // which is not named, stays with the default.
    const vTexCoordBinding named =
        vTexCoordBinding_FromMaterial({{3, "Unused"}, {4, kLegacy}, {4, "Second"}, {2, "Baked"}});
    EXPECT_EQ(named, (vTexCoordBinding{0, key, KelUnicodeString("Baked").ComputeHashKey(), 0,
                                       vTexCoordBinding_LegacySetKey()}));
}

TEST(vTexCoordBinding, HashesTheKeysOfItsThreeSlots) {
    // FNV-1a of the text "foobarfoobar", of which the slots 1, 4 and 2 have four letters each.
    const auto pack = [](const char* text) {
        // The first letter goes into the lowest byte, so "foob" becomes 0x626f6f66 and the hash
        // meets the letters in reading order.
        return static_cast<uint32_t>(text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24);
    };
    // Taken as 1, 4, 2 the entries read foob, arfo, obar. The 7s fill the entries that must not
    // change the hash.
    EXPECT_EQ(vTexCoordBinding_Hash({7, pack("foob"), pack("obar"), 7, pack("arfo"), 7}), 0x3b7bd3e5u);
}

TEST(vTexCoordBinding, GivesEachStreamToTheFirstFreeSlotOfItsSet) {
    const StreamPtr streams[] = {MakeStream({"_SBTexCoord0"}), MakeStream({"_SBTexCoord0"}),
                                 MakeStream({"_SBTexCoord0"})};
    const KelReference<vVertexAssembly> assembly(new vVertexAssembly);
    // The three streams have equal declarations, so only the set name given here can decide the
    // match.
    assembly->AddTextureStream(kDefault, *streams[0]);
    assembly->AddTextureStream(kLegacy, *streams[1]);
    assembly->AddTextureStream(kDefault, *streams[2]);

    vTexCoordStreams found;
    EXPECT_EQ(vTexCoordBinding_MatchStreams(*assembly, vTexCoordBinding_FromMaterial({}), found), 2u);
    // With each slot on the default set, slot 1 takes the first stream, slot 4 the third, and
    // nothing is left for slot 2. The legacy stream stays unused.
    EXPECT_EQ(found, (vTexCoordStreams{streams[0].Get(), streams[2].Get(), nullptr}));
    EXPECT_EQ(vTexCoordBinding_MatchStreams(*assembly, vTexCoordBinding_FromMaterial({{4, kLegacy}}), found),
              3u);
    // Slot 4 now asks for the legacy set, which leaves the third stream to slot 2.
    EXPECT_EQ(found, (vTexCoordStreams{streams[0].Get(), streams[1].Get(), streams[2].Get()}));
}

// "name@stream+offset" of each attribute.
std::string Describe(const vVertexStream& stream) {
    std::string text;
    const vVertexDeclaration& declaration = *stream.GetVertexDeclaration();
    for (uint32_t i = 0; i < declaration.GetAttributeCount(); ++i) {
        const vVertexDeclaration::Attribute& attribute = declaration.GetAttribute(i);
        // Cuts the prefix "_SB"; substr throws for a name with fewer than three characters.
        text += attribute.m_Name.substr(3) + '@' + std::to_string(attribute.m_Stream) + '+' +
                std::to_string(attribute.m_Offset) + ' ';
    }
    return text;
}

TEST(vTexCoordBinding, AddsTheMatchedStreamsToTheVertices) {
    const StreamPtr base = MakeStream({"_SBPosition", "_SBTexCoord0"});
    const StreamPtr bare = MakeStream({"_SBPosition"});
    const StreamPtr own = MakeStream({"_SBTexCoord0"});
    const struct {
        // Refers to the local streams above, which outlive the table.
        const StreamPtr& m_Vertices;
        vTexCoordStreams m_Streams;
        uint32_t m_Count;
        const char* m_Expected;
    } cases[] = {
        // What has no stream of its own reads the base coordinates.
        {base, {}, 0, "Position@0+0 TexCoord0@0+8 LegacyUV@0+8 LightMapCoord@0+8 "},
        {base,
         {nullptr, own.Get(), nullptr},
         1,
         "Position@0+0 TexCoord0@0+8 LegacyUV@1+0 LightMapCoord@0+8 "},
        {base,
         {own.Get(), nullptr, nullptr},
         1,
         "Position@0+0 TexCoord0@1+0 LegacyUV@0+8 LightMapCoord@0+8 "},
        {bare, {own.Get(), nullptr, nullptr}, 1, "Position@0+0 TexCoord0@1+0 "},
        {bare,
         {own.Get(), own.Get(), own.Get()},
         3,
         "Position@0+0 TexCoord0@1+0 LegacyUV@2+0 LightMapCoord@3+0 "},
    };
    // Added streams are numbered from 1 without gaps, so a single one gets 1 even if it belongs to
    // the second slot. The bare vertices have no coordinates to fall back on, so names without a
    // stream are left out there.
    for (const auto& row : cases) {
        const auto composite =
            vTexCoordBinding_BuildCompositeStream(row.m_Vertices.Get(), row.m_Streams, row.m_Count);
        EXPECT_EQ(Describe(*composite), row.m_Expected);
        EXPECT_EQ(composite->GetVertexCount(), 3u);
    }
    // With nothing to add, the vertices come back as the same object and not as a copy.
    EXPECT_EQ(vTexCoordBinding_BuildCompositeStream(bare.Get(), {}, 0), bare.Get());
    EXPECT_FALSE(vTexCoordBinding_BuildCompositeStream(nullptr, {}, 0));
}

TEST(vTexCoordBinding, LeavesOutStreamsThatTheRendererHasNoRoomFor) {
    vVertexDeclaration::Desc desc;
    desc.m_Count = 1;
    desc.m_Attributes[0] = {"_SBPosition", vAttribFormat::Float3, vVertexDeclaration::kMaxStreams - 2, 0};
    const ONK::vRefPtr<vVertexDeclaration> declaration = vVertexDeclaration::CreateInstance(desc);
    const StreamPtr vertices = MakeStream({});
    // The second Create replaces the empty declaration by one that already uses stream 6.
    vertices->Create(3, declaration.Get());
    const StreamPtr own = MakeStream({"_SBTexCoord0"});
    const auto composite =
        vTexCoordBinding_BuildCompositeStream(vertices.Get(), {own.Get(), own.Get(), own.Get()}, 3);
    // kMaxStreams - 2 is 6, so stream 7 is the last and takes the first of the three. The other
    // two are dropped, and the call still succeeds.
    EXPECT_EQ(Describe(*composite), "Position@6+0 TexCoord0@7+0 ");
}

}  // namespace
