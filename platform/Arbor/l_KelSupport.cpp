/*
 * Answers questions about a support from its stored settings, or from the KelSupport it refers to
 * for anti-aliasing, background colour, colour map and display context. Indices are checked, and
 * those out of range read as 0 or are ignored on writing.
 */
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

void l_KelSupport::SetUpToDateFlag(unsigned flag) {
    // bitset::set throws for a position past the end; with 32 flags, 31 is the last one accepted.
    if (flag < m_UpToDate.size()) {
        m_UpToDate.set(flag);
    }
}

void l_KelSupport::GetSubSupportPositionAndSize(float& x, float& y, float& width, float& height) const {
    x = m_Settings.m_SubSupportRectangle[0];
    y = m_Settings.m_SubSupportRectangle[1];
    width = m_Settings.m_SubSupportRectangle[2];
    height = m_Settings.m_SubSupportRectangle[3];
}

int l_KelSupport::IsAlgoActivated(KelRurAlgo::Type algo) const {
    return algo < m_Settings.m_Algos.size() ? m_Settings.m_Algos[algo] : 0;
}

void l_KelSupport::ActivateAlgo(KelRurAlgo::Type algo, int on) {
    if (algo < m_Settings.m_Algos.size()) {
        m_Settings.m_Algos[algo] = on;
    }
}

int l_KelSupport::GetAAFactor() const {
    return m_Support.GetAAFactor();
}

// The second argument is ignored: both choices give the same colour.
void l_KelSupport::GetBackgroundColor(KelRurColorf& color, bool) const {
    color = m_Support.m_Settings.m_BackgroundColor;
}

KelColorMap* l_KelSupport::GetColorMap() const {
    return m_Support.GetColorMap();
}

KelVizDisplayContext* l_KelSupport::GetDisplayContext() const {
    return m_Support.GetDisplayContext();
}

int l_KelSupport::GetDebugModeFlag(int flag) const {
    // A negative flag becomes a huge unsigned number, so the single comparison rejects it too.
    const auto index = static_cast<size_t>(flag);
    return index < m_Settings.m_DebugModeFlags.size() ? m_Settings.m_DebugModeFlags[index] : 0;
}

void l_KelSupport::AddDebugTexture(const char* name) {
    if (name) {
        // The set keeps a repeated name once.
        m_DebugTextures.emplace(name);
    }
}

const RurDebugTextureInfo* l_KelSupport::GetDebugTextureInfo(const char* name) const {
    // A std::string can't be built from null, hence the substitute.
    const auto found = m_Settings.m_DebugTextureInfos.find(name ? name : "");
    // Points into the settings' map, so it is good only until that entry is removed or the map is
    // replaced.
    return found == m_Settings.m_DebugTextureInfos.end() ? nullptr : &found->second;
}

void l_KelSupport::GetBoundingBox(KelMathPoint& minimum, KelMathPoint& maximum) const {
    minimum = m_Settings.m_BoxMinimum;
    maximum = m_Settings.m_BoxMaximum;
}
