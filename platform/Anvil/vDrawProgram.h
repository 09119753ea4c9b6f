#pragma once
#include <Anvil/vSurfaceTexel.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

// What stands in for a pair of shaders: one function for a vertex, one for a group of texels. A program has
// no state of its own; what a draw gives it (parameters, textures, constant buffers) lies behind the draw's
// pointer to constants. Worker threads call both functions at the same time.
class vDrawProgram {
public:
    static constexpr uint32_t kMaxVaryings = 32;
    static constexpr uint32_t kMaxCoordinates = 12;
    static constexpr uint32_t kMaxClipDistances = 8;
    static constexpr uint32_t kMaxTargets = 8;
    static constexpr uint32_t kNone = 0xFFFFFFFF;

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
        float m_PointSize = 1;  // in pixels, which are several texels wide where the picture is smoothed
        std::array<float, kMaxClipDistances> m_ClipDistances = {};  // what lies below 0 is cut off
        std::array<float, kMaxVaryings> m_Varyings;                 // the first GetVaryingCount count
    };

    // That a primitive lies in. A line knows its face when it borders a triangle.
    struct Face {
        std::array<const Double4*, 3> m_Corners;  // in clip space
        bool m_IsFront = true;
        // Room for the program, which finds it once for all texels
        std::optional<std::array<float, 3>> m_Normal;
        // With GetNormal: the square of how far it turns from one texel to the next
        float m_Turn = 0;
    };

    // A group of texels that a program runs for at once. Each value has an array of its own: loops over them
    // use the whole width of the processor's registers. What lies behind m_Count may be written, too.
    struct alignas(64) Texels {
        static constexpr uint32_t kMost = 64;
        template <class Value>
        using Each = std::array<Value, kMost>;

        uint32_t m_Count = 0;
        uint32_t m_VaryingCount = 0;
        bool m_IsRow = false;  // each lies right beside the one before it
        // Given; only a program that MovesTexels may change them.
        Each<double> m_Places;  // where they lie
        Each<float> m_Depths;   // that the texture gets
        Each<vSurfaceTexel::Slopes> m_Slopes;

        // Given
        Each<int32_t> m_X;
        Each<int32_t> m_Y;
        Each<float> m_AcrossX;  // from the texel's centre to where its line or point passes, in texels
        Each<float> m_AcrossY;
        Each<float> m_PointX;  // in a point, 0 to 1
        Each<float> m_PointY;
        Each<Face*> m_Faces;
        std::array<Each<float>, kMaxVaryings> m_Varyings;  // perspective-correct
        // Those that GetCoordinates names: the same one texel to the right, for derivatives, and one row
        // further
        std::array<Each<float>, kMaxCoordinates> m_CoordinatesRight;
        std::array<Each<float>, kMaxCoordinates> m_CoordinatesNext;

        // For the program to fill
        Each<uint8_t> m_IsDrawn;  // given as 1; 0: neither colour nor depth
        std::array<std::array<Each<float>, 4>, kMaxTargets>
            m_Colors;                              // those of further targets are given as 0
        std::array<Each<float>, 4> m_SecondColor;  // second source of blend factors, given as 0

        Float4 GetColor(uint32_t number, uint32_t target = 0) const { return _Get(m_Colors[target], number); }
        Float4 GetSecondColor(uint32_t number) const { return _Get(m_SecondColor, number); }

        void SetColor(uint32_t number, const Float4& color) {
            for (size_t c = 0; c < color.size(); ++c) {
                m_Colors[0][c][number] = color[c];
            }
        }

    private:
        static Float4 _Get(const std::array<Each<float>, 4>& colors, uint32_t number) {
            return {colors[0][number], colors[1][number], colors[2][number], colors[3][number]};
        }
    };

    virtual ~vDrawProgram() = default;

    // Names of the vertex attributes that it reads, as layouts name them.
    virtual const std::vector<std::string_view>& GetAttributes() const = 0;
    // With 0 all texels of a draw have one colour.
    virtual uint32_t GetVaryingCount(const void* constants) const = 0;
    virtual uint32_t GetClipDistanceCount(const void* constants) const = 0;
    // The first of the varyings that are texture coordinates. The texture's level depends on those of the
    // texels beside.
    virtual uint32_t GetCoordinates(const void* /*constants*/) const { return kNone; }
    // 2, or 3 for places in space that a picture is projected to; more for several textures.
    virtual uint32_t GetCoordinateCount(const void* /*constants*/) const { return 2; }
    // The first of the three varyings that are a normal, for a program that must know how round faces are.
    virtual uint32_t GetNormal(const void* /*constants*/) const { return kNone; }
    // Whether RunTexels changes depths; then texels are tested only after it.
    virtual bool MovesTexels(const void* /*constants*/) const { return false; }
    // Whether it may leave out texels of the draw's faces.
    virtual bool HasHoles(const void* /*constants*/) const { return true; }

    virtual void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const = 0;
    virtual void RunTexels(const void* constants, Texels& texels) const = 0;

    struct TexelInput {
        uint32_t m_Number;  // in the group
        const float* m_Varyings;
    };
    struct TexelOutput {
        Float4 m_Color = {};
        Float4 m_SecondColor = {};
    };

    // For those that are quicker with texels side by side: run(first, count) for each such part of the group.
    template <class Run>
    static void RunRows(const Texels& texels, const Run& run) {
        // As a rule it is one, which wide registers find out.
        int32_t gaps = 0;
        for (uint32_t i = 1; i < texels.m_Count; ++i) {
            gaps |= (texels.m_X[i] - texels.m_X[i - 1] - 1) | (texels.m_Y[i] - texels.m_Y[i - 1]);
        }
        for (uint32_t first = 0, i = gaps == 0 ? texels.m_Count : 1; first < texels.m_Count; ++i) {
            if (i == texels.m_Count || texels.m_Y[i] != texels.m_Y[first] ||
                texels.m_X[i] - texels.m_X[i - 1] != 1) {
                run(first, i - first);
                first = i;
            }
        }
    }

    // The same for texels that show one texel each of a texture of that size, at their first two varyings,
    // and lie side by side there, too: run(first, count, x, y), with the place of the first one in the
    // texture.
    template <class Run>
    static void RunRowsOfTexture(const Texels& texels, uint32_t width, uint32_t height, const Run& run) {
        const auto getPlace = [](float coordinate, uint32_t size) {
            const float place = coordinate * static_cast<float>(size);
            return place > 0 ? std::min(static_cast<uint32_t>(place), size - 1) : 0;
        };
        RunRows(texels, [&](uint32_t first, uint32_t count) {
            const uint32_t last = first + count - 1;
            const auto getX = [&](uint32_t i) { return getPlace(texels.m_Varyings[0][i], width); };
            const auto getY = [&](uint32_t i) { return getPlace(texels.m_Varyings[1][i], height); };
            // Where one is drawn larger or smaller, they aren't.
            const bool isSideBySide = getX(last) - getX(first) == count - 1 && getY(first) == getY(last);
            const uint32_t part = isSideBySide ? count : 1;
            for (uint32_t i = first; i <= last; i += part) {
                run(i, part, getX(i), getY(i));
            }
        });
    }

    // For programs whose speed doesn't matter: run(input, output) texel by texel. False: it isn't drawn.
    template <class Run>
    static void RunEach(Texels& texels, const Run& run) {
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            std::array<float, kMaxVaryings> varyings;
            for (uint32_t k = 0; k < texels.m_VaryingCount; ++k) {
                varyings[k] = texels.m_Varyings[k][i];
            }
            TexelOutput output;
            texels.m_IsDrawn[i] = run(TexelInput{i, varyings.data()}, output);
            for (size_t c = 0; c < output.m_Color.size(); ++c) {
                texels.m_Colors[0][c][i] = output.m_Color[c];
                texels.m_SecondColor[c][i] = output.m_SecondColor[c];
            }
        }
    }
};
