#include <Anvil/vDrawChunk.h>
#include <Anvil/vDrawRaster.h>
#include <Anvil/vDrawState.h>
#include <Anvil/vDrawTargets.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vParallel.h>
#include <Anvil/vSoftwareDevice.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <mutex>
#include <numeric>
#include <optional>
#include <utility>

namespace {

using Rectangle = vSoftwareDevice::Rectangle;

constinit std::atomic<bool> s_IsDrawing = true;

// Primitives are collected until all threads have enough to do; then each chunk runs its vertices, and after
// them each tile draws what touches it, in order.
class Batch {
public:
    Batch(const Rectangle& bounds, const vDrawTargets& targets)
        : m_Tiles(bounds), m_Targets(targets), m_Chunks(TakeChunks()) {}
    ~Batch() { GiveChunks(std::move(m_Chunks)); }
    Batch(const Batch&) = delete;
    Batch& operator=(const Batch&) = delete;

    void Add(const vDrawState& state) {
        // Edges, points and wide lines look at surfaces in other texels, which other threads draw.
        const bool looksAround = state.m_Depths.LooksAround();
        if (looksAround || state.m_Depths.IsSurface()) {
            const bool isTurn = std::exchange(m_LooksAround, looksAround) == !looksAround;
            if (isTurn && m_Targets.m_Surfaces.m_First != nullptr) {
                Finish();
            }
        }
        if (state.m_IsSorted && !m_IsSorted) {
            Finish();  // how much waits depends on the threads
            m_IsSorted = true;
        }
        const vGeometryTopology::Type topology = state.m_Mesh->GetTopology();
        for (const auto& runs : state.m_Runs) {
            for (const vDrawMesh::Run& run : runs) {
                _Add({&state, &run, 0, run.GetPrimitiveCount(topology)});
            }
        }
    }

    void Finish() {
        if (m_Used == 0) {
            return;
        }
        vParallel::RunAll(m_Used, [this](size_t i) { m_Chunks[i]->Run(m_Tiles); });
        Rectangle touched = m_Chunks[0]->GetTiles();
        for (size_t i = 1; i < m_Used; ++i) {
            touched = touched.Join(m_Chunks[i]->GetTiles());
        }
        const int32_t columns = touched.m_Right - touched.m_Left;
        const int32_t count = columns * (touched.m_Bottom - touched.m_Top);
        const auto draw = [&](size_t i) {
            const auto number = static_cast<int32_t>(i);
            _Draw(static_cast<uint32_t>((touched.m_Top + number / columns) * m_Tiles.m_Columns +
                                        touched.m_Left + number % columns));
        };
        // A host may draw thousands of parts and their labels in turn, which aren't worth the threads.
        constexpr int32_t kFewTiles = 8;
        constexpr int64_t kFewTexels = 1 << 16;
        if (m_Used == 1 && count <= kFewTiles && m_Chunks[0]->CountTexels() <= kFewTexels) {
            for (int32_t i = 0; i < count; ++i) {
                draw(i);
            }
        } else {
            vParallel::RunAll(count, draw);
        }
        m_Used = 0;
    }

private:
    using Chunks = std::vector<std::unique_ptr<vDrawChunk>>;
    // At most some 80 MB. With a quarter of them the threads wait for each other more often: a million
    // triangles take 30 ms on eight threads instead of 23.
    static constexpr size_t kMostChunks = 512;

    // So few that a thread finds them in its cache when it draws their tiles. Not where the picture shows
    // which were drawn together, as it would depend on the threads: texels are sorted among these, and
    // without memory in the target surfaces are forgotten after them.
    size_t _GetMostChunks() const {
        constexpr size_t kOfThread = 64;
        const auto threads = static_cast<size_t>(tbb::this_task_arena::max_concurrency());
        return m_IsSorted || !m_Targets.KeepsSurfaces() ? kMostChunks
                                                        : std::min(kOfThread * threads, kMostChunks);
    }

    // Chunks of earlier runs wait here, with their memory.
    static std::pair<std::mutex, Chunks>& GetWaitingChunks() {
        static auto& s_Chunks = *new std::pair<std::mutex, Chunks>;
        return s_Chunks;
    }

    static Chunks TakeChunks() {
        auto& [mutex, chunks] = GetWaitingChunks();
        const std::lock_guard lock(mutex);
        return std::exchange(chunks, {});
    }

    static void GiveChunks(Chunks given) {
        auto& [mutex, chunks] = GetWaitingChunks();
        const std::lock_guard lock(mutex);
        if (given.size() > chunks.size()) {
            chunks.swap(given);
        }
    }

