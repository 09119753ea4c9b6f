#pragma once

// Settings of a window that shows in a headset. Ordinary windows have none.
class RurImmersiveData {
public:
    bool IsOpenXRActivated() const { return m_OpenXR; }
    bool IsHighlightActivated() const { return m_Highlight; }
    bool IsPreHighlightActivated() const { return m_PreHighlight; }
    bool IsHMDMirroringActivated() const { return m_HMDMirroring; }
    bool IsHMDMirroringSideBySideActivated() const { return m_HMDMirroringSideBySide; }

    bool m_OpenXR = false;
    bool m_Highlight = false;
    bool m_PreHighlight = false;
    bool m_HMDMirroring = false;
    bool m_HMDMirroringSideBySide = false;
};
