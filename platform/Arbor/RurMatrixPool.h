#pragma once
#include <Abacus/KelMatrices.h>

#include <cstdint>
#include <vector>

// The host's placements by id; 0 stands for none. One for the process, because reps carry the ids whoever
// observes them. Main thread.
class RurMatrixPool {
public:
    static RurMatrixPool& GetInstance();

    // The identity for an unknown id.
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
    std::vector<Kel4x4Matrix> m_Matrices{1};
    std::vector<bool> m_IsUsed{true};
    std::vector<uint32_t> m_Free;
};
