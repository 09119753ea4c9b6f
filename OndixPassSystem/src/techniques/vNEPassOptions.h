#pragma once
#include <initializer_list>
#include <utility>

#include "model/vNEPass.h"

// For numbers of the host's settings, which are wider than options can be.
inline void SetPassOption(vNEFilteredPass& pass, const char* name, uint32_t value) {
    pass.SetShaderOption(name, static_cast<uint16_t>(value));
}

// Sets those that are on.
inline void SetPassOptions(vNEFilteredPass& pass,
                           std::initializer_list<std::pair<const char*, bool>> options) {
    for (const auto& [name, isOn] : options) {
        if (isOn) {
            pass.SetShaderOption(name, 1);
        }
    }
}
