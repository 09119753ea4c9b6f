/*
 * Turns attributes and indices that lie in raw buffers into streams, with one slot for each
 * attribute. CreateVertexBuffer checks the raw buffers, lets DescribeAttribute add each attribute
 * to a declaration, and gives the stream the buffer, offset and stride under the same slot number;
 * the stream is created last, with the vertex count. SetVertexBuffer and SetIndexBuffer then join
 * streams to an assembly. The factory has no fields of its own, so its calls are linked only
 * through the objects passed in.
 */
#include "streams/vCanonicalRepBufferFactory.h"

#include <Arbor/RurRawBuffer.h>
#include <Trowel/KelChecks.h>

#include "geometry/vStreamTables.h"
#include "streams/vImplDrawable_RawStreams.h"
#include "streams/vRawVertexAssembly.h"

namespace {

using Stream = vIDrawInfoStream;

constexpr vStreamRoles kNamedRoles = {
    Stream::ePosition,
    Stream::eNormal,
    Stream::eColor,
    Stream::eTexCoord0,
    Stream::eTangent,
    Stream::eFixedSizeOriginAndLengthInMM,
    Stream::eTextScreenAndTextureCoord,
};

void ReportNotImplemented() {
    CheckFailure__("not impl");
}

// Reports what is missing.
bool AreGiven(const vIVertexAssembly* assembly, const Stream* stream) {
    // When both are missing, only the assembly is reported.
    if (!assembly) {
        Check_Pointer_Failed__("iAssembly");
    } else if (!stream) {
        Check_Pointer_Failed__("iStream");
    }
    return assembly && stream;
}

// One stream for each attribute. False after a report: the vertices have no layout then.
bool DescribeAttribute(const Stream::VBDesc::Attribute& attribute, vVertexDeclaration::Desc& declaration) {
    // A role outside the list is only reported; the attribute still takes a slot if its component
    // count and format are valid.
    if (!kNamedRoles.Has(attribute.Role)) {
        CheckFailure__("UNKNOWN VERTEX ATTRIBUTE");
    }
    if (attribute.ComponentCount < 1 || attribute.ComponentCount > 4) {
        Check_TRUE_Failed__("elem.ComponentCount <= 4 && elem.ComponentCount > 0",
                            "OUT OF RANGE. Valid values = 1 to 4");
        return false;
    }
    const uint32_t format = GetStreamFormat(attribute.DataType, attribute.ComponentCount);
    if (format == vAttribFormat::Count) {
        Check_TRUE_Failed__("s_AttribFormatMap[elem.DataType][elem.ComponentCount-1] != vAttribFormat::Count",
                            "Invalid attribute format");
        return false;
    }
    // Checked before the write below, which would otherwise go past the last stream. Unlike the
    // other refusals, this one makes no report.
    if (declaration.m_Count == vVertexDeclaration::kMaxStreams) {
        return false;
    }
    vVertexDeclaration::Attribute& element = declaration.m_Attributes[declaration.m_Count];
    element.m_Name = kNamedRoles.Has(attribute.Role) ? GetStreamRoleName(attribute.Role) : "";
    element.m_Format = format;
    // The count serves as index of the element and as its stream: after two attributes, the third
    // gets element 2 and stream 2, and the count becomes 3.
    element.m_Stream = declaration.m_Count++;
    return true;
}

}  // namespace

vExtIDrawable::VisuBufferFactory::Memento* vCanonicalRepBufferFactory::GetMemento() {
    ReportNotImplemented();
    return nullptr;
}

vIVertexAssembly* vCanonicalRepBufferFactory::CreateVertexAssembly() {
    return new vRawVertexAssembly;
}

vIDrawInfoStream* vCanonicalRepBufferFactory::CreateVertexBuffer(const Stream::VBDesc& desc) {
    // All application data are checked before the stream exists, so that a null return leaves
    // nothing to release and the second loop can use the buffers unchecked.
    for (const Stream::VBDesc::Attribute& attribute : desc.m_attribs) {
        if (!attribute.ApplicationData) {
            Check_Pointer_Failed__("pAppData");
            return nullptr;
        }
    }
    auto* const stream = vImplDrawable_RawVStream::CreateInstance();
    vVertexDeclaration::Desc declaration;
    uint32_t vertexCount = 0;
    for (const Stream::VBDesc::Attribute& attribute : desc.m_attribs) {
        auto* const rawBuffer = static_cast<RurRawBuffer*>(attribute.ApplicationData);
        if (attribute.Role == Stream::ePosition) {
            // Whole vertices in the position buffer: 1200 bytes at a stride of 12 give 100, and a
            // remainder is dropped. A stride of 0 gives 0 instead of a division by zero, and is
            // reported after the loop.
            vertexCount =
                attribute.Stride == 0 ? 0 : static_cast<uint32_t>(rawBuffer->GetSize() / attribute.Stride);
        }
        // Read before DescribeAttribute raises the count, so that buffer, offset and stride go to
        // the slot that the declaration names.
        const uint32_t slot = declaration.m_Count;
        if (!DescribeAttribute(attribute, declaration)) {
            // The host gets a stream here, too, but one for which Create wasn't called. Null is
            // returned only for missing application data.
            return stream;
        }
        stream->AddBufferToPrepare(slot, rawBuffer);
        stream->AddOffset(slot, attribute.Offset);
        stream->AddStride(slot, attribute.Stride);
    }
    if (vertexCount == 0) {
        Check_TRUE_Failed__("vertexCount", "vertexCount can't be 0");
        return stream;
    }
    const ONK::vRefPtr<vVertexDeclaration> created = vVertexDeclaration::CreateInstance(declaration);
    stream->Create(vertexCount, created.Get());
    return stream;
}

vIDrawInfoStream* vCanonicalRepBufferFactory::CreateTextureBuffer(const Stream::VBDesc& /*desc*/,
                                                                  const KelUnicodeString& /*setName*/) {
    ReportNotImplemented();
    return nullptr;
}

vIDrawInfoStream* vCanonicalRepBufferFactory::CreateIndexBuffer(uint32_t count, uint32_t indexType,
                                                                void* rawBuffer) {
    if (!rawBuffer) {
        vImplDrawable_RawIStream::ReportMissingData();
    }
    auto* const stream = vImplDrawable_RawIStream::CreateInstance();
    stream->Create(count, GetStreamIndexType(indexType).m_Format);
    stream->SetBufferToPrepare(static_cast<RurRawBuffer*>(rawBuffer));
    return stream;
}

void vCanonicalRepBufferFactory::SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (AreGiven(assembly, stream)) {
        // The cast isn't checked and no list of assemblies is kept, so the caller has to pass one
        // that is a vVertexAssembly.
        static_cast<vVertexAssembly*>(assembly)->SetVertexStream(stream);
    }
}

void vCanonicalRepBufferFactory::SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) {
    if (AreGiven(assembly, stream)) {
        static_cast<vVertexAssembly*>(assembly)->SetIndexStream(stream);
    }
}

void vCanonicalRepBufferFactory::AddTextureBuffer(vIVertexAssembly* /*assembly*/,
                                                  vIDrawInfoStream* /*stream*/) {
    ReportNotImplemented();
}

vIVertexAssembly* vCanonicalRepBufferFactory::GetVertexAssembly(uint32_t /*index*/) {
    ReportNotImplemented();
    return nullptr;
}
