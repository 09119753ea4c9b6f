#pragma once
#include <array>
#include <cstdint>

// Fixed-function states of a draw. Each kind has two records: `Desc`, a whole state or, with a field mask,
// the part of one that a pass claims; and `Override`, the compact part that one draw of the retained scene
// changes. All are plain values, zero by default, without hidden padding, so that they can be compared and
// hashed byte by byte.

struct vComparison {
    enum Type : uint32_t { Never, Equal, NotEqual, Less, LessEqual, Greater, GreaterEqual, Always };
};

// Of the value that is stored.
struct vStencilOperation {
    enum Type : uint32_t {
        Keep,
        Zero,
        Replace,  // by the reference
        IncrementClamped,
        DecrementClamped,
        Invert,
        Increment,  // beyond 255 from 0 again
        Decrement,
    };
};

struct vBlendFactor {
    enum Type : uint32_t {
        Zero = 0,
        One = 1,
        SourceColor = 2,
        InverseSourceColor = 3,
        SourceAlpha = 4,
        InverseSourceAlpha = 5,
        StoredColor = 6,
        InverseStoredColor = 7,
        StoredAlpha = 8,
        InverseStoredAlpha = 9,
        SecondColor = 12,  // of the program's second source
        InverseSecondColor = 13,
        SecondAlpha = 14,
        InverseSecondAlpha = 15,
    };
};

struct vBlendOperation {
    enum Type : uint32_t { Add, Subtract, SubtractSource, Minimum, Maximum };
};

struct vRasterizerState {
    // Bits of Desc::m_Flags; bits 0 to 15 are the line-stipple pattern.
    enum Flag : uint32_t {
        eStipplePattern = 0xFFFF,
        eSolidFill = 1u << 16,
        eCullFront = 1u << 17,
        eCullBack = 2u << 17,
        eCullMode = eCullFront | eCullBack,
        eFrontFace = 1u << 19,
        eStencilDraw = 1u << 20,
        eScissor = 1u << 21,
        eFlag26 = 1u << 26,
        eLineAntialiasing = 1u << 27,
        eLineStipple = 1u << 28,
    };

    // Bits of Desc::m_FieldMask
    enum Field : uint64_t {
        eFieldFill = 0x1,
        eFieldCull = 0x2,
        eFieldFrontFace = 0x4,
        eFieldDepthBias = 0x8,
        eFieldDepthBiasClamp = 0x10,
        eFieldSlopeBias = 0x20,
        eFieldStencilDraw = 0x40,
        eFieldScissor = 0x80,
        eFieldFlag26 = 0x400,
        eFieldLineAntialiasing = 0x800,
        eFieldLineWidth = 0x1000,
        eFieldLineStipple = 0x2000,
        eFieldStippleFactor = 0x4000,
        eFieldStipplePattern = 0x8000,
    };

    struct Desc {
        uint32_t m_StippleFactor = 0;
        uint32_t m_Flags = 0;
        float m_DepthBias = 0;
        float m_DepthBiasClamp = 0;
        float m_SlopeBias = 0;
        float m_LineWidth = 0;
        uint64_t m_FieldMask = 0;

        bool operator==(const Desc&) const = default;
    };

    struct Override {
        // Bits of m_Mask: the fields that count
        enum Mask : uint8_t {
            eFill = 1,
            eLineWidth = 2,
            eStipple = 4,
            eFrontFace = 8,
            eSmoothLines = 16,
            eByte21 = 32,
            eCull = 64,
        };

        uint32_t m_FillMode = 0;  // 0 wireframe, 1 solid
        uint32_t m_CullMode = 0;  // 0 none, 2 back faces
        float m_LineWidth = 0;
        uint32_t m_Stipple2 = 0;
        uint16_t m_Stipple1 = 0;
        uint8_t m_FrontFace = 0;
        uint8_t m_SmoothLines = 0;
        uint8_t m_Mask = 0;
        uint8_t m_Byte21 = 0;
        uint8_t m_Padding[2] = {};

        // Gives the state the fields that count.
        void ApplyTo(Desc& desc) const;

        bool operator==(const Override&) const = default;
    };
};

struct vDepthStencilState {
    struct Face {
        static constexpr std::array<uint32_t, 3> kUsualRest = {255, 0, 0};

        uint32_t m_Fail = vStencilOperation::Keep;       // the stencil test
        uint32_t m_DepthFail = vStencilOperation::Keep;  // only the depth test
        uint32_t m_Pass = vStencilOperation::Keep;
        uint32_t m_Comparison = vComparison::Never;  // of the reference with the stored value
        std::array<uint32_t, 3> m_Rest{};            // not known

        bool operator==(const Face&) const = default;
    };

    // Bits of Desc::m_FieldMask
    enum Field : uint32_t {
        eFieldDepthTest = 1,
        eFieldDepthWrite = 2,
        eFieldComparison = 4,
        eFieldStencil = 8,  // every stencil field
    };

