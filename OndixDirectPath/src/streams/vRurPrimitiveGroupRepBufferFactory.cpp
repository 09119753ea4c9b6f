/*
 * Makes drawable streams over raw buffers that the host provides. For vertices, the attributes are
 * sorted by raw buffer and grouped into slots; _DeclareVertices then gives the stream the buffer,
 * base offset and stride of each slot and builds one declaration across them. An index stream is
 * made once for a raw buffer and handed out again. The slots point into the buffer's description
 * and the attributes' source records, which CreateVertexBuffer takes over, so both must outlast
 * the declaring.
 */
#include "streams/vRurPrimitiveGroupRepBufferFactory.h"

#include <Arbor/RurRawBuffer.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cstdlib>

#include "geometry/vStreamTables.h"
#include "streams/vImplDrawable_RawStreams.h"
#include "streams/vRawVertexAssembly.h"

namespace {

using Stream = vIDrawInfoStream;
using HostAttribute = Stream::VBDesc::Attribute;

// The common formats but for two: half floats are always declared as one, and four bytes as fractions.
uint32_t GetFormat(uint8_t dataType, uint8_t componentCount) {
    const bool hasComponents = componentCount >= 1 && componentCount <= 4;
    if (dataType == Stream::eFloat16 && hasComponents) {
        return vAttribFormat::Half1;
    }
    if (dataType == Stream::eUInt8 && componentCount == 4) {
        return vAttribFormat::UByte4N;
    }
    return GetStreamFormat(dataType, componentCount);
}

constexpr vStreamDeclarationRules kTextureRules = {
    {Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal},
    GetFloatStreamFormat,
    kAttributeFormatCheck,
};

// Needs an attribute whose ApplicationData isn't null; SortAttributes drops the others beforehand.
const Stream::VBDesc::RawSource& GetSource(const HostAttribute& attribute) {
    return *static_cast<const Stream::VBDesc::RawSource*>(attribute.ApplicationData);
}

bool IsInterleaved(const HostAttribute& attribute) {
    // Stride 0 counts as no gaps. Three four-byte floats with stride 12 aren't interleaved either;
    // with stride 32 they are.
    return attribute.Stride != 0 &&
           attribute.Stride != attribute.ComponentCount * Stream::GetAttributeSize(attribute.DataType);
}

// A part of a raw buffer that the renderer reads as one stream.
struct Slot {
    uint32_t m_FirstOffset;  // of the attribute that began it
    uint32_t m_FirstStride;
    uint32_t m_Base;  // smallest offset
    uint32_t m_Stride = 0;
    std::vector<const HostAttribute*> m_Attributes{};
};

// The attributes by raw buffer, in each first those without gaps.
std::vector<const HostAttribute*> SortAttributes(const Stream::VBDesc& desc) {
    std::vector<const HostAttribute*> sorted;
    for (const HostAttribute& attribute : desc.m_attribs) {
        if (attribute.ApplicationData && GetSource(attribute).RawBuffer) {
            sorted.push_back(&attribute);
        }
    }
    // Attributes of one buffer must end up side by side, as MakeSlots compares only with the
    // buffer before. std::less gives unrelated pointers a consistent order, which a plain <
    // needn't do, and the stable sort keeps the description's order among equals.
    std::stable_sort(sorted.begin(), sorted.end(), [](const HostAttribute* a, const HostAttribute* b) {
        RurRawBuffer* const bufferOfA = GetSource(*a).RawBuffer;
        RurRawBuffer* const bufferOfB = GetSource(*b).RawBuffer;
        return bufferOfA != bufferOfB ? std::less<>()(bufferOfA, bufferOfB)
                                      : IsInterleaved(*a) < IsInterleaved(*b);
    });
    return sorted;
}

// Interleaved attributes share a slot when their strides agree: offsets 0, 12 and 24 with stride
// 32 make one slot. Gapless ones share it only at the same offset: positions at 0 and normals at
// 12000 of one buffer make two.
std::vector<Slot> MakeSlots(const Stream::VBDesc& desc) {
    std::vector<Slot> slots;
    const RurRawBuffer* current = nullptr;
    for (const HostAttribute* const attribute : SortAttributes(desc)) {
        const RurRawBuffer* const rawBuffer = GetSource(*attribute).RawBuffer;
        const bool isInterleaved = IsInterleaved(*attribute);
        // slots.back() is reached only when the buffer equals current. current starts as null and
        // no sorted attribute has a null buffer, so there is a slot by then.
        const bool fits =
            rawBuffer == current && (isInterleaved ? attribute->Stride == slots.back().m_FirstStride
                                                   : attribute->Offset == slots.back().m_FirstOffset);
        if (!fits) {
            slots.push_back({attribute->Offset, attribute->Stride, attribute->Offset});
            current = rawBuffer;
        }
        Slot& slot = slots.back();
        // The attribute that opens a slot needn't have the smallest offset: 12 followed by 0 gives
        // base 0. Without the minimum, the unsigned subtraction in _DeclareVertices would wrap.
        slot.m_Base = std::min(slot.m_Base, attribute->Offset);
        // Gapless data may come with stride 0, so the size of the declared format is used instead.
        slot.m_Stride =
            isInterleaved ? attribute->Stride
                          : vAttribFormat::GetSize(GetFormat(attribute->DataType, attribute->ComponentCount));
        slot.m_Attributes.push_back(attribute);
    }
    return slots;
}

}  // namespace

