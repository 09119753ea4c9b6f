#pragma once
#include <Arbor/KelRurEffectData.h>

#include "generation/vNEGenerator.h"

class KelSupport;

// The glow around bright parts of the picture: the picture is halved again and again, blurred where it is
// smallest, and brought back to its size with each level added to the next one.
class vNEBloom final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateBloom(KelSupport& support);

private:
    void _ApplyLimits();
    void _AcquireLevels();
    void _DrawFirstLevel();
    void _ScaleDown();
    void _Blur();
    void _BlurAlong(const KelMathVector2Df& direction, const std::string& source, const std::string& target,
                    bool checkNumbers);
    void _ScaleUp();

    bool _IsBlurred() const;
    // Otherwise the picture is copied as it is.
    bool _IsFiltered() const { return m_Data.m_FireflyFilter || m_Data.m_Threshold != 0; }
    // Of the size of the viewport, not of a picture that is drawn larger.
    vNEPassSystemTextureDesc _DescribeFirstLevel() const;

    KelRurBloomBasicData m_Data;
    std::vector<std::string> m_Levels;
    std::string m_BlurTemporary;
};
