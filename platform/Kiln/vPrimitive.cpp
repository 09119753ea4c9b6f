/*
 * Turns a draw of vertex and index streams into a mesh and a draw command, and builds these anew
 * only when a hash of what they depend on has changed. The streams upload their data, _Describe
 * gathers their buffers and the draw, and _Build compares the hash with the last one before it
 * creates anything. Between the two halves an empty recorder means that there is nothing to draw.
 * Old handles are retired by _Release. Ray tracing has a path of its own, which puts a description
 * of the streams into a handle table.
 */
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vHandleTable.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vRetiredHandles.h>

#include <functional>
#include <string>

namespace {

// Depends on the order of the values. Because it doesn't start at 0, zeros that are added first
// count too.
class StateHash {
public:
    // A product carries differences only to higher bits, so the shifted old value brings them down
    // again. Otherwise what lies in the upper half of a value would never reach the lower one.
    void Add(uint64_t value) { m_Value = (m_Value ^ value) * 0x9E3779B97F4A7C15u + (m_Value >> 29); }
    uint64_t Get() const { return m_Value; }

private:
    uint64_t m_Value = 0xCBF29CE484222325u;
};

// Never 0.
uint64_t HashDraw(const vRstMesh::Desc& desc, const vDrawRecorder& recorder) {
    StateHash hash;
    for (uint32_t i = 0; i < desc.m_VertexBufferCount; ++i) {
        const vCommandData_VertexBuffer& buffer = desc.m_VertexBuffers[i];
        hash.Add(uint64_t{buffer.m_Buffer} << 32 | buffer.m_Slot);
        hash.Add(buffer.m_Offset);
        hash.Add(buffer.m_Stride);
    }
    for (uint32_t i = 0; i < desc.m_Layout.m_Count; ++i) {
        const vCommandData_Layout::Attribute& attribute = desc.m_Layout.m_Attributes[i];
        // By the text of the name, so the same layout hashes alike wherever its strings lie.
        hash.Add(std::hash<std::string>()(attribute.m_Name));
        hash.Add(uint64_t{attribute.m_Format} << 32 | attribute.m_Stream);
        hash.Add(attribute.m_Offset);
    }
    hash.Add(uint64_t{desc.m_IndexBuffer} << 32 | desc.m_IndexSize);
    hash.Add(desc.m_IndexOffset);
    hash.Add(uint64_t{desc.m_LiesOnFaces} << 32 | desc.m_Topology);
    for (const vCommand& command : recorder.GetCommands()) {
        if (const auto* indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
            hash.Add(uint64_t{indexed->m_Count} << 32 | indexed->m_FirstIndex);
            // The cast comes first because a negative base vertex would be extended with ones: -1
            // has to stay 0xFFFFFFFF and leave the upper half to m_EndVertex.
            hash.Add(uint64_t{indexed->m_EndVertex} << 32 | static_cast<uint32_t>(indexed->m_BaseVertex));
        } else if (const auto* draw = std::get_if<vDrawCommand>(&command.m_Values)) {
            hash.Add(uint64_t{draw->m_Count} << 32 | draw->m_FirstVertex);
        }
    }
    // 0 is kept for m_PreparedState, where it means that there is no state to compare with.
    return hash.Get() | 1;
}

// Leaves out offsets and counts, so two ranges of the same buffers get one key. Needs at least one
// vertex buffer, which _Describe has made sure of.
uint32_t GetMeshKey(const vRstMesh::Desc& desc) {
    StateHash hash;
    hash.Add(uint64_t{desc.m_VertexBuffers[0].m_Buffer} << 32 | desc.m_IndexBuffer);
    hash.Add(desc.m_Topology);
    return static_cast<uint32_t>(hash.Get() >> 32);
}

}  // namespace

vPrimitive::vPrimitive(vVertexStream* vertices, vIndexStream* indices, uint32_t first, uint32_t count,
                       vGeometryTopology::Type type)
    : m_Type(type), m_Count(count), m_VertexStream(vertices), m_IndexStream(indices) {
    (indices ? m_FirstIndex : m_FirstVertex) = first;
}

vPrimitive::~vPrimitive() {
    _Release();
    UnPrepareRT();
}

bool vPrimitive::NeedsPrepare() const {
    // A draw built for one frame has a mesh but state 0, and so needs this each time.
    if (m_Mesh == 0 || m_PreparedState == 0) {
        return true;
    }
    vRstMesh::Desc desc;
    vDrawRecorder recorder;
    // Also true when nothing can be drawn any more, so that the next preparation releases the old
    // mesh.
    return !_Describe(desc, recorder) || HashDraw(desc, recorder) != m_PreparedState;
}

void vPrimitive::Prepare(bool keep) {
    vRstMesh::Desc desc;
    vDrawRecorder recorder;
    uint32_t mesh = 0;
    BeginPrepareUnchecked(desc, recorder, mesh);
    _Build(desc, recorder, keep ? 0 : vCmdGroupManager::kFrameOnly);
}

