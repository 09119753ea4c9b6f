#pragma once
#include <OndixKernel/vUInt128.h>

#include <cstdint>

class vMaterial;

// Ranks the draws of a pass: the smaller key is drawn first. Pure functions, called by several workers.
//
// From the top: scissor key 16 bits, decal key 32, draw layer 16, layer 8; then 56 bits by the pass's sort
// order. Keys made by hand may be smaller or larger than all of these.
class vSortKey {
public:
    static ONK::vUInt128 Generate(std::uint16_t scissorKey, std::uint32_t decalKey, std::uint8_t sortOrder,
                                  const vMaterial* material, std::uint32_t matrix, float depth,
                                  std::uint32_t sequence, std::uint8_t layer, std::uint8_t, bool,
                                  bool highlight, std::uint16_t drawLayer, std::uint32_t branchId);

    // Draws of the retained scene: draw layer 1, the priority as layer and the order key as sequence.
    static void GenerateDirect(ONK::vUInt128& key, std::uint32_t geometryIndex, std::uint8_t sortOrder,
                               const vMaterial* material, std::uint32_t matrix, float depth,
                               std::uint32_t orderKey, std::uint8_t priority, std::uint32_t meshKey,
                               std::uint8_t geometryIndexHigh);
    // The same ranks, called while the host's draw order is in force.
    static void GenerateUnifiedVolDirect(ONK::vUInt128& key, std::uint32_t, std::uint32_t geometryIndex,
                                         std::uint8_t sortOrder, const vMaterial* material,
                                         std::uint32_t matrix, float depth, std::uint32_t,
                                         std::uint8_t priority, std::uint32_t meshKey, bool, bool,
                                         std::uint8_t geometryIndexHigh, std::uint32_t orderKey, bool);
};
