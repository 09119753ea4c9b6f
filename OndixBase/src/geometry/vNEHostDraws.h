#pragma once
#include <Anvil/vRstMesh.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawInfoStream.h>
#include <OndixKernel/vLog.h>

#include <cstdint>
#include <optional>

// How both drawing paths read the host's draws, so that equal ones find each other's primitives in the
// primitive table.

// None for an unknown topology.
constexpr std::optional<vGeometryTopology::Type> vNEToGeometryTopology(uint32_t hostTopology) {
    switch (hostTopology) {
        case vDrawDescription::ePoints:
            return vGeometryTopology::Points;
        case vDrawDescription::eLineList:
            return vGeometryTopology::LineList;
        case vDrawDescription::eLineStrip:
            return vGeometryTopology::LineStrip;
        case vDrawDescription::eLineLoop:
            return vGeometryTopology::LineLoop;
        case vDrawDescription::eTriangleList:
            return vGeometryTopology::TriangleList;
        case vDrawDescription::eTriangleStrip:
            return vGeometryTopology::TriangleStrip;
        case vDrawDescription::eTriangleFan:
            return vGeometryTopology::TriangleFan;
        default:
            return std::nullopt;
    }
}

// For vPrimitiveKey. An address may come again, the identifier makes the key unique.
inline uint64_t vNEGetAssemblyKey(const vIVertexAssembly& assembly) {
    return (reinterpret_cast<std::uintptr_t>(&assembly) >> 6 << 32) | assembly.GetIdentifier();
}

// The renderer's vertices of what is drawn. Null, said once, when the host hasn't completed the assembly.
inline vVertexStream* vNEGetVertices(vIVertexAssembly& assembly) {
    vIDrawInfoStream* const vertices = assembly.GetVertexStream();
    if (vertices == nullptr) {
        ONK::LogOnce(4,
                     "A vertex assembly without vertices draws nothing: those of meshes and primitive groups "
                     "are completed by GetVertexAssembly of their buffer factory");
        return nullptr;
    }
    return vertices->GetEngineVertexStream();
}
