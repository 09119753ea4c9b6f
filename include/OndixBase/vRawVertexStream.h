#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/RurRawBuffer.h>
#include <Kiln/vCustomStreams.h>
#include <OndixBase/Export.h>
#include <OndixBase/vOncePreparation.h>

#include <array>

// Vertices in raw buffers of the host, one a slot. Their GPU buffers, which all streams over a raw buffer
// share, are made when the first of them is prepared. From then on only the host's updates change them.
class ONDIXBASE_API vRawVertexStream : public vCustomVertexStream {
public:
    static vRawVertexStream* CreateInstance() { return new vRawVertexStream; }

    // Takes a reference. A slot keeps the first buffer that it gets; one that doesn't exist takes none.
    void AddBufferToPrepare(unsigned int slot, RurRawBuffer* buffer);

protected:
    vRawVertexStream() = default;

    // From any thread. Always true.
    bool _Prepare() override;

private:
    std::array<KelReference<RurRawBuffer>, vVertexDeclaration::kMaxStreams> m_RawBuffers;
    vOncePreparation m_Preparation;
};
