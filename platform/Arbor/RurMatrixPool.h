#pragma once
#include <Abacus/KelMatrices.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

// The host's placements by id; 0 stands for none. One for the process, because reps carry the ids whoever
// observes them. Safe from any thread, each entry with the rep that it places.
class RurMatrixPool {
public:
    static RurMatrixPool& GetInstance();

    // The identity for an unknown id. An entry never moves.
    const Kel4x4Matrix& GetMatrix(uint32_t id) const;

    // The host's side. A part that moves keeps its entry: whoever changes a matrix edits the matrix features
    // that name it, too.
    uint32_t Add(const Kel4x4Matrix& matrix);
    void Set(uint32_t id, const Kel4x4Matrix& matrix);
    // Once no feature names the entry any more. Its id goes to a later one.
    void Remove(uint32_t id);

    // An entry that ends with its owner.
    class Entry {
    public:
        Entry() : m_Id(GetInstance().Add({})) {}
        ~Entry() { GetInstance().Remove(m_Id); }
        Entry(const Entry&) = delete;
        Entry& operator=(const Entry&) = delete;

        const uint32_t m_Id;
    };

private:
    struct Slot {
        Kel4x4Matrix m_Matrix;
        bool m_IsUsed = false;
    };

    // Null for 0 and for ids that are far from having been given out.
    Slot* _Find(uint32_t id) const;

    const Kel4x4Matrix m_Identity;
    // Block n has the ids of n bits. Read without a lock, as each frame does for each part.
    std::array<std::atomic<Slot*>, 33> m_Blocks = {};
    std::mutex m_Mutex;  // held while entries come and go
    uint32_t m_LastId = 0;
    std::vector<uint32_t> m_Free;
};
