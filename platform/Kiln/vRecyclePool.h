#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

template <class T>
class vRecyclePoolRef;

// What a reference needs of its pool, so that headers can hold references on a class that they only declare.
class vRecyclePoolBase {
protected:
    template <class T>
    friend class vRecyclePoolRef;

    ~vRecyclePoolBase() = default;
    virtual void _Free(uint32_t index) = 0;
};

// Objects that are used again instead of being built anew. T::Recycle() ends one use and keeps the memory.
// The pool outlives its references; they may be released from any thread.
template <class T>
class vRecyclePool final : public vRecyclePoolBase {
public:
    vRecyclePoolRef<T> Acquire();
    // Deletes the objects that nobody refers to.
    void Trim();

private:
    struct Slot {
        std::atomic<uint32_t> m_Count{0};
        std::unique_ptr<T> m_Object;
    };

    void _Free(uint32_t index) override {
        std::unique_lock lock(m_Mutex);
        T& object = *m_Slots[index]->m_Object;
        lock.unlock();
        object.Recycle();  // may release further references
        lock.lock();
        m_Free.push_back(index);
    }

    std::mutex m_Mutex;
    std::vector<std::unique_ptr<Slot>> m_Slots;
    std::vector<uint32_t> m_Free;  // the one used last at the end
};

// Shared reference on a pooled object; the last one ends its use. Empty: no object, slot -1.
template <class T>
class vRecyclePoolRef {
public:
    vRecyclePoolRef() = default;
    vRecyclePoolRef(const vRecyclePoolRef& other)
        : m_Pool(other.m_Pool), m_Count(other.m_Count), m_Object(other.m_Object), m_Slot(other.m_Slot) {
        if (m_Count) {
            m_Count->fetch_add(1, std::memory_order_relaxed);
        }
    }
    vRecyclePoolRef(vRecyclePoolRef&& other) noexcept { _Swap(other); }
    vRecyclePoolRef& operator=(vRecyclePoolRef other) noexcept {
        _Swap(other);
        return *this;
    }
    ~vRecyclePoolRef() {
        if (m_Count && m_Count->fetch_sub(1, std::memory_order_acq_rel) == 1) {
            m_Pool->_Free(static_cast<uint32_t>(m_Slot));
        }
    }

    void Reset() { *this = vRecyclePoolRef(); }

    T* operator->() const { return m_Object; }
    T& operator*() const { return *m_Object; }
    T* Get() const { return m_Object; }
    explicit operator bool() const { return m_Object != nullptr; }
    int32_t GetSlot() const { return m_Slot; }

private:
    friend class vRecyclePool<T>;

    void _Swap(vRecyclePoolRef& other) noexcept {
        std::swap(m_Pool, other.m_Pool);
        std::swap(m_Count, other.m_Count);
        std::swap(m_Object, other.m_Object);
        std::swap(m_Slot, other.m_Slot);
    }

    vRecyclePoolBase* m_Pool = nullptr;
    std::atomic<uint32_t>* m_Count = nullptr;
    T* m_Object = nullptr;
    int32_t m_Slot = -1;
};

template <class T>
vRecyclePoolRef<T> vRecyclePool<T>::Acquire() {
    const std::lock_guard lock(m_Mutex);
    if (m_Free.empty()) {
        m_Slots.push_back(std::make_unique<Slot>());
        m_Free.reserve(m_Slots.capacity());  // a slot that becomes free needs no memory for it
        m_Free.push_back(static_cast<uint32_t>(m_Slots.size() - 1));
    }
    Slot& slot = *m_Slots[m_Free.back()];
    if (!slot.m_Object) {
        slot.m_Object = std::make_unique<T>();
    }
    slot.m_Count = 1;
    vRecyclePoolRef<T> reference;
    reference.m_Pool = this;
    reference.m_Count = &slot.m_Count;
    reference.m_Object = slot.m_Object.get();
    reference.m_Slot = static_cast<int32_t>(m_Free.back());
    m_Free.pop_back();
    return reference;
}

template <class T>
void vRecyclePool<T>::Trim() {
    const std::lock_guard lock(m_Mutex);
    for (const uint32_t index : m_Free) {
        m_Slots[index]->m_Object.reset();
    }
}
