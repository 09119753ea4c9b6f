/*
 * Takes a compute program through its life in the compute manager: Create gets its number, Prepare
 * and BeginCompute hand over the stored inputs, and Compute dispatches it with the stored work
 * groups. Create must have succeeded first, since the other steps do nothing while m_Program is
 * -1. Each step asks for the manager anew and copes with there being none.
 */
#include <Plinth/RurComputeBaseProgram.h>
#include <Plinth/RurComputeManager.h>

#include <type_traits>

RurComputeBaseProgram::~RurComputeBaseProgram() {
    RurComputeManager* manager = RurComputeManager::GetInstance();
    if (manager && m_Program != -1) {
        manager->DestroyProgram(m_Program);
    }
}

HRESULT RurComputeBaseProgram::Create(const char* resourceName) {
    RurComputeManager* manager = RurComputeManager::GetInstance();
    // A second Create after a success fails rather than overwrite the number, which the destructor
    // needs to destroy the program.
    return manager && m_Program == -1 ? manager->CreateProgram(resourceName, m_Program) : E_FAIL;
}

void RurComputeBaseProgram::Prepare(void* prepareContext, void*) {
    _PrepareProgram(static_cast<vPrepareContext*>(prepareContext));
}

void RurComputeBaseProgram::BeginCompute(void* prepareContext) {
    // Again: the first context may have been without an execution context to prepare for.
    _PrepareProgram(static_cast<vPrepareContext*>(prepareContext));
}

void RurComputeBaseProgram::_PrepareProgram(vPrepareContext* context) {
    RurComputeManager* manager = RurComputeManager::GetInstance();
    if (!manager || !context || m_Program == -1) {
        return;
    }
    for (const auto& [name, input] : m_Inputs) {
        const char* inputName = name.c_str();
        std::visit(
            [&](const auto& value) {
                using Value = std::decay_t<decltype(value)>;
                // The type held by the variant picks the setter. Float is what remains, so a
                // further type in the variant would need its own branch here.
                if constexpr (std::is_same_v<Value, IRurTexturePtr>) {
                    manager->SetParameterTexture(context, m_Program, inputName, value);
                } else if constexpr (std::is_same_v<Value, int32_t>) {
                    manager->SetParameterImage(context, m_Program, inputName, value);
                } else {
                    manager->SetParameterFloat(context, m_Program, inputName, value);
                }
            },
            input);
    }
    manager->PrepareProgram(context, m_Program, {});
}

void RurComputeBaseProgram::Compute(void*) {
    RurComputeManager* manager = RurComputeManager::GetInstance();
    // The context is a member of the base class; without one, nothing is dispatched.
    if (manager && m_Context && m_Program != -1) {
        manager->Dispatch(static_cast<vExecutionContext*>(m_Context), m_Program, m_WorkGroups[0],
                          m_WorkGroups[1], m_WorkGroups[2]);
    }
}
