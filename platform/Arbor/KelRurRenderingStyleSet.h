#pragma once
#include <Arbor/vDrawInformation.h>
#include <Bedrock/KelBaseUnknown.h>

#include <cstdint>
#include <map>

class KelGraphicMaterial;

// How the parts of one lifecycle state are shown. Set by the host.
class KelRurPLMRenderingStyleData {
public:
    int GetEdgeVisibility() const { return m_EdgeVisibility; }
    KelGraphicMaterial* GetMeshMaterial() const { return m_MeshMaterial; }
    const vGfxAttrib& GetEdgeAtt() const { return m_EdgeAttribute; }
    bool operator==(const KelRurPLMRenderingStyleData&) const = default;

    int m_EdgeVisibility = 0;
    KelGraphicMaterial* m_MeshMaterial = nullptr;  // not owned, may be null
    vGfxAttrib m_EdgeAttribute;
};

// The rendering styles of an appearance. Owned by count.
class KelRurRenderingStyleSet : public KelBaseUnknown {
public:
    // Whether both show parts alike.
    bool HasSameVersionNumber(const KelRurRenderingStyleSet& other) const {
        return m_Styles == other.m_Styles;
    }
    // Null for an index without style.
    KelRurPLMRenderingStyleData* GetRenderingStyle(uint32_t index) {
        const auto found = m_Styles.find(index);
        return found != m_Styles.end() ? &found->second : nullptr;
    }

    std::map<uint32_t, KelRurPLMRenderingStyleData> m_Styles;
};
