#pragma once
#include <Kiln/programs/vLighting.h>

#include <array>
#include <cstdint>

// What the shadows on a ground leave of its light. They are those that parts have, or of the sun alone. The
// ground has its colour without lamps, so that each shadow takes away what its lamp would give a part beside
// it.
class vGroundShadow {
public:
    template <class Value>
    using Each = vDrawProgram::Texels::Each<Value>;
    using Shares = std::array<Each<float>, 3>;  // of red, green and blue, from 0 to 1

    explicit vGroundShadow(const vProgramInputs& inputs);

    bool IsEmpty() const { return !m_Lighting.HasShadows(); }
    // At places in the camera's space, which are three arrays in a row. normal: of the ground, there, too
    void FindShares(const Each<float>* positions, uint32_t count, const vProgramMath::Float3& normal,
                    Shares& shares) const;

private:
    vLighting m_Lighting;
    vLighting m_OpenLighting;  // the same without shadows
};
