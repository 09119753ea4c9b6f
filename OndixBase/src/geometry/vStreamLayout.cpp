/*
 * Describes the renderer's vertex and index layouts in the host's terms and hands them to a
 * visitor, one call per vertex attribute or one for the indices. Names are turned into roles and
 * formats into a component type and a count. What has no counterpart raises a check failure and
 * isn't visited.
 */
#include <OndixBase/vStreamLayout.h>
#include <Trowel/KelChecks.h>

#include <string>

#include "geometry/vStreamTables.h"

namespace {

using Stream = vIDrawInfoStream;

// Colours and second texture coordinates are the renderer's own business: the host isn't told of them.
constexpr vStreamRoles kReportedRoles = {
    Stream::ePosition,
    Stream::eNormal,
    Stream::eTexCoord0,
    Stream::eTangent,
    Stream::eBinormal,
    Stream::eFixedSizeOriginAndLengthInMM,
    Stream::eArrowXAxisAndXValue,
    Stream::eArrowOriginAndYValue,
    Stream::eTextScreenAndTextureCoord,
};

uint8_t FindRole(const std::string& name) {
    // Walks the role values in sequence, so the roles must lie without gaps between these two. A
    // colour has a name in the table but isn't a reported role, and so ends at eNoRole.
    for (uint8_t role = Stream::ePosition; role <= Stream::eTexCoord1; ++role) {
        if (kReportedRoles.Has(role) && name == GetStreamRoleName(role)) {
            return role;
        }
    }
    CheckFailure__("Could not fine attribute role");
    return Stream::eNoRole;
}

bool FindDataType(uint32_t format, uint8_t& dataType) {
    // The base format stands for the component type alone: Float3 becomes Float1 and so eFloat32,
    // while the 3 is reported separately. Packed formats such as Short2 or UByte4 have no case
    // here.
    switch (GetStreamFormatBase(format)) {
        case vAttribFormat::Half1:
            dataType = Stream::eFloat16;
            return true;
        case vAttribFormat::Float1:
            dataType = Stream::eFloat32;
            return true;
        case vAttribFormat::Double1:
            dataType = Stream::eFloat64;
            return true;
        case vAttribFormat::UInt1:
            dataType = Stream::eUInt32;
            return true;
        default:
            CheckFailure__("Could not find attribute type");
            return false;
    }
}

}  // namespace

void VisitVertexDecl(const vVertexDeclaration* declaration, Stream::LayoutVisitor& visitor) {
    if (!declaration) {
        return;
    }
    for (uint32_t i = 0; i < declaration->GetAttributeCount(); ++i) {
        const vVertexDeclaration::Attribute& attribute = declaration->GetAttribute(i);
        Stream::Layout layout;
        layout.Role = FindRole(attribute.m_Name);
        // Either failure drops just this attribute; the loop goes on with the next.
        if (!FindDataType(attribute.m_Format, layout.DataType) || layout.Role == Stream::eNoRole) {
            continue;
        }
        layout.ComponentCount = static_cast<uint8_t>(vAttribFormat::GetComponents(attribute.m_Format));
        layout.StreamIndex = static_cast<uint8_t>(attribute.m_Stream);
        layout.Offset = attribute.m_Offset;
        // Hosts know the stride as one byte.
        layout.Stride = declaration->GetVertexSize(attribute.m_Stream) & 0xFF;
        visitor.Visit(layout);
    }
}

void VisitIndexDecl(unsigned int elementSize, Stream::LayoutVisitor& visitor) {
    if (elementSize != 2 && elementSize != 4) {
        CheckFailure__("Could not match index format");
        return;
    }
    // Indices have neither role, stream nor offset, so those fields keep their initial values.
    Stream::Layout layout;
    layout.DataType = elementSize == 2 ? Stream::eUInt16 : Stream::eUInt32;
    layout.ComponentCount = 1;
    layout.Stride = elementSize;
    visitor.Visit(layout);
}
