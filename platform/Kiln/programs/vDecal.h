#pragma once
#include <Kiln/programs/vPhysicalLook.h>
#include <OndixMath/vTMatrix44.h>

#include <memory>
#include <vector>

// A picture that a projector throws on the parts that carry its mark. It fills a box with a side of 1 around
// the middle of the projector's own space, and lies in it as seen along z.
class vDecal {
public:
    using Texels = vDrawProgram::Texels;
    using Colors = vTextureSampler::Colors;

    // inputs: of the projector's material. worldView: from the projector's space into the camera's
    vDecal(const vProgramInputs& inputs, const ONK::vTMatrix44<double>& worldView, uint32_t mark);

    // Those with the mark as one picture, its colours multiplied by its alpha; the uppermost comes last. The
    // first three varyings of the texels, and the first three coordinates, are places in the camera's space.
    static Colors Find(const std::vector<vDecal>& decals, uint32_t mark, const Texels& texels);
    // Glass is opaque where a picture is. colors: with the part's alpha; ambient: what the light without
    // direction falls on
    static void Cover(const Colors& picture, uint32_t count, Colors& colors, Colors& ambient);

private:
    struct Sphere {
        vProgramMath::Float3 m_Middle;
        float m_Radius;
    };

    static Sphere _GetBounds(const Texels& texels);
    void _Add(const Texels& texels, Colors& picture) const;

    uint32_t m_Mark;
    std::unique_ptr<const vPhysicalLook> m_PhysicalLook;  // null, or counts in place of the texture
    vTextureSampler m_Texture;
    vProgramMath::Float4 m_Color;  // without a texture; with one its alpha alone counts
    // In the camera's space, and from it
    Sphere m_Bounds;
    vDrawValues::Matrix m_IntoBox;
    vDrawValues::Matrix m_IntoPicture;
};
