#pragma once
#include <OndixMath/vTMatrix44.h>

#include <cstdint>

class vEffect;
class vMaterial;

// The engine's one store of renderer materials, which are costly to make. Materials that are given back are
// handed out again, the longest free one first. Also shares texture matrices, so that keys can hold and
// compare one by its address.
//
// All functions do nothing, and answer null, while the pool doesn't exist. One thread at a time.
class vNEMaterialPool {
public:
    using Matrix = ONK::vTMatrix44<double>;

    // 0 when the pool exists afterwards, else 1.
    static int32_t Create();
    static void Destroy();
    // Lets go of every material and matrix; the pool fills again on demand. What was handed out before may
    // not be used any more, nor be given back as a matrix. 1 when there is no pool, else 0.
    static int32_t Purge();

    // Without a reference for the caller, who gives the material back instead of keeping it. Null when none
    // could be made.
    static vMaterial* AcquireMaterial(vEffect* effect);
    // Resets the material. Once per acquisition; materials that aren't the pool's (any more) are left alone.
    static void ReleaseMaterial(vMaterial* material);

    // The shared copy of the value. Whoever keeps it adds a reference, and with the last reference it goes.
    static const Matrix* AcquireMatrix(const Matrix& matrix);
    // Both also take any other matrix of the same value.
    static void AddRefMatrix(const Matrix* matrix);
    static void ReleaseMatrix(const Matrix* matrix);
};
