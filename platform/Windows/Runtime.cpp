#include <Windows/Runtime.h>

#include <atomic>

uint32_t _Thrd_id() {
    static std::atomic<uint32_t> s_Next{1};
    thread_local const uint32_t s_Id = s_Next.fetch_add(1, std::memory_order_relaxed);
    return s_Id;
}

NumericLocaleScope::NumericLocaleScope() : m_Former(uselocale(nullptr)) {
    const locale_t base = duplocale(m_Former);
    m_Own = newlocale(LC_NUMERIC_MASK, "C", base);
    // "C" always exists, so this only fails without memory; the former locale then simply stays.
    if (m_Own == nullptr) {
        freelocale(base);
        return;
    }
    uselocale(m_Own);
}

NumericLocaleScope::~NumericLocaleScope() {
    if (m_Own != nullptr) {
        uselocale(m_Former);
        freelocale(m_Own);
    }
}
