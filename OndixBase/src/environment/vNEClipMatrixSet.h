#pragma once
#include <OndixMath/vTMatrix44.h>

#include <cstdint>
#include <map>

class Kel4x4Matrix;

// Placements of the clipping volumes of one frame, by the small integers that materials carry in
// "u_ClipVolMatrixIndex". Part of a viewpoint's render data, which empties it at every refresh.
class vNEClipMatrixSet {
public:
    using vMatrix = ONK::vTMatrix44<double>;

    // A negative `requested` asks for a new index. The first matrix under an index stays.
    uint32_t Add(const vMatrix& matrix, int32_t requested = -1);
    void AddKelMatrix(uint32_t index, const Kel4x4Matrix& matrix);
    void Clear();

    // The identity for an unknown index.
    const vMatrix& Get(uint32_t index) const;

private:
    uint32_t m_Counter = 0;
    std::map<uint32_t, vMatrix> m_Matrices;
};
