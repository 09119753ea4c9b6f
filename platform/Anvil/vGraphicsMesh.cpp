#include <Anvil/vGraphicsMesh.h>
#include <Anvil/vHandleTable.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Reads positions and nothing else.
class PositionProgram final : public vDrawProgram {
public:
    const std::vector<std::string_view>& GetAttributes() const override {
        static const std::vector<std::string_view> s_Names = {"_SBPosition"};
        return s_Names;
    }
    uint32_t GetVaryingCount(const void*) const override { return 0; }
    uint32_t GetClipDistanceCount(const void*) const override { return 0; }
    void RunVertex(const void*, const VertexInput&, VertexOutput&) const override {}
    void RunTexels(const void*, Texels&) const override {}
};

const PositionProgram s_Positions;

void Extend(vGraphicsMesh::Box& box, const float* least, const float* greatest) {
    for (size_t i = 0; i < 3; ++i) {
        box.m_Least[i] = std::min(box.m_Least[i], least[i]);
        box.m_Greatest[i] = std::max(box.m_Greatest[i], greatest[i]);
    }
}

// The device draws nothing at places that aren't finite.
bool IsFinite(const vDrawProgram::Float4& position) {
    return std::all_of(position.begin(), position.begin() + 3,
                       [](float value) { return std::isfinite(value); });
}

class PrimitiveVisit {
public:
    using Primitive = vGraphicsMesh::Primitive;

    PrimitiveVisit(uint32_t handle, const std::function<bool(const vGraphicsMesh::Box&)>& doesMatter,
                   const std::function<void(const Primitive&)>& visit)
        : m_Handle(handle), m_Mesh(handle, &s_Positions), m_DoesMatter(doesMatter), m_Visit(visit) {}

    // Long lists are looked through in parts, whose boxes are remembered, too.
    void Run(const vCommand& command) {
        constexpr uint32_t kFew = 1024;
        constexpr uint32_t kParts = 8;
        constexpr uint32_t kWhole = 6;  // as many vertices are whole lines and whole triangles
        vCommandList commands;
        commands.Append(command);
        const auto [first, count] = command.GetRange();
        const bool isList =
            m_Topology == vGeometryTopology::LineList || m_Topology == vGeometryTopology::TriangleList;
        if (isList && count > kFew) {
            const uint32_t step = (count / kParts / kWhole + 1) * kWhole;
            for (uint32_t i = 0; i < count; i += step) {
                const vCommand part = command.GetPart({first + i, std::min(step, count - i)});
                vCommandList ofPart;
                ofPart.Append(part);
                if (m_DoesMatter(vGraphicsMesh::FindBox(m_Handle, ofPart))) {
                    Run(part);
                }
            }
            return;
        }
        for (const auto& runs : m_Mesh.GetRuns(commands)) {
            for (const vDrawMesh::Run& run : runs) {
                for (uint32_t i = 0; i < run.GetPrimitiveCount(m_Topology); ++i) {
                    _Visit(run, i);
                }
            }
        }
    }
    void NextCommand() { ++m_Primitive.m_Command; }

private:
    void _Visit(const vDrawMesh::Run& run, uint32_t number) {
        const uint32_t first = m_Topology == vGeometryTopology::LineList ? 2 * number : number;
        const std::array<uint32_t, 3> places = vGeometryTopology::HasTriangles(m_Topology)
                                                   ? vDrawMesh::GetCorners(m_Topology, number)
                                                   : std::array{first, (first + 1) % run.m_Count, first};
        for (size_t i = 0; i < places.size(); ++i) {
            const uint32_t vertex = m_Mesh.GetVertex(run, places[i]);
            if (vertex == vDrawMesh::kNoVertex) {
                return;
            }
            vDrawProgram::Float4 position = {};
            m_Mesh.ReadAttributes(vertex, &position);
            if (!IsFinite(position)) {
                return;
            }
            std::copy_n(position.begin(), 3, m_Primitive.m_Corners[i].begin());
        }
        m_Primitive.m_Place = static_cast<uint32_t>(run.m_First) + first;
        m_Visit(m_Primitive);
    }

    const uint32_t m_Handle;
    const vDrawMesh m_Mesh;
    const vGeometryTopology::Type m_Topology = m_Mesh.GetTopology();
    const std::function<bool(const vGraphicsMesh::Box&)>& m_DoesMatter;
    const std::function<void(const Primitive&)>& m_Visit;
    Primitive m_Primitive = {};
};

}  // namespace

