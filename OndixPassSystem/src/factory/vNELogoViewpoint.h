#pragma once
#include "generation/vNEGenerator.h"

// The pass system of a viewpoint that only shows the product's logo.
class vNELogoViewpoint final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateLogoViewpoint();
};
