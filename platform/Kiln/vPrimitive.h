#pragma once
#include <Anvil/vRstMesh.h>
#include <Kiln/vCommandRecorders.h>
#include <Kiln/vIndexStream.h>
#include <Kiln/vRayTracing.h>
#include <Kiln/vVertexStream.h>

#include <cstdint>

// One draw of streams. The primitive table, a geometry or its creator owns it; packets only take its handles,
// which stay usable until their frame has run.
class vPrimitive {
public:
    vPrimitive() = default;
    // first: index, or without index stream vertex, that the draw begins with.
    vPrimitive(vVertexStream* vertices, vIndexStream* indices, uint32_t first, uint32_t count,
               vGeometryTopology::Type type);
    ~vPrimitive();
    vPrimitive(const vPrimitive&) = delete;
    vPrimitive& operator=(const vPrimitive&) = delete;

    void SetVertexStream(vVertexStream* stream) { m_VertexStream = stream; }
    void SetIndexStream(vIndexStream* stream) { m_IndexStream = stream; }
    vVertexStream* GetVertexStream() const { return m_VertexStream.Get(); }
    vIndexStream* GetIndexStream() const { return m_IndexStream.Get(); }

    // True before the first preparation, and when the draw or the place of its data has changed since.
    bool NeedsPrepare() const;
    // Uploads the streams and builds mesh and draw command. They stay 0 while there is nothing to draw.
    // keep: false for a draw that is used in one frame only.
    void Prepare(bool keep);

    // The same for many primitives: first on workers, then for each on the calling thread with the same
    // arguments. One primitive may occur several times.
    void BeginPrepareUnchecked(vRstMesh::Desc& desc, vDrawRecorder& recorder, uint32_t& mesh) const;
    void EndPrepareUnchecked(const vRstMesh::Desc& desc, const vDrawRecorder& recorder, uint32_t& mesh);

    // The same for ray tracing. False for what isn't made of triangles or has no data.
    bool BeginPrepareRT(vRTMesh::Desc& desc) const;
    uint32_t EndPrepareRT(const vRTMesh::Desc& desc);
    void UnPrepareRT();

    vGeometryTopology::Type m_Type = vGeometryTopology::Points;
    bool m_LiesOnFaces = false;  // as vRstMesh::Desc has it
    uint32_t m_Count = 0;
    uint32_t m_FirstIndex = 0;
    uint32_t m_FirstVertex = 0;
    uint32_t m_InstanceCount = 0;
    uint32_t m_DrawCount = 0;
    uint32_t m_IndirectBuffer = 0;  // storage id

    // Prepared, 0 = none.
    uint32_t m_Mesh = 0;
    uint32_t m_DrawCommand = 0;
    uint32_t m_MeshKey = 0;  // equal for draws of the same buffers, so that they can be sorted together
    uint32_t m_BLAS = 0;

private:
    bool _Describe(vRstMesh::Desc& desc, vDrawRecorder& recorder) const;
    void _Build(const vRstMesh::Desc& desc, const vDrawRecorder& recorder, uint32_t commandFlags);
    void _Release();

    ONK::vRefPtr<vVertexStream> m_VertexStream;
    ONK::vRefPtr<vIndexStream> m_IndexStream;
    uint64_t m_PreparedState = 0;  // hash of what mesh and draw command were built from
};
