/*
 * Draws faces, edges and indexed lines from geometry that the packet generator keeps between
 * draws. A buffered draw sets up its material and per-draw values, then asks KeptDraw to replay
 * what is stored under the primitive's storage ID. Only when there is nothing does it read the
 * host data, hand vertices, indices and topology to m_Generator and generate. Draw3DFace and
 * Draw3DEdge send dynamic primitives down an immediate path instead. After a buffered draw they
 * leave the primitive's vertex buffer in m_State, where later primitives without a buffer find it,
 * so the order of draws matters.
 */
#include <Anvil/vCapabilitiesManager.h>

#include <algorithm>

#include "render/vVolHostData.h"
#include "render/vVolRender.h"

namespace {

// One draw of the packet generator, which must be reset whatever comes of it.
class KeptDraw {
public:
    // textureSets: hash of those that the material reads
    KeptDraw(vVolPacketGenerator& generator, vPushContext* context, KelStoredGP& primitive,
             uint32_t textureSets = 0)
        : m_Generator(generator), m_Context(context), m_Primitive(primitive) {
        generator.SetTextureSets(textureSets);
    }
    KeptDraw(const KeptDraw&) = delete;
    KeptDraw& operator=(const KeptDraw&) = delete;
    // Runs on each early return of the callers too, so half-set input doesn't reach the next draw.
    ~KeptDraw() { m_Generator.Reset(); }

    // Draws what is kept of the primitive. False when there is nothing.
    bool Replay() {
        const uint32_t id = m_Primitive.GetStorageID();
        if (!m_Generator.IsKept(id)) {
            return false;
        }
        m_Generator.Update(m_Context, id, false);
        return true;
    }
    // Draws and keeps the geometry that the generator has got.
    bool Generate() {
        uint32_t id = m_Primitive.GetStorageID();
        if (!m_Generator.Generate(m_Context, id)) {
            return false;
        }
        // Stored only on success: after a failure the primitive keeps its former ID, and the next
        // draw can try to generate again.
        m_Primitive.SetStorageID(id);
        return true;
    }

private:
    vVolPacketGenerator& m_Generator;
    vPushContext* m_Context;
    KelStoredGP& m_Primitive;
};

// Indices as the generator reads them: aligned, and of at least 16 bits.
std::vector<uint8_t> AlignIndices(const void* indices, uint64_t count, uint32_t size) {
    const auto* const source = static_cast<const uint8_t*>(indices);
    if (size > 1) {
        // The copy starts at an address fit for 32-bit values, wherever the source lay in its
        // block.
        return {source, source + count * size};
    }
    // The vector starts zeroed, so only the low bytes need writing: the 8-bit indices 5 and 7
    // become the bytes 5, 0, 7, 0, which read as 5 and 7 in 16 bits.
    std::vector<uint8_t> wide(2 * count);
    for (uint64_t i = 0; i < count; ++i) {
        wide[2 * i] = source[i];  // little-endian
    }
    return wide;
}

std::vector<uint32_t> AlignLengths(const vVolFaceBlock::Lengths& lengths) {
    std::vector<uint32_t> aligned(lengths.m_Count);
    for (uint32_t i = 0; i < lengths.m_Count; ++i) {
        aligned[i] = lengths[i];
    }
    return aligned;
}

// What lies on the GPU for good needs no copy in the host's memory.
bool MayFreeHostCopies() {
    const auto* const capabilities = vCapabilitiesManager::GetInstance();
    return capabilities && capabilities->IsFeatureSupported(vCapabilitiesManager::eContextNeverLost);
}

void FreeHostCopy(const vVolPacketGenerator& generator, KelVizVertexBuffer& buffer) {
    // Coordinates that no material has asked for yet are only there.
    if (MayFreeHostCopies() && generator.KeepsAllOf(buffer)) {
        int flags = 0;
        buffer.FreeHostCopy(&flags);
    }
}

}  // namespace

// Called ahead of KeptDraw in the buffered draws, so that Replay and Generate both run with the
// values of the present draw.
void vVolRender::_SetPerDrawValues() {
    m_Generator->SetCurrentDepth(m_CurrentDepth);
    m_Generator->SetDrawLayer(m_DrawLayer);
    m_Generator->SetScissorSortKey(m_VIDSequence);
    m_Generator->SetBranchId(m_DrawGeomIndex);
    m_Generator->SetAction(_GetCappingAction());
}

