#include "Kiln/vPassDrawing.h"
#include "Kiln/vPasses.h"

vPass::Outcome vPass_RenderSceneGraph::Execute(vPushContext& context, const vPassDesc& desc) {
    const Outcome outcome = _PrepareTargets(context, desc);
    if (outcome == Outcome::Run) {
        vPassDrawing::DrawElements(context);
    }
    return outcome;
}
