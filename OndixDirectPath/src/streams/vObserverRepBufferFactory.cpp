#include "streams/vObserverRepBufferFactory.h"

#include <Arbor/KelReps.h>

#include "streams/vRepStreams.h"

namespace {

using Stream = vIDrawInfoStream;

template <class Rep>
Stream* CreateVertexStream(const KelRep* rep, bool isShared) {
    Stream* const stream = CreateObserverRepVertexStream<Rep>(isShared);
    if (rep) {
        stream->SetLazyLoadingData(*rep, Stream::eNoPrimitive, false, false, 0, 0, 0);
    }
    return stream;
}

template <class Rep>
constexpr vMeshRepBufferRules kRules = {
    Rep::MetaObject,
    CreateVertexStream<Rep>,
    [](const KelRep*, bool isShared) { return CreateObserverRepIndexStream<Rep>(isShared); },
    {{Stream::ePosition, Stream::eNormal, Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal,
      Stream::eFixedSizeOriginAndLengthInMM, Stream::eArrowXAxisAndXValue, Stream::eArrowOriginAndYValue,
      Stream::eTextScreenAndTextureCoord}},
    {{Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal}},
};

}  // namespace

template <class Rep>
vObserverRepBufferFactory<Rep>::vObserverRepBufferFactory() : vMeshRepBufferFactory(kRules<Rep>) {
    SetFactoryOption(eOption0);
    SetFactoryOption(eOption2);
    SetFactoryOption(eOption3);
}

template class vObserverRepBufferFactory<Kel3DCurvedPipeRep>;
template class vObserverRepBufferFactory<Kel3DCylinderRep>;
