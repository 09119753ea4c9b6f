#pragma once
#include <cstdint>

class KelVizDisplayContext;

// The user's display settings, the same for all supports. The functions below answer from them.
struct KelVisuSettings {
    int m_AllZBufferElementMode = 0;
    int m_AntiAliasingMode = 0;         // smooths nothing: see RurQualityData::m_SupersamplingMode
    float m_AntiAliasingOffset = 0.0f;  // widens lines where KelSupportSettings::m_AntiAliasingMode is on
    int m_BackFaceCullingMode = 0;      // 0, 1, 2
    uint32_t m_BorderEdgesMode = 0;
    uint32_t m_BorderEdgesRGB[3] = {};  // 0 to 255
    uint32_t m_BorderEdgesThickness = 0;
    int m_HighlightActivation = 1;
    int m_PreSelectionMode = 1;
    uint32_t m_TwoSideLightingMode = 1;
    int m_OpaqueFaces = 0;
    int m_MeshCompressionNormal = 0;
    int m_VIDBufferedDraw = 0;
};
extern KelVisuSettings g_KelVisuSettings;

inline int KelGetAllZBufferElementMode() {
    return g_KelVisuSettings.m_AllZBufferElementMode;
}
inline int KelGetAntiAliasingMode() {
    return g_KelVisuSettings.m_AntiAliasingMode;
}
inline float KelGetAntiAliasingOffset() {
    return g_KelVisuSettings.m_AntiAliasingOffset;
}
inline int KelGetBackFaceCullingMode() {
    return g_KelVisuSettings.m_BackFaceCullingMode;
}
inline uint32_t KelGetBorderEdgesMode() {
    return g_KelVisuSettings.m_BorderEdgesMode;
}
inline void KelGetBorderEdgesRGB(uint32_t& red, uint32_t& green, uint32_t& blue) {
    red = g_KelVisuSettings.m_BorderEdgesRGB[0];
    green = g_KelVisuSettings.m_BorderEdgesRGB[1];
    blue = g_KelVisuSettings.m_BorderEdgesRGB[2];
}
inline uint32_t KelGetBorderEdgesThickness() {
    return g_KelVisuSettings.m_BorderEdgesThickness;
}
inline int KelGetHighlightActivation() {
    return g_KelVisuSettings.m_HighlightActivation;
}
inline int KelGetPreSelectionMode() {
    return g_KelVisuSettings.m_PreSelectionMode;
}
inline uint32_t KelGetTwoSideLightingMode() {
    return g_KelVisuSettings.m_TwoSideLightingMode;
}
inline int KelGetOpaqueFaces() {
    return g_KelVisuSettings.m_OpaqueFaces;
}
inline int KelGetMeshCompressionNormalEnable() {
    return g_KelVisuSettings.m_MeshCompressionNormal;
}
inline int GetVIDBufferedDrawFlag() {
    return g_KelVisuSettings.m_VIDBufferedDraw;
}

// Pixels of a thickness index: the index itself, at least 1.
inline float KelGetPixelThickness(int index, int = 0) {
    return index > 1 ? static_cast<float>(index) : 1.0f;
}
// Stipple of a line type: 1 is solid, 2 dashed. `enabled` is 1 for the types that are not solid.
void KelGetLinetype(int type, uint16_t& pattern, uint16_t& factor, uint16_t& enabled,
                    KelVizDisplayContext* context = nullptr);
