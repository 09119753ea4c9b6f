#include "culling/vDirectImplCullingServicesHandler.h"

HRESULT vDirectImplCullingServicesHandler::GetResults(CullingResult*& results) {
    results = m_Results.data();
    return S_OK;
}

HRESULT vDirectImplCullingServicesHandler::SetState(uint8_t state) {
    m_State = state;
    return S_OK;
}

void vDirectImplCullingServicesHandler::Fill(const vDirectCS& /*system*/, const vPushContext& /*context*/,
                                             const uint8_t* /*occlusion*/) {}
