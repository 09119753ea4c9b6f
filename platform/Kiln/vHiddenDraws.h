#pragma once
#include <Anvil/vDrawState.h>
#include <Anvil/vSoftwareDevice.h>

#include <vector>

// Finds the draws of a pass that nothing is seen of, because all they reach lies behind others. In an
// assembly of ten thousand parts most do, and the device would run all their vertices to find that out.
class vHiddenDraws {
public:
    using Draw = vSoftwareDevice::Draw;

    // Takes them out of `draws`, whose constants are vDrawValues. The picture stays as it would be with them,
    // to the bit. To that end the depths of parts that hide much are in the target afterwards; of those in
    // the map of highlighted elements their marks, too. `viewport` is where the device lays clip space; it
    // works in `memory`.
    static void TakeOut(const vSoftwareDevice::Output& output, const vDrawViewport& viewport,
                        std::vector<Draw>& draws, std::vector<vDrawState>& memory);
};
