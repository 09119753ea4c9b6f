#pragma once
#include <string>

// Finds the files of installed fonts.
class KelFontFiles {
public:
    // The file that fits best: the family counts first, then slant, width and weight (400 regular, 700 bold).
    // Without the family, DejaVu Sans or any other font stands in. Empty when no font is installed.
    static std::string Find(const std::string& family, int weight, bool italic);
};