void vRurPrimitiveGroupRepBufferFactory::Free::operator()(void* memory) const {
    std::free(memory);
}

vRurPrimitiveGroupRepBufferFactory::vRurPrimitiveGroupRepBufferFactory()
    : vTableBufferFactory("m_IB[iBufferId] != NULL") {
    SetFactoryOption(eOption0);
}

vVertexAssembly* vRurPrimitiveGroupRepBufferFactory::_NewVertexAssembly() {
    return new vRawVertexAssembly;
}

vIDrawInfoStream* vRurPrimitiveGroupRepBufferFactory::CreateVertexBuffer(const Stream::VBDesc& desc) {
    for (const HostAttribute& attribute : desc.m_attribs) {
        // Several attributes can point to the same record; its single entry in the map keeps it
        // from being freed twice. The memory must come from malloc or its relatives, because Free
        // hands it to std::free.
        if (auto& source = m_Sources[attribute.ApplicationData]; !source) {
            source.reset(attribute.ApplicationData);
        }
    }
    return _AddVertices(vImplDrawable_RawVStream::CreateInstance(), desc);
}

vIDrawInfoStream* vRurPrimitiveGroupRepBufferFactory::CreateTextureBuffer(const Stream::VBDesc& desc,
                                                                          const KelUnicodeString& setName) {
    Stream::VBDesc inOneStream = desc;
    for (HostAttribute& attribute : inOneStream.m_attribs) {
        // All attributes go to stream 0, whatever the host says, so that the declaration describes
        // a single stream. Only the copy changes, not the caller's description.
        attribute.StreamIndex = 0;
    }
    const ONK::vRefPtr<vVertexDeclaration> declaration = BuildStreamDeclaration(inOneStream, kTextureRules);
    return _AddTexture(declaration ? vImplDrawable_RawVStream::CreateInstance() : nullptr, desc.vertexCount,
                       declaration.Get(), setName);
}

vIDrawInfoStream* vRurPrimitiveGroupRepBufferFactory::CreateIndexBuffer(uint32_t count, uint32_t indexType,
                                                                        void* rawBuffer) {
    auto* const indices = static_cast<RurRawBuffer*>(rawBuffer);
    if (!indices) {
        if (count != 0) {  // else the vertices are drawn in their own order
            vImplDrawable_RawIStream::ReportMissingData();
        }
        return nullptr;
    }
    // A reference into the map, so the assignment below fills the entry. The first call for a raw
    // buffer fixes count and format; later ones get the same stream.
    KelReference<Stream>& known = m_IndexStreams[indices];
    if (!known) {
        auto* const stream = vImplDrawable_RawIStream::CreateInstance();
        // The stream's reference keeps the raw buffer's address from coming again.
        stream->SetBufferToPrepare(indices);
        known = KelReference<Stream>(_AddIndices(stream, count, GetStreamIndexType(indexType).m_Format));
    }
    return known.Get();
}

void vRurPrimitiveGroupRepBufferFactory::AddTextureBuffer(vIVertexAssembly* assembly,
                                                          vIDrawInfoStream* stream) {
    _FindWiring(assembly, stream, eTexture);
}

bool vRurPrimitiveGroupRepBufferFactory::_DeclareVertices(Buffer& buffer) {
    auto* const stream = static_cast<vRawVertexStream*>(buffer.m_Stream->GetEngineVertexStream());
    const std::vector<Slot> slots = MakeSlots(buffer.m_Desc);
    vVertexDeclaration::Desc declaration;
    for (uint32_t slot = 0; slot < slots.size(); ++slot) {
        for (const HostAttribute* const attribute : slots[slot].m_Attributes) {
            const uint32_t format = GetFormat(attribute->DataType, attribute->ComponentCount);
            if (format == vAttribFormat::Count || slot >= vVertexDeclaration::kMaxStreams) {
                Check_TRUE_Failed__(
                    "dataType != vAttribFormat::Count && itMap2->second[s].ComponentCount >= 1 && "
                    "itMap2->second[s].ComponentCount <= 4");
                return false;
            }
            // Stops before m_Count++ would go past the last attribute that a declaration can hold.
            if (declaration.m_Count == vVertexDeclaration::kMaxAttributes) {
                Check_Pointer_Failed__("decl");
                return false;
            }
            const Stream::VBDesc::RawSource& source = GetSource(*attribute);
            stream->AddBufferToPrepare(slot, source.RawBuffer);
            vVertexDeclaration::Attribute& element = declaration.m_Attributes[declaration.m_Count++];
            element.m_Name = source.AttributeName ? source.AttributeName : "";
            element.m_Format = format;
            element.m_Stream = slot;
            // Relative to the slot's base, which AddOffset passes on separately: offset 12012 in a
            // slot with base 12000 becomes 12.
            element.m_Offset = attribute->Offset - slots[slot].m_Base;
        }
        stream->AddOffset(slot, slots[slot].m_Base);
        stream->AddStride(slot, slots[slot].m_Stride);
    }
    const ONK::vRefPtr<vVertexDeclaration> created = vVertexDeclaration::CreateInstance(declaration);
    stream->Create(buffer.m_Desc.vertexCount, created.Get());
    return true;
}
