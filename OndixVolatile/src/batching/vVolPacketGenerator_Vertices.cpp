/*
 * Builds vertex streams from the host's arrays and keeps them in slots, whose number is stored in
 * the host's object, so that later draws find them again. SetVertexBuffer gets the main stream of
 * a buffer, hides legacy coordinates that the material doesn't ask for, adds a stream for each
 * bound coordinate set and joins them all in m_VertexStream. _BuildArrayStream covers geometry
 * that comes as plain arrays. In both cases BuildStream does the interleaving.
 */
#include <Arbor/KelVizVertexBuffer.h>
#include <Kiln/vCompositeVertexStream.h>
#include <Kiln/vStaticStreams.h>
#include <OndixBase/vVolPacketGenerator.h>

#include <algorithm>
#include <cstring>
#include <span>

#include "geometry/vTexCoordBinding.h"

namespace {

// Slots of the material whose sets become the streams of a binding, in their order.
constexpr std::array<uint32_t, std::tuple_size_v<vTexCoordStreams>> kMaterialSlots = {1, 4, 2};
// This slot is also the second of kMaterialSlots. When it holds the legacy key, FindSet returns
// null for it, so the coordinates come from the main stream and not from one of their own.
constexpr uint32_t kLegacySlot = 4;
constexpr char kLegacyAttribute[] = "_SBLegacyUV";

// The values of one attribute in the host's memory.
struct VertexSource {
    const char* m_Attribute;
    vAttribFormat::Type m_Format;
    // Null leaves the attribute out of the stream; null in the first source means that there is no
    // stream at all.
    const float* m_Values;
    uint32_t m_Count;  // elements
    uint32_t m_Step;   // floats from one element to the next; 0: all have the first one
};

// The sources with values in one stream. Vertices that a source has no element for get zeros. Null when there
// is nothing to draw.
ONK::vRefPtr<vVertexStream> BuildStream(uint32_t vertexCount, std::span<const VertexSource> sources) {
    // The first source decides whether anything is drawn, so callers put the indispensable one
    // there, and the span can't be empty.
    if (vertexCount == 0 || !sources.front().m_Values) {
        return nullptr;
    }
    vVertexDeclaration::Desc desc;
    uint32_t stride = 0;
    // Each attribute starts where the one before ended: position, normal and a pair of coordinates
    // lie at 0, 12 and 24 and give a stride of 32.
    for (const VertexSource& source : sources) {
        if (source.m_Values) {
            desc.m_Attributes[desc.m_Count++] = {source.m_Attribute, source.m_Format, 0, stride};
            stride += vAttribFormat::GetSize(source.m_Format);
        }
    }
    const ONK::vRefPtr<vVertexDeclaration> declaration = vVertexDeclaration::CreateInstance(desc);
    const ONK::vRefPtr<vVertexStream> stream = new vDisposableVertexStream;
    auto* target = stream->Create(vertexCount, declaration.Get())
                       ? static_cast<uint8_t*>(stream->Lock(0, vertexCount, 0))
                       : nullptr;
    if (!target) {
        return nullptr;
    }
    // Has to skip the same sources as the loop above, because target moves on by one attribute at
    // a time and must meet the offsets of the declaration.
    for (const VertexSource& source : sources) {
        if (!source.m_Values) {
            continue;
        }
        const uint32_t components = vAttribFormat::GetComponents(source.m_Format);
        // Never reads past an element: Float2 with a step of 3 takes two floats and passes over
        // the third, and a format wider than the step takes only as many floats as the step has. A
        // step of 0 has one element, read in full.
        const size_t size =
            sizeof(float) * (source.m_Step ? std::min(components, source.m_Step) : components);
        // A short array ends early: with 10 vertices and 4 normals only the first 4 are copied. A
        // step of 0 writes its one element to all vertices.
        const uint32_t count = source.m_Step ? std::min(source.m_Count, vertexCount) : vertexCount;
        for (uint32_t i = 0; i < count; ++i) {
            std::memcpy(target + size_t{i} * stride, source.m_Values + size_t{i} * source.m_Step, size);
        }
        target += vAttribFormat::GetSize(source.m_Format);
    }
    stream->Unlock(0);
    return stream;
}

// The result points into the buffer's own sets, so it is good only while these don't change.
KelRurTextureCoordinateSet* FindSet(KelVizVertexBuffer& buffer, uint32_t key) {
    if (key == vTexCoordBinding_LegacySetKey()) {
        return nullptr;  // lies among the vertices themselves
    }
    const auto found = std::ranges::find_if(
        buffer.m_CoordinateSets, [key](const auto& set) { return set.GetName().ComputeHashKey() == key; });
    return found == buffer.m_CoordinateSets.end() ? nullptr : &*found;
}

// They get into the stream when a material asks for them first.
bool LacksLegacyCoordinates(const vVertexStream& stream, const KelVizVertexBuffer& buffer) {
    return !buffer.m_LegacyCoordinates.empty() &&
           !stream.GetVertexDeclaration()->FindAttribute(kLegacyAttribute);
}

// For a material that doesn't ask for them, though another one did. They come last.
ONK::vRefPtr<vVertexStream> HideLegacyCoordinates(ONK::vRefPtr<vVertexStream> stream) {
    vVertexDeclaration::Desc desc = stream->GetVertexDeclaration()->GetDesc();
    // Looking at the last attribute is enough, since _GetMainStream lists the legacy coordinates
    // last and BuildStream keeps the order. There is at least one attribute, as no stream is built
    // without positions.
    if (desc.m_Attributes[desc.m_Count - 1].m_Name != kLegacyAttribute) {
        return stream;
    }
    // desc is a copy, so the kept stream still declares the coordinates for materials that want
    // them. Without the last attribute the offsets of the others stay right.
    --desc.m_Count;
    const ONK::vRefPtr<vVertexDeclaration> declaration = vVertexDeclaration::CreateInstance(desc);
    const ONK::vRefPtr<vCompositeVertexStream> rest =
        vCompositeVertexStream::CreateInstance(stream->GetVertexCount(), declaration.Get());
    rest->AddStream(stream.Get());
    return rest;
}

}  // namespace

