#pragma once
#include "generation/vNEGenerator.h"

// Copies render targets, by the cheapest pass that can.
class vNETargetCopies final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Into the first colour target or the depth target of the current frame buffer.
    void _BlitToCurrentFBO(const std::string& source, uint32_t sourceSlice = 0);
    // From one colour target into another, whatever frame buffer is current.
    void _CopyTarget(const std::string& source, const std::string& target, uint32_t sourceSlice = 0,
                     uint32_t samples = 1);
    // The same always as a blit, which doesn't care for the kind of the targets.
    void _BlitTarget(const std::string& source, const std::string& target);
    // From the current frame buffer into a target, which is made when the pool doesn't know its name.
    void _CopyColorBufferTo(const std::string& target, uint32_t colorIndex = 0);
    void _CopyDepthBufferTo(const std::string& target);

private:
    bool _Blit(const std::string& sourceName, uint32_t sourceSlice, bool isNested);
};
