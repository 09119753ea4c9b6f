#pragma once

// Engine-wide pool of the renderer materials that viewpoints share.
class vNEMaterialPool {
public:
    static void Create();
    static void Destroy();
    // Lets go of every material; the pool fills again on demand.
    static void Purge();
};