    struct Desc {
        uint8_t m_DepthTest = 0;
        uint8_t m_DepthWrite = 0;
        uint8_t m_Padding0[2] = {};
        uint32_t m_Comparison = vComparison::Never;  // of the new depth with the stored one
        uint8_t m_Stencil = 0;
        uint8_t m_Padding1[3] = {};
        Face m_Front{};
        Face m_Back{};
        uint8_t m_StencilMask = 0;
        uint8_t m_StencilReference = 0;
        uint8_t m_Padding2[2] = {};
        uint32_t m_FieldMask = 0;

        bool operator==(const Desc&) const = default;
    };

    struct Override {
        // Bits of m_Mask: the fields that count
        enum Mask : uint8_t { eStencil = 1, eDepthTest = 2 };

        Face m_Front{};
        Face m_Back{};
        uint32_t m_Comparison = vComparison::Never;
        uint8_t m_StencilMask = 0;
        uint8_t m_StencilReference = 0;
        uint8_t m_Mask = 0;
        uint8_t m_DepthTest = 0;
        uint8_t m_Byte64 = 0;
        uint8_t m_Stencil = 0;
        uint8_t m_Padding[2] = {};

        void ApplyTo(Desc& desc) const;

        bool operator==(const Override&) const = default;
    };
};

struct vBlendState {
    struct Target {
        // Bits of m_FieldMask, one a field in their order
        enum Field : uint32_t {
            eFieldWriteMask = 1,
            eFieldBlend = 2,
            eFieldLogic = 4,
            eFieldSrcColor = 8,
            eFieldDstColor = 16,
            eFieldColorOp = 32,
            eFieldSrcAlpha = 64,
            eFieldDstAlpha = 128,
            eFieldAlphaOp = 256,
            eFieldLogicOp = 512,
            eFieldAll = 1023,
        };

        uint32_t m_WriteMask = 0;  // 15 = all channels
        uint8_t m_Blend = 0;
        uint8_t m_Logic = 0;
        uint8_t m_Padding[2] = {};
        // vBlendFactor and vBlendOperation
        uint32_t m_SrcColor = vBlendFactor::Zero;
        uint32_t m_DstColor = vBlendFactor::Zero;
        uint32_t m_ColorOp = vBlendOperation::Add;
        uint32_t m_SrcAlpha = vBlendFactor::Zero;
        uint32_t m_DstAlpha = vBlendFactor::Zero;
        uint32_t m_AlphaOp = vBlendOperation::Add;
        uint32_t m_LogicOp = 0;
        uint32_t m_FieldMask = 0;
        uint32_t m_Reserved = 0;

        bool operator==(const Target&) const = default;
    };

    // Bits of Desc::m_FieldMask; bit 3 + t claims the whole target t.
    enum Field : uint32_t {
        eFieldIndependentBlend = 2,
        eFieldTargetCount = 4,
        eFieldTarget0 = 8,
    };

    struct Desc {
        uint8_t m_Byte0 = 0;
        uint8_t m_IndependentBlend = 0;
        uint8_t m_Padding0[2] = {};
        std::array<Target, 8> m_Targets{};
        uint8_t m_TargetCount = 0;
        uint8_t m_Padding1[3] = {};
        uint32_t m_FieldMask = 0;

        bool operator==(const Desc&) const = default;
    };

    struct Override {
        std::array<Target, 8> m_Targets{};
        uint32_t m_Mask = 0;  // bit t: target t counts

        void ApplyTo(Desc& desc) const;

        bool operator==(const Override&) const = default;
    };
};

static_assert(sizeof(vRasterizerState::Desc) == 32 && sizeof(vRasterizerState::Override) == 24);
static_assert(sizeof(vDepthStencilState::Desc) == 76 && sizeof(vDepthStencilState::Override) == 68);
static_assert(sizeof(vBlendState::Desc) == 364 && sizeof(vBlendState::Override) == 356);

// Merges two `Desc` records of one kind by what they claim.
struct vRasterizerStructs_Override {
    // Value mode 3: what `target` claims stays, all else comes from `other`. Value mode 2: what `other`
    // claims replaces the fields of `target`. Mask mode 0 keeps the claims of `target`, 2 adds those of
    // `other`.
    template <class Desc>
    static void ResolveInPlace(Desc& target, const Desc& other, uint32_t valueMode, uint32_t maskMode);
    // Drops all claims. Called with (0, 1, 1).
    template <class Desc>
    static void Clear(Desc& desc, uint32_t, uint32_t, uint32_t);
    // Called with (1, 0).
    template <class Desc>
    static void CopyMasks(Desc& target, const Desc& source, uint32_t, uint32_t);
};

// Table of what draws override, so that a packet carries a handle instead of three records. Entries stay for
// the life of the process. Any thread.
class vStatesOverride {
public:
    struct Records {
        vRasterizerState::Override m_Rasterizer;
        vDepthStencilState::Override m_DepthStencil;
        vBlendState::Override m_Blend;
    };

    // Equal records give the equal handle, three empty ones 0.
    static uint32_t Create(const vRasterizerState::Override& rasterizer,
                           const vDepthStencilState::Override& depthStencil,
                           const vBlendState::Override& blend);
    // null for 0 and unknown handles
    static const Records* Get(uint32_t handle);
};
