/*
 * Asks the factory for vertex, index and texture buffers and puts them into an assembly. Unlike
 * the canonical factory, it answers a description it can't use with null and raises no check. The
 * declaration exists as soon as the buffer is created, so its layout can be compared before any
 * data are there. Streams that don't fit the call they are passed to are ignored without a report.
 */
#include "streams/vGPBufferFactory.h"

#include <Arbor/KelReps.h>
#include <Arbor/vIVertexAssembly.h>
#include <Kiln/vIndexStream.h>
#include <gtest/gtest.h>

#include "FactoryTest.h"

namespace {

using Stream = vIDrawInfoStream;

TEST(vGPBufferFactory, DeclaresBuffersAtOnceOrNotAtAll) {
    StartEngine(false);
    vGPBufferFactory factory;
    factory.Initialize(KelReference<KelRep>::Adopt(new Kel3DCuboidRep).Get(), nullptr);
    // In the expected text the format number is followed by the stream and the byte offset: 8@0+4
    // is format 8 in stream 0, beginning at byte 4.
    const struct {
        Stream::VBDesc::Attribute m_Attribute;
        const char* m_Layout;  // null: no buffer
    } vertices[] = {
        {{Stream::eTexCoord1, Stream::eFloat64, 2, 0, 4}, "_SBTexCoord1:8@0+4"},
        {{Stream::eColor, Stream::eInt8, 1}, "_SBColor:11@0+0"},
        {{Stream::eColor, Stream::eUInt8, 4}, "_SBColor:15@0+0"},
        {{Stream::eColor, Stream::eUInt32, 1}, nullptr},
        {{Stream::ePosition, Stream::eFloat32, 5}, nullptr},
        {{Stream::ePosition, Stream::eFloat32, 3, 1}, nullptr},  // nothing in the first stream
    };
    for (const auto& row : vertices) {
        const KelReference<Stream> stream(factory.CreateVertexBuffer(MakeDesc({row.m_Attribute})));
        ASSERT_EQ(static_cast<bool>(stream), row.m_Layout != nullptr);
        if (stream) {
            EXPECT_EQ(DescribeLayout(stream->GetEngineVertexStream()->GetVertexDeclaration()), row.m_Layout);
        }
    }
    // A description without attributes gives no buffer either.
    EXPECT_EQ(factory.CreateVertexBuffer({}), nullptr);

    // 12 is a size in bytes: types 4 and 7 take two bytes for each index and give 6, types 5 and 8
    // take four and give 3. Types 3 and 6 are refused, which the loop reads as a count of 0.
    const struct { uint32_t m_Type, m_Count; } indices[] = {{3, 0}, {4, 6}, {5, 3}, {6, 0}, {7, 6}, {8, 3}};
    for (const auto& row : indices) {
        const KelReference<Stream> stream(factory.CreateIndexBuffer(12, row.m_Type, nullptr));
        EXPECT_EQ(stream ? stream->GetCount() : 0, row.m_Count) << row.m_Type;
    }
    EXPECT_EQ(TakeChecks(), Checks());
}

TEST(vGPBufferFactory, PutsOnlyFittingBuffersTogether) {
    StartEngine(false);
    vGPBufferFactory factory;
    // A missing rep is reported, but the factory goes on working, as the rest of the test shows.
    factory.Initialize(nullptr, nullptr);
    EXPECT_EQ(TakeChecks(), Checks{"m_Rep"});
    const KelReference<vIVertexAssembly> assembly(factory.CreateVertexAssembly());
    const Stream::VBDesc desc = MakeDesc({{Stream::eTexCoord0, Stream::eFloat32, 2}});
    const KelReference<Stream> vertices(factory.CreateVertexBuffer(desc));
    const KelReference<Stream> texture(factory.CreateTextureBuffer(desc, KelUnicodeString("Set")));
    // The two streams are swapped on purpose: one made for vertices is no texture stream and the
    // other way round, so the assembly has to stay empty.
    factory.AddTextureBuffer(assembly.Get(), vertices.Get());
    factory.SetVertexBuffer(assembly.Get(), texture.Get());
    factory.SetIndexBuffer(assembly.Get(), nullptr);
    KelUnicodeString name;
    EXPECT_EQ(assembly->GetTextureStream(0, name), nullptr);
    EXPECT_EQ(assembly->GetVertexStream(), nullptr);

    factory.AddTextureBuffer(assembly.Get(), texture.Get());
    EXPECT_EQ(assembly->GetTextureStream(0, name), texture.Get());
    EXPECT_EQ(name, KelUnicodeString("Set"));
    // Assemblies are numbered from 0 in the order of their creation; a number beyond the last
    // gives null.
    EXPECT_EQ(factory.GetVertexAssembly(0), assembly.Get());
    EXPECT_EQ(factory.GetVertexAssembly(1), nullptr);
    EXPECT_EQ(TakeChecks(), Checks());
}

}  // namespace
