#pragma once
#include <Arbor/KelRurTextureCoordinateSet.h>
#include <Arbor/KelStorageID.h>

#include <array>
#include <cstdint>
#include <vector>

// The vertices that the primitives of one piece of geometry share. Owned by the geometry's holder.
class KelVizVertexBuffer {
public:
    // Each has three floats an element. The texture coordinates of a mesh are eUVs.
    enum Array : uint32_t { ePositions, eNormals, eUVs, eTangents, eBinormals, eArrayCount };

    KelVizVertexBuffer() = default;
    KelVizVertexBuffer(const KelVizVertexBuffer&) = delete;
    KelVizVertexBuffer& operator=(const KelVizVertexBuffer&) = delete;
    virtual ~KelVizVertexBuffer() = default;

    // For meshes in the scene RurSGOccurrenceHook::ReportGeometry is enough, unless they have draws of their
    // own (KelMeshRep). What a KelDrawRender has drawn
    // is kept under storage ids: new values are seen once those of the buffer and of the primitives drawn
    // with it have gone to Driver_DeleteRenderData and are 0 again.
    void Set(Array array, std::vector<float> values);
    // Null when the array is empty.
    const float* Get(Array array) const { return m_Arrays[array].empty() ? nullptr : m_Arrays[array].data(); }
    uint32_t GetCount(Array array) const { return static_cast<uint32_t>(m_Arrays[array].size() / 3); }
    uint32_t GetVertexCount() const { return m_VertexCount ? m_VertexCount : GetCount(ePositions); }

    // The coordinates of bindings that ask for the legacy set: two floats a vertex. New ones have no version:
    // in what was drawn before, they are seen once another array is set, too.
    std::vector<float> m_LegacyCoordinates;
    // Further coordinates, found by name; the default set is the one named s_DefaultTCSet.
    std::vector<KelRurTextureCoordinateSet> m_CoordinateSets;

    // Two buffers of the same version have the same arrays.
    uint64_t GetVersion() const { return m_Version; }

    // Whether there is no copy of the data in the host's memory (any more).
    bool GetIsEmpty() const { return GetCount(ePositions) == 0; }
    // The engine has its own copy; the vertex count stays known.
    virtual void FreeHostCopy(int* flags);

    uint32_t GetStorageID() const { return m_StorageID.Get(); }
    void SetStorageID(uint32_t id) { m_StorageID.Set(id); }

private:
    std::array<std::vector<float>, eArrayCount> m_Arrays;
    uint64_t m_Version = 0;      // 0: never filled
    uint32_t m_VertexCount = 0;  // once the arrays are gone
    KelStorageID m_StorageID{KelStorageID::eVertices};
};
