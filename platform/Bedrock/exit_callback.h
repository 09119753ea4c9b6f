#pragma once
#include <vector>

namespace orv::internal {

// Registers a function to call when the process ends on its own. The registration outlives the object. Unless
// the host calls such functions itself, whoever registers passes the ids to call() in an exit handler.
class exit_callback {
public:
    // The second value matters only to a host that calls the functions itself.
    exit_callback(int (*function)(int code), int kind);

    int id() const { return m_Id; }
    bool is_installed() const;

    static void set_installed_by_host(bool installed);
    // Calls the functions in the order of the ids, each with the code that the process ends with.
    static void call(const std::vector<int>& ids);

private:
    int m_Id;
};

}  // namespace orv::internal
