#pragma once
#include <Arbor/RurTexture.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

// What the texture factories loaded from files, by the path as it was given, so that a file is decoded and
// uploaded once while a texture made from it lives. One for the process; keeps nothing alive. Any thread.
class vNETextureFileCache {
public:
    struct Entry {
        ONK::vWeakPtr<vTextureResource> m_Resource;
        std::weak_ptr<RurTextureCPUData> m_CPUData;
        IRurTextureHeader m_Header;
    };

    static vNETextureFileCache& GetInstance();

    // An entry without a living texture when there is none.
    Entry Find(const std::string& path) const;
    void Store(const std::string& path, Entry entry);
    bool Remove(const std::string& path);
    // Drops the entries whose texture is gone.
    void Purge();
    uint32_t GetSize() const;

private:
    mutable std::mutex m_Mutex;
    std::unordered_map<std::string, Entry> m_Entries;
};
