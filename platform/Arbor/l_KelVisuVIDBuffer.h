#pragma once
#include <Abacus/KelMatrices.h>

#include <array>
#include <cstdint>
#include <vector>

// A change of the immediate drawing's state that waits for the next vertices. Pooled.
struct KelVIDDrawState {
    enum Kind : uint32_t { eColor = 4, eThirdTexCoord = 7 };

    uint32_t m_Kind = 0;
    std::array<float, 4> m_Color = {};
    uint8_t m_Value = 0;
};

// Places a drawing in the plane or in space.
struct KelVIDTransformation {
    bool m_IsTranslation = true;
    double m_X = 0.0;
    double m_Y = 0.0;
    Kel4x4Matrix m_Matrix;  // unless it is a translation
};

struct KelVIDRendererMatrices {
    Kel4x4Matrix m_Matrix;
};

// Vertices that the host has drawn and not yet sent. Grows on demand, also past the size that one filling of
// a GPU buffer takes: whoever adds vertices looks at that.
class l_KelVisuVIDBuffer {
public:
    enum PrimitiveType : uint32_t { eTriangles, eTriangleStrip, eTriangleFan, eLineStrip };

    struct Primitive {
        PrimitiveType m_Type;
        uint32_t m_First;
        uint32_t m_Count;
        bool m_CanGoOn;  // more vertices of the same type may follow
    };

    static constexpr int GetBufferSize() { return 100000; }

    void BeginPrimitive(PrimitiveType type, bool canGoOn);
    // Goes into the last primitive, with the current colour and third texture coordinate. There must be one.
    void AddVertex(const std::array<float, 3>& position, float u, float v);
    // The last vertex once more.
    void RepeatVertex();

    uint32_t _nbVertices = 0;
    std::vector<std::array<float, 3>> m_Positions;
    std::vector<std::array<float, 4>> m_Colors;
    std::vector<std::array<float, 3>> m_TexCoords;
    std::vector<Primitive> m_Primitives;

    std::array<float, 4> m_CurrentColor = {1.0f, 1.0f, 1.0f, 1.0f};
    uint8_t m_CurrentThirdTexCoord = 0;

private:
    void _AddVertex(std::array<float, 3> position, std::array<float, 4> color,
                    std::array<float, 3> texCoords);
};
