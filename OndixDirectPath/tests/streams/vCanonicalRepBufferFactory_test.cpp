/*
 * Runs a table of attribute lists, whose data lie in one raw buffer, through a single factory and
 * compares three things: the layout written as text, the vertex count and the checks that were
 * raised. A list that can't be laid out still yields a stream, but one with the layout "none" and
 * the count 0. The checks are taken once per row, so a report belongs to the row that caused it.
 */
#include "streams/vCanonicalRepBufferFactory.h"

#include <Arbor/KelReference.h>
#include <Arbor/RurRawBuffer.h>
#include <gtest/gtest.h>

#include "FactoryTest.h"

namespace {

using Stream = vIDrawInfoStream;

TEST(vCanonicalRepBufferFactory, GivesEachAttributeAStreamOfItsOwn) {
    // 300 floats are 1200 bytes, which at the stride 12 of the positions make the 100 vertices
    // expected below.
    const auto buffer = KelReference<RurRawBuffer>::Adopt(
        new l_RurRawBuffer(RurRawBuffer::eVertexData, std::vector<float>(300)));
    void* const raw = buffer.Get();
    // The count comes from this attribute: normals of the same stride without it get a count of 0,
    // and so does a position whose stride is 0.
    const Stream::VBDesc::Attribute position = {Stream::ePosition, Stream::eFloat32, 3, 0, 0, 12, raw};
    const struct {
        std::vector<Stream::VBDesc::Attribute> m_Attributes;
        const char* m_Layout;
        uint32_t m_Count;
        Checks m_Checks;
    } cases[] = {
        {{position, {Stream::eNormal, Stream::eInt8, 4, 0, 8, 4, raw}},
         "_SBPosition:2@0+0 _SBNormal:11@1+0",
         100,
         {}},
        {{{Stream::eBinormal, Stream::eFloat32, 3, 0, 0, 12, raw}, position},
         ":2@0+0 _SBPosition:2@1+0",
         100,
         {"UNKNOWN VERTEX ATTRIBUTE"}},
        {{{Stream::eNormal, Stream::eFloat32, 3, 0, 0, 12, raw}}, "none", 0, {"vertexCount"}},
        {{{Stream::ePosition, Stream::eFloat32, 3, 0, 0, 0, raw}}, "none", 0, {"vertexCount"}},
        {{position, {Stream::eNormal, Stream::eInt8, 2, 0, 0, 4, raw}},
         "none",
         0,
         {"s_AttribFormatMap[elem.DataType][elem.ComponentCount-1] != vAttribFormat::Count"}},
        {{position, {Stream::eNormal, 9, 4, 0, 0, 4, raw}},
         "none",
         0,
         {"s_AttribFormatMap[elem.DataType][elem.ComponentCount-1] != vAttribFormat::Count"}},
        {{{Stream::ePosition, Stream::eFloat32, 5, 0, 0, 12, raw}},
         "none",
         0,
         {"elem.ComponentCount <= 4 && elem.ComponentCount > 0"}},
        // One more than there are streams.
        {std::vector(9, position), "none", 0, {}},
    };
    // Serves every row, so a refused list must leave nothing behind that would change the next
    // one.
    vCanonicalRepBufferFactory factory;
    for (const auto& row : cases) {
        const KelReference<Stream> stream(factory.CreateVertexBuffer(MakeDesc(row.m_Attributes)));
        ASSERT_TRUE(stream);
        EXPECT_EQ(DescribeLayout(stream->GetEngineVertexStream()->GetVertexDeclaration()), row.m_Layout);
        EXPECT_EQ(stream->GetCount(), row.m_Count);
        EXPECT_EQ(TakeChecks(), row.m_Checks);
    }
    // Without a raw buffer there is no stream at all, unlike the rows above, which get an empty
    // one.
    EXPECT_EQ(factory.CreateVertexBuffer(MakeDesc({{Stream::ePosition, Stream::eFloat32, 3}})), nullptr);
    EXPECT_EQ(TakeChecks(), Checks{"pAppData"});
}

}  // namespace
