#pragma once
#include <Anvil/vDrawMesh.h>
#include <Anvil/vRstMesh.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <tuple>
#include <vector>

// One mesh of the graphics core, whose table owns it: its description, which never changes, and how far what
// it draws reaches. Any thread.
class vGraphicsMesh {
public:
    // In the mesh's own space; by default around nothing.
    struct Box {
        static constexpr float kInfinite = std::numeric_limits<float>::infinity();

        bool IsEmpty() const { return m_Least[0] > m_Greatest[0]; }
        void Extend(const Box& other) {
            for (size_t i = 0; i < m_Least.size(); ++i) {
                m_Least[i] = std::min(m_Least[i], other.m_Least[i]);
                m_Greatest[i] = std::max(m_Greatest[i], other.m_Greatest[i]);
            }
        }

        std::array<float, 3> m_Least = {kInfinite, kInfinite, kInfinite};
        std::array<float, 3> m_Greatest = {-kInfinite, -kInfinite, -kInfinite};
        // A hash of the primitives that it is around: the same as long as they are, whatever else changes in
        // their buffers.
        uint64_t m_Version = 0;
    };

    explicit vGraphicsMesh(const vRstMesh::Desc& desc) : m_Desc(desc) {}

    const vRstMesh::Desc& GetDesc() const { return m_Desc; }

    // Around the positions ("_SBPosition") of all vertices that the commands draw; empty when they draw none.
    // It is remembered until their bytes change. Where a program places them is the caller's concern.
    // program: reads the positions first, and all that it reads counts for the version; null: they alone do
    static Box FindBox(uint32_t mesh, const vCommandList& commands, const vDrawProgram* program = nullptr);

    // As vDrawMesh::Run::GetCorners has them.
    using Corners = std::array<std::array<float, 3>, 3>;
    // Visits the primitives that the commands draw, with their numbers.
    static void Visit(uint32_t mesh, const vCommandList& commands,
                      const std::function<void(uint64_t, const Corners&)>& visit);

private:
    // Whether it is indexed, count, first, base vertex, end vertex; the program.
    using Key = std::tuple<bool, uint32_t, uint32_t, int32_t, uint32_t, const vDrawProgram*>;

    struct Entry {
        bool IsUpToDate() const;

        Box m_Box;
        uint64_t m_Time = 0;
        std::vector<vDrawMesh::Bytes> m_Sources;
    };

    // None: it isn't a draw.
    static std::optional<Key> _GetKey(const vCommand& command, const vDrawProgram* program);
    static Entry _Measure(uint32_t mesh, const vCommand& command, const vDrawProgram* program);
    Box _FindBox(const Key& key, uint32_t handle, const vCommand& command);

    const vRstMesh::Desc m_Desc;
    std::mutex m_Mutex;
    std::map<Key, Entry> m_Boxes;
};
