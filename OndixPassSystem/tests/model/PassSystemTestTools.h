#pragma once
#include <Bedrock/KelReports.h>

#include <string>
#include <vector>

#include "model/vNEPassSystemJSONWriter.h"

// The members that a thing writes, in an object of their own.
std::string Print(auto&& thing) {
    vNEPassSystemJSONWriter writer;
    {
        const auto root = writer.BeginObject();
        thing.Serialize(writer);
    }
    return std::string(writer.GetText());
}

// What was reported since the last call: logged lines and the messages of failed checks.
inline std::vector<std::string> TakeReports() {
    std::vector<std::string> texts;
    for (const KelReport& report : KelReports::GetAll()) {
        texts.push_back(report.message.empty() ? report.text : report.message);
    }
    KelReports::Clear();
    return texts;
}
