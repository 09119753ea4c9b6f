#pragma once

class KelGraphicMaterial;
class RurMaterial;
class RurMaterialApplication;

// Finds the scene materials that a graphic material holds. Null for other kinds of materials.
class RurMaterialHolder {
public:
    static RurMaterial* GetPerformanceMaterial(const KelGraphicMaterial* material);
    static RurMaterial* GetPerformanceMaterial(const RurMaterialApplication* application);
    // The one that authors edit.
    static RurMaterial* GetNonPerformanceMaterial(const KelGraphicMaterial* material);
    static RurMaterial* GetNonPerformanceMaterial(const RurMaterialApplication* application);
};
