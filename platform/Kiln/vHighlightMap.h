#pragma once
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/vPacket.h>

#include <bitset>
#include <vector>

class vDisplayList;
class vPassView;
class vPushContext;

// A transparent part in the map of highlighted elements.
struct vGlassMark {
    vMark m_Mark;
    vSoftwareDevice::Rectangle m_Place;  // texels that the part and its outline may reach
};

// The map of highlighted elements that the current pass draws into, maybe together with others. A texel has
// the numbers of one element, which hides those behind it. Glass hides nothing: each transparent part has a
// bit besides, in a texture of their own.
class vHighlightMap {
public:
    using Draw = vSoftwareDevice::Draw;

    // Glass comes first, so that others replace it, and again after them, to tell which of them it covers.
    // Its depths come last, as they would hide other glass.
    enum Step : uint8_t { eGlassNumbers, eOthers, eGlassBits, eGlassDepths };

    explicit vHighlightMap(const vPushContext& context);

    // Of all passes that draw into it.
    const std::vector<vDisplayList*>& GetLists() const { return m_Lists; }
    const std::vector<vGlassMark>& GetGlass() const { return m_Glass; }

    bool IsGlass(const vPacket& packet) const;
    // Has the packet's draw write its mark.
    void SetMark(const vPacket& packet, Step step, Draw& draw, vMark& mark) const;

private:
    template <class Function>
    void _ForEachPacket(const Function& function) const;
    void _FindPlaces(const vPassView& view);
    void _SetBits();

    std::vector<vDisplayList*> m_Lists;
    std::bitset<256> m_OutlinesOfParts;  // not around lines alone
    std::vector<vGlassMark> m_Glass;
};
