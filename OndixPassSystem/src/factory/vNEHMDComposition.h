#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Merges the eyes' images or hands them to the headset.
class vNEHMDComposition final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateOpenVRSubmit(KelSupport& support, const std::string& left, const std::string& right,
                               const std::string& depthLeft, const std::string& depthRight);
    void _GenerateOpenVRMirror(KelSupport& support);
};
