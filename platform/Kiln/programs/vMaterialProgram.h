#pragma once
#include <Anvil/vDrawProgram.h>
#include <Kiln/programs/vProgramInputs.h>
#include <Kiln/programs/vProgramMath.h>
#include <Kiln/vPacket.h>
#include <OndixKernel/vUInt128.h>

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

struct vCutDraw;

// What changes from draw to draw. The constants of every program's draws are one of these.
struct vDrawValues {
    using Matrix = vProgramMath::Float16;
    using ExactMatrix = vProgramMath::Double16;

    static const vDrawValues& Of(const void* constants) {
        return *static_cast<const vDrawValues*>(constants);
    }
    template <class Constants>
    const Constants& GetMaterial() const {
        return *static_cast<const Constants*>(m_Material);
    }

    const void* m_Material = nullptr;  // what Bind gave
    ExactMatrix m_ViewProjection = {};
    ExactMatrix m_World = {};
    Matrix m_WorldView = {};
    ExactMatrix m_WorldViewProjection = {};
    Matrix m_Normal = {};             // inverse, transposed m_WorldView
    const vCutDraw* m_Cut = nullptr;  // set: only the inside that planes have laid open is drawn
    // How far the material's clipping planes stand back for this draw.
    std::array<float, vDrawProgram::kMaxClipDistances> m_PlaneShifts = {};
    std::array<uint32_t, 4> m_PushConstants = {};
    uint32_t m_PushConstantCount = 0;
    uint32_t m_StencilMark = 0;  // that the draw leaves
    ONK::vUInt128 m_SortKey;     // of the draw in its pass
    vMark m_Mark;
};

// A program that an effect's file can name.
class vMaterialProgram : public vDrawProgram {
public:
    // Null for a name that no program has.
    static const vMaterialProgram* Find(std::string_view name);

    // Reads what all draws of a material in one pass have in common. Null: it can't draw them.
    virtual std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const = 0;

    // What the sections of parts must know of such a material.
    struct Surface {
        std::span<const Float4> m_ClippingPlanes;  // in the camera's space
        bool m_IsCapped = false;
    };
    // None: no planes cut what the program draws.
    virtual std::optional<Surface> GetSurface(const void* /*material*/) const { return std::nullopt; }
    // isMark: of the twin from GetMarking.
    virtual bool HasHoles(const vDrawValues& /*draw*/, bool /*isMark*/) const { return true; }
    bool HasHoles(const void* constants) const final { return HasHoles(vDrawValues::Of(constants), false); }
    // That it shows as it is: a pass of the same size and format may copy it.
    virtual std::optional<vTexturePart> GetShownTexture(const void* /*material*/) const {
        return std::nullopt;
    }
    // Whether it changes the colours of the picture as a whole. Where the picture's alpha is 0 they stay, but
    // for the shade of a lens.
    virtual bool MapsColors() const { return false; }
    // Whether it shows something that isn't lit, such as a label, which keeps its colours then.
    virtual bool IsUnlit(const void* /*material*/) const { return false; }
    // Whether it asks of a texel no more than its place and its varyings, which change evenly over the
    // screen.
    virtual bool IsForPictures() const { return false; }
    // What the program lays flat on the screen has none: it is seen whatever the pass culls.
    virtual bool HasBack() const { return true; }

    const std::vector<std::string_view>& GetAttributes() const final { return m_Attributes; }
    uint32_t GetVaryingCount(const void*) const override { return m_VaryingCount; }
    uint32_t GetClipDistanceCount(const void*) const override { return 0; }

    // Its twin for the map of highlighted elements, which tells only where something is seen.
    const vDrawProgram& GetMarking() const { return m_Marking; }

protected:
    vMaterialProgram(std::vector<std::string_view> attributes, uint32_t varyingCount)
        : m_Attributes(std::move(attributes)), m_VaryingCount(varyingCount) {}

    // Where the matrix puts a vertex, and how exactly. Inline, as it runs for each of millions.
    static void _PutIntoView(const vDrawValues::ExactMatrix& matrix, const Float4& vertex,
                             const VertexInput& input, VertexOutput& output);

private:
    class Marking final : public vDrawProgram {
    public:
        explicit Marking(const vMaterialProgram& program) : m_Program(program) {}

        const std::vector<std::string_view>& GetAttributes() const override {
            return m_Program.GetAttributes();
        }
        uint32_t GetVaryingCount(const void* constants) const override {
            return m_Program.GetVaryingCount(constants);
        }
        uint32_t GetClipDistanceCount(const void* constants) const override {
            return m_Program.GetClipDistanceCount(constants);
        }
        uint32_t GetCoordinates(const void* constants) const override {
            return m_Program.GetCoordinates(constants);
        }
        uint32_t GetCoordinateCount(const void* constants) const override {
            return m_Program.GetCoordinateCount(constants);
        }
        bool MovesTexels(const void* constants) const override { return m_Program.MovesTexels(constants); }
        bool HasHoles(const void* constants) const override {
            return m_Program.HasHoles(vDrawValues::Of(constants), true);
        }
        void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override {
            m_Program.RunVertex(constants, input, output);
        }
        void RunTexels(const void* constants, Texels& texels) const override;

    private:
        const vMaterialProgram& m_Program;
    };

    const std::vector<std::string_view> m_Attributes;
    const uint32_t m_VaryingCount;
    const Marking m_Marking{*this};
};

// One whose draws of a material have the Constants in common, which are made from the inputs.
template <class Constants>
class vProgramOf : public vMaterialProgram {
public:
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override {
        return std::make_shared<Constants>(inputs);
    }

protected:
    using vMaterialProgram::vMaterialProgram;
};

inline void vMaterialProgram::_PutIntoView(const vDrawValues::ExactMatrix& matrix, const Float4& vertex,
                                           const VertexInput& input, VertexOutput& output) {
    output.m_Position = vProgramMath::Transform(matrix, vertex);
    if (input.m_NeedsRounding) {
        output.m_Rounding = vProgramMath::GetRounding(matrix, vertex, output.m_Position);
    }
}
