#pragma once

struct KelRurPlaneEnvExtendedData;

// What must follow when the host changes a ground plane of the environment.
struct vNEPlaneChanges {
    bool m_Ground = false;  // everything of the ground, the two below included
    bool m_Placement = false;
    bool m_Lighting = false;
    bool m_Backgrounds = false;

    static vNEPlaneChanges Compare(const KelRurPlaneEnvExtendedData& previous,
                                   const KelRurPlaneEnvExtendedData& current);
};
