#pragma once
#include <Arbor/KelRurColor.h>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

class KelCulledPlace;
class KelDrawRender;

// What kind of elements a part of a display list holds. The numbers order the drawing and are fixed.
enum KelDLElementType : uint32_t {
    eDLVolume = 3,  // surfaces seen from their front alone
    eDLSkin = 4,    // surfaces seen from both sides
    eDLAlphaTest = 5,
    eDLTranspar = 6,
    eDLOutline = 7,
    eSparseTexture = 8,
    eDLEdge = 9,
    eDLEdge2 = 10,  // lies over opaque surfaces only
    eDLTransparentEdge = 11,
    eDLDialog2 = 46,  // parts hide it: the one for a sketch on a face
    eDLDialog = 47,   // lies over everything, as the types 12 to 45 do
    // These two are only seen in a viewpoint's furtive and on-top lists. The first one also inverts a
    // 2D sheet, from a further Kel3DViewpoint with a parallel view.
    eDLFurtive = 48,   // for rubber bands: white inverts what is below; parts hide it in the on-top list
    eDLFurtive2 = 49,  // lies over everything; in a 2D viewpoint the furtive list alone shows it
    eDL2DFirst = 51,
    eDLElementTypeCount = 67
};

// How a highlighted rep is marked.
struct KelMark {
    static constexpr uint32_t kMostOutlines = 200;  // of more reps all share one

    std::optional<KelRurColor> m_Color;  // none: that of all marks
    uint8_t m_Outline = 0;  // number of the rep's own; those of greater ones lie over it. 0: it is shared
    bool m_IsOverScene = false;  // the rep isn't in the scene: it may be a face of a part there

    bool operator==(const KelMark&) const = default;
};

// What a culling render leaves of a viewpoint for the draw render: per element type, in drawing order, the
// calls that the draw render will receive.
struct KelPooledDisplayList {
    // Code of a RurGPGPUPrimitive, which is read from the list directly; its object may be null.
    static constexpr uint32_t kGPGPUPrimitive = 141;

    struct Entry {
        uint32_t m_Code = 0;
        void* m_Object = nullptr;
        // Makes the call. Holds what goes with it (attribute sets, filters, matrices) until the list is
        // emptied.
        std::function<void(KelDrawRender&)> m_Call;
        bool m_IsDraw = true;      // else it changes what later draws look like
        bool m_IsPlaced = false;   // the call sees to the matrix of the place itself, and only where it draws
        bool m_BeginsRep = false;  // the first one of a rep. The culling render tells it.
        // Whose matrix holds during the call. The culling render tells it.
        std::shared_ptr<const KelCulledPlace> m_Place = nullptr;
        KelMark m_Mark = {};  // the culling render tells it, too
    };

    std::array<std::vector<Entry>, eDLElementTypeCount> m_Entries;
    // That of the rep whose entries are being added. Its matrix holds for them without their doing.
    std::shared_ptr<const KelCulledPlace> m_Place;
    // Of all reps that were culled.
    std::vector<std::shared_ptr<const KelCulledPlace>> m_Places;

    void Clear() {
        m_Places.clear();
        for (auto& entries : m_Entries) {
            entries.clear();
        }
    }
};

// Keeps emptied display lists with their memory for the next frames. Shared by viewpoints and used from the
// culling thread too.
class KelDisplayListPool {
public:
    std::unique_ptr<KelPooledDisplayList> Take() {
        const std::lock_guard lock(m_Mutex);
        if (m_Free.empty()) {
            m_Free.reserve(m_Count + 1);  // GiveBack needs no memory
            auto made = std::make_unique<KelPooledDisplayList>();
            ++m_Count;
            return made;
        }
        auto displayList = std::move(m_Free.back());
        m_Free.pop_back();
        return displayList;
    }
    void GiveBack(std::unique_ptr<KelPooledDisplayList> displayList) {
        displayList->Clear();
        const std::lock_guard lock(m_Mutex);
        m_Free.push_back(std::move(displayList));
    }

private:
    std::mutex m_Mutex;
    std::vector<std::unique_ptr<KelPooledDisplayList>> m_Free;
    size_t m_Count = 0;  // also of those in use
};
