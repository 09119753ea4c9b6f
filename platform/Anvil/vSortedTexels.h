#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vSurfaceTexel.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

struct vDrawState;

// Half-transparent texels of one tile, whose programs have run. They wait until all are known, and are mixed
// from the farthest to the nearest.
class vSortedTexels {
public:
    using Texels = vDrawProgram::Texels;

    explicit vSortedTexels(const vSoftwareDevice::Rectangle& tile) : m_Tile(tile) {}

    // Those of the group that are drawn. tolerances: how far rounding may have moved each
    void Add(const vDrawState& state, const Texels& group, const Texels::Each<double>& tolerances);
    // Writes all that wait, and forgets them. room: an empty group to work in
    void Write(const vSurfaceTexels& surfaces, Texels& room);

private:
    // They are many, so that their size decides how fast they are.
    struct Texel {
        // Where it lies, as exactly as rasterising can tell: without the bias, which would push steep faces
        // behind others.
        double m_Place;
        float m_Tolerance;
        float m_Depth;
        uint32_t m_X : 16;  // in the tile
        uint32_t m_Y : 14;
        uint32_t m_IsFrontFace : 1;
        uint32_t m_IsEdge : 1;  // between corners of faces
        // Of those that wait at the same place on the screen: the one before it, or, once they are in order,
        // the one in front of it.
        uint32_t m_Next;
        uint32_t m_Draw;                 // its number in m_Draws
        vSurfaceTexel::Slopes m_Slopes;  // of a face
        vDrawProgram::Float4 m_Color;
    };

    struct Draw {
        const vDrawState* m_State;
        uint32_t m_Mixing;  // the same as of the last one when the colours of both are mixed alike
    };

    // One of those that wait at the same place on the screen.
    struct Layer {
        double m_Nearest;
        double m_Farthest;
        bool m_IsBackFace;
        uint32_t m_Texel;
    };

    uint32_t& _GetLast(uint32_t x, uint32_t y) {
        return m_Last[y * static_cast<size_t>(m_Tile.m_Right - m_Tile.m_Left) + x];
    }
    // Of texels that each lie at another place. Returns how many of the places have more, and puts the next
    // ones there into `texels`.
    size_t _WriteFarthest(std::span<uint32_t> texels, const vSurfaceTexels& surfaces, Texels& room) const;
    // Of those at the place of the last one. Returns the farthest.
    uint32_t _PutInOrder(uint32_t last);
    void _SortLayers(std::vector<Layer>& layers) const;
    bool _IsBefore(const Layer& edge, const Layer& face) const;
    bool _IsFrontBehindItsBack(std::span<const Layer> layers) const;

    const vSoftwareDevice::Rectangle m_Tile;
    std::vector<Texel> m_Texels;
    std::vector<Draw> m_Draws;                         // of them, in their order
    std::vector<vDrawProgram::Float4> m_SecondColors;  // of them, as far as a draw needs any
    std::vector<uint32_t> m_Last;                      // for each place in the tile, that waits there
    std::vector<Layer> m_Layers;                       // without edges
    std::vector<Layer> m_Edges;
};
