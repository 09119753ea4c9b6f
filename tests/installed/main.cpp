// Run after the example: its picture shows the part, and the README shows its lines.
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>

namespace {

std::string Read(const char* path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

int main() {
    constexpr size_t kMiddle = (240 * 640 + 320) * 3;
    const std::string picture = Read("first_part.ppm");
    const std::string header = "P6 640 480 255\n";
    bool isGood = true;
    const auto expect = [&isGood](bool condition, const char* what) {
        if (!condition) {
            std::cerr << what << '\n';
            isGood = false;
        }
    };
    if (picture.size() == header.size() + 640 * 480 * 3 && picture.starts_with(header)) {
        const auto* const pixels = reinterpret_cast<const unsigned char*>(picture.data() + header.size());
        const unsigned char* const middle = pixels + kMiddle;
        expect(middle[0] > middle[1] && middle[1] > middle[2], "The part isn't in the picture.");
        expect(pixels[0] == pixels[1] && pixels[1] == pixels[2], "The part fills the picture.");
    } else {
        expect(false, "The example wrote no picture.");
    }
    expect(Read(ONDIX_README).find(Read(ONDIX_EXAMPLE)) != std::string::npos,
           "The README's example isn't samples/first_part.cpp.");
    return isGood ? 0 : 1;
}
