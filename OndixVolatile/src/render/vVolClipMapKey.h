#pragma once
#include <Kiln/vDisplayList.h>
#include <OndixMath/vTMatrix44.h>

#include <cstdint>

// One placed filter of the host, as the sectioning render enters it into the clip maps and the volatile
// render looks it up there.
struct vVolClipMapKey {
    // placement: the model-view matrix around the filter
    vVolClipMapKey(const vDisplayList& pass, const ONK::vTMatrix44<double>& placement, const void* filter)
        : m_Matrix(placement), m_Filter(reinterpret_cast<uintptr_t>(filter)) {
        if (pass.m_Camera) {
            ONK::vTMatrix44<double>::MultiplyAB(m_Matrix, pass.m_Camera->m_ReferenceMatrix, placement);
        }
    }

    ONK::vTMatrix44<double> m_Matrix;
    uint64_t m_Filter;
};
