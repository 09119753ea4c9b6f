/*
 * Looks up numbers and strings and keeps properties, all in one object that is made on first use
 * and never destroyed.
 */
#include "Anvil/vTechVizUtils.h"

vTechVizUtils::Values& vTechVizUtils::GetValues() {
    static Values& s_Values = *new Values;
    return s_Values;
}

double vTechVizUtils::AOIGetInfoNumber(int32_t info) {
    const auto& numbers = GetValues().m_Numbers;
    const auto found = numbers.find(info);
    return found == numbers.end() ? 0.0 : found->second;
}

const char* vTechVizUtils::AOIGetInfoString(int32_t info) {
    const auto& strings = GetValues().m_Strings;
    const auto found = strings.find(info);
    // The pointer is good only until that string is changed or erased.
    return found == strings.end() ? "" : found->second.c_str();
}

void vTechVizUtils::AOISetProperty(int32_t property, unsigned value, void* data) {
    GetValues().m_Properties[property] = {value, data};
}
