#pragma once
#include <cstdint>

class KelRep;

// Reps that may be drawn in place of others. What reaches out of the replaced rep's sphere may be cut off,
// and highlights show the replaced rep.
class KelRurAlternateRepManager {
public:
    // Null without one.
    static KelRep* GetAlternateRep(KelRep* rep);
    // Owns neither. Null takes the alternate away, also after the rep's end.
    static void SetAlternateRep(KelRep* rep, KelRep* alternate);
};

// Whether reps made for one view mode can be drawn in another one.
class RurViewModeServices {
public:
    // True unless the host said otherwise.
    static bool IsRepViewModeAvailable(uint32_t repViewMode, uint32_t viewMode);
    // Once a frame was drawn, a change is seen at reps whose look is edited after it.
    static void SetRepViewModeAvailable(uint32_t repViewMode, uint32_t viewMode, bool available);
};
