#pragma once
#include <Anvil/vSingleton.h>
#include <Kiln/vResource.h>

#include <cstdint>
#include <memory>
#include <string>

// Finds, loads and shares named resources. One per process, made and ended by its life-cycle module; every
// operation may be called from any thread while it exists.
class vResourceManager : public vSingleton<vResourceManager> {
public:
    // Registrations last as long as the manager. Extensions and folders are tried in order of registration;
    // texts keep the separators they were given with.
    void RegisterLoader(const char* type, vResourceLoader* loader);  // null: a type that is only looked up
    void RegisterExtension(const char* type, const char* extension);
    void RegisterPath(const char* type, const char* path);
    bool IsTypeRegistered(const char* type) const;

    // The native path of a name's file, in each folder as given, then with each extension. Negative when
    // there is none; `path` then stays as it was. The name carries the W so that the Windows macro of the
    // plain name leads here too.
    int32_t FindResourceW(const char* type, const char* name, std::string& path) const;

    // The object known by that name, else the one loaded from its file. Null when there is no file or it
    // can't be read. Adds no reference: the manager holds it until the next purge, the caller takes a smart
    // pointer to keep it longer.
    vResource* Get(const char* type, const char* name, bool load = true);
    // For what can be done without: the log has no line when it isn't there.
    vResource* GetIfThere(const char* type, const char* name);
    // The same as Get without loading.
    vResource* Access(const char* type, const char* name);
    bool IsLoaded(const char* type, const char* name) const;

    // Makes an object known by a name; a name that is taken stays with its object. Held until UndeclareAll,
    // except under names made of "TextureResource_" or "LUT_" and an address: those are known only while the
    // object lives.
    void Declare(const char* type, const char* name, vResource* resource);
    // Holds one under such a name, too.
    void Hold(const char* type, const char* name);
    void UndeclareAll();

    // Lets go of what was loaded. What others still hold is found again under its name. Effects always stay.
    void PurgeCache();

private:
    friend class vSingleton<vResourceManager>;
    vResourceManager();
    ~vResourceManager();

    struct Tables;
    std::unique_ptr<Tables> m_Tables;
};
