/*
 * Runs the passes that draw pushed elements. Each prepares its targets first and draws only if
 * that gives Run; otherwise it hands the outcome back unchanged.
 */
#include "Kiln/vPassDrawing.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vPasses.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vShadowMaps.h"

vPass::Outcome vPass_RenderSceneGraph::Execute(vPushContext& context, const vPassDesc& desc) {
    const Outcome outcome = _PrepareTargets(context, desc);
    if (outcome == Outcome::Run) {
        vPassDrawing::DrawElements(context);
        vPassDrawing::DrawMaterial(context);
    }
    return outcome;
}

vPass::Outcome vPass_RenderShadowMap::Execute(vPushContext& context, const vPassDesc& desc) {
    const Outcome outcome = _PrepareTargets(context, desc);
    if (outcome == Outcome::Run) {
        vPassDrawing::DrawElements(context);
        // Added after the drawing, so the shadow maps receive a map that has its elements. One
        // whose preparation failed is not added.
        context.GetRuntime()->GetShadowMaps().Add(context);
    }
    return outcome;
}

vPass::Outcome vPass_RenderGPUSectionProfile::Execute(vPushContext& context, const vPassDesc& desc) {
    const Outcome outcome = _PrepareTargets(context, desc);
    if (outcome == Outcome::Run) {
        vPassDrawing::DrawOutlines(context);
    }
    return outcome;
}
