#pragma once
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/programs/vCutSolid.h>
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vCamera.h>

#include <cstdint>
#include <deque>
#include <span>
#include <vector>

// Shows the inside of closed parts that section planes have cut open: their back faces, or a cap that fills
// the section and hides what lies behind it. Back faces that the section doesn't lay open stay hidden.
class vCutSolids {
public:
    using Draw = vSoftwareDevice::Draw;
    using Matrix = vCamera::Matrix;

    // For targets of that size and what they show of clip space.
    vCutSolids(uint32_t width, uint32_t height, const vDrawViewport& viewport, const Matrix& projection);

    // Draws of one part have the same key. The planes are in the camera's space.
    void Add(uint64_t part, const Draw& draw, std::span<const vProgramMath::Float4> planes);
    // Appends what shows the parts' inside, and forgets the parts. The draws use this object.
    void Close(std::vector<Draw>& draws);

private:
    struct Entry {
        uint64_t m_Part;
        Draw m_Draw;
        vSectionInView m_Section;
    };

    vSectionInView _Project(std::span<const vProgramMath::Float4> planes) const;
    void _Append(Entry& entry, bool isInside, std::vector<Draw>& draws);

    const vDrawViewport m_Viewport;
    Matrix m_ClipToView;
    vFirstFaces m_Faces;
    std::vector<Entry> m_Entries;
    std::deque<vCutSolid> m_Solids;
    std::deque<vCutDraw> m_Cuts;
    std::deque<vDrawValues> m_Values;
};
