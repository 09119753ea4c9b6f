/*
 * Fits the common mesh factory to KelVizVertexBufferRep: the constant table holds the rep's type,
 * its stream functions and its attributes, with eFixedSizeOriginAndLengthInMM in both lists, and
 * the constructor passes it to the base class before setting options.
 */
#include "streams/vVertexRepBufferFactory.h"

#include <Arbor/KelReps.h>

#include "streams/vRepStreams.h"

namespace {

using Stream = vIDrawInfoStream;

constexpr vMeshRepBufferRules kRules = {
    KelVizVertexBufferRep::MetaObject,
    [](const KelRep* rep, bool isShared) {
        // The cast checks nothing at run time, so rep must really be a KelVizVertexBufferRep.
        return CreateMeshRepVertexStream(static_cast<const KelVizVertexBufferRep*>(rep), isShared);
    },
    [](const KelRep* rep, bool isShared) {
        return CreateMeshRepIndexStream(static_cast<const KelVizVertexBufferRep*>(rep), isShared);
    },
    {{Stream::ePosition, Stream::eNormal, Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal,
      Stream::eFixedSizeOriginAndLengthInMM},
     GetMeshStreamFormat,
     kAttributeFormatCheck},
    {{Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal, Stream::eFixedSizeOriginAndLengthInMM},
     GetFloatStreamFormat,
     kAttributeFormatCheck},
};

}  // namespace

vVertexRepBufferFactory::vVertexRepBufferFactory() : vMeshRepBufferFactory(kRules) {
    SetFactoryOption(eOption0);
    SetFactoryOption(eOption2);
    _SetNormalCompressionOption();
}
