#pragma once
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/vCamera.h>

#include <cstddef>
#include <cstdint>
#include <vector>

class vPushContext;
struct vPacket;

// What a lamp sees in one direction: the draws of a shadow map, and how far each of them reaches in it. Kept
// from frame to frame, it tells which texels of the map can look different now.
class vLampSight {
public:
    using Texels = vSoftwareDevice::Rectangle;

    // Of a context: those that draw the map.
    struct Passes {
        size_t m_First = 0;
        size_t m_End = 0;
    };

    // Looks at what the passes have to draw now, and leaves them only what the changed texels need. Gives
    // these; none when the map can stay as it is. size: texels along a side
    Texels FindChanges(vPushContext& context, const Passes& passes, int32_t size);
    // The next time all texels count as changed.
    void Forget() { m_Size = 0; }

private:
    struct Surface;
    class Surfaces;

    struct Draw {
        uint64_t m_Key = 0;  // of all that its depths follow from; 0: it has none
        Texels m_Texels;
    };
    struct CutDraw {
        uint64_t m_Part;  // the same for all draws of a part
        size_t m_Number;  // in the list
    };

    // False when some may leave other depths the next time though nothing tells.
    bool _ReadDraws(vPushContext& context, const Passes& passes, std::vector<Draw>& draws) const;
    // number: of the draw in the list
    Draw _ReadDraw(const vPacket& packet, const Surface& surface, size_t number) const;
    // Those that planes cut count as one for each part.
    static void _JoinParts(const std::vector<CutDraw>& cutDraws, std::vector<Draw>& draws);
    // Around the draws that only one of both lists has
    static Texels _Compare(const std::vector<Draw>& before, const std::vector<Draw>& now);

    std::vector<Draw> m_Draws;  // in the order of the passes and their packets
    vCamera::Matrix m_Camera;
    int32_t m_Size = 0;  // 0: nothing is known
};
