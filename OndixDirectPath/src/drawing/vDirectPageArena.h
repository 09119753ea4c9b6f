#pragma once
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <memory_resource>

// Memory for what lives while one node is built: nothing is given back singly, Reset ends everything at once
// and keeps the pages. Serves the standard containers of namespace std::pmr. Not locked.
class vDirectPageArena final : public std::pmr::memory_resource {
public:
    // With one page.
    explicit vDirectPageArena(uint32_t pageCapacity) : m_PageCapacity(pageCapacity) { AddPage(); }

    // 16-byte aligned. A request larger than a page gets one of its own.
    void* Allocate(size_t size);
    void AddPage();
    void Reset();

    size_t GetPageCount() const { return m_Pages.size(); }

private:
    struct Page {
        explicit Page(size_t capacity)
            : m_Memory(std::make_unique_for_overwrite<std::byte[]>(capacity)), m_Capacity(capacity) {}

        std::unique_ptr<std::byte[]> m_Memory;
        size_t m_Capacity;
        size_t m_Used = 0;
    };
    using Pages = std::list<Page>;

    void* do_allocate(size_t size, size_t /*alignment*/) override { return Allocate(size); }
    void do_deallocate(void*, size_t, size_t) override {}
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

    const uint32_t m_PageCapacity;
    Pages m_Pages;
    Pages::iterator m_Current;
};
