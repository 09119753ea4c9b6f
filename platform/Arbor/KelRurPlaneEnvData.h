#pragma once
#include <Abacus/KelMathTypes.h>
#include <Arbor/KelBoundingElement.h>
#include <Arbor/KelRurColor.h>
#include <Arbor/KelRurParameters.h>
#include <Spindle/KelString.h>

#include <array>
#include <cstdint>

// A ground plane of the environment and how it mirrors the scene: parts, and backgrounds that turn with the
// camera.
struct KelRurPlaneEnvData {
    uint32_t m_Active = 0;
    uint32_t m_Kind = 0;  // 1: ray-traced Earth

    uint32_t m_Reflection = 0;         // needs RurQualityData::m_GroundReflectionLevel, too
    float m_MirrorCoefficient = 0.0f;  // strength of the reflection; 0: none
    float m_MirrorResolutionScale = 1.0f;
    // The mirror is always sharp: these six change nothing.
    float m_MirrorBlurSize = 0.0f;  // pixels
    uint32_t m_MirrorBlurIterations = 0;
    uint32_t m_MirrorBlurAlpha = 0;
    uint32_t m_FireflyFilter = 0;
    float m_FireflyStrength = 0.0f;
    float m_FireflyThreshold = 0.0f;

    std::array<uint32_t, 2> m_MirrorBackgroundOnly = {};  // with both, no parts are mirrored
};

// Surface of a ground that an effect draws.
struct KelRurPlaneShaderData {
    KelString m_EffectName;
    KelRurParameters m_Parameters;
    uint32_t m_TessellationCount = 0;
    uint8_t m_Lit = 0;
    uint8_t m_InBounds = 0;  // the host's: a ground that is drawn counts in the bounds anyhow

    bool operator==(const KelRurPlaneShaderData&) const = default;
};

// Surface of a ground that only shows what the scene casts on it.
struct KelRurFacticeCatcherData {
    uint32_t m_Shadow = 0;
    uint32_t m_Mirror = 0;

    bool operator==(const KelRurFacticeCatcherData&) const = default;
};

// A ground plane with its placement, surface, grid and the background that it draws.
struct KelRurPlaneEnvExtendedData : KelRurPlaneEnvData {
    enum ETextureType : uint32_t { eBasic = 0, eShader = 3, eFacticeCatcher = 4, eNoSurface = 5 };

    // placement
    uint32_t m_PlacementMode = 0;  // 0 to 3 below the scene, 4 and 5 fixed
    KelMathPoint m_PlaneOrigin;
    KelMathDirectionf m_PlaneNormal;
    std::array<double, 6> m_Orientation = {};  // the plane's axes; any two that fit the normal when zero
    std::array<uint32_t, 2> m_PlacementValues = {};
    uint32_t m_PlacementSwitch = 0;
    float m_SizeFactor = 1.0f;  // these two change nothing; the size is m_ExtentFactor's
    float m_Height = 0.0f;
    uint8_t m_HideWhenFaded = 0;

    // surface
    uint32_t m_Material = 0;  // whether the surface is drawn
    uint32_t m_TextureType = eBasic;
    KelRurPlaneShaderData m_ShaderData;
    KelRurFacticeCatcherData m_FacticeCatcherData;
    uint32_t m_TwoSided = 0;
    uint32_t m_FadeExponent = 8;   // the higher, the later the ground fades when it is seen from the side
    uint32_t m_RadiusRatio = 100;  // percent
    uint32_t m_RadiusFading = 0;   // 1 cubic, 2 bicubic
    float m_ExtentFactor = 1.0f;
    uint32_t m_ColorMode = 0;  // 2: the background has the second colour
    KelRurColor m_Color{200, 200, 200, 255};
    KelRurColor m_SecondColor;
    float m_Brightness = 1.0f;
    float m_MirrorRoughness = 0.0f;  // these three change nothing
    float m_MirrorScaleFactor = 0.0f;
    float m_Lighting = 0.0f;

    // grid
    uint32_t m_Grid = 0;
    uint32_t m_GridLineCount = 0;
    uint32_t m_GridSubdivisions = 0;
    KelRurColor m_GridColor{100, 100, 100, 255};
    KelRurColor m_GridSubLineColor{160, 160, 160, 255};
    std::array<float, 2> m_GridOffset = {};  // of the placement mode 4
    float m_GridSpacing = 0.0f;              // 0 or less: the line count applies

    // background drawn on the plane's side of the horizon
    uint32_t m_Background = 0;
    uint32_t m_BackgroundShape = 0;  // 0 plane, 1 sphere
    KelString m_BackgroundEffectName;
    KelRurParameters m_BackgroundParameters;
    uint32_t m_BackgroundRatio = 100;  // percent
    std::array<uint32_t, 2> m_BackgroundValues = {};

    bool m_PrePassZ = false;
    uint32_t m_PrePassZKind = 0;  // 0, 1

    uint32_t GetTextureType() const { return m_TextureType; }
    // Null for the other texture types.
    const KelRurPlaneShaderData* GetShaderData() const {
        return m_TextureType == eShader ? &m_ShaderData : nullptr;
    }
    const KelRurFacticeCatcherData* GetFacticeCatcherData() const {
        return m_TextureType == eFacticeCatcher ? &m_FacticeCatcherData : nullptr;
    }
    bool IsPrePassZNecessary() const { return m_PrePassZ; }

    // The box, minimum and maximum, that the ground lies under: the scene's, or the one around the scene's
    // sphere while the scene's box is empty.
    void ComputeBoundingBox(const KelMathPoint& sceneMinimum, const KelMathPoint& sceneMaximum,
                            const Kel3DBoundingSphere& sceneSphere, double box[6]) const;
    // An orthonormal frame and the radius that covers the box. The fixed placements keep the plane's origin,
    // the others lie below the box.
    void ComputePosition(const double box[6], KelMathPoint& origin, KelMathDirection& normal,
                         KelMathDirection& u, KelMathDirection& v, float& radius) const;
};
