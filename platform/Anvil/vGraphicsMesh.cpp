/*
 * Finds the bounding box and a version of the contents for the vertices that draws read from a
 * mesh, and hands its triangles to a visitor. FindBox looks up each draw in the mesh's cache and
 * measures it anew when the buffers behind it have changed. m_Mutex guards the cache but isn't
 * held while measuring, so two threads may measure the same draw, and the later result stays.
 * Visit reads the vertices each time, without the cache.
 */
#include <Anvil/vGraphicsMesh.h>
#include <Anvil/vHandleTable.h>
#include <OndixKernel/vHash.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace {

// Reads positions and nothing else.
class PositionProgram final : public vDrawProgram {
public:
    // Nothing in this code runs the program; it only names the attribute to read, so the other
    // functions can be empty.
    const std::vector<std::string_view>& GetAttributes() const override {
        static const std::vector<std::string_view> s_Names = {"_SBPosition"};
        return s_Names;
    }
    uint32_t GetVaryingCount(const void*) const override { return 0; }
    uint32_t GetClipDistanceCount(const void*) const override { return 0; }
    void RunVertex(const void*, const VertexInput&, VertexOutput&) const override {}
    void RunTexels(const void*, Texels&) const override {}
};

const vDrawProgram& GetPositionProgram() {
    static const PositionProgram s_Program;
    return s_Program;
}

// A single point is passed as both bounds.
void Extend(vGraphicsMesh::Box& box, const float* least, const float* greatest) {
    for (size_t i = 0; i < 3; ++i) {
        box.m_Least[i] = std::min(box.m_Least[i], least[i]);
        box.m_Greatest[i] = std::max(box.m_Greatest[i], greatest[i]);
    }
}

// The device draws nothing at other places.
bool IsFinite(const vDrawProgram::Float4& position) {
    // Only the first three values count; the fourth may be anything.
    return std::all_of(position.begin(), position.begin() + 3,
                       [](float value) { return std::isfinite(value); });
}

}  // namespace

vGraphicsMesh::Box vGraphicsMesh::FindBox(uint32_t handle, const vCommandList& commands,
                                          const vDrawProgram* program) {
    Box box;
    if (const auto mesh = GetHandleTable<vGraphicsMesh>().Find(handle)) {
        for (const vCommand& command : commands.GetCommands()) {
            // Commands other than draws have no key and add nothing to the box.
            if (const std::optional<Key> key = _GetKey(command, program)) {
                const Box part = mesh->_FindBox(*key, handle, command);
                Extend(box, part.m_Least.data(), part.m_Greatest.data());
                box.m_Version = ONK::Mix(box.m_Version, part.m_Version);
            }
        }
    }
    return box;
}

std::optional<vGraphicsMesh::Key> vGraphicsMesh::_GetKey(const vCommand& command,
                                                         const vDrawProgram* program) {
    if (const auto* const draw = std::get_if<vDrawCommand>(&command.m_Values)) {
        // The first value keeps both kinds of draws apart: a plain draw of 6 vertices from 0 is
        // (false, 6, 0, 0, 0, program), and an indexed one starts with true. The program belongs
        // to the key because its attributes go into the version.
        return Key(false, draw->m_Count, draw->m_FirstVertex, 0, 0, program);
    }
    if (const auto* const indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
        return Key(true, indexed->m_Count, indexed->m_FirstIndex, indexed->m_BaseVertex, indexed->m_EndVertex,
                   program);
    }
    return std::nullopt;
}

vGraphicsMesh::Box vGraphicsMesh::_FindBox(const Key& key, uint32_t handle, const vCommand& command) {
    // Meshes that many draws share have boxes of draws that ended long ago.
    constexpr size_t kMostBoxes = 1 << 16;
    {
        const std::lock_guard lock(m_Mutex);
        const auto found = m_Boxes.find(key);
        if (found != m_Boxes.end() && found->second.IsUpToDate()) {
            return found->second.m_Box;
        }
    }
    // Measured outside the lock, as it may read many vertices and others need the cache meanwhile.
    Entry entry = _Measure(handle, command, std::get<const vDrawProgram*>(key));
    const Box box = entry.m_Box;
    const std::lock_guard lock(m_Mutex);
    // Dropping all boxes, current ones too, costs no more than measuring them again.
    if (m_Boxes.size() >= kMostBoxes) {
        m_Boxes.clear();
    }
    // Has to replace, since an outdated entry or one from another thread may be there.
    m_Boxes.insert_or_assign(key, std::move(entry));
    return box;
}

