/*
 * Detaches the camera of a dying record, unless it points at another record's build data.
 */
#include "cameras/vNECameraEntry.h"

vNECameraEntry::~vNECameraEntry() {
    if (m_Camera && m_Camera->m_BuildData == &m_BuildData) {
        m_Camera->m_BuildData = nullptr;
    }
}
