#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct KelRurDOFBokehData;
struct KelRurDOFShaderData;

// Blurs what is out of focus: by spots of light that are drawn apart for what lies before and behind the
// focus, or by the host's own effects.
class vNEDepthOfField final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateDepthOfField(KelSupport& support);

private:
    void _DrawBokeh(const KelRurDOFBokehData& data);
    void _DrawSpots(vNEPostEffectDesc& effect, const char* technique, const std::string& target);
    void _DrawCustomEffects(const KelRurDOFShaderData& data);
};
