#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

// A temporary installation folder with the resource files that a test needs; removed at its end.
class Installation {
public:
    Installation() {
        std::string name = (std::filesystem::temp_directory_path() / "ondix-XXXXXX").string();
        m_Root = mkdtemp(name.data());
    }
    ~Installation() { std::filesystem::remove_all(m_Root); }
    Installation(const Installation&) = delete;
    Installation& operator=(const Installation&) = delete;

    std::string GetPath() const { return m_Root.string(); }

    // Writes a file below "resources/graphic".
    void Write(std::string_view name, std::string_view content) const {
        const std::filesystem::path path = m_Root / "resources/graphic" / name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << content;
    }

private:
    std::filesystem::path m_Root;
};
