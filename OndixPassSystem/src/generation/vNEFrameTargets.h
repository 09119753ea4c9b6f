#pragma once
#include <array>
#include <string>

#include "generation/vNEHashGridState.h"
#include "model/vNEPassSystemFBO.h"
#include "model/vNEPassSystemGBufferOutputs.h"

struct vNEShadowTargets {
    std::string m_Buffer;  // the matrices of all layers

    std::string m_Map;
    std::string m_MultisampledMap;
    std::string m_Color;
    std::string m_MultisampledColor;
    std::string m_Blurred;
    std::string m_Z;
    std::string m_MaxZ;
    std::string m_PointMap;    // the faces as layers
    std::string m_PointDepth;  // as cubes
    std::string m_PointBlurred;
    std::string m_PointBlurredCube;
    std::string m_Transparent;
    std::string m_TransparentBlur;
    std::string m_TransparentPoint;

    std::string m_Ground;
};

struct vNELightingTargets {
    std::string m_LookUp;
    std::string m_Diffuse;
    std::string m_Specular;
    bool m_DiffuseIsBC6H = false;
    bool m_SpecularIsBC6H = false;
    std::string m_DualParaboloid;
    std::string m_CloudShadowMap;
};

struct vNEReflectionTargets {
    std::string m_Vectors;
    std::string m_Output;
    std::string m_PositionMap;  // where the output's rays start
    std::string m_TransparentOutput;
    std::array<std::string, 2> m_RayTracerColor;  // the second one of the right eye
};

// The picture of the transparent, the opaque and the other elements of a large assembly, each drawn over
// several frames.
struct vNELargeAsmTargets {
    std::string m_OpaqueColor;
    std::string m_OpaqueDepth;
    std::string m_TranspColor;
    std::string m_TranspDepth;
    std::string m_OtherColor;
};

// What the eyes see; index 0 left, 1 right. High resolution is that of a headset's inner displays.
struct vNEStereoTargets {
    std::array<std::string, 2> m_Color;
    std::array<std::string, 2> m_HighResColor;
    std::array<std::string, 2> m_Depth{"Auto", "Auto"};
    std::array<std::string, 2> m_HighResDepth{"Auto", "Auto"};
};

// The names of the targets, buffers and textures that one generator makes and others read. A name is empty
// until its resource was declared, and all are empty again in the next generation. Names that only one
// generator needs stay with it.
struct vNEFrameTargets {
    using ELocation = vNEPassSystemGBufferOutputs::ELocation;

    // What the frame is drawn into
    std::string m_BackBufferColor;
    std::string m_BackBufferDepth;
    std::array<vNEPassSystemFBO, 2> m_EyeFBOs;  // left, right
    bool m_OutputToTexture = false;
    bool m_HasEyeLayers = false;  // as that texture

    // Appended to the names of targets: nothing, or "_MSAAx" and the samples, "_Res-" and the render size
    std::string m_MSAASuffix;
    std::string m_ResolutionSuffix;

    // Main rendering
    std::string m_SceneDepth;
    std::string m_SceneDepthMSAA;
    std::string m_MainColor;
    std::string m_MainColorMSAA;
    std::string m_SpriteColor;
    std::string m_SpriteDepth;
    std::string m_ViewportColor;
    std::string m_ViewportDepth;
    std::array<std::string, 2> m_OcclusionDepth;  // left or mono, right
    std::string m_ProfilingData;

    // The frame's map of each G-buffer output, by location. Empty where there is none.
    std::array<std::string, 20> m_Outputs;
    std::string m_GPUPickingMap;  // with one sample per pixel, to be read back
    std::string m_GBufferZ;
    std::string m_ZMapCopy;  // readable by effects while the scene is drawn
    std::string m_ZMapWithTransparency;

    // Scene passes
    std::array<std::string, 3> m_CappingMaps;  // data, colour, normal
    std::string m_GPUPickingCappingMap;
    std::string m_GPUSectionProfileData;
    std::string m_CurveClippingData;
    std::array<std::string, 3> m_SparseColor;  // by slot

    // Ray tracing
    std::string m_AccelerationStructure;
    std::string m_DebugBVHPass;
    bool m_DebugBVHFlag = false;  // the second one of the host's settings
    std::string m_DebugBVHMap;

    // Post effects
    std::string m_ExposureMap;
    std::string m_LastLuminanceMap;
    std::string m_BloomMap;
    std::string m_MirrorMap;
    std::string m_VoxelMap;

    vNEShadowTargets m_Shadows;
    vNELightingTargets m_Lighting;
    vNEReflectionTargets m_Reflections;
    vNEHashGridState m_HashGrid;
    vNELargeAsmTargets m_LargeAsm;
    vNELargeAsmTargets m_LargeAsmMirror;
    vNEStereoTargets m_Stereo;
};
