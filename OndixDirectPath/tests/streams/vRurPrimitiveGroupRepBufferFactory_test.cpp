/*
 * Checks how a factory turns attribute descriptions over raw buffers into vertex streams, and that
 * it reuses index streams. Each row of a table is made into a description, handed to the factory
 * and bound to a new assembly; the resulting declaration, the bound slots and the raised checks
 * are then compared with the row. The buffers have to be sorted by address first, since the
 * expected stream order depends on it.
 */
#include "streams/vRurPrimitiveGroupRepBufferFactory.h"

#include <Arbor/RurRawBuffer.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "FactoryTest.h"

namespace {

using Stream = vIDrawInfoStream;
using Attribute = Stream::VBDesc::Attribute;

KelReference<RurRawBuffer> MakeBuffer() {
    return KelReference<RurRawBuffer>::Adopt(
        new l_RurRawBuffer(RurRawBuffer::eVertexData, std::vector<float>(4096)));
}

Attribute MakeAttribute(uint8_t type, uint8_t count, uint32_t offset, uint32_t stride, RurRawBuffer* buffer,
                        const char* name) {
    using Source = Stream::VBDesc::RawSource;
    // The source comes from malloc, so it must be given back with free and not delete; the test
    // keeps no pointer to it and leaves that to whoever takes the attribute.
    return {Stream::eNoRole,
            type,
            count,
            0,
            offset,
            stride,
            new (std::malloc(sizeof(Source))) Source{buffer, name}};
}

// "offset/stride" of each slot that the stream binds.
std::string DescribeSlots(vVertexStream& stream) {
    // Recording comes after preparing, and fills count with the number of slots in use.
    stream.Prepare();
    vCommandData_Layout layout;
    vCommandData_VertexBuffer buffers[vVertexDeclaration::kMaxStreams];
    uint32_t count = 0;
    stream.Record(layout, buffers, count);
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
        text += std::to_string(buffers[i].m_Offset) + '/' + std::to_string(buffers[i].m_Stride) + ' ';
    }
    return text;
}

TEST(vRurPrimitiveGroupRepBufferFactory, GroupsAttributesIntoStreams) {
    // In the order of their addresses, which is that of their streams.
    KelReference<RurRawBuffer> first = MakeBuffer();
    KelReference<RurRawBuffer> second = MakeBuffer();
    // std::less orders pointers to unrelated objects, for which a plain < gives no guaranteed
    // result.
    if (std::less<>()(second.Get(), first.Get())) {
        std::swap(first, second);
    }
    RurRawBuffer* const a = first.Get();
    RurRawBuffer* const b = second.Get();
    constexpr auto f32 = Stream::eFloat32;
    std::vector<Attribute> tooMany;
    // The attributes lie 16 bytes apart with a stride of 12, so none fits into the vertex of
    // another and nine streams would be needed.
    for (uint32_t i = 0; i < 9; ++i) {
        tooMany.push_back(MakeAttribute(f32, 3, i * 16, 12, a, "x"));
    }
    const Checks refused = {
        "dataType != vAttribFormat::Count && itMap2->second[s].ComponentCount >= 1 && "
        "itMap2->second[s].ComponentCount <= 4"};
    // A layout entry reads name:format@stream+offset. In the second row the attributes start at
    // 112 and 100, so the slot begins at 100 and n lies at +12. A stride of 0 stands for tightly
    // packed data: three floats give 12.
    const struct {
        std::vector<Attribute> m_Attributes;
        const char* m_Layout;
        const char* m_Slots;
        Checks m_Checks;
    } cases[] = {
        // Interleaved; also when a later attribute lies before the first.
        {{MakeAttribute(f32, 3, 0, 32, a, "p"), MakeAttribute(f32, 3, 12, 32, a, "n")},
         "p:2@0+0 n:2@0+12",
         "0/32 ",
         {}},
        {{MakeAttribute(f32, 3, 112, 32, a, "n"), MakeAttribute(f32, 3, 100, 32, a, "p")},
         "n:2@0+12 p:2@0+0",
         "100/32 ",
         {}},
        // One after the other.
        {{MakeAttribute(f32, 3, 0, 12, a, "p"), MakeAttribute(f32, 3, 4096, 0, a, "n"),
          MakeAttribute(Stream::eUInt8, 4, 8192, 4, a, "c")},
         "p:2@0+0 n:2@1+0 c:14@2+0",
         "0/12 4096/12 8192/4 ",
         {}},
        // Several buffers, and an attribute without one.
        {{MakeAttribute(f32, 2, 0, 8, b, "t"), MakeAttribute(f32, 2, 4, 16, a, "i"), Attribute{},
          MakeAttribute(f32, 3, 64, 12, a, "p")},
         "p:2@0+0 i:1@1+0 t:1@2+0",
         "64/12 4/16 0/8 ",
         {}},
        {{MakeAttribute(Stream::eInt8, 2, 0, 2, a, "c")}, "none", "", refused},
        {tooMany, "none", "", refused},
    };
    vRurPrimitiveGroupRepBufferFactory factory;
    uint32_t id = 0;
    for (const auto& row : cases) {
        const KelReference<vIVertexAssembly> assembly(factory.CreateVertexAssembly());
        const Stream::VBDesc desc = MakeDesc(row.m_Attributes);
        factory.SetVertexBuffer(assembly.Get(), factory.CreateVertexBuffer(desc));
        // The same sources once more: they are freed once.
        const KelReference<Stream> twin(factory.CreateVertexBuffer(desc));
        // Assemblies are numbered from 0 in the order of their creation, refused rows included.
        ASSERT_EQ(factory.GetVertexAssembly(id++), assembly.Get());
        vVertexStream& stream = *assembly->GetVertexStream()->GetEngineVertexStream();
        EXPECT_EQ(DescribeLayout(stream.GetVertexDeclaration()), row.m_Layout);
        EXPECT_EQ(DescribeSlots(stream), row.m_Slots);
        EXPECT_EQ(TakeChecks(), row.m_Checks);
    }
}

TEST(vRurPrimitiveGroupRepBufferFactory, HasOneIndexStreamForARawBuffer) {
    vRurPrimitiveGroupRepBufferFactory factory;
    const KelReference<RurRawBuffer> indices = MakeBuffer();
    // Without a raw buffer there is no stream.
    EXPECT_EQ(factory.CreateIndexBuffer(10, Stream::eInt32, nullptr), nullptr);
    Stream* const stream = factory.CreateIndexBuffer(1000, Stream::eInt32, indices.Get());
    EXPECT_EQ(stream->GetCount(), 1000u);
    // The host has let go of it meanwhile.
    stream->AddRef();
    stream->Release();
    // The same raw buffer has to give the same stream, not a second one.
    EXPECT_EQ(factory.CreateIndexBuffer(1000, Stream::eInt32, indices.Get()), stream);
}

}  // namespace
