#pragma once
#include <Spindle/KelString.h>

#include <cstdint>
#include <optional>

class KelSupport;

// Colour profile of the screen that a support is shown on, as a lookup table.
struct KelICCProfile {
    KelString m_LookupTableFile;
    uint32_t m_Size = 0;
    int32_t m_TilesPerRow = 0;
    bool m_FlipY = false;
};

// Quality settings that belong to the user's desktop.
class KelRenderingQualityManager {
public:
    static KelRenderingQualityManager* GetInstance();
    // Null takes the manager away. Not owned.
    static void SetInstance(KelRenderingQualityManager* manager);

    // Null without a profile.
    const KelICCProfile* GetICCProfile(const KelSupport&) const {
        return m_ICCProfile ? &*m_ICCProfile : nullptr;
    }

    std::optional<KelICCProfile> m_ICCProfile;
};