vVertexStream* vVolPacketGenerator::_FindStream(uint32_t id) const {
    return IsVertexBufferIndexValid(id) ? m_VertexSlots[id].Get() : nullptr;
}

// False as soon as one coordinate set has no kept stream, or when the main stream was built
// without legacy coordinates that the buffer has.
bool vVolPacketGenerator::KeepsAllOf(const KelVizVertexBuffer& buffer) const {
    const vVertexStream* const kept = _FindStream(buffer.GetStorageID());
    return kept && !LacksLegacyCoordinates(*kept, buffer) &&
           std::ranges::all_of(buffer.m_CoordinateSets, [this](const auto& set) {
               return _FindStream(set.GetStorageID()) != nullptr;
           });
}

// An object with a valid id keeps its slot and the new stream replaces the old one. Otherwise a
// free slot is taken and its number written back, which is how _FindStream finds the stream next
// time.
template <class HostObject>
void vVolPacketGenerator::_KeepStream(HostObject& object, vVertexStream* stream) {
    uint32_t id = object.GetStorageID();
    if (IsVertexBufferIndexValid(id)) {
        m_FreeVertexSlots.erase(id);
    } else {
        id = _GetFreeIndexVertexStream();
        object.SetStorageID(id);
    }
    m_VertexSlots[id] = stream;
}

ONK::vRefPtr<vVertexStream> vVolPacketGenerator::_BuildArrayStream() const {
    const VertexSource sources[] = {
        {"_SBPosition", vAttribFormat::Float3, m_Vertices, m_VertexCount, 3},
        {"_SBNormal", vAttribFormat::Float3, m_Normals, m_NormalCount, 3},
        {"_SBTexCoord0", vAttribFormat::Float3, m_Coordinates, m_CoordinateCount, 3},
    };
    return BuildStream(m_VertexCount, sources);
}

