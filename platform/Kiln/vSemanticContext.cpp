/*
 * Fills a context from a push context and later switches it between the draws of its batch table.
 * CreateFromPushContext starts with the first main camera, which the current list's camera may
 * replace; SelectBatch overwrites material, camera, config and gate together. Both go through
 * SetCamera, so the view indices and the default pair follow the current camera.
 */
#include <Kiln/vPushContext.h>
#include <Kiln/vSemanticContext.h>

namespace {

// Each camera has a pair of its own for the two views, or none.
void SetCamera(vSemanticContext& context, vCamera* camera) {
    context.m_Camera = camera;
    context.m_LeftCamera = camera ? camera->m_LeftReplaceIndex : -1;
    context.m_RightCamera = camera ? camera->m_RightReplaceIndex : -1;
    // 0 is a valid index, so only a negative one on either side rules out two views.
    context.m_TwoViews = context.m_LeftCamera >= 0 && context.m_RightCamera >= 0;
    context.m_DefaultPair[0] = context.m_DefaultPair[1] = camera;
}

}  // namespace

const vSemanticContext::Config* vSemanticContext::GetConfig(const vDisplayList& list) {
    static constexpr Config kGammaOutput{0};
    static constexpr Config kLinearOutput{1};

    return list.m_GammaToLinear ? &kLinearOutput : &kGammaOutput;
}

ONK::vRefPtr<vSemanticContext> vSemanticContext::CreateFromPushContext(vPushContext* pushContext) {
    const ONK::vRefPtr<vSemanticContext> context = new vSemanticContext;
    if (!pushContext) {
        // Without a push context the caller gets a context with default values, not null.
        return context;
    }
    context->m_RenderData = pushContext->m_RenderData.Get();
    context->m_PassThrough = pushContext->m_PassThrough ? pushContext->m_PassThrough->GetUnsafe() : nullptr;
    context->m_MainCameras = pushContext->m_Cameras;
    context->m_Camera = context->m_MainCameras.empty() ? nullptr : context->m_MainCameras[0];
    if (const vDisplayList* const list = pushContext->GetCurrentList()) {
        context->m_Config = GetConfig(*list);
        context->m_Gate = pushContext->m_Passes[pushContext->GetCurrentPass()].m_PassObject.Get();
        // A list without a camera leaves the first main camera in place.
        if (list->m_Camera) {
            context->m_Camera = list->m_Camera.Get();
        }
    }
    SetCamera(*context, context->m_Camera);
    return context;
}

void vSemanticContext::SelectBatch(uint32_t index) {
    if (index < m_Batches.size()) {
        const BatchValues& values = m_Batches[index];
        m_Material = values.m_Material;
        SetCamera(*this, values.m_Camera);
        m_Config = values.m_Config;
        m_Gate = values.m_Gate;
    }
}
