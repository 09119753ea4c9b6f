/*
 * Prepares the pass's targets and, only if that gives Run, starts the compute tasks.
 */
#include "Kiln/vPasses.h"
#include "Kiln/vPushContext.h"

vPass::Outcome vPass_GPGPU::Execute(vPushContext& context, const vPassDesc& desc) {
    const Outcome outcome = _PrepareTargets(context, desc);
    if (outcome == Outcome::Run) {
        context.RunComputeTasks();
    }
    return outcome;
}
