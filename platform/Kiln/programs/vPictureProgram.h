#pragma once
#include <Anvil/vParallel.h>
#include <Kiln/programs/vMaterialProgram.h>

#include <vector>

// What an effect that draws over a picture, or over a rectangle of it, reads for all its texels. A struct
// Constants derived from it is the whole effect:
//
//     void Draw(vDrawProgram::Texels& texels) const;
//
// gives the colours. The texels' first two varyings are their place in the map that the effect reads.
struct vPictureConstants {
    explicit vPictureConstants(const vProgramInputs& inputs)
        : m_IsUpsideDown(inputs.HasOption("POSTEFFECT_INVERTY")) {}

    // For effects that look at all of a map first: read(y, row) on several threads. The row is theirs to
    // change.
    template <class Read>
    static void ReadRows(const vTextureSampler& map, const Read& read) {
        vParallel::RunRows(map.GetWidth(), map.GetHeight(), [&](uint32_t first, uint32_t end) {
            std::vector<vProgramMath::Float4> row(map.GetWidth());
            for (uint32_t y = first; y < end; ++y) {
                map.LoadRow(0, y, row.size(), row.data());
                read(y, row);
            }
        });
    }

    bool m_IsUpsideDown;  // the map
};

template <class Constants>
class vPictureProgram : public vProgramOf<Constants> {
public:
    vPictureProgram() : vProgramOf<Constants>({"_SBPosition"}, 2) {}

    bool IsForPictures() const final { return true; }
    void RunVertex(const void* constants, const vDrawProgram::VertexInput& input,
                   vDrawProgram::VertexOutput& output) const final {
        const vDrawValues& draw = vDrawValues::Of(constants);
        const vDrawProgram::Float4& corner = input.m_Attributes[0];
        output.m_Position = vProgramMath::Transform(draw.m_World, {corner[0], corner[1], 0, 1});
        output.m_Varyings[0] = corner[0];
        output.m_Varyings[1] = draw.GetMaterial<Constants>().m_IsUpsideDown ? 1 - corner[1] : corner[1];
    }
    void RunTexels(const void* constants, vDrawProgram::Texels& texels) const final {
        vDrawValues::Of(constants).GetMaterial<Constants>().Draw(texels);
    }
};
