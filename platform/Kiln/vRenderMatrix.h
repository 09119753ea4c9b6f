#pragma once
#include <cstdint>

// Matrices that nodes and packets share by a counted handle: 16 values, element = column * 4 + row. 0 is the
// identity, 0xFFFFFFFF none; neither is ever given out. From any thread.
class vRenderMatrix {
public:
    // The identity, with one reference. frameOnly: not 0 = that reference ends with the frame.
    static uint32_t Create(uint32_t frameOnly = 0);
    // For one frame, with a value.
    static uint32_t CreateVolatile(const double matrix[16]);

    static void AddRef(uint32_t handle);
    // Gives back one reference; true when the handle is gone.
    static bool Delete(uint32_t handle);

    static void Set(uint32_t handle, const double matrix[16]);
    // The identity for 0 and unknown handles. Valid as long as the handle.
    static const double* Get(uint32_t handle);
    // For normals and planes. The identity for a matrix that has no inverse.
    static void GetInverseTranspose(uint32_t handle, double out[16]);

    // Ends the references of the executed frame.
    static void EndFrame();
};
