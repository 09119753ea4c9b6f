#pragma once

class RurMaterialBuilder;
struct RurMaterialTypeDesc;

// Makes the builder of a scene material's type; null for a type without one. The caller owns it.
RurMaterialBuilder* vNECreateMaterialBuilder(const RurMaterialTypeDesc& descriptor);
