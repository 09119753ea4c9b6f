#pragma once

// Which point of a text's box lies on its anchor: column + 3 * row of a grid of three by three. The middle
// row is the base line.
enum KelAnchorPoint : int { eKelAnchorFirst = 0, eKelAnchorCenter = 4, eKelAnchorLast = 8 };

// Marker symbols are known by their number. 0 is empty; the default one, a plus, is that of points for which
// nothing is said.
//
//   1 diagonal cross   2 plus            3 circle            4 double circle   5 small disc
//   6 filled square    7 star            8 small square      9 dot            10 arrow to the upper left
//  11 arrow to the lower right          12 disc             13 full square    14 diamond
//  15 filled diamond  16 large disc     17 cross hairs      18 flag
//  19 square          20 filled square  21 diamond          22 filled diamond
//
// Only ImmediateDraw2DMarker has 33 to 36, in two colours: a red 17, 19, 21 or 3 with an 18, 20, 22 or 16 in
// it. The others are empty. Immediate markers have 9 pixels, 33 to 35 have 15. All are pictures of that size,
// which prints enlarge: small spheres of triangles are rounder there.
enum KelSymbolType : int { eKelSymbolFirst = 0, eKelSymbolDefault = 2, eKelSymbolLast = 36 };

enum TessFlag : int { eTessNone = 0, eTessInfiniteLine = 2 };