// Changes no member of the primitive; what it finds out goes to the arguments, and
// EndPrepareUnchecked stores the results.
void vPrimitive::BeginPrepareUnchecked(vRstMesh::Desc& desc, vDrawRecorder& recorder, uint32_t& mesh) const {
    mesh = 0;
    // Their results don't matter: false may mean that there is nothing new to upload.
    if (m_VertexStream) {
        m_VertexStream->Prepare();
    }
    if (m_IndexStream) {
        m_IndexStream->Prepare();
    }
    // _Describe may have recorded a draw before it fails, as with an index stream without buffer.
    // _Build would take that for a valid one.
    if (!_Describe(desc, recorder)) {
        recorder.Clear();
    }
}

// When a primitive occurs twice with the same state, the second call builds nothing and still
// hands out the mesh.
void vPrimitive::EndPrepareUnchecked(const vRstMesh::Desc& desc, const vDrawRecorder& recorder,
                                     uint32_t& mesh) {
    _Build(desc, recorder, 0);
    mesh = m_Mesh;
}

bool vPrimitive::_Describe(vRstMesh::Desc& desc, vDrawRecorder& recorder) const {
    recorder.Clear();
    // A draw with its arguments in a GPU buffer has no count of its own.
    if (!m_VertexStream || (m_Count == 0 && m_DrawCount == 0)) {
        return false;
    }
    m_VertexStream->Record(desc.m_Layout, desc.m_VertexBuffers.data(), desc.m_VertexBufferCount);
    desc.m_Topology = m_Type;
    desc.m_LiesOnFaces = m_LiesOnFaces;
    if (desc.m_VertexBufferCount == 0) {
        return false;
    }
    // With an index stream this leads to the base vertex. If the stream starts at vertex 100 and
    // its smallest index is 20, the base is 120, and a stored index 3, once 23, reads vertex 123.
    const uint32_t firstVertex = m_FirstVertex + m_VertexStream->_StartVertexOffset();
    if (!m_IndexStream) {
        recorder.Draw(m_Count, firstVertex);
        return true;
    }
    vCommandData_IndexBuffer indices;
    m_IndexStream->Record(indices);
    desc.m_IndexBuffer = indices.m_Buffer;
    desc.m_IndexOffset = indices.m_Offset;
    desc.m_IndexSize = indices.m_ElementSize;
    // Compressed indices count from their smallest one.
    recorder.DrawIndexed(m_Count, m_FirstIndex + m_IndexStream->_StartIndexOffset(),
                         static_cast<int32_t>(firstVertex + indices.m_StartOffset),
                         m_VertexStream->_StartVertexOffset() + m_VertexStream->GetVertexCount());
    return indices.m_Buffer != 0;
}

void vPrimitive::_Build(const vRstMesh::Desc& desc, const vDrawRecorder& recorder, uint32_t commandFlags) {
    if (recorder.GetCommands().empty()) {
        _Release();
        return;
    }
    const uint64_t state = HashDraw(desc, recorder);
    // Draws for one frame never take this way out, since their command must be a new one.
    if (commandFlags == 0 && m_Mesh != 0 && state == m_PreparedState) {
        return;
    }
    _Release();
    // On failure the state is still 0 from _Release, so NeedsPrepare stays true and the next
    // preparation tries again.
    if (!vGraphicsCore::CreateMesh(nullptr, desc, m_Mesh)) {
        return;
    }
    m_DrawCommand = vCmdGroupManager::CreateDrawCommand(recorder, commandFlags);
    m_MeshKey = GetMeshKey(desc);
    // With 0 a later kept build can't mistake a command of one frame for its own.
    m_PreparedState = commandFlags == 0 ? state : 0;
}

void vPrimitive::_Release() {
    if (m_Mesh != 0) {
        // Packets may still name these handles, so they are handed over as a pair and not ended
        // here.
        vRetiredHandles::AddDraw(m_Mesh, m_DrawCommand);
    }
    m_Mesh = 0;
    m_DrawCommand = 0;
    m_MeshKey = 0;
    m_PreparedState = 0;
}

bool vPrimitive::BeginPrepareRT(vRTMesh::Desc& desc) const {
    const bool isTriangles = m_Type == vGeometryTopology::TriangleList ||
                             m_Type == vGeometryTopology::TriangleStrip ||
                             m_Type == vGeometryTopology::TriangleFan;
    if (!isTriangles || !m_VertexStream) {
        return false;
    }
    m_VertexStream->Prepare();
    m_VertexStream->Record(desc);
    if (m_IndexStream) {
        m_IndexStream->Prepare();
        m_IndexStream->Record(desc.m_Indices);
    }
    return desc.m_AttributeCount > 0;
}

uint32_t vPrimitive::EndPrepareRT(const vRTMesh::Desc& desc) {
    // The old entry goes first, or its handle would be lost when m_BLAS is overwritten.
    UnPrepareRT();
    m_BLAS = GetHandleTable<vRTMesh::Desc>().Add(std::make_shared<vRTMesh::Desc>(desc));
    return m_BLAS;
}

void vPrimitive::UnPrepareRT() {
    if (m_BLAS != 0) {
        GetHandleTable<vRTMesh::Desc>().Remove(m_BLAS);
        m_BLAS = 0;
    }
}
