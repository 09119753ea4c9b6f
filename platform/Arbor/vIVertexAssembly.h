#pragma once
#include <atomic>
#include <cstdint>
#include <set>

class KelUnicodeString;
class vIDrawInfoStream;

// The streams of one piece of geometry, as the host's draw information points at them. The engine implements
// it. Lives by its references, which start at 0.
class vIVertexAssembly {
public:
    virtual void PreserveGeometry() = 0;
    // Adds to `counted` what it counts, so that shared streams count once.
    virtual uint64_t GetSizeInBytes(std::set<const void*>& counted) = 0;
    virtual uint8_t GetType() { return m_Type; }
    virtual void SetType(uint8_t type) { m_Type = type; }
    virtual vIDrawInfoStream* GetVertexStream() = 0;
    virtual vIDrawInfoStream* GetIndexStream() = 0;
    // A texture-coordinate stream and the name of its set; null behind the last one.
    virtual vIDrawInfoStream* GetTextureStream(uint32_t index, KelUnicodeString& name) = 0;
    virtual ~vIVertexAssembly() = default;

    void AddRef() const { m_References.fetch_add(1, std::memory_order_relaxed); }
    void Release() const {
        if (m_References.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete this;
        }
    }

    // Unique in the process. An address may come again, the identifier doesn't.
    uint32_t GetIdentifier() const { return m_Identifier; }

    // 1: the vertices' colours count.
    uint16_t GetFlags() const { return m_Flags; }
    void SetFlags(uint16_t flags) { m_Flags = flags; }
    bool HasShaderOption(uint32_t option) const {
        return option < 32 && ((m_ShaderOptions >> option) & 1) != 0;
    }
    // Options from 32 on don't exist.
    void SetShaderOption(uint32_t option, bool on);
    // Of the edges of a mesh that has faces.
    bool LiesOnFaces() const { return m_LiesOnFaces; }
    void SetLiesOnFaces(bool liesOnFaces) { m_LiesOnFaces = liesOnFaces; }
    bool IsInUse() const { return m_InUse; }
    void SetInUse(bool inUse) { m_InUse = inUse; }

protected:
    vIVertexAssembly();
    // A copy is an assembly of its own: it has its own identifier and no references.
    vIVertexAssembly(const vIVertexAssembly& other);
    vIVertexAssembly& operator=(const vIVertexAssembly& other);

private:
    mutable std::atomic<int> m_References{0};
    uint32_t m_Identifier;
    uint32_t m_ShaderOptions = 0;
    uint16_t m_Flags = 0;
    uint8_t m_Type = 1;
    bool m_LiesOnFaces = false;
    // Nodes that are built at the same time mark it.
    std::atomic<bool> m_InUse{false};
};