void vVolRender::_AdoptVertexBuffer(KelVizVertexBuffer* buffer) {
    // An empty buffer is passed over, so the last one with vertices stays current. On a change the
    // cursor is dropped along with the former buffer.
    if (buffer && buffer != m_State.m_VertexBuffer && buffer->GetVertexCount() != 0) {
        m_VertexBufferCursor.reset();
        m_State.m_VertexBuffer = buffer;
    }
}

void vVolRender::Draw3DBufferedFace(Kel3DFaceGP& face, int) {
    if (m_State.m_FacesSuppressed || !m_Generator) {
        return;
    }
    _SetupSurfaceMaterial();
    _SetPerDrawValues();
    KeptDraw draw(*m_Generator, m_PushContext, face, m_UVSetsHash);
    if (draw.Replay()) {
        return;
    }
    const auto data = vVolGetHostData(face);
    if (!data) {
        return;
    }
    const vVolFaceBlock block(data->GetBlock());
    // The face's own buffer comes first, then that of its block, and last the one that an earlier
    // primitive left in m_State. Only the first two count as the face's own.
    KelVizVertexBuffer* const own = face.GetVertexBuffer() ? face.GetVertexBuffer() : block.m_VertexBuffer;
    KelVizVertexBuffer* const buffer = own ? own : m_State.m_VertexBuffer;
    if (!buffer) {
        return;
    }
    m_Generator->SetVertexBuffer(buffer, m_UVSets.data(), block.m_Normal ? block.m_Normal->data() : nullptr);
    // The host copy goes only after SetVertexBuffer has had the buffer. It stays when the block
    // brings a normal, and a buffer borrowed from m_State isn't freed here.
    if (own && !block.m_Normal) {
        FreeHostCopy(*m_Generator, *own);
    }

    const uint32_t size = block.m_IndexSize;
    // Three indices a triangle, so 4 triangles give 12. Strips and fans have the sum of their
    // lengths copied instead.
    const uint32_t listCount = 3 * block.m_TriangleCount;
    const auto list = AlignIndices(block.m_Triangles, listCount, size);
    const auto strips = AlignIndices(block.m_Strips, block.m_StripLengths.GetSum(), size);
    const auto fans = AlignIndices(block.m_Fans, block.m_FanLengths.GetSum(), size);
    const auto stripLengths = AlignLengths(block.m_StripLengths);
    const auto fanLengths = AlignLengths(block.m_FanLengths);
    m_Generator->SetList(list.data(), static_cast<int>(listCount));
    m_Generator->SetStrips(strips.data(), static_cast<int>(stripLengths.size()), stripLengths.data());
    m_Generator->SetFans(fans.data(), static_cast<int>(fanLengths.size()), fanLengths.data());
    m_Generator->SetIndiceType(size == 4 ? 2 : 0);
    m_Generator->ShouldDivide(!block.m_AreVertexNumbers);
    m_Generator->SetTopology(vVolTopology::Triangles);
    // The generator was given plain pointers into the local vectors above, so this has to run
    // before they go out of scope.
    draw.Generate();
}

