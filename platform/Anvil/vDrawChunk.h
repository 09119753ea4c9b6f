#pragma once
#include <Anvil/vDrawMesh.h>
#include <Anvil/vDrawProgram.h>
#include <Anvil/vDrawState.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

struct vDrawLine;

// The screen as squares, so that threads can draw side by side.
struct vScreenTiles {
    explicit vScreenTiles(const vSoftwareDevice::Rectangle& bounds);

    vSoftwareDevice::Rectangle GetRectangle(uint32_t tile) const;

    uint32_t m_Shift = 5;  // of a tile's side
    uint32_t m_Columns = 0;
    uint32_t m_Rows = 0;
};

// About a thousand primitives of one or several draws, in order: one thread runs their vertices, clips them,
// and notes which tiles they touch. The tiles then draw them. Reused, because its memory is expensive to get.
class vDrawChunk {
public:
    static constexpr uint32_t kPrimitives = 1024;

    struct Section {
        const vDrawState* m_State = nullptr;
        const vDrawMesh::Run* m_Run = nullptr;
        uint32_t m_First = 0;  // primitive of the run
        uint32_t m_Count = 0;
    };

    // Subpixels, and texels whose centres lie half a texel further.
    static constexpr int32_t kSubpixelBits = 8;
    static constexpr int32_t kTexel = 1 << kSubpixelBits;

    struct Vertex {
        vDrawProgram::Double4 m_Position;
        double m_Rounding = 0;  // as the program gives it
        float m_PointSize = 1;
        uint32_t m_FirstValue = 0;
        uint32_t m_Outside = 0;  // bits of Outside
        // In the target; not set when the vertex must be clipped.
        int32_t m_X = 0;
        int32_t m_Y = 0;
        float m_InverseW = 1;
        double m_Depth = 0;
    };

    enum class Kind : uint8_t { Point, Line, WideLine, Triangle };

    struct Primitive {
        const vDrawState* m_State;
        std::array<uint32_t, 3> m_Vertices;
        vSoftwareDevice::Rectangle m_Texels;  // not empty
        // In texels: where the pattern of a line begins; of a wide one, between which places of its longer
        // direction it is cut off at right angles; the first column and row of a point.
        std::array<float, 2> m_Ends;
        Kind m_Kind;
        bool m_IsInSquares;  // a line that fills those of vDrawState::m_LineSquare
        bool m_IsFrontFace;
        bool m_IsCut;  // clip distances decide texel by texel
    };

    void Clear();
    void Add(const Section& section) {
        m_Sections.push_back(section);
        m_SectionPrimitives += section.m_Count;
    }
    uint32_t GetRoom() const { return kPrimitives - m_SectionPrimitives; }

    void Run(const vScreenTiles& tiles);

    // Columns and rows of those that its primitives may touch.
    const vSoftwareDevice::Rectangle& GetTiles() const { return m_Tiles; }
    // Of the rectangles around its triangles and points, one by one: what they take to draw.
    int64_t CountTexels() const;
    // Numbers of the primitives that may touch the tile, in order.
    std::span<const uint32_t> GetPrimitives(uint32_t column, uint32_t row) const;
    const Primitive& GetPrimitive(uint32_t number) const { return m_Primitives[number]; }
    const Vertex& GetVertex(uint32_t number) const { return m_Vertices[number]; }
    const float* GetValues(const Vertex& vertex) const { return m_Values.data() + vertex.m_FirstValue; }

private:
    // A vertex beyond an edge of clip space, or where it has no place in the target.
    enum Outside : uint32_t {
        eLeft = 1,
        eRight = 2,
        eBelow = 4,
        eAbove = 8,
        eNear = 16,
        eFar = 32,
        eAnywhere = eLeft | eRight | eBelow | eAbove | eNear | eFar,
        eUnplaced = 64,
        eNowhere = 128,  // not finite
    };
    static constexpr uint32_t kNone = vDrawMesh::kNoVertex;

    // The first texel whose centre isn't before a place in subpixels, or that of the first such pixel, which
    // has so many samples side by side.
    static int32_t _GetFirstTexel(int32_t place, int32_t samples = 1) {
        const int32_t texel = (place + samples * kTexel / 2 - 1) >> kSubpixelBits;
        const int32_t rest = texel % samples;
        return texel - rest - (rest < 0 ? samples : 0);
    }

    using Corners = std::array<uint32_t, 3>;

    void _RunSection(const Section& section);
    // Those of its primitives, whose vertices it runs; kNone for one without a place.
    void _FindCorners(const Section& section, std::span<Corners> corners);
    // Of any primitive of the run: a line's neighbours may be in other chunks.
    Corners _GetCorners(const Section& section, uint32_t number);
    void _RunVertices(const vDrawState& state, std::span<const uint32_t> numbers);
    uint32_t _AddVertex(const vDrawState& state, const vDrawProgram::Double4& position, float pointSize);
    void _Place(const vDrawState& state, Vertex& vertex) const;
    [[gnu::always_inline]] bool _IsHidden(const vDrawState& state, std::span<const uint32_t> vertices,
                                          bool& isCut) const;

