/*
 * Copies the host's meshes, edges and indexed lines into vertex and index batches. A draw sets up
 * its material, makes a key, opens a vVolVertexCursor and copies the vertices, and then EmitRun
 * adds runs of indices that refer to them. SetCurrentVertexBuffer keeps one cursor in
 * m_VertexBufferCursor, so faces and edges of the same host buffer can share one copy. The
 * vertices must be in and the cursor unlocked before indices are emitted. Plain lines and markers
 * go to the immediate draws instead.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Kiln/vShaderOptions.h>
#include <OndixBase/Driver.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

#include "render/vVolHostData.h"
#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "vNEScope.h"

namespace {

// Batches have no indices of 8 bits.
template <class Source>
using BatchIndex = std::conditional_t<sizeof(Source) == 4, uint32_t, uint16_t>;

// One run of indices over the cursor's vertices. write(target, rule) fills in `count` of them.
template <class Source, class Write>
void EmitRun(vVolVertexCursor& cursor, vGeometryTopology::Type topology, size_t count, bool countsFloats,
             Write write) {
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    if (!batcher || !cursor.GetBatch() || count == 0) {
        return;
    }
    // The cursor keeps this topology and count after the run. Each run sets its own, and
    // SetCurrentVertexBuffer leaves both out of its comparison.
    cursor.m_Key.m_Topology = topology;
    cursor.m_Key.m_Count = static_cast<uint32_t>(count);
    using Target = BatchIndex<Source>;
    const auto format = sizeof(Target) == 4 ? vIndexFormat::UInt32 : vIndexFormat::UInt16;
    vVolIndexBatch* const batch = batcher->GetIndexBatch(
        format, cursor.GetBatchIndex(), cursor.GetFirstVertex(), *cursor.GetBatch(), cursor.m_Key);
    if (!batch) {
        return;
    }
    if (auto* const target = static_cast<Target*>(batch->Lock(cursor.m_Key.m_Count))) {
        write(target, vVolIndexRule{countsFloats, batch->GetIndexOffset()});
    }
    batch->Unlock();
}

// Writes the triangles first, then each strip and each fan, every one as a run of its own over the
// same vertices. The Index type reads the packed bytes of the block at the width of Source.
template <class Source>
void EmitFace(vVolVertexCursor& cursor, const vVolFaceBlock& face) {
    using Index = vVolPackedIndex<Source>;
    const bool countsFloats = !face.m_AreVertexNumbers;

    const auto* const triangles = reinterpret_cast<const Index*>(face.m_Triangles);
    const size_t listCount = size_t{face.m_TriangleCount} * 3;
    EmitRun<Source>(
        cursor, vGeometryTopology::TriangleList, listCount, countsFloats,
        [&](auto* target, vVolIndexRule rule) { vVolCopyIndices(triangles, listCount, rule, target); });

    const auto* strip = reinterpret_cast<const Index*>(face.m_Strips);
    for (uint32_t i = 0; i < face.m_StripLengths.m_Count; ++i) {
        const uint32_t count = face.m_StripLengths[i];
        // Faces with such indices are small and have few strips: these need no conversion.
        if constexpr (sizeof(Source) == 1) {
            EmitRun<Source>(
                cursor, vGeometryTopology::TriangleStrip, count, countsFloats,
                [&](auto* target, vVolIndexRule rule) { vVolCopyIndices(strip, count, rule, target); });
        } else {
            // A strip of 5 vertices makes 3 triangles, so the list needs 9 indices. The room asked
            // for and what vVolTriangulateStrip writes must agree.
            EmitRun<Source>(
                cursor, vGeometryTopology::TriangleList, vVolGetTriangleIndexCount(count), countsFloats,
                [&](auto* target, vVolIndexRule rule) { vVolTriangulateStrip(strip, count, rule, target); });
        }
        // The strips lie end to end. The step is the length in the source, not the number of
        // indices written: with lengths 4 and 5 the second strip starts at index 4. It is taken
        // even if EmitRun wrote nothing.
        strip += count;
    }

    const auto* fan = reinterpret_cast<const Index*>(face.m_Fans);
    for (uint32_t i = 0; i < face.m_FanLengths.m_Count; ++i) {
        const uint32_t count = face.m_FanLengths[i];
        EmitRun<Source>(
            cursor, vGeometryTopology::TriangleList, vVolGetTriangleIndexCount(count), countsFloats,
            [&](auto* target, vVolIndexRule rule) { vVolTriangulateFan(fan, count, rule, target); });
        fan += count;
    }
}

// Only what the mesh has: an effect lights vertices without normals by their faces.
uint32_t ChooseLayout(bool hasNormals, bool hasCoordinates, const KelGraphicMaterial* material) {
    // Coordinates are worth copying if the material may use them: it has an image, is a shader or
    // isn't of the classic kind. Without a material they don't affect the layout.
    const bool mayHaveTexture = material && (material->GetDimTextureImage() > 0 || material->IsShader() ||
                                             material->GetMatType() != KelGraphicMaterial::eClassic);
    if (hasNormals) {
        return vVolVertexLayout::PositionNormalTexCoord;
    }
    return hasCoordinates && mayHaveTexture ? vVolVertexLayout::PositionTexCoord : vVolVertexLayout::Position;
}

enum class LineEnd { Open, Closed };

template <class Source>
void EmitLine(vVolVertexCursor& cursor, vGeometryTopology::Type topology, const void* indices, uint32_t count,
              bool areVertexNumbers, LineEnd end = LineEnd::Open) {
    if (!indices || count == 0) {
        return;
    }
    const auto* const source = static_cast<const Source*>(indices);
    // A closed line repeats its first index at the end: 0 1 2 3 becomes 0 1 2 3 0, five indices.
    const size_t closing = end == LineEnd::Closed ? 1 : 0;
    EmitRun<Source>(cursor, topology, count + closing, !areVertexNumbers,
                    [&](auto* target, vVolIndexRule rule) {
                        target = vVolCopyIndices(source, count, rule, target);
                        vVolCopyIndices(source, closing, rule, target);
                    });
}

// Size of one element by the host's format code.
uint32_t GetElementSize(uint32_t format) {
    // Below 32 the lower three bits choose the size of a component and the rest is the number of
    // components less one. Code 22 has 22 % 8 = 6, so 4 bytes, and 22 / 8 + 1 = 3 components: 12
    // bytes.
    constexpr std::array<uint8_t, 8> kComponentSizes = {1, 2, 4, 1, 2, 4, 4, 8};
    if (format < 32) {
        return kComponentSizes[format % 8] * (format / 8 + 1);
    }
    switch (format) {
        case 32:
            return 9 * 4;
        case 33:
            return 9 * 8;
        case 35:
            return 16 * 4;
        case 36:
            return 16 * 8;
        case 38:
            return 8;
        default:
            return 0;
    }
}

// The colour that all vertices share. False when the data don't hold it.
bool ReadColor(RurRawBuffer& data, uint32_t format, uint32_t element, std::array<float, 4>& color) {
    const uint64_t size = GetElementSize(format);
    // The product has 64 bits, so a large element number can't wrap round before the check against
    // the buffer. With 12 bytes for each element, element 2 starts at 24 and needs a buffer of at
    // least 36 bytes.
    const uint64_t offset = element * size;
    void* address = nullptr;
    if (size < sizeof(float) || offset + size > data.GetSize() || FAILED(data.GetData(offset, address)) ||
        !address) {
        return false;
    }
    // Alpha starts at 1 for colours of three floats, whose 12 bytes leave it alone. Elements over
    // 16 bytes are cut to what the four values hold.
    color = {0, 0, 0, 1};
    std::memcpy(color.data(), address, std::min<uint64_t>(size, sizeof(color)));
    data.Unmap();
    return true;
}

}  // namespace

void vVolRender::_SetupSurfaceMaterial() {
    // The decal option has to be in place before SetupMaterial, so that the set-up can take
    // account of it.
    if (!m_DecalStack.empty() && m_MaterialPool) {
        m_MaterialPool->m_Options.Enable(vShaderOptions::eDecal);
    }
    SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Geometry, eVolSetupPlain);
}

// Opens the cursor for the vertices of the buffer and fills in the arrays. False means that
// nothing was copied and the cursor isn't to be used. A constant normal takes the place of the
// buffer's own normals and counts as normals in the choice of layout.
bool vVolRender::_CopyVertexBufferToCursor(const KelVizVertexBuffer& buffer, const vVolBatchKey& key,
                                           const float* constantNormal, vVolVertexCursor& cursor) {
    using Buffer = KelVizVertexBuffer;
    const uint32_t layout = buffer.Get(Buffer::eTangents)
                                ? vVolVertexLayout::PositionNormalTangent
                                : ChooseLayout(constantNormal || buffer.Get(Buffer::eNormals),
                                               buffer.Get(Buffer::eUVs), m_State.m_GraphicMaterial);
    // The host's copy may be gone.
    if (buffer.GetIsEmpty() || !cursor.Open(layout, key)) {
        return false;
    }
    // The batch was opened for key.m_Count vertices, and an array of the host may be shorter or
    // longer, so the smaller number counts.
    const auto copy = [&](Buffer::Array array, void (vVolVertexCursor::*copyArray)(const float*, uint32_t)) {
        (cursor.*copyArray)(buffer.Get(array), std::min(buffer.GetCount(array), key.m_Count));
    };
    copy(Buffer::ePositions, &vVolVertexCursor::CopyPositions);
    copy(Buffer::eUVs, &vVolVertexCursor::CopyTexCoords);
    copy(Buffer::eTangents, &vVolVertexCursor::CopyTangents);
    copy(Buffer::eBinormals, &vVolVertexCursor::CopyBinormals);
    if (constantNormal) {
        cursor.FillNormals(constantNormal, key.m_Count);
    } else {
        copy(Buffer::eNormals, &vVolVertexCursor::CopyNormals);
    }
    cursor.Unlock();
    return true;
}

void vVolRender::_EmitFaceIndices(vVolVertexCursor& cursor, const vVolFaceBlock& face) {
    switch (face.m_IndexSize) {
        case 1:
            return EmitFace<uint8_t>(cursor, face);
        case 2:
            return EmitFace<uint16_t>(cursor, face);
        default:
            return EmitFace<uint32_t>(cursor, face);
    }
}

void vVolRender::_EmitEdgeIndices(vVolVertexCursor& cursor, const KelViz3DEdge& edge) {
    const void* indices = nullptr;
    uint32_t count = 0;
    uint32_t type = 0;
    edge.GetReadOnly(indices, count, type, 0);
    const bool areVertexNumbers = (edge.GetFlags() & KelViz3DEdge::kVertexNumbers) != 0;
    const auto topology = vVolIsInPairs(edge) ? vGeometryTopology::LineList : vGeometryTopology::LineStrip;
    switch (type) {
        case 0:
            return EmitLine<uint8_t>(cursor, topology, indices, count, areVertexNumbers);
        case 1:
            return EmitLine<uint16_t>(cursor, topology, indices, count, areVertexNumbers);
        case 2:
            return EmitLine<uint32_t>(cursor, topology, indices, count, areVertexNumbers);
    }
}

// Makes the buffer current and returns the one before. If the same buffer, unchanged, is asked for
// again under an equal material, matrix, state and branch, the vertices already copied serve again
// and just the key is renewed. Draws come through here even for the current buffer, as this also
// sets up the surface material.
KelVizVertexBuffer* vVolRender::SetCurrentVertexBuffer(KelVizVertexBuffer* buffer) {
    if (!m_Tracker) {
        return nullptr;
    }
    _SetupSurfaceMaterial();
    vVolBatchKey key = _MakeDecalBatchKey(vVolStateKind::All, vGeometryTopology::TriangleList,
                                          buffer ? buffer->GetVertexCount() : 0);
    key.m_Action = _GetCappingAction();
    const uint64_t version = buffer ? buffer->GetVersion() : 0;
    // The pointer alone doesn't tell whether the content has changed; the version does. A copy
    // made at version 7 isn't reused once the host has moved on to 8.
    if (buffer == m_State.m_VertexBuffer && version == m_VertexBufferVersion && m_VertexBufferCursor) {
        vVolBatchKey& last = m_VertexBufferCursor->m_Key;
        if (last.m_Material == key.m_Material && last.m_Matrix == key.m_Matrix &&
            last.m_State == key.m_State && last.m_BranchId == key.m_BranchId) {
            last = key;  // depth and layer are those of the draws to come
            return buffer;
        }
    }
    KelVizVertexBuffer* const previous = KelDrawRender::SetCurrentVertexBuffer(buffer);
    if (buffer) {
        m_VertexBufferVersion = version;
        m_VertexBufferCursor = std::make_unique<vVolVertexCursor>();
        if (!_CopyVertexBufferToCursor(*buffer, key, nullptr, *m_VertexBufferCursor)) {
            // Without a cursor the next call fails the test for reuse and tries the copy again,
            // and the draws skip their indices.
            m_VertexBufferCursor.reset();
        }
    }
    return previous;
}

// A face with one normal for all its vertices can't use the shared copy, which is filled with the
// normals of the buffer. It gets vertices of its own in a local cursor, and m_VertexBufferCursor
// stays as it is.
void vVolRender::_DrawFaceAlone(const KelVizVertexBuffer& buffer, const vVolFaceBlock& face) {
    const vVolBatchKey key =
        _MakeBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleList, buffer.GetVertexCount());
    vVolVertexCursor cursor;
    if (_CopyVertexBufferToCursor(buffer, key, face.m_Normal ? face.m_Normal->data() : nullptr, cursor)) {
        _EmitFaceIndices(cursor, face);
    }
}

void vVolRender::DrawKelViz3DFace(KelViz3DFace* face) {
    if (!face || !m_Tracker) {
        return;
    }
    const vVolFaceBlock block(face->GetBlock());
    SetCurrentVertexBuffer(block.m_VertexBuffer ? block.m_VertexBuffer : m_State.m_VertexBuffer);
    if (!m_State.m_VertexBuffer) {
        return;
    }
    if (block.m_Normal) {
        _DrawFaceAlone(*m_State.m_VertexBuffer, block);
    } else if (m_VertexBufferCursor) {
        _EmitFaceIndices(*m_VertexBufferCursor, block);
    }
}

void vVolRender::DrawKelViz3DEdge(KelViz3DEdge* edge) {
    if (!edge || !m_Tracker) {
        return;
    }
    SetCurrentVertexBuffer(edge->GetVertexBuffer() ? edge->GetVertexBuffer() : m_State.m_VertexBuffer);
    if (!m_State.m_VertexBuffer) {
        return;
    }
    // This must follow SetCurrentVertexBuffer, which sets up the material for surfaces and would
    // replace the one for lines.
    SetupMaterial(vVolMaterialKind::Lines, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    // The line material mustn't stay in the key, because SetCurrentVertexBuffer compares it with
    // that of surfaces: the next face would find a difference and copy the vertices again.
    if (m_VertexBufferCursor) {
        // The vertices were put there for faces.
        const vNESavedValue material(m_VertexBufferCursor->m_Key.m_Material, m_CurrentMaterial);
        _EmitEdgeIndices(*m_VertexBufferCursor, *edge);
    }
}

void vVolRender::Draw3DPlanarFace(Kel3DPlanarFaceGP& face) {
    if (m_DynamicGPDepth == 0) {
        Draw3DFace(face);
        return;
    }
    if (!m_Tracker || m_State.m_FacesSuppressed) {
        return;
    }
    SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Geometry, eVolSetupPlain);
    const auto data = vVolGetHostData(face);
    const vVolFaceBlock block(data ? data->GetBlock() : nullptr);
    KelVizVertexBuffer* const buffer = face.GetVertexBuffer() ? face.GetVertexBuffer() : block.m_VertexBuffer;
    if (buffer != m_State.m_VertexBuffer) {
        // The buffer is set here without SetCurrentVertexBuffer. If the old cursor stayed, a later
        // call there with this buffer and an equal version could take the vertices of the former
        // buffer for its own.
        m_VertexBufferCursor.reset();
        m_State.m_VertexBuffer = buffer;
    }
    if (buffer) {
        _DrawFaceAlone(*buffer, block);
    }
}

void vVolRender::Draw3DIndexedLine(Kel3DIndexedLineGP& line) {
    if (!m_Tracker) {
        return;
    }
    SetupMaterial(vVolMaterialKind::Lines, vVolMaterialSlot::Geometry, eVolSetupUnlitPrimitive);
    float* vertices = nullptr;
    uint32_t vertexCount = 0;
    line.GetVertices(vertices, vertexCount);
    vVolVertexCursor cursor;
    if (vertexCount == 0 ||
        !cursor.Open(vVolVertexLayout::Position,
                     _MakeBatchKey(vVolStateKind::Lines, vGeometryTopology::TriangleList, vertexCount))) {
        return;
    }
    cursor.CopyPositions(vertices, vertexCount);
    cursor.Unlock();

    void* indices = nullptr;
    uint32_t count = 0;
    uint8_t areVertexNumbers = 0;
    uint32_t type = 0;
    line.GetIndices(indices, count, areVertexNumbers, type);
    const auto kind = line.GetKind();
    // A loop is a strip that EmitLine closes with its first index; segments are pairs and need a
    // list.
    const auto topology =
        kind == Kel3DIndexedLineGP::eSegments ? vGeometryTopology::LineList : vGeometryTopology::LineStrip;
    const LineEnd end = kind == Kel3DIndexedLineGP::eLoop ? LineEnd::Closed : LineEnd::Open;
    switch (type) {
        case 1:
            return EmitLine<uint16_t>(cursor, topology, indices, count, areVertexNumbers, end);
        case 2:
            return EmitLine<uint32_t>(cursor, topology, indices, count, areVertexNumbers, end);
    }
}

void vVolRender::_DrawSurface(const KelTessellatedSurface& surface) {
    if (!m_Tracker || m_State.m_FacesSuppressed) {
        return;
    }
    _SetupSurfaceMaterial();
    // Positions, normals and coordinates all have three floats for each vertex: 30 floats are 10
    // vertices.
    const auto vertexCount = static_cast<uint32_t>(surface.m_Positions.size() / 3);
    vVolVertexCursor cursor;
    if (vertexCount == 0 ||
        !cursor.Open(
            ChooseLayout(!surface.m_Normals.empty(), !surface.m_UVs.empty(), m_State.m_GraphicMaterial),
            _MakeDecalBatchKey(vVolStateKind::Triangles, vGeometryTopology::TriangleList, vertexCount))) {
        return;
    }
    const auto getCount = [&](const std::vector<float>& values) {
        return std::min(static_cast<uint32_t>(values.size() / 3), vertexCount);
    };
    cursor.CopyPositions(surface.m_Positions.data(), vertexCount);
    cursor.CopyNormals(surface.m_Normals.data(), getCount(surface.m_Normals));
    cursor.CopyTexCoords(surface.m_UVs.data(), getCount(surface.m_UVs));
    cursor.Unlock();

    const auto getBytes = [](const std::vector<uint32_t>& values) {
        return reinterpret_cast<const uint8_t*>(values.data());
    };
    const auto getLengths = [&](const std::vector<uint32_t>& values) {
        return vVolFaceBlock::Lengths{getBytes(values), static_cast<uint32_t>(values.size())};
    };
    // The block just points into the vectors of the surface, which must outlive the emitting
    // below. Its index size isn't set here; the indices have 32 bits, which _EmitFaceIndices
    // assumes for every size but 1 and 2.
    vVolFaceBlock face(nullptr);
    face.m_TriangleCount = static_cast<uint32_t>(surface.m_Triangles.size() / 3);
    face.m_Triangles = getBytes(surface.m_Triangles);
    face.m_StripLengths = getLengths(surface.m_StripLengths);
    face.m_Strips = getBytes(surface.m_Strips);
    face.m_FanLengths = getLengths(surface.m_FanLengths);
    face.m_Fans = getBytes(surface.m_Fans);
    _EmitFaceIndices(cursor, face);
}

void vVolRender::DrawKelViz3DLine(KelViz3DLine* line) {
    if (line) {
        ImmediateDraw3DLine(line->GetPoints(), static_cast<int>(line->GetCount()),
                            static_cast<int>(line->GetKind()), eTessNone);
    }
}

void vVolRender::DrawKelViz3DMarker(KelViz3DMarker* marker) {
    if (!marker) {
        return;
    }
    const float* points = nullptr;
    int count = 0;
    KelSymbolType symbol = eKelSymbolFirst;
    marker->GetReadOnly(&points, &count, &symbol);
    if (points && count > 0) {
        ImmediateDraw3DMarker(points, count, symbol);
    }
}

void vVolRender::DrawKelVizIndexed3DMarker(KelVizIndexed3DMarker* marker) {
    const KelVizVertexBuffer* const buffer = m_State.m_VertexBuffer;
    // The marker names a vertex of the current buffer; one beyond the positions is ignored. Vertex
    // 4 starts at float 12.
    if (marker && buffer && marker->GetVertex() < buffer->GetCount(KelVizVertexBuffer::ePositions)) {
        ImmediateDraw3DMarker(buffer->Get(KelVizVertexBuffer::ePositions) + size_t{marker->GetVertex()} * 3,
                              1, marker->GetSymbol());
    }
}

// Looks through the attributes for colours. A colour for each vertex turns on the shader option
// and makes the result true; a constant one turns the option off and, if it can be read, becomes
// the current colour through SetColor.
bool vVolRender::SetVertexColorsFromPrimitive(RurPrimitive* primitive) {
    RurVerticesDescription* found = nullptr;
    if (!m_MaterialPool || !primitive || FAILED(primitive->GetVerticesDescription(found)) || !found) {
        return false;
    }
    const auto vertices = KelReference<RurVerticesDescription>::Adopt(found);
    uint32_t count = 0;
    if (FAILED(vertices->GetCount(count))) {
        return false;
    }
    bool hasVertexColors = false;
    for (uint32_t i = 0; i < count; ++i) {
        RurVerticesDescription::Attribute attribute;
        RurRawBuffer* buffer = nullptr;
        const HRESULT result =
            vertices->GetAttribute(i, attribute.m_Semantic, buffer, attribute.m_Format,
                                   attribute.m_ElementCount, attribute.m_Constant, attribute.m_ElementIndex);
        // Adopted before the result is checked, so that the buffer is held by the attribute on the
        // paths that continue as well.
        attribute.m_Data = KelReference<RurRawBuffer>::Adopt(buffer);
        if (FAILED(result) || !buffer || attribute.m_Semantic != RurVerticesDescription::kColor) {
            continue;
        }
        vVolShaderOptions& options = m_MaterialPool->m_Options;
        if (attribute.m_Constant) {
            options.Disable(vShaderOptions::eVertexColors);
            std::array<float, 4> color;
            if (ReadColor(*buffer, attribute.m_Format, attribute.m_ElementIndex, color)) {
                SetColor(color[0], color[1], color[2], color[3]);
            }
            continue;
        }
        options.Enable(vShaderOptions::eVertexColors);
        if (Driver_IsGammaCorrectionAvailable()) {
            options.Enable(vShaderOptions::eGammaCorrection);
        }
        hasVertexColors = true;
    }
    return hasVertexColors;
}
