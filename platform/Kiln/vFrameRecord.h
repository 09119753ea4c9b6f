#pragma once
#include <Kiln/vPacket.h>
#include <OndixKernel/vPointers.h>
#include <OndixKernel/vUInt128.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

class vPassGroup;

// What the last frame did, for those who want to look at one. It stays until the next one. Materials
// are only held weakly, because their caches go by the reference count.
class vFrameRecord {
public:
    enum class Outcome { Run, Kept, SkipFlag, BadCamera, MissingResource, UnknownAction };

    struct Packet {
        ONK::vUInt128 m_Key;
        vPacket m_Packet;
        ONK::vWeakPtr<vMaterial> m_Material;
        std::array<double, 16> m_Matrix;
    };

    // What a pass gave its material. Without value the material's default stayed.
    struct Parameter {
        std::string_view m_Name;
        bool m_HasValue = false;
        std::array<uint32_t, 4> m_Words = {};  // bits of the numbers, or the texture's handle
    };

    struct Pass {
        std::string_view m_Action;
        std::string_view m_Name;
        Outcome m_Outcome = Outcome::Run;
        uint32_t m_CameraIndex = 0;
        std::span<const std::string_view> m_Targets;  // what it writes: the depth target first
        std::span<const Packet> m_Packets;            // as drawn
        std::span<const Parameter> m_Parameters;
        uint32_t m_ComputeTasks = 0;  // that ran
    };

    struct Request {
        uint32_t m_Id = 0;
        uint32_t m_PassIndex = 0;
        std::string_view m_GroupName;
        uint32_t m_FrameBuffer = 0;
        bool m_NothingToDraw = false;
        std::span<const Pass> m_Passes;
    };

    vFrameRecord() = default;
    vFrameRecord(const vFrameRecord&) = delete;
    vFrameRecord& operator=(const vFrameRecord&) = delete;

    uint32_t GetFrameIndex() const { return m_FrameIndex; }
    const std::vector<Request>& GetRequests() const { return m_Requests; }

private:
    friend class vFrameRecorder;

    uint32_t m_FrameIndex = 0;
    std::vector<Request> m_Requests;
    // What the spans of all requests lie in, so that an unchanged frame needs no new memory.
    std::vector<Pass> m_Passes;
    std::vector<Packet> m_Packets;
    std::vector<Parameter> m_Parameters;
    std::vector<std::string_view> m_Targets;
    std::vector<std::shared_ptr<const vPassGroup>> m_Groups;  // hold the texts
};
