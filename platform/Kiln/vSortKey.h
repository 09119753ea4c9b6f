#pragma once
#include <OndixKernel/vUInt128.h>

#include <cstdint>

class vMaterial;

// Ranks the draws of a pass: the smaller key is drawn first. Pure functions, called by several workers.
//
// From the top: scissor key 24 bits, decal key 23, draw layer 16, one that tells what lies over the retained
// scene, layer 8; then 56 bits by the pass's sort order. Keys made by hand may be smaller or larger than all
// of these.
class vSortKey {
public:
    static constexpr uint32_t kAfterAllScissors = 0xFFFFFF;  // as scissor key

    // The host's own drawing. Where neither depth nor layer tells draws apart the later one lies over the
    // earlier one, so that passes sorted by state keep the sequence, too. It has 48 bits. Where no depth
    // counts, draws of one sequence go by their step. Lines, points and texts lie over what the retained
    // scene has in their plane, but surfaces don't: a ground would hide the sheets on it.
    static ONK::vUInt128 Generate(uint32_t scissorKey, uint32_t decalKey, uint8_t sortOrder,
                                  const vMaterial* material, uint32_t matrix, float depth, uint64_t sequence,
                                  uint8_t layer, uint8_t step, bool, bool highlight, uint16_t drawLayer,
                                  uint32_t branchId);

    // Draws of the retained scene: draw layer 1 and the priority as layer. Without a depth they follow the
    // upper half of the order key, the place of their part in the host's scene, and the lower half. Passes
    // sorted by state do so, too, because the last one of several faces in one plane is seen.
    static void GenerateDirect(ONK::vUInt128& key, uint32_t geometryIndex, uint8_t sortOrder,
                               const vMaterial* material, uint32_t matrix, float depth, uint32_t orderKey,
                               uint8_t priority, uint32_t meshKey, uint8_t geometryIndexHigh,
                               uint32_t place = 0);
    // The same ranks, called while the host's draw order is in force.
    static void GenerateUnifiedVolDirect(ONK::vUInt128& key, uint32_t, uint32_t geometryIndex,
                                         uint8_t sortOrder, const vMaterial* material, uint32_t matrix,
                                         float depth, uint32_t, uint8_t priority, uint32_t meshKey, bool,
                                         bool, uint8_t geometryIndexHigh, uint32_t orderKey, bool,
                                         uint32_t place = 0);
};
