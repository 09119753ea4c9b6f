#pragma once

// Base of the objects that exist once, between a creation and a destruction that the engine's life cycle
// decides. Callers look the object up each time and must expect to find none. The definitions lie in
// vSingletonDefinition.h, for the source file of the class alone, so that every library of the process sees
// the same object.
template <class T>
class vSingleton {
public:
    // null before the creation and after the destruction
    static T* GetInstance();
    // True when the object exists afterwards. An object that exists stays, with everything that was set in
    // it.
    static bool CreateInstance();
    static void DestroyInstance();

    vSingleton(const vSingleton&) = delete;
    vSingleton& operator=(const vSingleton&) = delete;

protected:
    vSingleton() = default;
    ~vSingleton() = default;
};
