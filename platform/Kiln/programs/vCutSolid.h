#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vDrawState.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

// How planes that cut a draw lie in the picture.
class vSectionInView {
public:
    // In clip space. What lies behind one of them is cut off.
    using Plane = std::array<double, 4>;

    vSectionInView(std::vector<Plane> planes, const vDrawViewport& viewport)
        : m_Planes(std::move(planes)), m_Viewport(viewport) {}

    bool Cuts(const vDrawProgram::Float4& position) const;
    // The depth at which a texel's line of sight comes to what the planes leave. None where it never does,
    // and where it starts there.
    std::optional<float> FindEntry(int32_t x, int32_t y) const;

private:
    std::vector<Plane> m_Planes;
    vDrawViewport m_Viewport;
};

// Remembers for each texel the first face that a solid has behind its section. When that is a back face, the
// line of sight meets the section inside the solid. Solids come one after the other; each texel belongs to
// one thread at a time.
class vFirstFaces {
public:
    vFirstFaces(uint32_t width, uint32_t height) : m_Width(width), m_Faces(size_t{width} * height) {}

    void Add(uint32_t solid, const vDrawProgram::TexelInput& texel);
    bool IsFirst(uint32_t solid, const vDrawProgram::TexelInput& texel) const;

private:
    struct Face {
        uint32_t m_Solid = 0;
        float m_Depth = 0;  // negative: a back face
    };

    size_t _GetPlace(const vDrawProgram::TexelInput& texel) const {
        return static_cast<size_t>(texel.m_Y) * m_Width + static_cast<size_t>(texel.m_X);
    }

    uint32_t m_Width;
    std::vector<Face> m_Faces;
};

// A closed part that planes may have cut open.
struct vCutSolid {
    vCutSolid(uint32_t number, vFirstFaces& faces) : m_Number(number), m_Faces(faces) {}

    const uint32_t m_Number;  // from 1
    vFirstFaces& m_Faces;
    std::atomic<bool> m_IsCut = false;
};

// One of its draws.
struct vCutDraw {
    // Whether the inside is seen through the section at a texel of a back face.
    bool IsOpenAt(const vDrawProgram::TexelInput& texel) const {
        return m_Solid.m_IsCut.load(std::memory_order_relaxed) &&
               m_Solid.m_Faces.IsFirst(m_Solid.m_Number, texel);
    }
    // Where the cap lies there.
    float GetCapDepth(const vDrawProgram::TexelInput& texel) const;

    vCutSolid& m_Solid;
    vSectionInView m_Section;
};

// Finds the first faces and draws nothing. Its draws are vDrawValues with a vCutDraw.
const vDrawProgram& GetFirstFacesProgram();
