#include "Anvil/vGraphicsDebugTools.h"

std::vector<std::pair<std::int32_t, std::int32_t>>& vGraphicsDebugTools::GetRequests() {
    static auto& s_Requests = *new std::vector<std::pair<std::int32_t, std::int32_t>>;
    return s_Requests;
}
