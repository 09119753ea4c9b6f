#pragma once
#include <Arbor/RurMaterialApplication.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>

class vIVertexAssembly;
class vVertexStream;

// Which sets of texture coordinates a material reads: the hash keys of their names, by texture slot of the
// material. Of the slots only 1, 4 and 2 are used, as "_SBTexCoord0", "_SBLegacyUV" and "_SBLightMapCoord".
using vTexCoordBinding = std::array<uint32_t, RurMaterialEnum::NB_UV_SLOTS>;

// The texture streams of an assembly for these three attributes, in this order; null where there is none.
using vTexCoordStreams = std::array<vVertexStream*, 3>;

// The default set wherever the material names none.
vTexCoordBinding vTexCoordBinding_FromMaterial(const RurMaterialBindings& bindings);
// Key for what was built for a binding.
uint32_t vTexCoordBinding_Hash(const vTexCoordBinding& binding);
// Gives each stream to the first free attribute that asks for its set. Returns how many have one.
uint32_t vTexCoordBinding_MatchStreams(vIVertexAssembly& assembly, const vTexCoordBinding& binding,
                                       vTexCoordStreams& streams);
// The vertex stream with the matched ones as further attributes; the vertex stream itself when there is
// nothing to add. count: the result of the match.
ONK::vRefPtr<vVertexStream> vTexCoordBinding_BuildCompositeStream(vVertexStream* vertexStream,
                                                                  const vTexCoordStreams& streams,
                                                                  uint32_t count);

// Of the host's own sets.
uint32_t vTexCoordBinding_DefaultSetKey();
uint32_t vTexCoordBinding_LegacySetKey();
