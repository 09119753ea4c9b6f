#pragma once

class RurMaterial;
class vMaterial;

// Lookup textures with which the TaviPBR shader lights translucent skin-like surfaces.
class vSubsurfaceTables {
public:
    // Computes the textures for the material's attenuation and subsurface colour, and binds them to the
    // target as "translucency_sss_map", "sss_map" and "sssIBL_map". Nothing happens without material, model
    // or target. Main thread only.
    static void _SetupSubsurface(const RurMaterial* material, vMaterial* target);
};
