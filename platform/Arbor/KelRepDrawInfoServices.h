#pragma once
#include <Arbor/KelRep.h>

#include <cstdint>
#include <utility>
#include <vector>

// The roads from a rep to its draw informations. All lead to what the host stored in the rep.

// The draw informations of all instances of a rep. Owns none of them.
class KelCompDrawInformations {
public:
    // Null for an instance without one.
    vDrawInformation* GetDrawInformation(uint32_t instance) const {
        return instance < m_DrawInfos.size() ? m_DrawInfos[instance] : nullptr;
    }
    uint32_t GetCount() const { return static_cast<uint32_t>(m_DrawInfos.size()); }

    std::vector<vDrawInformation*> m_DrawInfos;
    // Whether the rep is to be observed: bit 0 the answer, bit 1 whether there is one.
    uint16_t m_ObservationWord = 0;
};

class KelDrawInformationHolder {
public:
    // Takes no reference, whatever the access code.
    KelCompDrawInformations* Borrow(int /*access*/) { return &m_DrawInfos; }

private:
    KelCompDrawInformations m_DrawInfos;
};

// Owned by the host; a rep points at its own.
class KelCompositeRing {
public:
    explicit KelCompositeRing(std::vector<vDrawInformation*> drawInfos = {}) {
        m_Holder.Borrow(0)->m_DrawInfos = std::move(drawInfos);
    }
    KelDrawInformationHolder* GetHolder(int /*index*/) { return &m_Holder; }

private:
    KelDrawInformationHolder m_Holder;
};

class KelRepDrawInfoServices {
public:
    // Null for a rep without composite ring.
    static KelCompDrawInformations* GetCompDrawInformationsBorrow(KelRep* rep);
};

class vImplDrawableUtils {
public:
    // From the composite ring; without one all instances draw the same. Null when there is none.
    static vDrawInformation* GetRepDrawInformation(KelRep* rep, uint32_t instance);
};

// Null when the rep is gone, too.
vDrawInformation* GetRepDrawInfo(KelRepWeakRef* rep, uint32_t instance);
