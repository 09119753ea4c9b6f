#pragma once

// Which point of a text's box lies on its anchor: column + 3 * row of a grid of three by three.
enum KelAnchorPoint : int { eKelAnchorFirst = 0, eKelAnchorCenter = 4, eKelAnchorLast = 8 };

// Marker symbols are known by their number; the first is empty. The default one, a plus, is that of points
// for which nothing is said.
enum KelSymbolType : int { eKelSymbolFirst = 0, eKelSymbolDefault = 2, eKelSymbolLast = 36 };

enum TessFlag : int { eTessNone = 0, eTessInfiniteLine = 2 };
