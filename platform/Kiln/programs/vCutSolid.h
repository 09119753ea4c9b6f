#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vDrawState.h>
#include <Anvil/vMemoryBlock.h>
#include <Kiln/programs/vClippingPlanes.h>

#include <array>
#include <cstdint>
#include <new>
#include <optional>
#include <span>
#include <utility>
#include <vector>

// How planes that cut draws lie in the picture.
class vSectionInView {
public:
    struct Plane {
        std::array<double, 4> m_Place = {};  // in clip space; what lies behind it is cut off
        float m_Brightness = 1;              // of the caps in it
    };

    vSectionInView(std::vector<Plane> planes, const vDrawViewport& viewport, bool isParallel)
        : m_Planes(std::move(planes)), m_Viewport(viewport), m_IsParallel(isParallel) {}

    bool IsParallel() const { return m_IsParallel; }
    // Whether lines of sight come through the plane to what it leaves, or else leave that there.
    bool IsEntry(size_t plane) const { return m_Planes[plane].m_Place[2] > 0; }
    struct Entry {
        double m_Depth;
        std::array<double, 2> m_Slopes;  // by how much it changes to the next texels
        float m_Brightness;
    };
    // Where a texel's line of sight comes to what the planes leave. None where it never does, and where it
    // starts there.
    std::optional<Entry> FindEntry(int32_t x, int32_t y) const;

private:
    std::vector<Plane> m_Planes;
    vDrawViewport m_Viewport;
    bool m_IsParallel;
};

// A texel of a solid's face.
struct vCutTexel {
    vCutTexel(const vDrawProgram::Texels& texels, uint32_t number)
        : m_X(texels.m_X[number]),
          m_Y(texels.m_Y[number]),
          m_Depth(static_cast<float>(texels.m_Places[number])),
          m_IsFrontFace(texels.m_Faces[number]->m_IsFront) {}

    int32_t m_X;
    int32_t m_Y;
    float m_Depth;
    bool m_IsFrontFace;
};

// Finds for each texel whether the line of sight meets a solid's section inside the solid, which may have
// several bodies. Solids come one after the other; each texel belongs to one thread at a time.
class vFirstFaces {
public:
    vFirstFaces(uint32_t width, uint32_t height)
        : m_Width(width), m_Memory(AllocatePictureMemory(uint64_t{width} * height * sizeof(Face))) {
        if (!m_Memory) {
            throw std::bad_alloc();
        }
    }

    void Add(uint32_t solid, const vCutTexel& texel, bool isBehindSection);
    // Whether the inside is seen at that back face: the first one, and once when others lie in its place.
    // reachesEye: the line of sight may start in the solid.
    bool Take(uint32_t solid, const vCutTexel& texel, bool reachesEye);

private:
    struct Face {
        uint32_t m_Solid = 0;
        // How many bodies are around the section, by the faces before it and by those behind it.
        int16_t m_Before = 0;
        int16_t m_Behind = 0;
        float m_Front = 0;  // the depths of the first faces behind it
        float m_Back = 0;
    };

    size_t _GetPlace(const vCutTexel& texel) const {
        return static_cast<size_t>(texel.m_Y) * m_Width + static_cast<size_t>(texel.m_X);
    }

    uint32_t m_Width;
    vPictureMemory m_Memory;
    Face* const m_Faces = reinterpret_cast<Face*>(m_Memory.get());
};

// A draw of a closed part that planes cut open.
struct vCutDraw {
    struct Cap {
        float m_Depth;
        double m_Unbiased;
        vSurfaceTexel::Slopes m_Slopes;
        float m_Brightness;
    };
    // The depths of the section at a texel of a back face. None: the face isn't seen through it.
    std::optional<Cap> FindCap(const vCutTexel& texel) const;

    vFirstFaces& m_Faces;
    const uint32_t m_Solid;   // from 1
    const bool m_ReachesEye;  // the solid
    const vSectionInView& m_Section;
    const std::span<const vDrawProgram::Float4> m_Planes;  // in the camera's space
    // As for the part's surface, so that both agree on what is cut off; only planes that lines of sight enter
    // by.
    const vClippingPlanes::Shifts m_EntryShifts;
    const float m_DepthBias;
    const float m_SlopeBias;
    const bool m_IsGlass;  // then its cap lies behind all others in the section
};

// Finds the first faces and draws nothing. Its draws are vDrawValues with a vCutDraw.
const vDrawProgram& GetFirstFacesProgram();
