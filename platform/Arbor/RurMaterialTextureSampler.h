#pragma once
#include <Abacus/KelMatrices.h>

#include <cstdint>

// How a texture of a scene material is sampled, in the renderer's numbers.
class RurMaterialTextureSampler {
public:
    const Kel3x3Matrix& GetTransform() const { return m_Transform; }
    void SetTransform(const Kel3x3Matrix& transform) { m_Transform = transform; }

    // Filters, 0 to 2.
    uint32_t _min = 1;
    uint32_t _mag = 1;
    uint32_t _mip = 1;
    // Wrapping, 0 to 4.
    uint32_t _u = 0;
    uint32_t _v = 0;
    uint32_t _w = 0;
    float _border[4] = {};

private:
    Kel3x3Matrix m_Transform;
};