vGraphicsMesh::Box vGraphicsMesh::FindBox(uint32_t mesh, const vCommandList& commands) {
    return _FindBoxes(mesh, commands).first;
}

uint64_t vGraphicsMesh::FindTime(uint32_t mesh, const vCommandList& commands) {
    return _FindBoxes(mesh, commands).second;
}

std::pair<vGraphicsMesh::Box, uint64_t> vGraphicsMesh::_FindBoxes(uint32_t handle,
                                                                  const vCommandList& commands) {
    Box box;
    uint64_t latest = 0;
    if (const auto mesh = GetHandleTable<vGraphicsMesh>().Find(handle)) {
        for (const vCommand& command : commands.GetCommands()) {
            if (const std::optional<Key> key = _GetKey(command)) {
                const auto [part, time] = mesh->_FindBox(*key, handle, command);
                Extend(box, part.m_Least.data(), part.m_Greatest.data());
                latest = std::max(latest, time);
            }
        }
    }
    return {box, latest};
}

std::optional<vGraphicsMesh::Key> vGraphicsMesh::_GetKey(const vCommand& command) {
    if (const auto* const draw = std::get_if<vDrawCommand>(&command.m_Values)) {
        return Key(false, draw->m_Count, draw->m_FirstVertex, 0, 0);
    }
    if (const auto* const indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
        return Key(true, indexed->m_Count, indexed->m_FirstIndex, indexed->m_BaseVertex,
                   indexed->m_EndVertex);
    }
    return std::nullopt;
}

std::pair<vGraphicsMesh::Box, uint64_t> vGraphicsMesh::_FindBox(const Key& key, uint32_t handle,
                                                                const vCommand& command) {
    // Meshes that many draws share have boxes of draws that ended long ago.
    constexpr size_t kMostBoxes = 1 << 16;
    {
        const std::lock_guard lock(m_Mutex);
        const auto found = m_Boxes.find(key);
        if (found != m_Boxes.end() && found->second.IsUpToDate()) {
            return {found->second.m_Box, found->second.m_Time};
        }
    }
    Entry entry = _Measure(handle, command);
    const std::pair result(entry.m_Box, entry.m_Time);
    const std::lock_guard lock(m_Mutex);
    if (m_Boxes.size() >= kMostBoxes) {
        m_Boxes.clear();
    }
    m_Boxes.insert_or_assign(key, std::move(entry));
    return result;
}

// Without a source there was nothing to draw yet.
bool vGraphicsMesh::Entry::IsUpToDate() const {
    return !m_Sources.empty() && std::ranges::all_of(m_Sources, [&](const vDrawMesh::Bytes& source) {
        const auto buffer = source.m_Buffer.lock();
        return buffer != nullptr && !buffer->HasChanged(m_Time, source.m_Range);
    });
}

vGraphicsMesh::Entry vGraphicsMesh::_Measure(uint32_t handle, const vCommand& command) {
    Entry entry;
    entry.m_Time = vGraphicsBuffer::GetTime();  // before the bytes are read
    const vDrawMesh mesh(handle, &s_Positions);
    vCommandList commands;
    commands.Append(command);
    uint32_t first = vDrawMesh::kNoVertex;
    uint32_t last = 0;
    for (const auto& runs : mesh.GetRuns(commands)) {
        for (const vDrawMesh::Run& run : runs) {
            for (uint32_t i = 0; i < run.m_Count; ++i) {
                const uint32_t vertex = mesh.GetVertex(run, i);
                if (vertex == vDrawMesh::kNoVertex) {
                    continue;
                }
                first = std::min(first, vertex);
                last = std::max(last, vertex);
                vDrawProgram::Float4 position = {};
                mesh.ReadAttributes(vertex, &position);
                if (IsFinite(position)) {
                    Extend(entry.m_Box, position.data(), position.data());
                }
            }
        }
    }
    if (first <= last) {
        entry.m_Sources = mesh.GetBytes(command, first, last);
    }
    return entry;
}

void vGraphicsMesh::Visit(uint32_t mesh, const vCommandList& commands,
                          const std::function<bool(const Box&)>& doesMatter,
                          const std::function<void(const Primitive&)>& visit) {
    PrimitiveVisit primitives(mesh, doesMatter, visit);
    for (const vCommand& command : commands.GetCommands()) {
        primitives.Run(command);
        primitives.NextCommand();
    }
}