    void _Add(vDrawChunk::Section section) {
        // A chunk starts strokes and their patterns anew. So that they don't depend on what was drawn before,
        // lines start with a chunk of their own when the rest of the last one is too small for them.
        if (vGeometryTopology::HasLines(section.m_State->m_Mesh->GetTopology()) && m_Used != 0 &&
            m_Chunks[m_Used - 1]->GetRoom() < section.m_Count) {
            _AddChunk();
        }
        for (uint32_t left = section.m_Count; left > 0; left -= section.m_Count) {
            if (m_Used == 0 || m_Chunks[m_Used - 1]->GetRoom() == 0) {
                _AddChunk();
            }
            vDrawChunk& chunk = *m_Chunks[m_Used - 1];
            section.m_Count = std::min(left, chunk.GetRoom());
            chunk.Add(section);
            section.m_First += section.m_Count;
        }
    }

    void _AddChunk() {
        if (m_Used == _GetMostChunks()) {
            Finish();
        }
        if (m_Used == m_Chunks.size()) {
            m_Chunks.push_back(std::make_unique<vDrawChunk>());
        }
        m_Chunks[m_Used++]->Clear();
    }

    // Those of a tile, with the chunks that hold their vertices.
    using Primitives = std::vector<std::pair<const vDrawChunk*, const vDrawChunk::Primitive*>>;

    Primitives _GetPrimitives(uint32_t tile) const {
        Primitives primitives;
        for (size_t i = 0; i < m_Used; ++i) {
            const vDrawChunk& chunk = *m_Chunks[i];
            for (const uint32_t number :
                 chunk.GetPrimitives(tile % m_Tiles.m_Columns, tile / m_Tiles.m_Columns)) {
                primitives.emplace_back(&chunk, &chunk.GetPrimitive(number));
            }
        }
        return primitives;
    }

    void _Draw(uint32_t tile) const {
        const Primitives primitives = _GetPrimitives(tile);
        const Rectangle whole = m_Tiles.GetRectangle(tile);
        const int32_t rows = m_IsSorted ? _GetRowsAtOnce(primitives, whole) : whole.m_Bottom - whole.m_Top;
        for (int32_t top = whole.m_Top; top < whole.m_Bottom; top += rows) {
            vDrawRaster raster({whole.m_Left, top, whole.m_Right, std::min(top + rows, whole.m_Bottom)},
                               m_Targets);
            for (size_t i = 0; i < primitives.size(); ++i) {
                // They lie far apart in memory: the processor would wait for each of them. The compiler
                // leaves this out when it stands in a function of its own.
                constexpr size_t kAhead = 4;
                if (i + 2 * kAhead < primitives.size()) {
                    __builtin_prefetch(primitives[i + 2 * kAhead].second);
                    const auto& [chunk, primitive] = primitives[i + kAhead];
                    __builtin_prefetch(&chunk->GetVertex(primitive->m_Vertices[0]));
                }
                raster.Draw(*primitives[i].first, *primitives[i].second);
            }
            raster.Finish();
        }
    }

    // Texels that are sorted wait for each other. Of a pile of glass parts few rows at a time do, so that
    // they stay in the processor's cache; a whole tile of a thousand parts would take hundreds of megabytes.
    static int32_t _GetRowsAtOnce(const Primitives& primitives, const Rectangle& whole) {
        constexpr int64_t kMostTexels = 1 << 15;
        const int32_t rows = whole.m_Bottom - whole.m_Top;
        int64_t count = 1;
        for (const auto& [chunk, primitive] : primitives) {
            if (primitive->m_State->m_IsSorted) {
                const Rectangle texels = primitive->m_Texels.Intersect(whole);
                const int64_t width = texels.m_Right - texels.m_Left;
                const int64_t height = texels.m_Bottom - texels.m_Top;
                const bool isLine = primitive->m_Kind == vDrawChunk::Kind::Line;
                count += isLine ? std::max(width, height) * primitive->m_State->m_LineWidth : width * height;
            }
        }
        return static_cast<int32_t>(std::clamp<int64_t>(kMostTexels * rows / count, 1, rows));
    }

