#pragma once
#include <Arbor/vIDrawInfoStream.h>
#include <Kiln/vIndexStream.h>
#include <Kiln/vVertexDeclaration.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <initializer_list>

// The translation between the host's descriptions of geometry (role, data type, number of components) and
// those of the renderer (name, format). Shared by every stream and buffer factory.

// A set of the host's attribute roles.
class vStreamRoles {
public:
    constexpr vStreamRoles(std::initializer_list<vIDrawInfoStream::AttributeRole> roles) {
        for (const auto role : roles) {
            m_Bits |= 1u << role;
        }
    }
    static constexpr vStreamRoles All() {
        vStreamRoles roles{};
        roles.m_Bits = 0xFFE;
        return roles;
    }
    constexpr bool Has(uint8_t role) const { return role < 32 && ((m_Bits >> role) & 1) != 0; }

private:
    uint32_t m_Bits = 0;
};

// The renderer's name of an attribute role; empty for one that doesn't exist.
const char* GetStreamRoleName(uint8_t role);

// First format of the group that differs only in the number of components; vAttribFormat::Count for an
// unknown one. The number itself: vAttribFormat::GetComponents.
uint32_t GetStreamFormatBase(uint32_t format);

// Format by the host's data type and number of components; vAttribFormat::Count when there is none.
uint32_t GetStreamFormat(uint8_t dataType, uint8_t componentCount);
// The same for the data types that most factories take: floats of 4 and 8 bytes.
uint32_t GetFloatStreamFormat(uint8_t dataType, uint8_t componentCount);

// The format of indices by the host's type. Types that aren't indices give one that streams take as 32 bits,
// with an element size that only serves to get a count from a byte size.
struct vStreamIndexType {
    vIndexFormat::Type m_Format;
    uint32_t m_ElementSize;
};
vStreamIndexType GetStreamIndexType(uint32_t hostType);

// How a factory reads the description of a vertex buffer.
struct vStreamDeclarationRules {
    // Attributes of other roles are declared without a name.
    vStreamRoles m_NamedRoles;
    uint32_t (*m_GetFormat)(uint8_t dataType, uint8_t componentCount) = GetFloatStreamFormat;
    // What is reported for an attribute without a format; null keeps silent about any failure.
    const char* m_FormatCheck =
        "dataType != vAttribFormat::Count && curAttrib.ComponentCount >= 1 && curAttrib.ComponentCount <= 4";
};

// Null after a report: for an attribute without a format, or more attributes or streams than a declaration
// can hold.
ONK::vRefPtr<vVertexDeclaration> BuildStreamDeclaration(const vIDrawInfoStream::VBDesc& desc,
                                                        const vStreamDeclarationRules& rules);
