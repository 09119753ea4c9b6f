/*
 * Keeps the parameter list of a material model, where a parameter's position is its index, and
 * makes the model's builder on demand. One factory serves all models, while each model locks and
 * keeps its own builder.
 */
#include <Arbor/RurMaterialModel.h>

#include <algorithm>
#include <atomic>

namespace {

std::atomic<RurMaterialModel::BuilderFactory> s_BuilderFactory{nullptr};

}  // namespace

HRESULT RurMaterialModel::GetParameter(int index, RurMaterialParameter& parameter) const {
    if (index < 0 || static_cast<size_t>(index) >= m_Parameters.size()) {
        return E_INVALIDARG;
    }
    parameter = m_Parameters[static_cast<size_t>(index)];
    return S_OK;
}

int RurMaterialModel::GetParameterIndex(const KelUnicodeString& name) const {
    const auto found = std::find_if(m_Parameters.begin(), m_Parameters.end(),
                                    [&](const RurMaterialParameter& p) { return p.m_Name == name; });
    return found != m_Parameters.end() ? static_cast<int>(found - m_Parameters.begin()) : -1;
}

RurMaterialBuilder* RurMaterialModel::GetMaterialBuilder() {
    const std::lock_guard lock(m_BuilderMutex);
    // Read once, so that the factory tested is the one called even if SetBuilderFactory runs
    // meanwhile.
    const BuilderFactory factory = s_BuilderFactory;
    // A null from the factory is not remembered: the next call asks again.
    if (!m_Builder && factory) {
        m_Builder = factory(&m_TypeDesc);
    }
    return m_Builder;
}

void RurMaterialModel::SetBuilderFactory(BuilderFactory factory) {
    s_BuilderFactory = factory;
}

bool RurMaterialModel::HasBuilderFactory() {
    return s_BuilderFactory != nullptr;
}
