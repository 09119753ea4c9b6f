#pragma once

// Which point of a text's box lies on its anchor: column + 3 * row of a grid of three by three.
enum KelAnchorPoint : int { eKelAnchorFirst = 0, eKelAnchorCenter = 4, eKelAnchorLast = 8 };

// Marker symbols are known by their number.
enum KelSymbolType : int { eKelSymbolFirst = 0, eKelSymbolLast = 36 };

enum TessFlag : int { eTessNone = 0, eTessInfiniteLine = 2 };
