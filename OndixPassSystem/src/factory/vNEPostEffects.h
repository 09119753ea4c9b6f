#pragma once
#include "factory/vNEGenerator.h"

/// Runs full-screen effects over the picture so far.
class vNEPostEffects final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    /// Draws into the current frame buffer; with a target of its own into that, whose content ends up in the
    /// current colour target.
    void _ApplyPostEffect(const vNEPostEffectDesc& desc, bool ownTarget);
};
