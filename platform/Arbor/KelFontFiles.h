#pragma once
#include <string>

// Finds the files of installed fonts.
class KelFontFiles {
public:
    // The file that fits best: the family counts first, then weight and slant. Without the family, DejaVu
    // Sans or any other font stands in. Empty when no font is installed.
    static std::string Find(const std::string& family, bool bold, bool italic);
};
