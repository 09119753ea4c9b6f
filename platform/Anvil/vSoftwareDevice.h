#pragma once
#include <Anvil/vCommandList.h>
#include <Anvil/vRenderStates.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

class vDrawProgram;
struct vDrawState;

// Draws meshes into textures of the graphics core, on all cores and with the same result on any number of
// them. Bad handles, indices outside their buffer and numbers that aren't finite draw nothing and write
// nowhere.
class vSoftwareDevice {
public:
    // One layer of a level. Texture 0: there is none.
    struct Target {
        bool operator==(const Target&) const = default;

        uint32_t m_Texture = 0;
        uint32_t m_Level = 0;
        uint32_t m_Layer = 0;
    };

    // Corners in pixels, row 0 first.
    struct Rectangle {
        bool operator==(const Rectangle&) const = default;

        int32_t m_Left = 0;
        int32_t m_Top = 0;
        int32_t m_Right = 0;
        int32_t m_Bottom = 0;

        bool IsEmpty() const { return m_Left >= m_Right || m_Top >= m_Bottom; }
        bool Overlaps(const Rectangle& other) const { return !Intersect(other).IsEmpty(); }
        Rectangle Intersect(const Rectangle& other) const {
            return {std::max(m_Left, other.m_Left), std::max(m_Top, other.m_Top),
                    std::min(m_Right, other.m_Right), std::min(m_Bottom, other.m_Bottom)};
        }
        Rectangle Grow(int32_t margin) const {
            return {m_Left - margin, m_Top - margin, m_Right + margin, m_Bottom + margin};
        }
        // The smallest one that holds both.
        Rectangle Join(const Rectangle& other) const {
            return {std::min(m_Left, other.m_Left), std::min(m_Top, other.m_Top),
                    std::max(m_Right, other.m_Right), std::max(m_Bottom, other.m_Bottom)};
        }
    };

    struct Output {
        bool operator==(const Output&) const = default;

        std::vector<Target> m_Colors;
        Target m_DepthStencil;
        // Where clip space lies; empty: the whole of the targets.
        Rectangle m_Viewport;
        std::array<float, 2> m_DepthRange = {0, 1};
        // Texels side by side that become one pixel when the picture is done: more than 1 where it is
        // smoothed. Of the states, widths and dashes of lines and the slopes of faces count in pixels.
        int32_t m_Samples = 1;
        // Texels that are blended and tested for depth come from the farthest to the nearest, whatever the
        // order of the draws and their triangles, up to half a million of them at a time. They have one
        // colour. Draws that aren't both keep their place among the others.
        bool m_IsSortedByDepth = false;

        // Where clip space lies. targets: the whole of them
        Rectangle GetPlace(const Rectangle& targets) const {
            const bool isWhole =
                m_Viewport.m_Right <= m_Viewport.m_Left || m_Viewport.m_Bottom <= m_Viewport.m_Top;
            return isWhole ? targets : m_Viewport;
        }
    };

    // The whole states: what passes and draws override is in them already.
    struct Draw {
        // Rather than lines and points, which are wider than their vertices.
        bool HasFaces() const;

        const vDrawProgram* m_Program = nullptr;
        std::shared_ptr<const void> m_Constants;  // given to the program as it is
        uint32_t m_Mesh = 0;
        // Its draw commands run in order; null: none.
        const vCommandList* m_Commands = nullptr;
        // The numbers of primitives that aren't drawn, in order; null: none.
        std::shared_ptr<const std::vector<uint64_t>> m_LeftOut;
        // The same for draws that share the faces of one surface; null: it has its own.
        const void* m_Surface = nullptr;
        // The mesh is a square over the whole viewport, whose first corners are the lower left, lower right
        // and upper left one. No depths count, and the program asks for no more than places and varyings.
        bool m_FillsViewport = false;

        vRasterizerState::Desc m_Rasterizer;
        vDepthStencilState::Desc m_DepthStencil;
        vBlendState::Desc m_Blend;
        // That the first target gets, whatever the program and the states give.
        std::optional<float> m_Alpha;
        bool m_HasScissor = false;
        Rectangle m_Scissor;
    };

    // Runs the draws as if one came after the other, and returns when all texels are written.
    static void Run(const Output& output, const std::vector<Draw>& draws);
    // The same for those who draw often: the device works in that memory, whatever is in it, and leaves it.
    static void Run(const Output& output, const std::vector<Draw>& draws, std::vector<vDrawState>& memory);

    // Without drawing, measurements show the engine alone. On at start.
    static void SetDrawing(bool isOn);
    static bool IsDrawing();
};