    const vScreenTiles m_Tiles;
    const vDrawTargets& m_Targets;
    Chunks m_Chunks;
    size_t m_Used = 0;
    bool m_IsSorted = false;            // some of the draws
    std::optional<bool> m_LooksAround;  // false: surfaces; none: neither yet
};

// What fills the viewport, drawn row by row: its texels need little of what the rasterizer finds out.
class Picture {
public:
    explicit Picture(const vDrawState& state) : m_State(state), m_Program(*state.m_Draw->m_Program) {
        std::array<vDrawProgram::Float4, vDrawMesh::kMaxAttributes> attributes;
        attributes.fill({0, 0, 0, 1});
        const vDrawProgram::VertexInput input = {attributes.data(), state.m_Mesh->GetHasAttribute()};
        for (uint32_t i = 0; i < m_Corners.size(); ++i) {
            state.m_Mesh->ReadAttributes(i, attributes.data());
            m_Program.RunVertex(state.m_Draw->m_Constants.get(), input, m_Corners[i]);
        }
        // The last group and its neighbours to the right may lie beyond the picture.
        const auto width = static_cast<size_t>(state.m_Bounds.m_Right - state.m_Bounds.m_Left);
        m_Shares.resize(width + Texels::kMost);
        for (size_t i = 0; i < m_Shares.size(); ++i) {
            m_Shares[i] = _GetShare(0, state.m_Bounds.m_Left + static_cast<int32_t>(i));
        }
    }

    void Draw() const {
        constexpr uint32_t kEffort = 4;  // of a texel, over that of reading one
        const Rectangle& bounds = m_State.m_Bounds;
        const auto width = static_cast<uint32_t>(bounds.m_Right - bounds.m_Left);
        const auto height = static_cast<uint32_t>(bounds.m_Bottom - bounds.m_Top);
        vParallel::RunRows(width * kEffort, height, [&](uint32_t first, uint32_t end) {
            Texels texels;
            texels.m_IsRow = true;
            for (uint32_t row = first; row < end; ++row) {
                _DrawRow(bounds.m_Top + static_cast<int32_t>(row), texels);
            }
        });
    }

private:
    using Texels = vDrawProgram::Texels;
    static constexpr auto kGroup = static_cast<int32_t>(Texels::kMost);

    void _DrawRow(int32_t y, Texels& texels) const {
        const int32_t end = m_State.m_Bounds.m_Right;
        for (int32_t x = m_State.m_Bounds.m_Left; x < end; x += kGroup) {
            texels.m_Count = static_cast<uint32_t>(std::min(end - x, kGroup));
            KelRunWideLoop([](const Picture* picture, int32_t column, int32_t row,
                              Texels* group) { picture->_SetTexels(column, row, *group); },
                           this, x, y, &texels);
            m_Program.RunTexels(m_State.m_Draw->m_Constants.get(), texels);
            // Some effects leave most of the picture as it is.
            if (std::any_of(texels.m_IsDrawn.begin(), texels.m_IsDrawn.begin() + texels.m_Count,
                            std::identity())) {
                m_State.m_Colors.Write(texels, m_State.m_VaryingCount == 0);
            }
        }
    }

    void _SetTexels(int32_t x, int32_t y, Texels& texels) const {
        texels.m_VaryingCount = m_State.m_VaryingCount;
        texels.m_IsDrawn.fill(1);
        texels.m_Y.fill(y);
        std::iota(texels.m_X.begin(), texels.m_X.end(), x);
        m_State.m_Colors.Clear(texels);
        const uint32_t first = m_State.m_Coordinates;
        const uint32_t count = m_State.m_CoordinateCount;
        _SetVaryings(x, y, 0, m_State.m_VaryingCount, texels.m_Varyings.data());
        _SetVaryings(x + 1, y, first, count, texels.m_CoordinatesRight.data());
        _SetVaryings(x, y + 1, first, count, texels.m_CoordinatesNext.data());
    }

    // From that place to the right.
    void _SetVaryings(int32_t x, int32_t y, uint32_t first, uint32_t count,
                      Texels::Each<float>* varyings) const {
        const float down = _GetShare(1, y);
        const float* const shares = &m_Shares[static_cast<size_t>(x - m_State.m_Bounds.m_Left)];
        for (uint32_t k = 0; k < count; ++k) {
            const auto get = [&](size_t corner) { return m_Corners[corner].m_Varyings[first + k]; };
            const float start = get(0) + (get(2) - get(0)) * down;
            const float toRight = get(1) - get(0);
            for (size_t i = 0; i < Texels::kMost; ++i) {
                varyings[k][i] = start + toRight * shares[i];
            }
        }
    }

    // Of the viewport that lies before a texel's centre.
    float _GetShare(size_t axis, int32_t place) const {
        const float halfSize = m_State.m_Viewport.m_HalfSize[axis];
        const float start = m_State.m_Viewport.m_Center[axis] - halfSize;
        return (static_cast<float>(place) + 0.5f - start) / (2 * halfSize);
    }

