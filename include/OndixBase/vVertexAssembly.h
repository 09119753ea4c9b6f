#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/vIDrawInfoStream.h>
#include <Arbor/vIVertexAssembly.h>
#include <OndixBase/Export.h>
#include <Spindle/KelUnicodeString.h>

#include <cstdint>
#include <set>
#include <vector>

// The streams of one piece of geometry: its vertices, its indices, and any number of further texture
// coordinates, each under the name of its set. A buffer factory makes and fills it; the host holds it. Holds
// its streams. Not locked: complete before a render thread sees it.
class ONDIXBASE_API vVertexAssembly : public vIVertexAssembly {
public:
    // Copies the data of all streams from the rep now, so that they outlive it.
    void PreserveGeometry() override;
    uint64_t GetSizeInBytes(std::set<const void*>& counted) override;
    vIDrawInfoStream* GetVertexStream() override { return m_VertexStream.Get(); }
    vIDrawInfoStream* GetIndexStream() override { return m_IndexStream.Get(); }
    vIDrawInfoStream* GetTextureStream(uint32_t index, KelUnicodeString& name) override;
    // With the hash key of the set's name; null and key 0 behind the last one.
    vIDrawInfoStream* GetTextureStream(uint32_t index, unsigned int& key) const;

    // The renderer's streams behind them; null without.
    vVertexStream* GetEngineVertexStream() const;
    vIndexStream* GetEngineIndexStream() const;
    vVertexStream* GetEngineTextureStream(uint32_t index, unsigned int& key) const;

    // Null takes the stream away.
    void SetVertexStream(vIDrawInfoStream* stream) { m_VertexStream = KelReference(stream); }
    void SetIndexStream(vIDrawInfoStream* stream) { m_IndexStream = KelReference(stream); }
    void AddTextureStream(const KelUnicodeString& setName, vIDrawInfoStream& stream);

private:
    struct TextureStream {
        KelUnicodeString m_SetName;
        KelReference<vIDrawInfoStream> m_Stream;
    };

    KelReference<vIDrawInfoStream> m_VertexStream;
    std::vector<TextureStream> m_TextureStreams;
    KelReference<vIDrawInfoStream> m_IndexStream;
};
