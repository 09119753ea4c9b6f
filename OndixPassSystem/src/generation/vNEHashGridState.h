#pragma once
#include <array>
#include <cstdint>
#include <string>

// Sizes, settings and resources of the hash-grid ambient occlusion: computed when its resources are declared
// for an eye, read by its passes and by the scene's.
//
// The grid divides the surfaces of the scene into cells and gathers results in each of them, frame after
// frame. A slot holds one kind of result: the occlusion, or the shadow of one light.
struct vNEHashGridState {
    uint32_t m_Width = 0;  // of the picture
    uint32_t m_Height = 0;
    uint32_t m_HashTableSize = 0;  // in cells
    bool m_Color = false;          // occlusion tinted by image-based lighting
    uint32_t m_ShadowSlotCount = 0;
    uint32_t m_SlotCount = 0;  // 0 while the frame has no hash grid
    bool m_ResultsAsArrays = false;
    bool m_ResultAsFloat16 = false;

    float m_DynamicAccumulationExponent = 0.0f;
    float m_CellSizeInPixels = 0.0f;
    float m_Radius = 0.0f;
    float m_Power = 0.0f;
    float m_RayBudgetPerPixel = 0.0f;
    uint32_t m_MaxSamplesPerCell = 0;

    // Buffers
    std::string m_Keys;
    std::string m_Contributions;
    std::string m_VisualizationData;
    std::string m_TouchedCells;
    std::array<std::string, 2> m_ChangeLists;
    uint32_t m_ChangeCountOffset = 0;  // in bytes: after the entries of a change list
    std::string m_PrefixSum;
    std::string m_PrefixSumPartitions;
    std::string m_CutpointMap;
    std::string m_CutpointMetadata;
    std::string m_VisibilityMask;

    // Targets. Filters go back and forth between the two of a pair; the scene reads the first.
    std::string m_CellIndices;
    std::array<std::string, 2> m_Output;
    std::array<std::string, 2> m_GlossyOutput;
    std::string m_ResultDiffuse;
    std::string m_ResultGlossy;
    std::string m_Visualization;
    std::string m_PositionMap;
    std::string m_GBufferData;

    // Environment
    std::string m_EnvironmentMap;
    std::string m_ConvertedEnvironmentMap;
    bool m_EnvironmentIsCube = false;
    bool m_EnvironmentIsTransformed = false;
};
