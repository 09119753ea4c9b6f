/*
 * Keeps a shader's parameters in the order they were added and hands them out by position, which
 * is not the reference index stored with each. A position past the end is answered with 0 or null.
 */
#include <Arbor/KelShaderAbstraction.h>

#include <algorithm>

void KelShaderAbstraction::AddParameter(uint32_t index, KelShaderParameterType type, const KelString& name,
                                        const float values[4], const KelString& text) {
    m_Parameters.push_back({index, type, name, {values[0], values[1], values[2], values[3]}, text});
}

int KelShaderAbstraction::GetParameter(uint32_t i, uint32_t& referenceIndex, KelShaderParameterType& type,
                                       KelString& name, float out[4], KelString& text) const {
    if (i >= m_Parameters.size()) {
        return 0;
    }
    const Parameter& parameter = m_Parameters[i];
    referenceIndex = parameter.m_ReferenceIndex;
    type = parameter.m_Type;
    name = parameter.m_Name;
    std::copy(parameter.m_Values.begin(), parameter.m_Values.end(), out);
    text = parameter.m_Text;
    return 1;
}

const char* KelShaderAbstraction::GetParameterName(uint32_t i) const {
    // The pointer leads into the stored entry, so it shouldn't be kept across AddParameter, which
    // may move the entries.
    return i < m_Parameters.size() ? m_Parameters[i].m_Name.c_str() : nullptr;
}
