#pragma once
#include <Windows/Windows.h>

#include <cstdint>

// The platform's font calls. They give steady metrics, derived from the requested height; glyphs come from
// the host's own font faces. All calls are thread-safe.

struct HostFont;
using HFONT = const HostFont*;

// Character metrics, in pixels.
struct TEXTMETRICW {
    int32_t tmHeight, tmDescent, tmInternalLeading;
    char16_t tmLastChar;
};

struct LOGFONTW {
    int32_t lfWeight;
    uint8_t lfItalic, lfCharSet;
};

struct NONCLIENTMETRICSW {
    LOGFONTW lfMessageFont, lfCaptionFont;
};

// The font belongs to the layer; equal requests give the same one.
HFONT CreateFontW(int height, int width, int escapement, int orientation, int weight, unsigned italic,
                  unsigned underline, unsigned strikeOut, unsigned charSet, unsigned outputPrecision,
                  unsigned clipPrecision, unsigned quality, unsigned pitchAndFamily,
                  const char16_t* faceName);
// Answers the font that was selected before, null for none. Null takes the font away.
HFONT SelectObject(HDC context, HFONT font);
// Answers the former mode; there is only mode 1, pixels.
int SetMapMode(HDC context, int mode);
// Metrics of the selected font. Without one the height is 16.
bool GetTextMetricsW(HDC context, TEXTMETRICW* metrics);

// Fills in the fonts of the user's desktop, whatever the size given. False when the metrics aren't available.
bool SystemParametersInfoW(unsigned action, unsigned size, NONCLIENTMETRICSW* metrics, unsigned update);

// For tests: the last character that fonts claim to have, and a desktop without metrics.
void SetLastChar(char16_t code);
void SetSystemMetricsAvailable(bool available);
