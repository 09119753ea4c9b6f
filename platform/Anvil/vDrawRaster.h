#pragma once
#include <Anvil/vDrawChunk.h>
#include <Anvil/vSortedTexels.h>

#include <array>
#include <cstdint>
#include <vector>

// Draws primitives into one tile of the screen: finds the texels whose centres they cover, and runs the
// program for those that aren't hidden. What a texel gets doesn't depend on the tiles.
class vDrawRaster {
public:
    vDrawRaster(const vSoftwareDevice::Rectangle& tile, const vDrawTargets& targets);

    void Draw(const vDrawChunk& chunk, const vDrawChunk::Primitive& primitive);
    // After the last primitive
    void Finish();

private:
    using Vertex = vDrawChunk::Vertex;

    // Where a texel lies between the corners, on the screen: shares of the second and third one.
    struct Shares {
        double m_Second = 0;
        double m_Third = 0;
    };

    // Of texels that passed the depth test, until the program runs for them. Opaque faces without holes wait
    // for those after them in the same draw, so that also the small triangles of a fine mesh fill groups.
    struct Group : vDrawProgram::Texels {
        Each<float> m_Second;  // their Shares
        Each<float> m_Third;
        Each<double> m_Tolerances;  // of sorted ones
        std::array<vDrawProgram::Face, kMost> m_FacesOfAll;
        uint32_t m_FaceCount = 0;

        // To the place of one that isn't drawn.
        void Move(uint32_t from, uint32_t to) {
            const auto move = [&](auto&... values) { ((values[to] = values[from]), ...); };
            move(m_X, m_Y, m_Places, m_Depths, m_Second, m_Third, m_AcrossX, m_AcrossY);
        }
    };

    // The first texel of those side by side.
    struct Row {
        int32_t m_X;
        int32_t m_Y;
        double m_Second;  // its Shares
        double m_Third;
    };

    void _DrawTriangle();
    void _DrawLine();
    // Whether the pattern leaves out a step of the line. start, length: along the steps, in subpixels
    bool _IsInGap(int32_t step, double start, double length) const;
    // Tells m_Depths of a line that may lie on a round face.
    [[gnu::noinline]] void _SetCurve(const Vertex& a, const Vertex& b);
    void _DrawPoint();

    void _SetCorners(const Vertex& a, const Vertex& b, const Vertex& c);
    // A triangle, by its slopes and the bias of its state.
    void _PushBack(const Vertex& a, const Vertex& b, const Vertex& c);
    // Put texels into the group, unless they are hidden: of a face those side by side, with the Shares of the
    // first one; of a line or point one.
    void _AddRow(int32_t x, int32_t y, int32_t count, const Shares& first);
    void _PlaceRow(const Row& row, Group& group, uint32_t begin, uint32_t end) const;
    void _AddTexel(int32_t x, int32_t y, const vDrawDepths::Depth& depth, float second);
    // Of the primitive, which may be pulled forward. stored: as the texture gets it
    vDrawDepths::Depth _GetDepth(double place, float stored, float acrossX = 0, float acrossY = 0) const;
    // place: where it lies, wherever its depth is pulled forward to
    bool _IsHidden(int32_t x, int32_t y, const vDrawDepths::Depth& depth, double place, float second,
                   float third) const;
    uint32_t _MakeRoom();  // for the next texel, and where it goes
    // Finds what the program gets for the primitive's texels: then they no longer need it.
    void _EndPrimitive();
    void _LeaveOutCut();
    void _FindValues();
    void _FindPointPlaces();
    float _FindTurn() const;
    // Has the program run for the group, and writes it.
    void _RunGroup();
    void _TestLast(const Group::Each<double>& places);
    // By how much the primitive's depth changes to the next texels, in both directions together.
    double _GetSlope() const;
    // How far a texel may lie behind a surface and still be in its plane.
    double _GetTestTolerance(double place, float second, float third, double slope) const;
    // How far rounding may have moved a depth in a plane with that slope.
    double _GetTolerance(double place, float second, float third, double slope) const;
    // The view that the primitive is seen in.
    bool _IsParallel() const { return m_IsFlat && m_InverseW[0] == 1; }
    float _GetInverseW(float second, float third) const {
        const auto [a, b, c] = m_InverseW;
        return a + (b - a) * second + (c - a) * third;
    }
    // Of the second and third corner, as far away as they are.
    std::pair<float, float> _GetSharesInSpace(float second, float third) const {
        if (m_IsFlat) {
            return {second, third};
        }
        const float w = 1 / std::max(_GetInverseW(second, third), m_LeastInverseW);
        return {second * (m_InverseW[1] * w), third * (m_InverseW[2] * w)};
    }

    vSoftwareDevice::Rectangle m_Tile;
    // Of the target. A picture that is too large to keep them has them only here, while the tile is drawn.
    vSurfaceTexels m_Surfaces;
    std::vector<vSurfaceTexel> m_OwnSurfaces;

    // Of the current primitive
    const vDrawChunk* m_Chunk = nullptr;
    const vDrawChunk::Primitive* m_Primitive = nullptr;
    const vDrawState* m_State = nullptr;
    vDrawDepths m_Depths;                 // the state's, for this tile
    vSoftwareDevice::Rectangle m_Texels;  // its part of the tile
    std::array<const float*, 3> m_CornerValues = {};
    std::array<float, 3> m_InverseW = {};
    float m_LeastInverseW = 0;                  // also of texels beside the primitive
    std::array<double, 3> m_CornerDepths = {};  // of the first one, and from it to the others
    float m_DepthBias = 0;
    double m_Rounding = 0;
    double m_MostRounding = 0;  // how far its tolerance may go beyond what surfaces are pushed back
    float m_Farthest = 1;       // depth that it may have
    Shares m_StepRight;         // from one texel to the next
    Shares m_StepDown;
    bool m_IsFlat = false;           // seen without perspective
    vSurfaceTexel::Slopes m_Slopes;  // of a face

    Group m_Group;
    uint32_t m_First = 0;  // of the current primitive in the group
    vSortedTexels m_Sorted;
};
