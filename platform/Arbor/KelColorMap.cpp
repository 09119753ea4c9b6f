/*
 * Holds a table of 256 colours, looks them up by index and picks black or white text for a
 * background. The float lookup goes through the integer one, so both turn an unknown index or an
 * oversized component into 0. A write within the table also takes a new version.
 */
#include <Arbor/KelColorMap.h>
#include <Arbor/KelVersion.h>

#include <cstddef>

KelColorMap::KelColorMap() {
    // Six levels a channel, so that neighbours in the table differ clearly.
    for (uint32_t i = 0; i < m_Colors.size(); ++i) {
        // Red changes fastest: index 47 gives 5, 1 and 1, thus {255, 51, 51}. From 216 on the
        // pattern starts again.
        m_Colors[i] = {i % 6 * 51, i / 6 % 6 * 51, i / 36 % 6 * 51};
    }
    m_Colors[eFirstState] = {255, 255, 0};
    m_Colors[eSecondState] = {255, 128, 0};
    m_Colors[eForeground] = {255, 255, 255};
    m_Colors[eBlanking] = {0, 0, 0};
}

void KelColorMap::GetColor(int index, uint32_t* red, uint32_t* green, uint32_t* blue) const {
    uint32_t* const outputs[] = {red, green, blue};
    const bool known = index >= 0 && static_cast<size_t>(index) < m_Colors.size();
    for (int i = 0; i < 3; ++i) {
        const uint32_t value = known ? m_Colors[static_cast<size_t>(index)][i] : 0;
        *outputs[i] = value < 256 ? value : 0;
    }
}

void KelColorMap::GetColor(int index, float* red, float* green, float* blue) const {
    uint32_t color[3];
    GetColor(index, &color[0], &color[1], &color[2]);
    *red = static_cast<float>(color[0]) / 255.0f;
    *green = static_cast<float>(color[1]) / 255.0f;
    *blue = static_cast<float>(color[2]) / 255.0f;
}

void KelColorMap::SetColor(int index, uint32_t red, uint32_t green, uint32_t blue) {
    if (index >= 0 && static_cast<size_t>(index) < m_Colors.size()) {
        m_Colors[static_cast<size_t>(index)] = {red, green, blue};
        // An index outside the table changes no colour and so keeps the version.
        m_Version = KelMakeVersion();
    }
}

void KelColorMap::GetForegroundColor(float& red, float& green, float& blue) const {
    const float luminance = 0.299f * red + 0.587f * green + 0.114f * blue;
    red = green = blue = luminance < 0.5f ? 1.0f : 0.0f;
}
