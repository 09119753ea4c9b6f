/*
 * Supplies the mesh factory with its rules for two classes of reps: which streams to make and
 * which attributes vertex and texture buffers may have. The streams are made without a look at the
 * rep.
 */
#include "streams/vObserverRepBufferFactory.h"

#include <Arbor/KelReps.h>

#include "streams/vRepStreams.h"

namespace {

using Stream = vIDrawInfoStream;

// One table for each Rep, in static storage, because the base keeps only a reference to it.
template <class Rep>
constexpr vMeshRepBufferRules kRules = {
    Rep::MetaObject,
    [](const KelRep*, bool isShared) { return CreateObserverRepVertexStream<Rep>(isShared); },
    [](const KelRep*, bool isShared) { return CreateObserverRepIndexStream<Rep>(isShared); },
    {{Stream::ePosition, Stream::eNormal, Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal,
      Stream::eFixedSizeOriginAndLengthInMM, Stream::eArrowXAxisAndXValue, Stream::eArrowOriginAndYValue,
      Stream::eTextScreenAndTextureCoord}},
    {{Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal}},
    false,
};

}  // namespace

template <class Rep>
vObserverRepBufferFactory<Rep>::vObserverRepBufferFactory() : vMeshRepBufferFactory(kRules<Rep>) {
    SetFactoryOption(eOption0);
    SetFactoryOption(eOption2);
    SetFactoryOption(eOption3);
}

// The constructor is defined only here, so another class of reps needs its own line to link.
template class vObserverRepBufferFactory<Kel3DCurvedPipeRep>;
template class vObserverRepBufferFactory<Kel3DCylinderRep>;