    void _AddPoint(const vDrawState& state, uint32_t a);
    // Three numbers: an array would be written in parts and read as a whole, for which processors wait.
    void _AddTriangle(const vDrawState& state, uint32_t a, uint32_t b, uint32_t c);
    void _AddWireframe(const vDrawState& state, const std::array<uint32_t, 3>& vertices);
    bool _IsSamePlace(uint32_t a, uint32_t b) const {
        return a == b || (b != kNone && m_Vertices[a].m_Position == m_Vertices[b].m_Position);
    }
    // The other ends of the lines that a wide one begins and ends with.
    using Neighbours = std::array<uint32_t, 2>;
    Neighbours _FindNeighbours(const Section& section, uint32_t line);
    std::pair<uint32_t, uint32_t> _FindNext(const Section& section, uint32_t line, uint32_t end,
                                            bool isForwards);
    struct LineOfRun {
        const Section* m_Section;
        uint32_t m_Number;
    };
    // Whether it fills squares, as vDrawState::m_LineSquare says
    bool _IsInSquares(const vDrawState& state, const vDrawLine& line, uint32_t a, uint32_t b,
                      const LineOfRun* place);
    // third: the other corner of a triangle that the line borders; then place is null.
    void _AddLine(const vDrawState& state, uint32_t a, uint32_t b, bool isFrontFace, uint32_t third,
                  const LineOfRun* place);
    // What a line covers: steps along its longer direction, and subpixels to both sides.
    struct LineArea {
        int32_t m_FirstStep;
        int32_t m_EndStep;
        int32_t m_Reach;
        std::array<float, 2> m_Ends;  // as Primitive has them
    };
    void _Widen(const Vertex& from, const Vertex& to, const vDrawLine& line, const Neighbours& neighbours,
                int32_t width, int32_t square, LineArea& area) const;
    bool _IsMixed(const vDrawState& state, const Vertex& vertex) const;
    std::pair<int32_t, int32_t> _GoOnWithStroke(const Vertex& from, const Vertex& to, const vDrawLine& line,
                                                int32_t square);
    void _LeaveOutCommonTexels(const vDrawLine& line, int32_t& begin, int32_t& end);
    void _AddPlacedTriangle(const vDrawState& state, uint32_t first, uint32_t second, uint32_t third,
                            bool isCut);
    // For the caller to fill where it lies, as a copy would wait, too. Null: it touches no texel that may be
    // drawn.
    Primitive* _AddPrimitive(const vDrawState& state, int32_t left, int32_t top, int32_t right,
                             int32_t bottom);

    // Cuts a polygon, or a line, at the edges of what has a place in the target.
    void _Clip(const vDrawState& state, std::vector<uint32_t>& polygon);
    uint32_t _Mix(const vDrawState& state, uint32_t from, uint32_t to, double weight);

    void _SortIntoTiles(const vScreenTiles& tiles);

    std::vector<Section> m_Sections;
    uint32_t m_SectionPrimitives = 0;

    std::vector<Vertex> m_Vertices;
    bool m_HasNowhere = false;  // some of them are eNowhere
    std::vector<float> m_Values;
    std::vector<Primitive> m_Primitives;

    // For Run alone. One for each thread, so that all its chunks find it in the processor's cache.
    struct Scratch {
        uint32_t m_Draw = 0;  // number of the current one
        // The last vertices by their number, as neighbouring triangles share them.
        struct CachedVertex {
            uint64_t m_Key = 0;  // draw and number
            uint32_t m_Vertex = 0;
        };
        std::array<CachedVertex, 1024> m_Cache;
        std::array<Corners, kPrimitives> m_Corners;  // of the current section
        // Whether its lines lie in squares, where that is known. Lists may have the parts of several lines in
        // turn, so that each would look for all of its own.
        std::array<std::optional<bool>, kPrimitives> m_AreInSquares;
        std::vector<uint32_t> m_Parts;  // of the current line
    };
    Scratch* m_Scratch = nullptr;

    // Lines that each begin where the last one ended.
    struct Stroke {
        uint32_t m_End = kNone;  // vertex
        float m_Length = 0;      // in texels
        std::optional<std::pair<int32_t, int32_t>> m_FirstTexel;
        std::optional<std::pair<int32_t, int32_t>> m_LastTexel;
    };
    Stroke m_Stroke;

    std::vector<uint32_t> m_Polygon;
    std::vector<uint32_t> m_ClippedPolygon;

    // The tiles that are touched at all, and for each where its part of the list begins.
    vSoftwareDevice::Rectangle m_Tiles;
    std::vector<uint32_t> m_TileStarts;
    std::vector<uint32_t> m_TilePrimitives;
};

inline bool vDrawChunk::_IsHidden(const vDrawState& state, std::span<const uint32_t> vertices,
                                  bool& isCut) const {
    isCut = false;
    // Points and lines reach beyond their vertices: there their texels decide.
    uint32_t outside = vertices.size() > 2 && !state.m_IsWireframe ? eAnywhere : eNear | eFar;
    for (const uint32_t vertex : vertices) {
        outside &= m_Vertices[vertex].m_Outside;
    }
    if (outside != 0) {
        return true;
    }
    for (uint32_t value = state.m_VaryingCount; value < state.m_ValueCount; ++value) {
        const auto cut = std::count_if(vertices.begin(), vertices.end(), [&](uint32_t vertex) {
            return !(GetValues(m_Vertices[vertex])[value] >= 0);
        });
        if (cut == static_cast<ptrdiff_t>(vertices.size())) {
            return true;
        }
        isCut |= cut != 0;
    }
    return false;
}
