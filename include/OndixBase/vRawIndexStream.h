#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/RurRawBuffer.h>
#include <Kiln/vCustomStreams.h>
#include <OndixBase/Export.h>
#include <OndixBase/vOncePreparation.h>

#include <memory>

// Indices in a raw buffer of the host. Its GPU buffer, which all streams over the raw buffer share, is made
// when the first of them is prepared. From then on only the host's updates change it.
class ONDIXBASE_API vRawIndexStream : public vCustomIndexStream {
public:
    static vRawIndexStream* CreateInstance() { return new vRawIndexStream; }

    // Takes a reference. Once, before the stream is prepared.
    void SetBufferToPrepare(RurRawBuffer* buffer) { m_RawBuffer = KelReference<RurRawBuffer>(buffer); }
    // Reads the host's data.
    std::unique_ptr<vIndexStreamDataReader> GetDataReader() override;

protected:
    vRawIndexStream() = default;

    // From any thread. Always true.
    bool _Prepare() override;

private:
    KelReference<RurRawBuffer> m_RawBuffer;
    vOncePreparation m_Preparation;
};
