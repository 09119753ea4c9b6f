#pragma once
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <array>
#include <cstdint>
#include <vector>

class Kel4x4Matrix;
class KelMaterialIBLParameters;
class vTextureResource;

// A material's own light probe: its environment textures and their placement. The textures are the
// material's: the records live longer, and must not keep GPU textures over a stop of the engine.
struct vNEIBLLocalRecord {
    ONK::vWeakPtr<vTextureResource> m_DiffuseTexture;
    ONK::vWeakPtr<vTextureResource> m_SpecularTexture;
    ONK::vTMatrix44<float> m_Orientation;
    ONK::vTVec3<double> m_Origin;
    float m_DiffuseFactor = 1.0f;
    float m_SpecularFactor = 1.0f;

    bool operator==(const vNEIBLLocalRecord& other) const;
};

// The shape (box, sphere ...) onto which an environment is projected around an object.
struct vNEIBLCorrectionRecord {
    ONK::vTMatrix44<double> m_Matrix;
    std::array<float, 3> m_Sizes = {};
    float m_ShapeValue = 0.0f;
    int32_t m_LocalIndex = -1;  // the local probe it belongs to; negative for the environment itself

    bool operator==(const vNEIBLCorrectionRecord&) const = default;
};

// Light probes and corrections of materials, found by the indices that the materials carry. The viewpoint
// owns one set, filled by the retained scene, and its render data another, filled while volatile things are
// drawn.
class vNEIBLRecords {
public:
    // Fills the gap up to a new index with default records.
    void SetLocal(uint32_t index, const vNEIBLLocalRecord& record);
    void SetCorrection(uint32_t index, const vNEIBLCorrectionRecord& record);
    // Give the index of an equal record.
    uint32_t FindOrAddLocal(const vNEIBLLocalRecord& record);
    uint32_t FindOrAddCorrection(const vNEIBLCorrectionRecord& record);
    // A default record for an index that was never set.
    const vNEIBLLocalRecord& GetLocal(uint32_t index) const;
    const vNEIBLCorrectionRecord& GetCorrection(uint32_t index) const;

    // Both fill a record from what the host gave to a material, maybe null. Without a usable texture, or
    // shape, they answer false, or 0, and leave the record as it was.
    static bool BuildLocal(const KelMaterialIBLParameters* parameters, vNEIBLLocalRecord& record);
    // Answers the type of the shape. The record's local index is the caller's.
    static uint16_t BuildCorrection(const KelMaterialIBLParameters* parameters,
                                    const ONK::vTMatrix44<double>& placement, vNEIBLCorrectionRecord& record);
    // Splits the placement of an environment. The identity for axes that can't be inverted.
    static void _LocalTransform(const Kel4x4Matrix& placement, ONK::vTMatrix44<float>& orientation,
                                ONK::vTVec3<double>& origin);

private:
    std::vector<vNEIBLLocalRecord> m_Locals;
    std::vector<vNEIBLCorrectionRecord> m_Corrections;
};
