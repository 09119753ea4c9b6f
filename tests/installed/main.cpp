// Run after the examples: their pictures show the part, and the README shows their lines.
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>

namespace {

std::string Read(const char* path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

bool Expect(bool condition, const std::string& what) {
    if (!condition) {
        std::cerr << what << '\n';
    }
    return condition;
}

// The part in one column of the middle row, and the background in the other one.
bool ShowsPart(const char* path, size_t part, size_t background) {
    const std::string picture = Read(path);
    const std::string header = "P6 640 480 255\n";
    if (!Expect(picture.size() == header.size() + 640 * 480 * 3 && picture.starts_with(header),
                std::string("The example wrote no ") + path)) {
        return false;
    }
    const auto* const row =
        reinterpret_cast<const unsigned char*>(picture.data() + header.size()) + 240 * 640 * 3;
    const unsigned char* const orange = row + part * 3;
    const unsigned char* const grey = row + background * 3;
    return Expect(orange[0] > orange[1] && orange[1] > orange[2],
                  std::string("The part isn't seen in ") + path) &
           Expect(grey[0] > 0 && grey[0] == grey[1] && grey[1] == grey[2],
                  std::string("The part fills ") + path);
}

}  // namespace

int main() {
    bool isGood = ShowsPart("first_part.ppm", 320, 0);
    isGood &= ShowsPart("first_window.ppm", 470, 170);  // it has moved from left to right

    const std::string readme = Read(ONDIX_README);
    isGood &= Expect(readme.find(Read(ONDIX_SAMPLES "/first_part.cpp")) != std::string::npos,
                     "The README's example isn't samples/first_part.cpp.");
    const std::string window = Read(ONDIX_SAMPLES "/first_window.cpp");
    const size_t start = window.find("    const auto window");
    isGood &= Expect(start != std::string::npos &&
                         readme.find(window.substr(start, window.find("\n\n    KelPixelImage") - start)) !=
                             std::string::npos,
                     "The README's window isn't that of samples/first_window.cpp.");
    return isGood ? 0 : 1;
}
