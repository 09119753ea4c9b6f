#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/RurTextureReference.h>
#include <Windows/HResult.h>

#include <cstdint>

// A material's own light probe, and the shape that corrects where its reflections seem to be. Set by the
// host.
class KelMaterialIBLParameters {
public:
    // Property 0 only.
    HRESULT GetCorrectionShapeProperty(uint32_t property, float& value) const {
        if (property != 0) {
            return E_INVALIDARG;
        }
        value = m_CorrectionShapeValue;
        return S_OK;
    }

    RurTextureReference m_FirstTexture;
    float m_FirstFactor = 1.0f;
    RurTextureReference m_SecondTexture;
    float m_SecondFactor = 1.0f;
    Kel4x4Matrix m_Placement;
    uint32_t m_CorrectionShapeType = 0;  // 0: none, up to 4
    float m_CorrectionShapeSizes[3] = {};
    float m_CorrectionShapeValue = 0.0f;
    Kel4x4Matrix m_Correction;
};
