#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vDrawTargets.h>
#include <Anvil/vRenderStates.h>
#include <Anvil/vTexelFloats.h>

#include <array>
#include <cstdint>
#include <optional>

// What happens to the colours of one draw's texels: blending and write masks.
class vDrawColors {
public:
    vDrawColors() = default;
    // alpha: that the first target gets, whatever the blending gives
    vDrawColors(const vDrawTargets& targets, const vBlendState::Desc& blend, std::optional<float> alpha);

    bool WritesNothing() const { return m_Count == 0; }
    bool UsesSecondColor() const { return m_UsesSecondColor; }
    // Whether it writes the colours of a group in the same way.
    bool MixesLike(const vDrawColors& other) const;

    // Has the processor fetch what Write needs, while the program runs.
    [[gnu::always_inline]] void Fetch(const vDrawProgram::Texels& texels) const {
        constexpr uint32_t kStep = 8;
        for (uint32_t i = 0; i < texels.m_Count && m_Count > 0; i += kStep) {
            __builtin_prefetch(m_Colors[0].m_Image.GetTexel(texels.m_X[i], texels.m_Y[i]), 1);
        }
    }
    // Sets what a program is given as 0, as far as it is written.
    void Clear(vDrawProgram::Texels& texels) const {
        for (uint32_t i = 1; i < m_UsedCount; ++i) {
            texels.m_Colors[i] = {};
        }
        if (m_UsesSecondColor) {
            texels.m_SecondColor = {};
        }
    }
    // hasOneColor: all have that of the first one.
    void Write(const vDrawProgram::Texels& texels, bool hasOneColor = false) const;

private:
    struct Color {
        vDrawTargets::Image m_Image;
        vTexelFloats::Decode m_Decode = nullptr;
        vTexelFloats::Encode m_Encode = nullptr;
        uint32_t m_Index = 0;
        vBlendState::Target m_State;
        bool m_IsFraction = false;                                // limited to 0 to 1
        vTextureFormat::Type m_BitFormat = vTextureFormat::None;  // of what a logic operation combines
        std::optional<float> m_Alpha{};
        bool m_IsPlain = false;             // the colour replaces what was there
        bool m_IsReplacedUnderOne = false;  // the same for one whose alpha is 1
        // Of four bytes, and mixed by nothing else than the alpha of the program's colour.
        bool m_IsSimple = false;
        bool m_IsSimplyCombined = false;  // of four bytes, by a logic operation
    };

    static void _WriteSimple(const Color& color, const vDrawProgram::Texels& texels, bool hasOneColor);
    static void _CombineBytes(const Color& color, const vDrawProgram::Texels& texels);
    static void _WriteColor(const Color& color, uint8_t* texel, const vDrawProgram::Float4& given,
                            const vDrawProgram::Float4& secondColor);

    std::array<Color, vDrawProgram::kMaxTargets> m_Colors;
    uint32_t m_Count = 0;
    uint32_t m_UsedCount = 1;
    bool m_UsesSecondColor = false;
};
