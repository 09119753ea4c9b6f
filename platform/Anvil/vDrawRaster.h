#pragma once
#include <Anvil/vDrawChunk.h>

#include <array>
#include <cstdint>
#include <span>
#include <vector>

// Draws primitives into one tile of the screen: finds the texels whose centres they cover, and runs the
// program for those that aren't hidden. What a texel gets doesn't depend on the tiles.
class vDrawRaster {
public:
    vDrawRaster(const vSoftwareDevice::Rectangle& tile, const vDrawTargets& targets);

    void Draw(const vDrawChunk& chunk, const vDrawChunk::Primitive& primitive);
    // The texels that wait for others. The last call after the last primitive
    void WriteSorted();

private:
    using Vertex = vDrawChunk::Vertex;
    using Values = std::array<float, vDrawState::kMaxValues>;

    // Where a texel lies between the corners, on the screen: shares of the second and third one.
    struct Shares {
        double m_Second = 0;
        double m_Third = 0;
    };

    // A texel that waits for those behind it.
    struct SortedTexel {
        const vDrawState* m_State;
        int32_t m_X;
        int32_t m_Y;
        // Where it lies, as exactly as rasterising can tell: without the bias, which would push steep faces
        // behind others.
        double m_Nearest;
        double m_Farthest;
        float m_Depth;
        uint32_t m_Previous;  // that waits at the same place on the screen
        bool m_IsFrontFace;
        vDrawProgram::Float4 m_Color;
        vDrawProgram::Float4 m_SecondColor;
    };

    // One of the texels that wait at the same place on the screen.
    struct Layer {
        double m_Nearest;
        double m_Farthest;
        bool m_IsBackFace;
        uint32_t m_Texel;
    };

    void _DrawTriangle();
    void _DrawLine();
    void _DrawPoint();

    void _SetCorners(const Vertex& a, const Vertex& b, const Vertex& c);
    // A triangle, by its slopes and the bias of its state.
    void _PushBack(const Vertex& a, const Vertex& b, const Vertex& c);
    // Texels [begin, end) of a row, by a program that runs rows.
    template <class GetShares>
    void _DrawRow(int32_t begin, int32_t end, int32_t y, const GetShares& getShares);
    // Unless it is hidden. across: as vDrawOutput::Depth has it
    [[gnu::always_inline]] void _DrawTexel(int32_t x, int32_t y, const Shares& shares, float acrossX = 0,
                                           float acrossY = 0);
    void _RunTexel(int32_t x, int32_t y, const Shares& shares, double place, const vDrawOutput::Depth& depth);
    // By how much the primitive's depth changes to the next texels, in both directions together.
    double _GetSlope() const;
    // How far a texel may lie behind a surface and still be in its plane.
    double _GetTestTolerance(double place, const Shares& shares, double slope) const;
    // How far rounding may have moved a depth in a plane with that slope.
    double _GetTolerance(double place, const Shares& shares, double slope) const;
    void _AddSorted(const SortedTexel& texel);
    uint32_t& _GetLastSorted(const SortedTexel& texel);
    void _SortLayers();
    bool _IsFrontBehindItsBack(std::span<const Layer> layers) const;
    float _GetInverseW(float second, float third) const {
        const auto [a, b, c] = m_InverseW;
        return a + (b - a) * second + (c - a) * third;
    }
    // The perspective-correct values there; false where the plane of the primitive has no place.
    bool _GetValues(const Shares& shares, Values& values) const;
    void _Mix(float second, float third, float* values) const;

    vSoftwareDevice::Rectangle m_Tile;
    // Of the target. A picture that is too large to keep them has them only here, while the tile is drawn.
    vSurfaceTexels m_Surfaces;
    std::vector<vSurfaceTexel> m_OwnSurfaces;

    // Of the current primitive
    const vDrawChunk* m_Chunk = nullptr;
    const vDrawChunk::Primitive* m_Primitive = nullptr;
    const vDrawState* m_State = nullptr;
    vSoftwareDevice::Rectangle m_Texels;  // its part of the tile
    std::array<const float*, 3> m_CornerValues = {};
    std::array<float, 3> m_InverseW = {};
    std::array<double, 3> m_Depths = {};
    float m_DepthBias = 0;
    double m_Rounding = 0;
    double m_MostRounding = 0;  // how far its tolerance may go beyond what surfaces are pushed back
    float m_Farthest = 1;       // depth that it may have
    Shares m_StepRight;         // from one texel to the next
    Shares m_StepDown;
    bool m_IsFlat = false;           // seen without perspective
    vSurfaceTexel::Slopes m_Slopes;  // of a surface

    Values m_Values;
    Values m_ValuesRight;
    Values m_ValuesNext;
    vDrawProgram::TexelInput m_Input;
    vDrawProgram::Face m_Face;
    std::vector<SortedTexel> m_SortedTexels;
    std::vector<uint32_t> m_LastSorted;  // for each texel of the tile, that waits there
    std::vector<Layer> m_Layers;
};
