#pragma once
#include <Bedrock/KelReports.h>

#include <algorithm>
#include <string>
#include <string_view>

// How many reports of the layer have this in their text or message.
inline int CountReports(std::string_view text) {
    const auto reports = KelReports::GetAll();
    return static_cast<int>(std::ranges::count_if(reports, [&](const KelReport& report) {
        return report.text.find(text) != std::string::npos || report.message.find(text) != std::string::npos;
    }));
}
inline bool WasReported(std::string_view text) {
    return CountReports(text) != 0;
}
