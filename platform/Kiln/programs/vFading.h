#pragma once
#include <Kiln/programs/vProgramInputs.h>

#include <cstdint>
#include <string>

// How one colour passes into another: evenly, or with a soft start and end.
struct vFading {
    enum Kind : uint32_t { eLinear, eCubic, eBicubic };

    // As an effect's options say, whose names begin with the prefix.
    static vFading Find(const vProgramInputs& inputs, const std::string& prefix) {
        return {inputs.HasOption((prefix + "_BICUBIC").c_str()) ? eBicubic
                : inputs.HasOption((prefix + "_CUBIC").c_str()) ? eCubic
                                                                : eLinear};
    }

    // From 0 to 1, as the share does.
    float Get(float share) const {
        const float cubic = share * share * (3 - 2 * share);
        return m_Kind == eLinear ? share : m_Kind == eCubic ? cubic : cubic * cubic * (3 - 2 * cubic);
    }

    Kind m_Kind;
};
