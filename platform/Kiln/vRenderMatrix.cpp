/*
 * Keeps shared matrices in a handle table, each with an atomic reference count. Creation gives the
 * first reference, AddRef adds more, and the Delete that brings the count to 0 removes the handle.
 * Frame-only handles are also noted in a list behind a mutex, and EndFrame gives back one
 * reference for each of them.
 */
#include <Anvil/vHandleTable.h>
#include <Kiln/vRenderMatrix.h>
#include <OndixMath/vTMatrix44.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

namespace {

using Matrix = ONK::vTMatrix44<double>;

struct CountedMatrix {
    Matrix m_Value;
    std::atomic<uint32_t> m_References{1};
};

struct FrameOnlyMatrices {
    std::mutex m_Mutex;
    std::vector<uint32_t> m_Handles;
};

// Never destroyed: nodes give their matrices back during exit too.
FrameOnlyMatrices& GetFrameOnlyMatrices() {
    static FrameOnlyMatrices& s_Matrices = *new FrameOnlyMatrices;
    return s_Matrices;
}

vHandleTable<CountedMatrix>& GetMatrices() {
    return GetHandleTable<CountedMatrix>();
}

uint32_t CreateMatrix(const Matrix& value, bool frameOnly) {
    auto matrix = std::make_shared<CountedMatrix>();
    matrix->m_Value = value;
    const uint32_t handle = GetMatrices().Add(std::move(matrix));
    // The first reference belongs to the list. An AddRef before the frame ends keeps the matrix:
    // the count goes from 1 to 2, and EndFrame takes it back to 1.
    if (frameOnly) {
        FrameOnlyMatrices& matrices = GetFrameOnlyMatrices();
        const std::lock_guard lock(matrices.m_Mutex);
        matrices.m_Handles.push_back(handle);
    }
    return handle;
}

}  // namespace

uint32_t vRenderMatrix::Create(uint32_t frameOnly) {
    return CreateMatrix(Matrix::kIdentity, frameOnly != 0);
}

uint32_t vRenderMatrix::CreateVolatile(const double matrix[16]) {
    return CreateMatrix(Matrix(matrix), true);
}

void vRenderMatrix::AddRef(uint32_t handle) {
    if (const auto matrix = GetMatrices().Find(handle)) {
        ++matrix->m_References;
    }
}

bool vRenderMatrix::Delete(uint32_t handle) {
    const auto matrix = GetMatrices().Find(handle);
    if (!matrix) {
        return false;
    }
    if (--matrix->m_References > 0) {
        return false;
    }
    GetMatrices().Remove(handle);
    return true;
}

void vRenderMatrix::Set(uint32_t handle, const double value[16]) {
    if (const auto matrix = GetMatrices().Find(handle)) {
        matrix->m_Value = Matrix(value);
    }
}

const double* vRenderMatrix::Get(uint32_t handle) {
    const auto matrix = handle != 0 ? GetMatrices().Find(handle) : nullptr;
    return matrix ? matrix->m_Value.Data() : Matrix::kIdentity.Data();
}

void vRenderMatrix::GetInverseTranspose(uint32_t handle, double out[16]) {
    Matrix inverse;
    // Keeps normals perpendicular under uneven scale. With x doubled, normal (1,1,0) becomes
    // (0.5,1,0) and its tangent (1,-1,0) becomes (2,-1,0): their product is still 1 - 1 = 0.
    Matrix::Invert(inverse, Matrix(Get(handle)));
    Matrix::Transpose(inverse, inverse);
    std::copy_n(inverse.Data(), 16, out);
}

void vRenderMatrix::EndFrame() {
    std::vector<uint32_t> ended;
    {
        FrameOnlyMatrices& matrices = GetFrameOnlyMatrices();
        const std::lock_guard lock(matrices.m_Mutex);
        // Handles that are noted after this swap go to the emptied list and wait for the next
        // EndFrame.
        ended.swap(matrices.m_Handles);
    }
    for (const uint32_t handle : ended) {
        Delete(handle);
    }
}