void vVolRender::Draw3DBufferedEdge(Kel3DEdgeGP& edge) {
    if (!m_Generator) {
        return;
    }
    SetupMaterial(vVolMaterialKind::Lines, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    _SetPerDrawValues();
    KeptDraw draw(*m_Generator, m_PushContext, edge, m_UVSetsHash);
    if (draw.Replay()) {
        return;
    }
    const auto data = vVolGetHostData(edge);
    if (!data) {
        return;
    }
    KelVizVertexBuffer* const own = edge.GetVertexBuffer() ? edge.GetVertexBuffer() : data->GetVertexBuffer();
    KelVizVertexBuffer* const buffer = own ? own : m_State.m_VertexBuffer;
    if (!buffer) {
        return;
    }
    m_Generator->SetVertexBuffer(buffer, m_UVSets.data(), nullptr);
    if (own) {
        FreeHostCopy(*m_Generator, *own);
    }

    const void* indices = nullptr;
    uint32_t count = 0;
    uint32_t type = 0;
    data->GetReadOnly(indices, count, type, 0);
    // Declared outside the branch because indices may point into it until Generate has run.
    std::vector<uint8_t> wide;
    if (type == 0) {
        wide = AlignIndices(indices, count, 1);
        indices = wide.data();
    }
    // Indices 0 1 2 3 in pairs are the segments 0-1 and 2-3; as a strip they are 0-1, 1-2 and 2-3.
    if (vVolIsInPairs(*data)) {
        m_Generator->SetList(indices, static_cast<int>(count));
    } else {
        m_Generator->SetLineStrip(indices, static_cast<int>(count));
    }
    // Type 0 stands for 8-bit indices, which were widened above, so they are announced as type 1.
    // Larger types pass unchanged.
    m_Generator->SetIndiceType(std::max(type, 1u));
    m_Generator->ShouldDivide(!(data->GetFlags() & KelViz3DEdge::kVertexNumbers));
    m_Generator->SetTopology(vVolTopology::Lines);
    draw.Generate();
}

void vVolRender::Draw3DBufferedIndexedLine(Kel3DIndexedLineGPVBO& line) {
    if (!m_Generator) {
        return;
    }
    SetupMaterial(vVolMaterialKind::Lines, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    _SetPerDrawValues();
    KeptDraw draw(*m_Generator, m_PushContext, line);
    if (draw.Replay()) {
        return;
    }
    float* vertices = nullptr;
    uint32_t vertexCount = 0;
    line.GetVertices(vertices, vertexCount);
    void* indices = nullptr;
    uint32_t count = 0;
    uint8_t areVertexNumbers = 0;
    uint32_t type = 0;
    line.GetIndices(indices, count, areVertexNumbers, type);
    m_Generator->SetIndiceType(type);
    m_Generator->SetVertices(vertices, static_cast<int>(vertexCount));
    m_Generator->ShouldDivide(!areVertexNumbers);
    m_Generator->SetTopology(vVolTopology::Lines);
    switch (line.GetKind()) {
        case Kel3DIndexedLineGP::eSegments:
            m_Generator->SetList(indices, static_cast<int>(count));
            break;
        case Kel3DIndexedLineGP::eStrip:
            m_Generator->SetLineStrip(indices, static_cast<int>(count));
            break;
        case Kel3DIndexedLineGP::eLoop:
            m_Generator->SetLineLoop(indices, static_cast<int>(count));
            break;
        case Kel3DIndexedLineGP::eNone:
            break;
    }
    // Emptied only once generated: if that failed, the next draw needs these arrays to try again.
    // Afterwards the line depends on Replay finding its storage ID.
    if (draw.Generate() && MayFreeHostCopies()) {
        line.EmptyVertices();
        line.EmptyIndices();
    }
}

void vVolRender::Draw3DFace(Kel3DFaceGP& face) {
    if (m_State.m_FacesSuppressed) {
        return;
    }
    if (m_DynamicGPDepth > 0) {
        if (face.GetVertexBuffer()) {
            SetCurrentVertexBuffer(face.GetVertexBuffer());
        }
        if (const auto data = vVolGetHostData(face)) {
            DrawKelViz3DFace(data.Get());
        }
        return;
    }
    // Comes before the adoption below, so a face with no buffer is drawn with that of an earlier
    // primitive. The lookup follows even after a replay, because a later primitive may rely on
    // this buffer.
    Draw3DBufferedFace(face, 0);
    KelVizVertexBuffer* buffer = face.GetVertexBuffer();
    if (!buffer) {
        const auto data = vVolGetHostData(face);
        buffer = vVolFaceBlock(data ? data->GetBlock() : nullptr).m_VertexBuffer;
    }
    _AdoptVertexBuffer(buffer);
}

void vVolRender::Draw3DEdge(Kel3DEdgeGP& edge) {
    // Unlike faces, edges are drawn even while m_FacesSuppressed is set.
    if (m_DynamicGPDepth > 0) {
        if (edge.GetVertexBuffer()) {
            SetCurrentVertexBuffer(edge.GetVertexBuffer());
        }
        if (const auto data = vVolGetHostData(edge)) {
            DrawKelViz3DEdge(data.Get());
        }
        return;
    }
    Draw3DBufferedEdge(edge);
    KelVizVertexBuffer* buffer = edge.GetVertexBuffer();
    if (!buffer) {
        const auto data = vVolGetHostData(edge);
        buffer = data ? data->GetVertexBuffer() : nullptr;
    }
    _AdoptVertexBuffer(buffer);
}

void vVolRender::Draw3DEdges(Kel3DEdgeGP** edges, int count, int) {
    for (int i = 0; i < count; ++i) {
        if (edges[i]) {
            Draw3DEdge(*edges[i]);
        }
    }
}
