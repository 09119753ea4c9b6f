/*
 * Fits the common mesh factory to KelSurfacicRep: a constant table holds the rep's type, the
 * functions that make its streams and two attribute lists with their formats, and the constructor
 * hands it to the base class before setting options.
 */
#include "streams/vSurfacicRepBufferFactory.h"

#include <Arbor/KelReps.h>

#include "streams/vRepStreams.h"

namespace {

using Stream = vIDrawInfoStream;

constexpr vMeshRepBufferRules kRules = {
    KelSurfacicRep::MetaObject,
    [](const KelRep* rep, bool isShared) {
        // The cast checks nothing at run time, so rep must really be a KelSurfacicRep.
        return CreateMeshRepVertexStream(static_cast<const KelSurfacicRep*>(rep), isShared);
    },
    [](const KelRep* rep, bool isShared) {
        return CreateMeshRepIndexStream(static_cast<const KelSurfacicRep*>(rep), isShared);
    },
    {{Stream::ePosition, Stream::eNormal, Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal},
     GetMeshStreamFormat,
     kAttributeFormatCheck},
    {{Stream::eTexCoord0, Stream::eTangent, Stream::eBinormal}, GetFloatStreamFormat, kAttributeFormatCheck},
};

}  // namespace

vSurfacicRepBufferFactory::vSurfacicRepBufferFactory() : vMeshRepBufferFactory(kRules) {
    SetFactoryOption(eOption0);
    SetFactoryOption(eOption2);
    SetFactoryOption(eOption3);
    _SetNormalCompressionOption();
}
