#pragma once

// The host's immediate drawing, as far as others ask about it.
class l_KelVisuVIDDirectRenderer {
public:
    // From version 2 on the draw states of the third texture coordinate count.
    static int GetVIDDirectRendererVersion() { return s_Version; }

    static int s_Version;
};
