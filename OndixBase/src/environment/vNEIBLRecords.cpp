#include "environment/vNEIBLRecords.h"

namespace {

template <typename Record>
void Set(std::vector<Record>& records, uint32_t index, const Record& record) {
    if (index >= records.size()) {
        records.resize(size_t{index} + 1);
    }
    records[index] = record;
}

template <typename Record>
const Record& Get(const std::vector<Record>& records, uint32_t index) {
    static const Record s_Default;
    return index < records.size() ? records[index] : s_Default;
}

}  // namespace

void vNEIBLRecords::SetLocal(uint32_t index, const vNEIBLLocalRecord& record) {
    Set(m_Locals, index, record);
}

void vNEIBLRecords::SetCorrection(uint32_t index, const vNEIBLCorrectionRecord& record) {
    Set(m_Corrections, index, record);
}

const vNEIBLLocalRecord& vNEIBLRecords::GetLocal(uint32_t index) const {
    return Get(m_Locals, index);
}

const vNEIBLCorrectionRecord& vNEIBLRecords::GetCorrection(uint32_t index) const {
    return Get(m_Corrections, index);
}
