#pragma once
#include <cstdint>

class KelRep;

// Reps that may be drawn in place of others. What reaches out of the other one's sphere may be cut off, and
// highlights show that one.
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
    // Once a frame was drawn, it counts for reps whose look is edited.
    static void SetRepViewModeAvailable(uint32_t repViewMode, uint32_t viewMode, bool available);
};
