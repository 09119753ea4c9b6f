#pragma once
#include <Bedrock/KelSystem.h>

#include <cstdlib>
#include <cstring>

// The forms in which the engine reads its environment variables. When a setting is read (at load, at first
// use) is the caller's matter: most keep the answer in a static.
namespace vNESettings {

inline bool IsPresent(const char* name) {
    return KelGetEnv(name) != nullptr;
}

// atoi of the text: a text that is no number counts as 0.
inline int GetInt(const char* name, int unset) {
    const char* text = KelGetEnv(name);
    return text != nullptr ? std::atoi(text) : unset;
}

inline bool StartsWith(const char* name, char first) {
    const char* text = KelGetEnv(name);
    return text != nullptr && text[0] == first;
}

inline bool Equals(const char* name, const char* expected) {
    const char* text = KelGetEnv(name);
    return text != nullptr && std::strcmp(text, expected) == 0;
}

}  // namespace vNESettings
