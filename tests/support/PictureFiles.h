/*
 * Builds small DDS and TIFF files in memory and writes bytes into a folder of the temporary
 * directory that is named by the process id. The makers only return bytes; Write stores them and
 * gives the path to load. Paths are good while the object lives, since its destructor removes the
 * folder, which objects of one process share.
 */
#pragma once
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

// Makes picture files for tests, and removes them.
class PictureFiles {
public:
    using Bytes = std::vector<uint8_t>;

    ~PictureFiles() {
        // With an error code the removal doesn't throw out of the destructor.
        std::error_code error;
        std::filesystem::remove_all(m_Folder, error);
    }

    std::string Write(const std::string& name, const Bytes& bytes) const {
        const std::filesystem::path path = m_Folder / name;
        // The name may contain folders, which the stream wouldn't create.
        std::filesystem::create_directories(path.parent_path());
        // The stream is a temporary: it is closed at the end of the statement, before the path is
        // returned.
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
        return path.string();
    }

    // A DDS file with the old header, of RGB pixels or, without any mask, of BC1 blocks.
    static Bytes MakeDDS(uint32_t width, uint32_t height, uint32_t mips, const Bytes& pixels,
                         bool isCompressed = false) {
        // 32 words are 128 bytes: four of the magic and the header of 124, the size that the
        // second word states.
        uint32_t words[32] = {0x20534444, 124, 0x20000, height, width, 0, 0, mips};
        words[19] = 32;
        words[20] = isCompressed ? 0x4 : 0x40;
        words[21] = isCompressed ? 0x31545844 : 0;
        words[22] = 24;
        words[23] = 0xFF;
        words[24] = 0xFF00;
        words[25] = 0xFF0000;
        return Join(words, sizeof(words), pixels);
    }

    // An uncompressed RGB file.
    static Bytes MakeTIFF(uint16_t width, uint16_t height, const Bytes& pixels) {
        struct Entry {
            uint16_t m_Tag, m_Type;
            uint32_t m_Count, m_Value;
        };
        // Sorted by tag, as TIFF demands. The pixels follow the file header of 8 bytes, the entry
        // count of 2, nine entries of 12 and the closing 4, thus at 122.
        const Entry entries[] = {{256, 3, 1, width}, {257, 3, 1, height}, {258, 3, 1, 8},
                                 {259, 3, 1, 1},     {262, 3, 1, 2},      {273, 4, 1, 8 + 2 + 9 * 12 + 4},
                                 {277, 3, 1, 3},     {278, 3, 1, height}, {279, 4, 1, width * height * 3u}};
        Bytes header = {'I', 'I', 42, 0, 8, 0, 0, 0, 9, 0};
        // The four zeros say that no further directory follows.
        header = Join(header.data(), header.size(), Join(entries, sizeof(entries), {0, 0, 0, 0}));
        return Join(header.data(), header.size(), pixels);
    }

private:
    static Bytes Join(const void* start, size_t size, const Bytes& rest) {
        Bytes bytes(size);
        std::memcpy(bytes.data(), start, size);
        bytes.insert(bytes.end(), rest.begin(), rest.end());
        return bytes;
    }

    const std::filesystem::path m_Folder =
        std::filesystem::temp_directory_path() / ("ondix-pictures-" + std::to_string(getpid()));
};
