#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelStorageID.h>
#include <Arbor/KelVizPrimitives.h>

#include <cstdint>
#include <utility>
#include <variant>
#include <vector>

class KelDrawRender;
class KelViewpoint;
struct KelViewportRectangle;

// The host's graphic primitives, as it hands them to a draw render. It owns them.

// Remembers what the engine built of a primitive.
class KelStoredGP {
public:
    KelStoredGP() = default;
    KelStoredGP(const KelStoredGP&) = delete;
    KelStoredGP& operator=(const KelStoredGP&) = delete;
    virtual ~KelStoredGP() = default;

    virtual uint32_t GetStorageID() const { return m_StorageID.Get(); }
    virtual void SetStorageID(uint32_t id) { m_StorageID.Set(id); }

private:
    KelStorageID m_StorageID{KelStorageID::ePrimitive};
};

// A primitive over vertices and a KelViz object.
template <class Data>
class KelVertexBufferGP : public KelStoredGP {
public:
    // May be null.
    virtual KelVizVertexBuffer* GetVertexBuffer() const { return m_VertexBuffer; }
    // May be null. The caller releases the data when the flag comes back set.
    virtual Data* GetData(bool& release) const {
        release = m_GivesReference && m_Data;
        if (release) {
            m_Data->AddRef();
        }
        return m_Data.Get();
    }

    KelVizVertexBuffer* m_VertexBuffer = nullptr;  // not owned
    KelReference<Data> m_Data;
    bool m_GivesReference = false;
};

class Kel3DFaceGP : public KelVertexBufferGP<KelViz3DFace> {};
class Kel3DPlanarFaceGP : public Kel3DFaceGP {};
class Kel3DEdgeGP : public KelVertexBufferGP<KelViz3DEdge> {};

class Kel3DIndexedLineGP : public KelStoredGP {
public:
    enum Kind : uint32_t { eSegments = 0, eStrip = 1, eLoop = 2, eNone = 3 };
    using Indices = std::variant<std::vector<uint16_t>, std::vector<uint32_t>>;

    // Three floats a vertex. Indices are vertex numbers or offsets into the floats.
    Kel3DIndexedLineGP(std::vector<float> vertices, Indices indices, bool areVertexNumbers, Kind kind)
        : m_Vertices(std::move(vertices)),
          m_Indices(std::move(indices)),
          m_AreVertexNumbers(areVertexNumbers),
          m_Flags(kind << 29) {}

    void GetVertices(float*& vertices, uint32_t& count) {
        vertices = m_Vertices.data();
        count = static_cast<uint32_t>(m_Vertices.size() / 3);
    }
    // type: 1 for 16 bits, 2 for 32
    void GetIndices(void*& indices, uint32_t& count, uint8_t& vertexNumbers, uint32_t& type) {
        vertexNumbers = m_AreVertexNumbers;
        type = static_cast<uint32_t>(m_Indices.index()) + 1;
        std::visit(
            [&](auto& values) {
                indices = values.data();
                count = static_cast<uint32_t>(values.size());
            },
            m_Indices);
    }
    Kind GetKind() const { return static_cast<Kind>(m_Flags >> 29 & 3); }

protected:
    std::vector<float> m_Vertices;
    Indices m_Indices;

private:
    bool m_AreVertexNumbers;
    uint32_t m_Flags;
};

// An indexed line whose data may go once the engine has its own copy.
class Kel3DIndexedLineGPVBO : public Kel3DIndexedLineGP {
public:
    using Kel3DIndexedLineGP::Kel3DIndexedLineGP;

    void EmptyVertices() { std::vector<float>().swap(m_Vertices); }
    void EmptyIndices() {
        std::visit([](auto& values) { std::decay_t<decltype(values)>().swap(values); }, m_Indices);
    }
};

// A surface as the host tessellates it. Indices are offsets into arrays of three floats a vertex; strips and
// fans lie back to back.
struct KelTessellatedSurface {
    std::vector<float> m_Positions;
    std::vector<float> m_Normals;
    std::vector<float> m_UVs;
    std::vector<uint32_t> m_Triangles;
    std::vector<uint32_t> m_Strips;
    std::vector<uint32_t> m_StripLengths;
    std::vector<uint32_t> m_Fans;
    std::vector<uint32_t> m_FanLengths;
};

class Kel3DCylinderGP {
public:
    const KelTessellatedSurface& GetGeometry() const { return m_Geometry; }

    KelTessellatedSurface m_Geometry;
};

class Kel3DCurvedPipeGP {
public:
    const KelTessellatedSurface& GetGeometry() const { return m_Geometry; }

    KelTessellatedSurface m_Geometry;
};

class Kel3DLightSourceGP {};

// A primitive that draws itself anew each time, through the render's other operations.
class KelDynamicGP {
public:
    virtual ~KelDynamicGP() = default;
    virtual void Draw(KelDrawRender& render, KelViewpoint* viewpoint,
                      const KelViewportRectangle& viewport) = 0;
};
