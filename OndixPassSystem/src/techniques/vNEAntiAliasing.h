#pragma once
#include "generation/vNEGenerator.h"

// Smooths the finished picture: its edges, and what moves.
class vNEAntiAliasing final : public vNEGenerator {
public:
    // m_Algo.PostAAMode
    enum EMode : uint32_t { eNone, eFXAA, eTAA };

    using vNEGenerator::vNEGenerator;

    void _SmoothPicture(const std::string& motionVectors);

private:
    void _ApplyFXAA();
    void _ApplyTAA(const std::string& motionVectors);
    void _GenerateMotionBlur(const std::string& motionVectors);
};