// The kept stream is returned unless a constant normal is asked for, or legacy coordinates that it
// lacks. Then, or when none is kept yet, a new one is built from the host's arrays.
ONK::vRefPtr<vVertexStream> vVolPacketGenerator::_GetMainStream(KelVizVertexBuffer& buffer,
                                                                bool hasLegacyCoordinates,
                                                                const float* constantNormal) {
    // Without the host's copy the kept vertices serve, though they have their own normals.
    vVertexStream* const kept = _FindStream(buffer.GetStorageID());
    if (buffer.GetIsEmpty() ||
        (kept && !constantNormal && !(hasLegacyCoordinates && LacksLegacyCoordinates(*kept, buffer)))) {
        return kept;
    }
    const auto getSource = [&](const char* attribute, KelVizVertexBuffer::Array array) {
        return VertexSource{attribute, vAttribFormat::Float3, buffer.Get(array), buffer.GetCount(array), 3};
    };
    // The default set brings its own _SBTexCoord0 stream, so the buffer's UVs stay out of the main
    // stream in that case.
    const bool hasDefaultSet = FindSet(buffer, vTexCoordBinding_DefaultSetKey()) != nullptr;
    const std::vector<float>& legacy = buffer.m_LegacyCoordinates;
    const VertexSource sources[] = {
        getSource("_SBPosition", KelVizVertexBuffer::ePositions),
        constantNormal ? VertexSource{"_SBNormal", vAttribFormat::Float3, constantNormal, 1, 0}
                       : getSource("_SBNormal", KelVizVertexBuffer::eNormals),
        getSource("_SBTangent", KelVizVertexBuffer::eTangents),
        getSource("_SBBinormal", KelVizVertexBuffer::eBinormals),
        {"_SBTexCoord0", vAttribFormat::Float2,
         hasDefaultSet ? nullptr : buffer.Get(KelVizVertexBuffer::eUVs),
         buffer.GetCount(KelVizVertexBuffer::eUVs), 3},
        {kLegacyAttribute, vAttribFormat::Float2,
         hasLegacyCoordinates && !legacy.empty() ? legacy.data() : nullptr,
         static_cast<uint32_t>(legacy.size() / 2), 2},
    };
    const ONK::vRefPtr<vVertexStream> stream = BuildStream(buffer.GetVertexCount(), sources);
    // A stream with a constant normal serves this draw only; kept, it would replace the buffer's
    // own normals for all later draws.
    if (stream && !constantNormal) {
        _KeepStream(buffer, stream.Get());
    }
    return stream;
}

ONK::vRefPtr<vVertexStream> vVolPacketGenerator::_GetCoordinateStream(KelRurTextureCoordinateSet& set,
                                                                      uint32_t vertexCount, bool keeps) {
    if (vVertexStream* const kept = _FindStream(set.GetStorageID())) {
        return kept;
    }
    const uint32_t dimension = set.GetDimension();
    // The cast below turns the dimension into a format by subtracting 1, so 2 becomes format 1;
    // anything outside 1 to 4 has no format here.
    if (dimension < 1 || dimension > 4) {
        return nullptr;
    }
    // The host's coordinates are three floats apart whatever the dimension, hence the fixed step
    // of 3.
    const VertexSource source = {"_SBTexCoord0", static_cast<vAttribFormat::Type>(dimension - 1),
                                 set.GetCoordinates(), set.GetVertexCount(), 3};
    const ONK::vRefPtr<vVertexStream> stream = BuildStream(vertexCount, {&source, 1});
    if (stream && keeps) {
        _KeepStream(set, stream.Get());
    }
    return stream;
}

// A null buffer leaves the current stream in place. The binding is read at 1, 2 and 4, so it needs
// at least five entries.
void vVolPacketGenerator::SetVertexBuffer(KelVizVertexBuffer* buffer, const uint32_t* binding,
                                          const float* constantNormal) {
    if (!buffer) {
        return;
    }
    const bool hasLegacyCoordinates = binding[kLegacySlot] == vTexCoordBinding_LegacySetKey();
    m_VertexStream = _GetMainStream(*buffer, hasLegacyCoordinates, constantNormal);
    // The member is null now, so Generate will try the plain arrays instead.
    if (!m_VertexStream) {
        return;
    }
    if (!hasLegacyCoordinates) {
        m_VertexStream = HideLegacyCoordinates(m_VertexStream);
    }
    // streams has only raw pointers. A coordinate stream that isn't kept in a slot has no other
    // owner, so held must live until the composite is built.
    std::array<ONK::vRefPtr<vVertexStream>, kMaterialSlots.size()> held;
    vTexCoordStreams streams{};
    uint32_t count = 0;
    for (size_t i = 0; i < streams.size(); ++i) {
        // A slot without a set leaves its entry null instead of closing the gap, so each stream
        // stays at the place of its material slot; count covers only the entries that are filled.
        if (KelRurTextureCoordinateSet* const set = FindSet(*buffer, binding[kMaterialSlots[i]])) {
            held[i] = _GetCoordinateStream(*set, m_VertexStream->GetVertexCount(), !constantNormal);
            streams[i] = held[i].Get();
            count += streams[i] != nullptr;
        }
    }
    m_VertexStream = vTexCoordBinding_BuildCompositeStream(m_VertexStream.Get(), streams, count);
}
