/*
 * Keeps two tables of records for image-based lighting, local placements and corrections, and
 * builds such records from the parameters of a material. Both tables share the same helpers:
 * writing past the end grows a table, reading past it gives a default record, and adding reuses an
 * equal record. The build functions touch neither table; they fill a record of the caller and tell
 * by their result whether it can be used.
 */
#include "environment/vNEIBLRecords.h"

#include <Arbor/KelMaterialIBLParameters.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <span>

#include "textures/vNETexture.h"
#include "vNEMath.h"

namespace {

// What the type of a correction shape needs.
struct ShapeType {
    uint8_t m_SizeCount;  // sizes that must not be 0
    // Whether property 0 of the shape is read into the record.
    bool m_HasValue;
};
// The position is the type number. Type 2, for example, needs its first two sizes and a value.
constexpr ShapeType kShapeTypes[] = {{0, false}, {3, true}, {2, true}, {1, false}, {1, true}};

// Index 5 in a table of 2 grows it to 6, with default records in between. The sum is done in
// size_t so that the largest index doesn't wrap to 0.
template <typename Record>
void Set(std::vector<Record>& records, uint32_t index, const Record& record) {
    if (index >= records.size()) {
        records.resize(size_t{index} + 1);
    }
    records[index] = record;
}

// The result refers into the table, so it must not be kept across a call that may grow it.
template <typename Record>
const Record& Get(const std::vector<Record>& records, uint32_t index) {
    static const Record s_Default;
    return index < records.size() ? records[index] : s_Default;
}

template <typename Record>
uint32_t FindOrAdd(std::vector<Record>& records, const Record& record) {
    const auto found = std::ranges::find(records, record);
    // Without a match this is the old size, which is where the push below puts the new record.
    const auto index = static_cast<uint32_t>(found - records.begin());
    if (found == records.end()) {
        records.push_back(record);
    }
    return index;
}

}  // namespace

// FindOrAddLocal relies on this to share an index. A field that is missing here would merge
// records that differ in it.
bool vNEIBLLocalRecord::operator==(const vNEIBLLocalRecord& other) const {
    return m_DiffuseTexture.Lock() == other.m_DiffuseTexture.Lock() &&
           m_SpecularTexture.Lock() == other.m_SpecularTexture.Lock() &&
           m_Orientation == other.m_Orientation && m_Origin == other.m_Origin &&
           m_DiffuseFactor == other.m_DiffuseFactor && m_SpecularFactor == other.m_SpecularFactor;
}

void vNEIBLRecords::SetLocal(uint32_t index, const vNEIBLLocalRecord& record) {
    Set(m_Locals, index, record);
}

void vNEIBLRecords::SetCorrection(uint32_t index, const vNEIBLCorrectionRecord& record) {
    Set(m_Corrections, index, record);
}

uint32_t vNEIBLRecords::FindOrAddLocal(const vNEIBLLocalRecord& record) {
    return FindOrAdd(m_Locals, record);
}

uint32_t vNEIBLRecords::FindOrAddCorrection(const vNEIBLCorrectionRecord& record) {
    return FindOrAdd(m_Corrections, record);
}

const vNEIBLLocalRecord& vNEIBLRecords::GetLocal(uint32_t index) const {
    return Get(m_Locals, index);
}

const vNEIBLCorrectionRecord& vNEIBLRecords::GetCorrection(uint32_t index) const {
    return Get(m_Corrections, index);
}

// Returns false without parameters or textures and then leaves the record as it was.
bool vNEIBLRecords::BuildLocal(const KelMaterialIBLParameters* parameters, vNEIBLLocalRecord& record) {
    if (parameters == nullptr) {
        return false;
    }
    const auto first = vNETexture_GetResource(parameters->m_FirstTexture.GetGPUTexture());
    const auto second = vNETexture_GetResource(parameters->m_SecondTexture.GetGPUTexture());
    if (!first && !second) {
        return false;
    }
    // A single texture stands in for the missing one, so both are set from here on. The factors
    // stay separate.
    record.m_DiffuseTexture = first ? first : second;
    record.m_SpecularTexture = second ? second : first;
    record.m_DiffuseFactor = parameters->m_FirstFactor;
    record.m_SpecularFactor = parameters->m_SecondFactor;
    _LocalTransform(parameters->m_Placement, record.m_Orientation, record.m_Origin);
    return true;
}

// Returns the shape type, or 0 for no correction. The exits with 0 come before the first write, so
// they leave the record untouched.
uint16_t vNEIBLRecords::BuildCorrection(const KelMaterialIBLParameters* parameters,
                                        const ONK::vTMatrix44<double>& placement,
                                        vNEIBLCorrectionRecord& record) {
    const uint32_t type = parameters != nullptr ? parameters->m_CorrectionShapeType : 0;
    if (type == 0) {
        return 0;
    }
    // Types that aren't known here are the shaders' business.
    const ShapeType needs = type < std::size(kShapeTypes) ? kShapeTypes[type] : ShapeType{};
    // The parameters can't be null here, since null counts as type 0 above.
    const std::span sizes(parameters->m_CorrectionShapeSizes);
    // Negative sizes fail this test too. Sizes beyond the needed ones aren't checked but are still
    // copied below.
    if (std::ranges::any_of(sizes.first(needs.m_SizeCount),
                            [](float size) { return size < ONK::vTConstants<float>::kEpsilon; })) {
        return 0;
    }
    // Cleared first, so a record that is used again doesn't keep an old value for a shape that has
    // none.
    record.m_ShapeValue = 0;
    if (needs.m_HasValue) {
        parameters->GetCorrectionShapeProperty(0, record.m_ShapeValue);
    }
    std::ranges::copy(sizes, record.m_Sizes.begin());
    parameters->m_Correction.GetMatrix(record.m_Matrix.Data());
    ONK::vTMatrix44<double>::MultiplyAB(record.m_Matrix, record.m_Matrix, placement);
    return static_cast<uint16_t>(type);
}

// Splits the placement into an origin in double and an orientation in float, so the large numbers
// of a position don't lose precision.
void vNEIBLRecords::_LocalTransform(const Kel4x4Matrix& placement, ONK::vTMatrix44<float>& orientation,
                                    ONK::vTVec3<double>& origin) {
    KelMathDirection axes[3];
    KelMathPoint place;
    placement.GetComponents(axes[0], axes[1], axes[2], place);
    origin = {place.x, place.y, place.z};
    Kel4x4Matrix(axes[0], axes[1], axes[2], {}).GetMatrixInFloat(orientation.Data());
    // Together with the transpose below this makes the inverse transpose. A pure rotation comes
    // out unchanged, while an axis of length 2 becomes one of length 0.5. A matrix without an
    // inverse is replaced by a default one.
    if (InvertAffineMatrix4f(orientation.Data(), orientation.Data()) == 0) {
        orientation = {};
    }
    ONK::vTMatrix44<float>::Transpose(orientation, orientation);
}
