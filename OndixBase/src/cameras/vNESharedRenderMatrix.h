#pragma once
#include <Kiln/vRenderMatrix.h>

#include <cstdint>
#include <utility>

// One reference on a render matrix of its own. Copies share the matrix.
class vNESharedRenderMatrix {
public:
    vNESharedRenderMatrix() : m_Handle(vRenderMatrix::Create()) {}
    vNESharedRenderMatrix(const vNESharedRenderMatrix& other) : m_Handle(other.m_Handle) {
        vRenderMatrix::AddRef(m_Handle);
    }
    vNESharedRenderMatrix& operator=(vNESharedRenderMatrix other) {
        std::swap(m_Handle, other.m_Handle);
        return *this;
    }
    ~vNESharedRenderMatrix() { vRenderMatrix::Delete(m_Handle); }

    uint32_t GetHandle() const { return m_Handle; }

private:
    uint32_t m_Handle;
};
