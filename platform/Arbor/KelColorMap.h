#pragma once
#include <array>
#include <cstdint>

// The host's table of indexed colours.
class KelColorMap {
public:
    enum Index { eFirstState = 251, eSecondState = 252, eForeground = 253, eBlanking = 254 };

    // A plausible table: a spread of hues, yellow and orange states, white foreground, black blanking.
    KelColorMap();

    // Components 0 to 1; an index outside the table gives black.
    void GetColor(int index, float* red, float* green, float* blue) const;
    // Components 0 to 255; a stored value of 256 or more counts as 0.
    void GetColor(int index, uint32_t* red, uint32_t* green, uint32_t* blue) const;
    void SetColor(int index, uint32_t red, uint32_t green, uint32_t blue);
    // Two tables of the same version have the same colours.
    uint64_t GetVersion() const { return m_Version; }
    // Replaces a background colour by the text colour that stands out from it: black or white.
    void GetForegroundColor(float& red, float& green, float& blue) const;

private:
    std::array<std::array<uint32_t, 3>, 256> m_Colors;
    uint64_t m_Version = 0;  // 0: as it was made
};

// Line thicknesses of one display. Compared by address.
class KelVizDisplayContext {
public:
    float GetThicknessInPixel(int index) const { return index > 1 ? static_cast<float>(index) : 1.0f; }
};
