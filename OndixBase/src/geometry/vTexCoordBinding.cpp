/*
 * Joins the texture coordinate sets that a material asks for to a vertex stream. The material
 * becomes a table of set-name hashes, the assembly's texture streams are matched against that
 * table by hash, and the matches become further attributes of a composite stream. kSlots links the
 * steps: its order is the order of vTexCoordStreams, of the hash and of the added streams. The
 * count from the match has to be handed on to the build, which decides by it whether the base
 * coordinates are needed.
 */
#include "geometry/vTexCoordBinding.h"

#include <Arbor/KelRurTextureCoordinateSet.h>
#include <Arbor/vIDrawInfoStream.h>
#include <Arbor/vIVertexAssembly.h>
#include <Kiln/vCompositeVertexStream.h>

#include <algorithm>
#include <iterator>

namespace {

struct Slot {
    uint32_t m_MaterialSlot;
    const char* m_Attribute;
};
// The position in this table is the index into vTexCoordStreams, while m_MaterialSlot is the index
// into vTexCoordBinding: material slot 4 sits at position 1. The first entry is also the attribute
// that the others fall back to.
constexpr Slot kSlots[] = {{1, "_SBTexCoord0"}, {4, "_SBLegacyUV"}, {2, "_SBLightMapCoord"}};
static_assert(std::size(kSlots) == std::tuple_size_v<vTexCoordStreams>);

// A declaration that grows by one attribute after the other, as long as there is room.
class DeclarationBuilder {
public:
    // Works on a copy of the base's description, so the base stays as it is. A base that reports
    // no streams counts as one, because the composite always puts the vertex stream first.
    explicit DeclarationBuilder(const vVertexDeclaration& base)
        : m_Desc(base.GetDesc()), m_StreamCount(std::max(base.GetStreamCount(), 1u)) {}

    void AddCopy(const vVertexDeclaration::Attribute& attribute, const char* name) {
        if (m_Desc.m_Count < vVertexDeclaration::kMaxAttributes) {
            vVertexDeclaration::Attribute& copy = m_Desc.m_Attributes[m_Desc.m_Count++];
            copy = attribute;
            copy.m_Name = name;
        }
    }

    // The first attribute of a further part, in place of one that has the name. False when there is no room.
    bool AddPart(const vVertexDeclaration& part, const char* name) {
        const uint32_t streamCount = std::max(part.GetStreamCount(), 1u);
        if (m_Desc.m_Count == vVertexDeclaration::kMaxAttributes ||
            m_StreamCount + streamCount > vVertexDeclaration::kMaxStreams) {
            return false;
        }
        vVertexDeclaration::Attribute attribute = part.GetAttribute(0);
        // A part numbers its streams from 0, so they move behind those already taken: with one
        // base stream and two parts of one stream each, the parts get 1 and 2.
        attribute.m_Stream += m_StreamCount;
        vVertexDeclaration::Attribute* const end = m_Desc.m_Attributes + m_Desc.m_Count;
        const auto own =
            std::ranges::find(m_Desc.m_Attributes, end, name, &vVertexDeclaration::Attribute::m_Name);
        if (own != end) {
            *own = attribute;
            own->m_Name = name;
        } else {
            AddCopy(attribute, name);
        }
        m_StreamCount += streamCount;
        return true;
    }

    ONK::vRefPtr<vVertexDeclaration> Create() const { return vVertexDeclaration::CreateInstance(m_Desc); }

private:
    vVertexDeclaration::Desc m_Desc;
    uint32_t m_StreamCount;
};

}  // namespace

vTexCoordBinding vTexCoordBinding_FromMaterial(const RurMaterialBindings& bindings) {
    vTexCoordBinding binding{};
    // Slots outside kSlots keep the zero from the initialisation. When the material lists a slot
    // twice, the first entry counts.
    for (const Slot& slot : kSlots) {
        const auto named = std::find_if(
            bindings.begin(), bindings.end(),
            [&](const RurMaterialBinding& candidate) { return candidate.m_Slot == slot.m_MaterialSlot; });
        binding[slot.m_MaterialSlot] =
            named == bindings.end() ? vTexCoordBinding_DefaultSetKey() : named->m_SetName.ComputeHashKey();
    }
    return binding;
}

