#include <OndixBase/vOncePreparation.h>
#include <tbb/task_arena.h>

namespace {

bool IsBusy(vOncePreparation::State state) {
    return state == vOncePreparation::Filling || state == vOncePreparation::Uploading;
}

// The state that follows.
vOncePreparation::State Next(vOncePreparation::State state) {
    return static_cast<vOncePreparation::State>(state + 1);
}

}  // namespace

bool vOncePreparation::Fill(const std::function<bool()>& fill) {
    bool result = true;
    if (const State state = GetState(); state == Empty || state == Filling) {
        _DoOnce(Empty, [&] { result = fill(); });
    }
    return result;
}

void vOncePreparation::Upload(const std::function<void()>& upload) {
    if (GetState() != Uploaded) {
        _DoOnce(Filled, upload);
    }
}

// Takes the stream from a resting state over the busy one behind it to the next resting one.
void vOncePreparation::_DoOnce(State from, const std::function<void()>& work) {
    {
        std::unique_lock lock(m_Mutex);
        // Whoever only wants the data filled doesn't wait for their upload.
        m_Changed.wait(lock, [&] { return !IsBusy(m_State) || m_State > Next(from); });
        if (m_State != from) {
            return;
        }
        m_State = Next(from);
    }
    try {
        if (tbb::this_task_arena::current_thread_index() == tbb::task_arena::not_initialized) {
            work();
        } else {
            // The work may use tasks itself. While it waits for them, this thread must not take up others:
            // they could ask for the same stream.
            tbb::this_task_arena::isolate(work);
        }
    } catch (...) {
        _SetState(from);
        throw;
    }
    _SetState(Next(Next(from)));
}

void vOncePreparation::Unload(const std::function<void()>& unload) {
    const std::lock_guard lock(m_Mutex);
    if (m_State == Uploaded) {
        unload();
        m_State = Empty;
    }
}

void vOncePreparation::Release(const std::function<bool()>& release, State left) {
    std::unique_lock lock(m_Mutex);
    m_Changed.wait(lock, [this] { return !IsBusy(m_State); });
    if (release()) {
        m_State = left;
    }
}

void vOncePreparation::_SetState(State state) {
    {
        const std::lock_guard lock(m_Mutex);
        m_State = state;
    }
    m_Changed.notify_all();
}
