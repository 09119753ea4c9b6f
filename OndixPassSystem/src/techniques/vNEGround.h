/*
 * Declares a generator for the ground plane with four public entry points and no state of its own.
 */
#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The ground plane.
class vNEGround final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateGround(KelSupport& support);
    void _GenerateGroundZPrepass();
    void _GenerateGroundWriteZ();
    void _GenerateGroundZPass(KelSupport& support, uint32_t passFilterType, vNEFilter::EType filter);
};