// 32-bit FNV-1a over the twelve bytes of the three keys, lowest byte first, with the
// multiplication wrapping around. A difference in a slot outside kSlots doesn't change the result.
uint32_t vTexCoordBinding_Hash(const vTexCoordBinding& binding) {
    uint32_t hash = 0x811C9DC5;
    for (const Slot& slot : kSlots) {
        for (uint32_t shift = 0; shift < 32; shift += 8) {
            hash = (hash ^ ((binding[slot.m_MaterialSlot] >> shift) & 0xFF)) * 16777619;
        }
    }
    return hash;
}

uint32_t vTexCoordBinding_MatchStreams(vIVertexAssembly& assembly, const vTexCoordBinding& binding,
                                       vTexCoordStreams& streams) {
    streams = {};
    uint32_t count = 0;
    KelUnicodeString name;
    for (uint32_t i = 0; vIDrawInfoStream* const texture = assembly.GetTextureStream(i, name); ++i) {
        vVertexStream* const stream = texture->GetEngineVertexStream();
        const uint32_t key = name.ComputeHashKey();
        // A stream takes one attribute at most. If attributes 0 and 1 ask for the same set and one
        // stream carries it, 0 gets it and 1 stays null; a second stream of that set would go to
        // 1.
        for (size_t slot = 0; stream && slot < streams.size(); ++slot) {
            if (!streams[slot] && binding[kSlots[slot].m_MaterialSlot] == key) {
                streams[slot] = stream;
                ++count;
                break;
            }
        }
    }
    return count;
}

ONK::vRefPtr<vVertexStream> vTexCoordBinding_BuildCompositeStream(vVertexStream* vertexStream,
                                                                  const vTexCoordStreams& streams,
                                                                  uint32_t count) {
    const vVertexDeclaration* const base = vertexStream ? vertexStream->GetVertexDeclaration() : nullptr;
    if (!base) {
        return vertexStream;
    }
    // Attributes without a stream of their own read the base coordinates.
    const vVertexDeclaration::Attribute* const baseCoordinates =
        count < streams.size() ? base->FindAttribute(kSlots[0].m_Attribute) : nullptr;
    if (!baseCoordinates && count == 0) {
        return vertexStream;
    }

    DeclarationBuilder builder(*base);
    vTexCoordStreams parts{};
    for (size_t slot = 0; slot < streams.size(); ++slot) {
        const vVertexDeclaration* const own = streams[slot] ? streams[slot]->GetVertexDeclaration() : nullptr;
        if (own && own->GetAttributeCount() != 0) {
            if (builder.AddPart(*own, kSlots[slot].m_Attribute)) {
                // A refused part stays null here, as no stream numbers were given out for it.
                parts[slot] = streams[slot];
            }
        } else if (baseCoordinates && slot != 0) {
            // Attribute 0 needs no copy, since the base coordinates were found under that very
            // name.
            builder.AddCopy(*baseCoordinates, kSlots[slot].m_Attribute);
        }
    }

    const ONK::vRefPtr<vVertexDeclaration> declaration = builder.Create();
    const ONK::vRefPtr<vCompositeVertexStream> composite =
        vCompositeVertexStream::CreateInstance(vertexStream->GetVertexCount(), declaration.Get());
    if (!composite) {
        return vertexStream;
    }
    // The order has to follow the stream numbers given out by the builder: the base first, then
    // the parts by slot.
    composite->AddStream(vertexStream);
    for (vVertexStream* const part : parts) {
        composite->AddStream(part);
    }
    return composite;
}

uint32_t vTexCoordBinding_DefaultSetKey() {
    // Hashed once, on the first call; later calls return the stored key.
    static const uint32_t key = KelRurTextureCoordinateSet::s_DefaultTCSet.ComputeHashKey();
    return key;
}

uint32_t vTexCoordBinding_LegacySetKey() {
    static const uint32_t key = KelRurTextureCoordinateSet::s_LegacyUVSet.ComputeHashKey();
    return key;
}
