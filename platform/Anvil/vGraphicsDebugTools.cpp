/*
 * Holds the requests in one list, never destroyed, so usable during exit.
 */
#include "Anvil/vGraphicsDebugTools.h"

std::vector<std::pair<int32_t, int32_t>>& vGraphicsDebugTools::GetRequests() {
    static auto& s_Requests = *new std::vector<std::pair<int32_t, int32_t>>;
    return s_Requests;
}
