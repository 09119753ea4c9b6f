/*
 * Keeps registered functions in one process-wide list that only grows, so an id stays valid until
 * the end. call() looks each id up under the lock but runs the function outside it, so a function
 * may register another.
 */
#include <Bedrock/KelSystem.h>
#include <Bedrock/exit_callback.h>

#include <atomic>
#include <mutex>

namespace orv::internal {

namespace {

using Function = int (*)(int);

constinit std::atomic<bool> s_InstalledByHost{false};
constinit std::mutex s_Mutex;

// Position + 1 is the id. Never destroyed: exit handlers read it.
std::vector<Function>& Functions() {
    static auto& s_Functions = *new std::vector<Function>;
    return s_Functions;
}

Function Find(int id) {
    const std::lock_guard lock(s_Mutex);
    // The cast wraps: ids of 0 and below turn into huge indexes, so one comparison refuses them as
    // well as ids not given out.
    const auto index = static_cast<size_t>(id) - 1;
    return index < Functions().size() ? Functions()[index] : nullptr;
}

}  // namespace

exit_callback::exit_callback(int (*function)(int code), int /*kind*/) {
    const std::lock_guard lock(s_Mutex);
    Functions().push_back(function);
    m_Id = static_cast<int>(Functions().size());
}

bool exit_callback::is_installed() const {
    return s_InstalledByHost;
}

void exit_callback::set_installed_by_host(bool installed) {
    s_InstalledByHost = installed;
}

void exit_callback::call(const std::vector<int>& ids) {
    for (const int id : ids)
        if (const Function function = Find(id))
            function(KelGetExitCode());
}

}  // namespace orv::internal
