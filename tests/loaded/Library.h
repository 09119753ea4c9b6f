#pragma once
#include <dlfcn.h>
#include <gtest/gtest.h>

// The finished library, loaded at run time as an application does: only the exported names are known.
class Library {
public:
    Library() : m_Handle(dlopen(ONDIX_LIBRARY, RTLD_NOW | RTLD_LOCAL)) {
        if (m_Handle == nullptr) {
            ADD_FAILURE() << dlerror();
        }
    }

    bool Has(const char* name) const { return dlsym(m_Handle, name) != nullptr; }

    // Calls the function of that name; the first template argument is its whole type.
    template <class Function, class... Arguments>
    auto Call(const char* name, Arguments... arguments) const {
        return reinterpret_cast<Function*>(dlsym(m_Handle, name))(arguments...);
    }

private:
    // Never closed: the library's exit handlers run with the process.
    void* m_Handle;
};
