#pragma once
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/vPacket.h>

#include <bitset>
#include <vector>

class vDisplayList;
class vPushContext;

// The map of highlighted elements that the current pass draws into, maybe beside others. It has one number in
// a texel, that of what hides the others there. Glass hides nothing, so each transparent part has a bit of
// the alpha besides, which is 0 where the part lies.
class vHighlightMap {
public:
    using Draw = vSoftwareDevice::Draw;

    // Glass comes first, so that all others lie over it, and once more after them, to tell where it is seen.
    enum Step : uint8_t { eUnderOthers, eOthers, eOverOthers, eDepths };

    explicit vHighlightMap(vPushContext& context);

    // Of all passes that draw into it.
    const std::vector<vDisplayList*>& GetLists() const { return m_Lists; }
    // Of transparent parts, each with its bit. Of more than there are bits, some share one.
    const std::vector<vMark>& GetGlass() const { return m_Glass; }

    static bool IsGlass(const vPacket& packet);
    // Makes the packet's draw that of its mark.
    void SetMark(const vPacket& packet, Step step, Draw& draw, vMark& mark) const;

private:
    void _AddGlass(const vMark& mark);

    std::vector<vDisplayList*> m_Lists;
    std::bitset<256> m_OutlinesOfParts;  // not around lines alone
    std::vector<vMark> m_Glass;
};
