#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vGraphicsTexture.h>
#include <Anvil/vRenderStates.h>
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vTexelFloats.h>

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

// The images that draws write, locked as long as this lives.
class vDrawTargets {
public:
    struct Image {
        uint8_t* GetTexel(int32_t x, int32_t y) const {
            return m_Texels + (static_cast<uint64_t>(y) * m_Width + static_cast<uint64_t>(x)) * m_TexelSize;
        }

        vTextureFormat::Type m_Format = vTextureFormat::None;
        uint8_t* m_Texels = nullptr;  // null: nothing to write
        uint32_t m_Width = 0;
        uint32_t m_TexelSize = 0;
    };

    explicit vDrawTargets(const vSoftwareDevice::Output& output);

    // The part that all images have; empty without images, and when one of them can't be drawn to.
    const vSoftwareDevice::Rectangle& GetBounds() const { return m_Bounds; }

    std::array<Image, vDrawProgram::kMaxTargets> m_Colors;
    Image m_DepthStencil;

private:
    Image _Find(const vSoftwareDevice::Target& target, bool isDepth);

    vSoftwareDevice::Rectangle m_Bounds;
    bool m_IsComplete = true;
    std::vector<std::shared_ptr<vGraphicsTexture>> m_Textures;
    std::vector<std::unique_lock<std::mutex>> m_Locks;
};

// What happens to the texels of one draw: depth and stencil tests, blending and write masks.
class vDrawOutput {
public:
    vDrawOutput() = default;
    vDrawOutput(const vDrawTargets& targets, const vDepthStencilState::Desc& depthStencil,
                const vBlendState::Desc& blend, bool areTexelsMoved);

    // Size of the smallest step between depths near `depth`.
    float GetDepthStep(float depth) const;

    // True: what the program gives for the texel doesn't matter.
    bool IsHidden(int32_t x, int32_t y, float depth) const;
    // Of the program's colours: the first one, and up to the last one that is written.
    uint32_t GetUsedColors() const { return m_UsedColors; }
    bool WritesNothing() const { return m_ColorCount == 0 && !m_WritesDepth && m_Stencil == nullptr; }
    // Whether WriteRow can write the draw's texels: there is one target, and depth and stencil don't matter.
    bool TakesRows() const;
    void WriteRow(int32_t x, int32_t y, size_t count, const vDrawProgram::Float4* colors) const;
    void Write(int32_t x, int32_t y, bool isFrontFace, const vDrawProgram::TexelOutput& texel) const;

private:
    struct Color {
        vDrawTargets::Image m_Image;
        vTexelFloats::Decode m_Decode = nullptr;
        vTexelFloats::Encode m_Encode = nullptr;
        uint32_t m_Index = 0;
        vBlendState::Target m_State;
        bool m_IsFraction = false;      // limited to 0 to 1
        bool m_IsPlain = false;         // the colour replaces what was there
        bool m_KeepsUnderZero = false;  // blending with (0, 0, 0, 0) changes nothing
    };

    static bool _Compares(uint32_t comparison, uint32_t value, uint32_t stored);

    uint32_t _ToCode(float depth) const;
    uint32_t _LoadDepth(int32_t x, int32_t y) const;
    void _StoreDepth(int32_t x, int32_t y, uint32_t code) const;
    bool _TestStencil(int32_t x, int32_t y, bool isFrontFace, bool isNear) const;
    static void _WriteColor(const Color& color, uint8_t* texel, const vDrawProgram::Float4& given,
                            const vDrawProgram::Float4& secondColor);

    vDrawTargets::Image m_Depth;
    uint32_t m_DepthComparison = vComparison::Always;
    bool m_IsTestedFirst = false;
    bool m_WritesDepth = false;
    uint8_t* m_Stencil = nullptr;  // of the first texel; null: no stencil test
    vDepthStencilState::Desc m_DepthStencil;
    std::array<Color, vDrawProgram::kMaxTargets> m_Colors;
    uint32_t m_ColorCount = 0;
    uint32_t m_UsedColors = 1;
};
