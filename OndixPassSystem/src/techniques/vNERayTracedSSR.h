#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Reflections whose rays are traced from the pixels of the picture.
class vNERayTracedSSR final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateRTXSSR(KelSupport& support, bool dynamic);
    void _GenerateRTSSRRaygen(KelSupport& support, bool transparent);
    // Adds a map of reflections to the picture.
    void _GenerateSSRRTDraw(const std::string& reflections, bool transparent);

private:
    bool _IsActive() const;
    void _ComputeVectors(const KelSupport& support, bool dynamic);
    // Gives the target of the filtered reflections.
    std::string _FilterOverTime(bool dynamic);
};
