#pragma once
#include <Arbor/KelRurGlobalLightingData.h>

#include "generation/vNEGenerator.h"
#include "generation/vNEPostEffectDesc.h"

class KelSupport;

// Reflections found in the picture itself: rays march through its depth map, and where they hit, its colour
// is what they reflect.
class vNEScreenSpaceReflections final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateSSR(KelSupport& support, bool dynamic);

private:
    using vSize = std::array<uint32_t, 2>;  // pixels

    void _ReadSizes();
    vNEPassSystemTextureDesc _DescribeColor() const;
    vNEPassSystemTextureDesc _DescribeRayDepth() const;

    // The steps, in their order
    void _BlurColor();
    void _LimitDepthSize();
    void _BuildDepthHierarchy();
    void _ReduceDepth();
    void _ComputeVectors();
    void _MarchRays(bool dynamic);
    void _ResolveColor(bool dynamic);
    void _FilterOverTime(bool dynamic);
    void _Draw();

    // Into one mip level of a target.
    void _Render(const vNEPostEffectDesc& desc, const std::string& target, uint32_t mip = 0);
    void _CopyDepth(const std::string& source, const std::string& target);

    KelRurSSRData m_Data;
    bool m_IsMultisampled = false;
    vSize m_Size{};
    vSize m_RaySize{};          // of the depth map that rays march through
    uint32_t m_LevelCount = 0;  // down to about 8 pixels
    uint32_t m_ColorLevelCount = 0;

    // Of the targets; empty when the settings don't ask for them.
    std::string m_ColorMips;
    std::string m_Depth;  // that rays march through
    std::string m_DepthMips;
    std::string m_LowResDepth;
    std::string m_Rays;
    std::string m_Reflections;
};