// Without a source there was nothing to draw yet.
bool vGraphicsMesh::Entry::IsUpToDate() const {
    // all_of is true for an empty list, so without the first check a draw that found no vertices
    // would keep its empty box for good.
    return !m_Sources.empty() && std::ranges::all_of(m_Sources, [&](const vDrawMesh::Bytes& source) {
        const auto buffer = source.m_Buffer.lock();
        // A buffer that is gone makes the entry outdated. The range is only compared by address,
        // never read, so it may stem from before a Reset.
        return buffer != nullptr && !buffer->HasChanged(m_Time, source.m_Range);
    });
}

vGraphicsMesh::Entry vGraphicsMesh::_Measure(uint32_t handle, const vCommand& command,
                                             const vDrawProgram* program) {
    program = program != nullptr ? program : &GetPositionProgram();
    Entry entry;
    // A write during the reading then gets a later time and makes the entry outdated; with a time
    // taken afterwards it would go unnoticed.
    entry.m_Time = vGraphicsBuffer::GetTime();  // before the bytes are read
    const vDrawMesh mesh(handle, program);
    uint64_t version = static_cast<uint64_t>(mesh.GetTopology()) + 1;
    std::vector<vDrawProgram::Float4> attributes(program->GetAttributes().size());
    vCommandList commands;
    commands.Append(command);
    // Vertices 7, 3 and 9 give 3 and 9. If none is read, the first stays above the last and the
    // entry gets no sources; this needs kNoVertex to be greater than any vertex.
    uint32_t first = vDrawMesh::kNoVertex;
    uint32_t last = 0;
    for (const auto& runs : mesh.GetRuns(commands)) {
        for (const vDrawMesh::Run& run : runs) {
            version = ONK::Mix(version, run.m_Count);
            for (uint32_t i = 0; i < run.m_Count; ++i) {
                const uint32_t vertex = mesh.GetVertex(run, i);
                if (vertex == vDrawMesh::kNoVertex) {
                    // Gaps count, too. Counts and attribute values have 32 bits, so none of them
                    // equals this mark.
                    version = ONK::Mix(version, ~uint64_t{0});
                    continue;
                }
                first = std::min(first, vertex);
                last = std::max(last, vertex);
                mesh.ReadAttributes(vertex, attributes.data());
                for (const vDrawProgram::Float4& attribute : attributes) {
                    for (const float value : attribute) {
                        // Takes the bits, so that NaN and -0.0 have their own effect. All
                        // attributes go into the version, though only the first extends the box.
                        version = ONK::Mix(version, std::bit_cast<uint32_t>(value));
                    }
                }
                // The program has to name at least one attribute, with the position first. A
                // position that isn't finite changes the version but not the box.
                if (const vDrawProgram::Float4& position = attributes.front(); IsFinite(position)) {
                    Extend(entry.m_Box, position.data(), position.data());
                }
            }
        }
    }
    entry.m_Box.m_Version = version;
    if (first <= last) {
        // Asks for the whole span between both, including vertices that the draw skips.
        entry.m_Sources = mesh.GetBytes(command, first, last);
    }
    return entry;
}

void vGraphicsMesh::Visit(uint32_t handle, const vCommandList& commands,
                          const std::function<void(uint64_t, const Corners&)>& visit) {
    const vDrawMesh mesh(handle, &GetPositionProgram());
    const vGeometryTopology::Type topology = mesh.GetTopology();
    for (const auto& runs : mesh.GetRuns(commands)) {
        for (const vDrawMesh::Run& run : runs) {
            for (uint32_t i = 0; i < run.GetPrimitiveCount(topology); ++i) {
                // These are places within the run; GetVertex turns them into vertices.
                const std::array<uint32_t, 3> places = run.GetCorners(topology, i);
                Corners corners;
                const auto read = [&](size_t corner) {
                    const uint32_t vertex = mesh.GetVertex(run, places[corner]);
                    if (vertex == vDrawMesh::kNoVertex) {
                        return false;
                    }
                    vDrawProgram::Float4 position = {};
                    mesh.ReadAttributes(vertex, &position);
                    std::copy_n(position.begin(), corners[corner].size(), corners[corner].begin());
                    return IsFinite(position);
                };
                // One missing or infinite corner leaves out the whole primitive, but its number is
                // still used up: with a first primitive of 10 and the third left out, the visitor
                // gets 10, 11, 13.
                if (read(0) && read(1) && read(2)) {
                    visit(run.m_FirstPrimitive + i, corners);
                }
            }
        }
    }
}
