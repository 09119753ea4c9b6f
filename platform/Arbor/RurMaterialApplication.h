#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/KelReference.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Spindle/KelUnicodeString.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

class KelDecalProjector;
class KelGraphicMaterial;
class RurMaterial;

// How materials and their textures are put on geometry.

struct RurMaterialEnum {
    // Channels of texture coordinates. 0: none; 2 is also the light map.
    using UVSlot = uint32_t;
    static constexpr UVSlot NB_UV_SLOTS = 9;
};

// How texture coordinates come to a surface.
struct RurMappingOperatorInfo {
    const char* m_Name = nullptr;  // may be null
    int32_t m_Projection = 0;      // 0 to 7
    Kel3x3Matrix m_UVMatrix;
    Kel4x4Matrix m_ObjectMatrix;
};

// Which set of texture coordinates a texture slot of a material reads. Only the slots 1, 2 and 4 are used;
// the ordinary texture is 1.
struct RurMaterialBinding {
    uint32_t m_Slot = 0;
    KelUnicodeString m_SetName;
};
using RurMaterialBindings = std::vector<RurMaterialBinding>;

struct KelTCProjector {
    KelDecalProjector* m_Projector = nullptr;
};

// A material put on geometry. Kept and compared by address.
class RurMaterialApplication : public KelBaseUnknown {
public:
    RurMaterialApplication();
    RurMaterialApplication(const RurMaterialApplication&) = delete;
    RurMaterialApplication& operator=(const RurMaterialApplication&) = delete;
    ~RurMaterialApplication() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Keeps a reference, and notifies.
    void SetGraphicMaterial(KelGraphicMaterial* material);
    KelGraphicMaterial* GetGraphicMaterial() const;
    // The application's own scene material. Without one it counts as its graphic material.
    RurMaterial* GetSceneMaterial() const { return m_PerformanceMaterial; }
    // The application's own, else those of a graphic material that holds scene materials; or null.
    RurMaterial* GetPerformanceMaterial() const;
    RurMaterial* GetNonPerformanceMaterial() const;

    // -1 without mapping.
    int GetMappingOnUVSlot(RurMaterialEnum::UVSlot slot) const;
    // Each is null for an unknown id or name.
    const RurMappingOperatorInfo* GetMapping(int id) const;
    const KelTCProjector* GetTCProjector(const char* name) const;
    // 0 for a parameter without slot.
    RurMaterialEnum::UVSlot GetParameterUVSlot(int parameter, bool) const;
    std::vector<int> GetParameterListWithModifiedUVSlot(bool) const;

    // Set by the host, which calls NotifyModified after its changes. No material is owned.
    void NotifyModified();
    RurMaterial* m_PerformanceMaterial = nullptr;
    RurMaterial* m_NonPerformanceMaterial = nullptr;
    std::map<RurMaterialEnum::UVSlot, int> m_MappingOfSlot;
    std::map<int, RurMappingOperatorInfo> m_Mappings;
    std::map<std::string, KelTCProjector> m_TCProjectors;
    std::map<int, RurMaterialEnum::UVSlot> m_SlotOfParameter;
    uint32_t m_UVTransformSemantic = 0;

private:
    KelReference<KelGraphicMaterial> m_GraphicMaterial;
};