    const vDrawState& m_State;
    const vDrawProgram& m_Program;
    std::array<vDrawProgram::VertexOutput, 3> m_Corners;
    std::vector<float> m_Shares;  // of the viewport's width, for each column
};

// Those of the draws, in `numbers` one for each. Neighbours that draw the same mesh share one: looked up by
// every draw, its locks would have the threads wait for each other.
std::vector<std::unique_ptr<const vDrawMesh>> FindMeshes(const std::vector<vSoftwareDevice::Draw>& draws,
                                                         std::vector<size_t>& numbers) {
    std::vector<const vSoftwareDevice::Draw*> first;
    for (const vSoftwareDevice::Draw& draw : draws) {
        if (first.empty() || first.back()->m_Mesh != draw.m_Mesh ||
            first.back()->m_Program != draw.m_Program) {
            first.push_back(&draw);
        }
        numbers.push_back(first.size() - 1);
    }
    std::vector<std::unique_ptr<const vDrawMesh>> meshes(first.size());
    vParallel::RunAll(first.size(), [&](size_t i) {
        meshes[i] = std::make_unique<vDrawMesh>(first[i]->m_Mesh, first[i]->m_Program);
    });
    return meshes;
}

// What is known of the surfaces in the target. Lines and points change it where they lie on one.
bool ChangesSurfaces(const vSoftwareDevice::Draw& draw) {
    return vDrawDepths::DrawsSurface(draw) || (draw.m_DepthStencil.m_DepthWrite != 0 && !draw.HasFaces());
}

void RunDraws(const vSoftwareDevice::Output& output, const std::vector<vSoftwareDevice::Draw>& draws,
              std::vector<vDrawState>& states) {
    const vDrawTargets targets(output, std::ranges::any_of(draws, ChangesSurfaces));
    Rectangle bounds = targets.GetBounds();
    if (bounds.IsEmpty()) {
        return;
    }
    Batch batch(bounds, targets);
    const Rectangle place = output.GetPlace(bounds);
    const vDrawViewport viewport(place, output.m_DepthRange);
    if (!viewport.IsUsable()) {
        return;
    }
    bounds = bounds.Intersect(place);
    if (bounds.IsEmpty()) {
        return;
    }
    std::vector<size_t> numbers;
    const std::vector<std::unique_ptr<const vDrawMesh>> meshes = FindMeshes(draws, numbers);
    states.resize(std::max(states.size(), draws.size()));
    vParallel::RunAll(draws.size(), [&](size_t i) {
        states[i] = vDrawState(draws[i], *meshes[numbers[i]], targets, viewport, bounds, output);
    });
    std::vector<const vDrawState*> waiting;
    const auto addWaiting = [&] {
        for (const vDrawState* const state : waiting) {
            batch.Add(*state);
        }
        waiting.clear();
    };
    for (size_t i = 0; i < draws.size(); ++i) {
        if (states[i].m_Runs.empty()) {
            continue;  // it draws nothing
        }
        if (draws[i].m_FillsViewport) {
            addWaiting();
            batch.Finish();
            Picture(states[i]).Draw();
            continue;
        }
        if (states[i].WaitsForSurfaces()) {
            waiting.push_back(&states[i]);
            continue;
        }
        if (!states[i].m_Depths.IsSurface() || !states[i].m_HasDepthBias) {
            addWaiting();  // its place is after them
        }
        batch.Add(states[i]);
    }
    addWaiting();
    batch.Finish();
}

}  // namespace

bool vSoftwareDevice::Draw::HasFaces() const {
    const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(m_Mesh);
    return mesh != nullptr && vGeometryTopology::HasTriangles(mesh->m_Topology) &&
           (m_Rasterizer.m_Flags & vRasterizerState::eSolidFill) != 0;
}

void vSoftwareDevice::Run(const Output& output, const std::vector<Draw>& draws) {
    std::vector<vDrawState> memory;
    Run(output, draws, memory);
}

void vSoftwareDevice::Run(const Output& output, const std::vector<Draw>& draws,
                          std::vector<vDrawState>& memory) {
    if (!IsDrawing() || draws.empty()) {
        return;
    }
    vParallel::RunIsolated([&] { RunDraws(output, draws, memory); });
}

void vSoftwareDevice::SetDrawing(bool isOn) {
    s_IsDrawing = isOn;
}

bool vSoftwareDevice::IsDrawing() {
    return s_IsDrawing;
}
