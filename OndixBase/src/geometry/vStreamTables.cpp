/*
 * Translates the host's stream roles, data types and index types into the renderer's names and
 * formats, and builds vertex declarations from host descriptions. The tables are indexed directly
 * by enum values, so their order must follow the enums. vAttribFormat::Count serves as the answer
 * for a combination that doesn't exist. BuildStreamDeclaration() gets its format lookup from the
 * rules it is passed, which lets callers differ in what they accept, and answers Count with a null
 * declaration.
 */
#include "geometry/vStreamTables.h"

#include <Trowel/KelChecks.h>

#include <iterator>

namespace {

using Stream = vIDrawInfoStream;

// Indexed by role; a new name has to stand at the position of its enum value.
constexpr const char* kRoleNames[] = {
    "",
    "_SBPosition",
    "_SBNormal",
    "_SBColor",
    "_SBTexCoord0",
    "_SBTangent",
    "_SBBinormal",
    "_SBFixedSizeOriginAndLengthInMM",
    "_SBArrowXAxisAndXValue",
    "_SBArrowOriginAndYValue",
    "_SBTextScreenAndTextureCoord",
    "_SBTexCoord1",
};

using enum vAttribFormat::Type;

// By host data type and number of components less one.
constexpr vAttribFormat::Type s_AttribFormatMap[][4] = {
    {Half1, Half2, Count, Half4},          // eFloat16
    {Float1, Float2, Float3, Float4},      // eFloat32
    {Double1, Double2, Double3, Double4},  // eFloat64
    {Count, Count, Count, Byte4},          // eInt8
    {Count, Short2, Count, Short4},        // eInt16
    {Int1, Int2, Int3, Int4},              // eInt32
    {Count, Count, Count, UByte4},         // eUInt8
    {Count, UShort2, Count, UShort4},      // eUInt16
    {UInt1, UInt2, UInt3, UInt4},          // eUInt32
};

}  // namespace

const char* GetStreamRoleName(uint8_t role) {
    return role < std::size(kRoleNames) ? kRoleNames[role] : "";
}

uint32_t GetStreamFormatBase(uint32_t format) {
    // Indexed by the format's value. Formats that differ only in their number of components share
    // the one-component format, so Float3 gives Float1; packed ones such as Short2 stand for
    // themselves.
    constexpr vAttribFormat::Type kBases[] = {
        Float1,   Float1, Float1, Float1,  Half1,  Half1,  Half1,   Double1, Double1, Double1, Double1,
        Byte4,    UByte4, Byte4N, UByte4N, Short2, Short4, UShort2, UShort4, Short2N, Short4N, UShort2N,
        UShort4N, Int1,   Int1,   Int1,    Int1,   UInt1,  UInt1,   UInt1,   UInt1};
    return format < std::size(kBases) ? kBases[format] : Count;
}

uint32_t GetStreamFormat(uint8_t dataType, uint8_t componentCount) {
    const bool isKnown =
        dataType < std::size(s_AttribFormatMap) && componentCount >= 1 && componentCount <= 4;
    // eFloat32 with 3 components reads column 2 of its row and gives Float3; eInt8 with 3 gives
    // Count. The check above keeps a component count of 0 from reaching the subtraction.
    return isKnown ? s_AttribFormatMap[dataType][componentCount - 1] : Count;
}

uint32_t GetFloatStreamFormat(uint8_t dataType, uint8_t componentCount) {
    return dataType == Stream::eFloat32 || dataType == Stream::eFloat64
               ? GetStreamFormat(dataType, componentCount)
               : uint32_t{vAttribFormat::Count};
}

vStreamIndexType GetStreamIndexType(uint32_t hostType) {
    // Signed and unsigned types of one width share a format, and 8-bit types are given 2-byte
    // indices.
    switch (hostType) {
        case Stream::eInt8:
        case Stream::eInt16:
        case Stream::eUInt8:
        case Stream::eUInt16:
            return {vIndexFormat::UInt16, 2};
        case Stream::eInt32:
        case Stream::eUInt32:
            return {vIndexFormat::UInt32, 4};
        default:
            return {static_cast<vIndexFormat::Type>(2), 6};
    }
}

ONK::vRefPtr<vVertexDeclaration> BuildStreamDeclaration(const Stream::VBDesc& desc,
                                                        const vStreamDeclarationRules& rules) {
    vVertexDeclaration::Desc declaration;
    for (const Stream::VBDesc::Attribute& attribute : desc.m_attribs) {
        const uint32_t format = rules.m_GetFormat(attribute.DataType, attribute.ComponentCount);
        // One attribute without a format refuses the whole declaration. The rules decide whether
        // that is also reported: without m_FormatCheck the result is null and nothing is said.
        if (format == vAttribFormat::Count) {
            if (rules.m_FormatCheck) {
                Check_TRUE_Failed__(rules.m_FormatCheck);
            }
            return nullptr;
        }
        // Compares the old count, so the attribute after the last place raises m_Count to
        // kMaxAttributes + 1 but is never written to the array.
        if (declaration.m_Count++ == vVertexDeclaration::kMaxAttributes) {
            break;  // one too many: the creation refuses
        }
        vVertexDeclaration::Attribute& element = declaration.m_Attributes[declaration.m_Count - 1];
        // Other roles keep the attribute's initial name, while their format and position are still
        // filled in.
        if (rules.m_NamedRoles.Has(attribute.Role)) {
            element.m_Name = GetStreamRoleName(attribute.Role);
        }
        element.m_Format = format;
        element.m_Stream = attribute.StreamIndex;
        element.m_Offset = attribute.Offset;
    }
    ONK::vRefPtr<vVertexDeclaration> created = vVertexDeclaration::CreateInstance(declaration);
    if (!created && rules.m_FormatCheck) {
        Check_Pointer_Failed__("decl");
    }
    return created;
}
