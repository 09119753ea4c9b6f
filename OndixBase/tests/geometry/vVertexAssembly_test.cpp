/*
 * A copied vertex assembly must share its streams by reference, keep their names and not count
 * their memory twice.
 */
#include <OndixBase/vVertexAssembly.h>
#include <gtest/gtest.h>

#include "streams/vImplDrawable_RawStreams.h"

namespace {

TEST(vVertexAssembly, SharesItsStreamsWithItsCopy) {
    const KelReference<vImplDrawable_RawVStream> vertices(vImplDrawable_RawVStream::CreateInstance());
    const KelReference<vImplDrawable_RawVStream> texture(vImplDrawable_RawVStream::CreateInstance());
    const KelReference<vVertexAssembly> assembly(new vVertexAssembly);
    assembly->SetVertexStream(vertices.Get());
    // Setting the same stream again must not add a reference: the 3 below are those of this test,
    // the assembly and its copy.
    assembly->SetVertexStream(vertices.Get());
    assembly->AddTextureStream("Baked", *texture);
    const KelReference<vVertexAssembly> copy(new vVertexAssembly(*assembly));
    EXPECT_EQ(vertices->GetReferenceCount(), 3);
    EXPECT_EQ(copy->GetVertexStream(), vertices.Get());
    KelUnicodeString name;
    EXPECT_EQ(copy->GetTextureStream(0, name), texture.Get());
    EXPECT_EQ(name, KelUnicodeString("Baked"));
    // Starts at 7 so that the reset to 0 for the missing index 1 shows.
    unsigned int key = 7;
    EXPECT_EQ(copy->GetEngineTextureStream(1, key), nullptr);
    EXPECT_EQ(key, 0u);

    // Streams that assemblies share count once.
    std::set<const void*> counted;
    // The set remembers both streams for the next call, where the copy adds only its own size.
    EXPECT_EQ(assembly->GetSizeInBytes(counted),
              sizeof(vVertexAssembly) + vertices->GetObjectSizeInBytes() + texture->GetObjectSizeInBytes());
    EXPECT_EQ(copy->GetSizeInBytes(counted), sizeof(vVertexAssembly));
}

}  // namespace
