#pragma once
#include <Kiln/vResourceManager.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

// A resource manager and a folder of the test's own, both gone after it.
class ResourceFolder : public testing::Test {
protected:
    ResourceFolder() : m_Root(std::filesystem::temp_directory_path() / ("kiln" + std::to_string(getpid()))) {
        std::filesystem::create_directories(m_Root);
        vResourceManager::CreateInstance();
    }
    ~ResourceFolder() override {
        vResourceManager::DestroyInstance();
        std::filesystem::remove_all(m_Root);
    }

    static vResourceManager& Manager() { return *vResourceManager::GetInstance(); }

    std::string Write(const std::string& name, const std::string& text) const {
        const std::filesystem::path path = m_Root / name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << text;
        return path.string();
    }

    // Registers a folder below the root, in the form in which hosts give it.
    void AddFolder(const char* type, const std::string& name) const {
        Manager().RegisterPath(type, (m_Root.string() + "\\" + name + "\\").c_str());
    }

    const std::filesystem::path m_Root;
};
