// Run after the examples: looks at their pictures, and whether the README shows their lines.
#include <array>
#include <cstdlib>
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

// What is to be seen at a pixel, counted from the upper left corner.
struct Sight {
    const char* m_Example;
    int m_Column;
    int m_Row;
    std::array<int, 3> m_Color;
};
constexpr std::array<int, 3> kOrange = {255, 128, 0};
constexpr std::array<int, 3> kBackground = {229, 229, 229};
constexpr Sight kSights[] = {
    {"first_part", 320, 240, kOrange},
    {"first_part", 0, 240, kBackground},
    {"first_window", 470, 240, kOrange},  // it has moved from left to right
    {"first_window", 170, 240, kBackground},
    {"first_sheet", 120, 240, {0, 0, 0}},
    {"first_sheet", 150, 240, kBackground},
    // The points reach beyond the corners of the triangle.
    {"coloured_part", 166, 394, {255, 0, 0}},
    {"coloured_part", 474, 394, {0, 255, 0}},
    {"coloured_part", 320, 85, {0, 0, 255}},
    {"coloured_part", 320, 350, {111, 111, 33}},
    {"coloured_part", 166, 240, kBackground},
    {"solid", 300, 320, {224, 80, 64}},  // the faces
    {"solid", 400, 210, {240, 192, 64}},
    {"solid", 300, 130, {80, 176, 96}},
    {"solid", 210, 200, {80, 128, 224}},
    {"solid", 300, 388, {0, 0, 0}},  // the edges
    {"solid", 221, 290, {255, 255, 255}},
    {"solid", 472, 230, {255, 0, 255}},  // the mark
    {"solid", 500, 230, kBackground},
    {"materials", 145, 225, {255, 221, 0}},  // the decal
    {"materials", 145, 220, {34, 34, 34}},
    {"materials", 430, 230, {255, 211, 11}},  // the paint
    {"materials", 420, 215, {37, 37, 37}},
};

bool IsSeen(const Sight& sight) {
    const std::string name = std::string(sight.m_Example) + ".ppm";
    const std::string picture = Read(name.c_str());
    const std::string header = "P6 640 480 255\n";
    if (!Expect(picture.size() == header.size() + 640 * 480 * 3 && picture.starts_with(header),
                "The example wrote no " + name)) {
        return false;
    }
    const auto* const pixel = reinterpret_cast<const unsigned char*>(picture.data() + header.size()) +
                              (sight.m_Row * 640 + sight.m_Column) * 3;
    bool isSeen = true;
    for (int i = 0; i < 3; ++i) {
        isSeen &= std::abs(pixel[i] - sight.m_Color[i]) < 30;
    }
    return Expect(isSeen, name + " has another colour at " + std::to_string(sight.m_Column) + ", " +
                              std::to_string(sight.m_Row));
}

// Whether the README has what an example has between the two lines that begin so.
bool IsInReadme(const char* example, const std::string& first, const std::string& behind) {
    const std::string code = Read((std::string(ONDIX_SAMPLES "/") + example + ".cpp").c_str());
    const size_t start = code.find(first);
    const size_t end = behind.empty() ? code.size() : code.find(behind, start);
    return Expect(start != std::string::npos && end != std::string::npos &&
                      Read(ONDIX_README).find(code.substr(start, end - start)) != std::string::npos,
                  std::string("The README's lines aren't those of samples/") + example + ".cpp.");
}

}  // namespace

int main() {
    bool isGood = true;
    for (const Sight& sight : kSights) {
        isGood &= IsSeen(sight);
    }
    isGood &= IsInReadme("first_part", "", "");
    isGood &= IsInReadme("first_window", "    const auto window", "\n\n    KelPixelImage");
    return isGood ? 0 : 1;
}
