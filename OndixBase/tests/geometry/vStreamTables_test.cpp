/*
 * Vertex and index formats are translated in both directions: declarations into the layouts that a
 * visitor receives, and a description of attributes into a declaration. What cannot be translated
 * shows as a missing layout or an empty result, and where a report is expected its text is
 * compared. The reports come from one global list, so a comparison with an exact list needs it to
 * be empty beforehand.
 */
#include "geometry/vStreamTables.h"

#include <Bedrock/KelReports.h>
#include <OndixBase/vStreamLayout.h>
#include <gtest/gtest.h>

#include <cstring>

namespace {

using Stream = vIDrawInfoStream;

class Collector : public Stream::LayoutVisitor {
public:
    void Visit(const Stream::Layout& layout) override { m_Layouts.push_back(layout); }
    std::vector<Stream::Layout> m_Layouts;
};

std::vector<std::string> GetMessages() {
    std::vector<std::string> messages;
    for (const KelReport& report : KelReports::GetAll()) {
        // Joined without a separator, so one string covers both parts of a report.
        messages.push_back(report.text + report.message);
    }
    return messages;
}

TEST(VisitVertexDecl, ReportsWhatTheHostKnows) {
    const ONK::vRefPtr<vVertexDeclaration> declaration =
        vVertexDeclaration::CreateInstance({5,
                                            {{"_SBPosition", vAttribFormat::Float3, 0, 0},
                                             {"_SBColor", vAttribFormat::Float4, 0, 12},
                                             {"_SBNormal", vAttribFormat::UByte4, 0, 28},
                                             {"_SBTexCoord0", vAttribFormat::Half2, 1, 4},
                                             {"_SBTangent", vAttribFormat::Double4, 0, 228}}});
    Collector collector;
    // No declaration yields no layout: the three counted below come from the second call.
    VisitVertexDecl(nullptr, collector);
    VisitVertexDecl(declaration.Get(), collector);
    // Two of the five attributes are dropped, one for its role and one for its type, which moves
    // the texture coordinate up to index 1.
    ASSERT_EQ(collector.m_Layouts.size(), 3u);
    const Stream::Layout& position = collector.m_Layouts[0];
    EXPECT_EQ(position.Role, Stream::ePosition);
    EXPECT_EQ(position.DataType, Stream::eFloat32);
    EXPECT_EQ(position.ComponentCount, 3);
    // The last attribute of stream 0 sets the stride: offset 228 plus 32 bytes for four doubles is
    // 260, and 260 - 256 = 4.
    EXPECT_EQ(position.Stride, 4u);  // of 260 bytes only the low 8 bits are told
    const Stream::Layout& coordinate = collector.m_Layouts[1];
    EXPECT_EQ(coordinate.DataType, Stream::eFloat16);
    EXPECT_EQ(coordinate.ComponentCount, 2);
    EXPECT_EQ(coordinate.StreamIndex, 1);
    EXPECT_EQ(coordinate.Offset, 4u);
    // Stream 1 is measured by itself: offset 4 plus two halves of 2 bytes each gives 8.
    EXPECT_EQ(coordinate.Stride, 8u);
    EXPECT_EQ(GetMessages(),
              (std::vector<std::string>{"Could not fine attribute role", "Could not find attribute type"}));
}

TEST(VisitIndexDecl, KnowsTwoWidths) {
    Collector collector;
    // Size 3 is no index width and adds no layout, so three calls leave two.
    for (const unsigned int size : {2, 4, 3}) {
        VisitIndexDecl(size, collector);
    }
    ASSERT_EQ(collector.m_Layouts.size(), 2u);
    uint32_t packed = 0;
    // Copying the first four bytes avoids an aliasing violation. The two widths differ in a single
    // byte, 0x07 against 0x08.
    std::memcpy(&packed, &collector.m_Layouts[0], sizeof(packed));
    EXPECT_EQ(packed, 0x10700u);
    std::memcpy(&packed, &collector.m_Layouts[1], sizeof(packed));
    EXPECT_EQ(packed, 0x10800u);
    EXPECT_EQ(collector.m_Layouts[1].Stride, 4u);
}

TEST(BuildStreamDeclaration, TranslatesOrRefusesADescription) {
    // A role outside this list is no error: the color below gets an empty name but keeps its
    // format, stream and offset.
    const vStreamDeclarationRules rules = {.m_NamedRoles = {Stream::ePosition, Stream::eNormal}};
    Stream::VBDesc desc;
    desc.m_attribs = {{Stream::ePosition, Stream::eFloat32, 3, 0, 0},
                      {Stream::eColor, Stream::eFloat64, 4, 1, 8}};
    const auto declaration = BuildStreamDeclaration(desc, rules);
    ASSERT_TRUE(declaration);
    EXPECT_EQ(declaration->GetAttribute(0).m_Name, "_SBPosition");
    EXPECT_EQ(declaration->GetAttribute(0).m_Format, 2u);
    EXPECT_EQ(declaration->GetAttribute(1).m_Name, "");
    EXPECT_EQ(declaration->GetAttribute(1).m_Format, 10u);
    EXPECT_EQ(declaration->GetAttribute(1).m_Stream, 1u);
    EXPECT_EQ(declaration->GetAttribute(1).m_Offset, 8u);

    // Refused are four unsigned bytes, component counts of 0 and 5, and an unknown type number.
    const Stream::VBDesc::Attribute refused[] = {
        {Stream::ePosition, Stream::eUInt8, 4},
        {Stream::ePosition, Stream::eFloat32, 0},
        {Stream::ePosition, Stream::eFloat32, 5},
        {Stream::ePosition, 200, 1},
    };
    for (const auto& attribute : refused) {
        // Emptied for each row, because the comparison expects exactly one message from this call.
        KelReports::Clear();
        desc.m_attribs = {attribute};
        EXPECT_FALSE(BuildStreamDeclaration(desc, rules));
        EXPECT_EQ(GetMessages(), std::vector<std::string>{rules.m_FormatCheck});
    }
    // Streams are numbered from 0, and 8 is already too high.
    desc.m_attribs = {{Stream::ePosition, Stream::eFloat32, 3, 8}};
    EXPECT_FALSE(BuildStreamDeclaration(desc, rules));
    // Seventeen attributes are too many, even though each of them would be accepted alone.
    desc.m_attribs.assign(17, {Stream::ePosition, Stream::eFloat32, 3});
    EXPECT_FALSE(BuildStreamDeclaration(desc, rules));
}

}  // namespace
