#pragma once
#include <Anvil/vSurfaceTexel.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

// What stands in for a pair of shaders: one function for a vertex, one for a texel. A program has no state of
// its own; what a draw gives it (parameters, textures, constant buffers) lies behind the draw's pointer to
// constants. Worker threads call both functions at the same time.
class vDrawProgram {
public:
    static constexpr uint32_t kMaxVaryings = 32;
    static constexpr uint32_t kMaxClipDistances = 8;
    static constexpr uint32_t kMaxTargets = 8;

    using Float4 = std::array<float, 4>;
    using Double4 = std::array<double, 4>;

    struct VertexInput {
        // In the order of GetAttributes. What the mesh doesn't have is (0, 0, 0, 1).
        const Float4* m_Attributes = nullptr;
        const bool* m_HasAttribute = nullptr;
        bool m_NeedsRounding = false;
        bool m_NeedsVaryings = true;  // otherwise only its place
    };

    struct VertexOutput {
        // In clip space. Far away, the depths of parts differ by less than the steps of a float.
        Double4 m_Position = {0, 0, 0, 1};
        // Where it is needed: how far the rounded coordinates of the mesh may have moved its depth, times the
        // square of w. Texels within that count as equally far.
        double m_Rounding = 0;
        float m_PointSize = 1;                                      // in pixels
        std::array<float, kMaxClipDistances> m_ClipDistances = {};  // what lies below 0 is cut off
        std::array<float, kMaxVaryings> m_Varyings;                 // the first GetVaryingCount count
    };

    // That a primitive lies in. A line knows its face when it borders a triangle.
    struct Face {
        std::array<const Double4*, 3> m_Corners;  // in clip space
        // Room for the program, which finds it once for all texels
        std::optional<std::array<float, 3>> m_Normal;
    };

    struct TexelInput {
        int32_t m_X = 0;  // the texel
        int32_t m_Y = 0;
        float m_Depth = 0;  // as the state doesn't bias it
        bool m_IsFrontFace = true;
        float m_PointX = 0;  // place within a point, 0 to 1
        float m_PointY = 0;
        const float* m_Varyings = nullptr;  // perspective-correct
        const float* m_ClipDistances = nullptr;
        // Of a program that uses them: the same one texel to the right, for derivatives
        const float* m_VaryingsRight = nullptr;
        const float* m_VaryingsNext = nullptr;  // and one row further
        Face* m_Face = nullptr;
    };

    struct TexelOutput {
        // Those of the draw's targets are given as 0.
        std::array<Float4, kMaxTargets> m_Colors;
        Float4 m_SecondColor = {};  // second source of blend factors
        // Given; only a program that MovesTexels may change them.
        float m_Depth = 0;      // that the texture gets
        double m_Unbiased = 0;  // where the texel lies
        vSurfaceTexel::Slopes m_Slopes;
    };

    // Texels side by side.
    struct RowInput {
        uint32_t m_Count = 0;
        const float* m_Varyings = nullptr;  // those of each texel in turn
    };

    virtual ~vDrawProgram() = default;

    // Names of the vertex attributes that it reads, as layouts name them.
    virtual const std::vector<std::string_view>& GetAttributes() const = 0;
    virtual uint32_t GetVaryingCount(const void* constants) const = 0;
    virtual uint32_t GetClipDistanceCount(const void* constants) const = 0;
    // Whether RunTexel reads the varyings of the neighbouring texels; false saves their interpolation.
    virtual bool UsesNeighbours(const void* /*constants*/) const { return true; }
    // Whether RunTexel changes depths; then texels are tested only after it.
    virtual bool MovesTexels(const void* /*constants*/) const { return false; }

    virtual void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const = 0;
    // False: the texel isn't drawn, neither colour nor depth.
    virtual bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const = 0;

    // A program that gives every texel one colour, whatever the face, can draw many at once: what fills the
    // screen takes a fraction of the time then. RunRow gives what RunTexel would.
    virtual bool RunsRows(const void* /*constants*/) const { return false; }
    virtual void RunRow(const void* /*constants*/, const RowInput& /*input*/, Float4* /*colors*/) const {}
};
