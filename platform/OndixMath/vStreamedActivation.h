#pragma once

namespace ONK {

// Switch for the engine's streamed mathematics. There is one version here, so switching it on does nothing.
struct vStreamedActivation {
    static void EnableStreamedVersion() {}
};

}  // namespace ONK
