#pragma once
#include "generation/vNEGenerator.h"

// How passes of the scene treat depth: in a depth prepass, after one, and against flickering between
// surfaces that lie close together.
class vNESceneDepthOptions final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Sets the pass's options and appends to the technique's name.
    void _ApplyZOnlyOptions(vNEEffectPass& pass, std::string& technique);
    void _AppendPolygonOffsetSuffix(std::string& technique) const;
};
