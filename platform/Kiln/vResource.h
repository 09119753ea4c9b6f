#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <string>

// Base of what the resource manager finds by type and name: textures, effects, materials, constant buffers.
// Counted; a fresh one has count 0 and belongs to the first smart pointer that takes it.
class vResource : public ONK::vSmartPtrObject {
public:
    // A null text counts as an empty one.
    void SetResourceType(const char* type) { m_Type = type ? type : ""; }
    void SetResourceName(const char* name) { m_Name = name ? name : ""; }
    void SetResourcePath(const char* path) { m_Path = path ? path : ""; }

    const std::string& GetResourceType() const { return m_Type; }
    const std::string& GetResourceName() const { return m_Name; }
    const std::string& GetResourcePath() const { return m_Path; }

    // The name under which the resource manager last knew it, empty when it never did.
    const std::string& GetDeclaredName() const { return m_DeclaredName; }

private:
    friend class vResourceManager;

    std::string m_Type;
    std::string m_Name;
    std::string m_Path;
    std::string m_DeclaredName;
};

// Reads the files of one resource type for the resource manager. Loaders keep no state: several threads use
// one.
class vResourceLoader : public ONK::vRefPtrObject {
public:
    // A new resource, or null when the file can't be read as one.
    virtual vResource* Load(const char* path) const = 0;
    // Called before the manager lets go of a resource that this loader made; the result is a code, negative
    // for failure.
    virtual int32_t Unload(vResource* resource) const = 0;
};
