#pragma once
#include <functional>
#include <map>
#include <string>

// A running capture or replay of a host session, with the levels that software features had when it was
// captured. Ordinary runs have none.
class KelRecord {
public:
    enum class Mode { Capture, Replay };

    explicit KelRecord(Mode mode) : m_Mode(mode) {}

    static KelRecord* GetMain();
    // Not owned. Callers may ask once per process, so it is set before the engine starts.
    static void SetMain(KelRecord* record);

    bool IsCapture() const { return m_Mode == Mode::Capture; }
    bool IsReplay() const { return m_Mode == Mode::Replay; }

    void SetSoftwareRecordLevel(const char* name, int level);
    // Leaves `level` alone when the name is unknown.
    void GetSoftwareRecordLevel(const char* name, int& level) const;

private:
    Mode m_Mode;
    std::map<std::string, int, std::less<>> m_Levels;
};
