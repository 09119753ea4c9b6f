#pragma once
#include <OndixBase/Export.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

// Lets the first of many threads do a stream's work while the others wait for it: first fill its data, then
// upload them. A stream owns one. When the work throws, its caller gets the exception and one of those who
// wait tries again. Asking for work that is done costs no lock.
class ONDIXBASE_API vOncePreparation {
public:
    enum State : uint32_t {
        Empty = 0,
        Filling = 1,
        Filled = 2,  // also the end of streams that have nothing to upload
        Uploading = 3,
        Uploaded = 4,
    };

    State GetState() const { return m_State.load(std::memory_order_acquire); }

    // The work's own result when this thread did it; true when there was nothing left to do. Any result
    // counts as filled.
    bool Fill(const std::function<bool()>& fill);
    // Nothing when the stream was emptied meanwhile.
    void Upload(const std::function<void()>& upload);

    // Undoes an upload; nothing in any other state.
    void Unload(const std::function<void()>& unload);
    // Lets work that is under way end. If `release` then gives true, the stream is empty, or what `left`
    // says.
    void Release(const std::function<bool()>& release, State left = Empty);

private:
    void _DoOnce(State from, const std::function<void()>& work);
    void _SetState(State state);

    std::atomic<State> m_State{Empty};  // changed under the mutex
    std::mutex m_Mutex;                 // not held while filling or uploading
    std::condition_variable m_Changed;
};
