#pragma once
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

// A support that a test sets up by plain fields: those of m_Settings and m_Host, and the environment's once
// it is asked for. Each starts as the host leaves it when nobody touches it.
class TestSupport : public KelSupport {
public:
    explicit TestSupport(int width = 1000, int height = 800) : KelSupport(width, height, nullptr) {}

    KelRurInfiniteEnvironmentExtendedData& UseEnvironment() {
        m_Host.m_Environment = &m_Environment;
        return *m_Environment.m_Data;
    }

    l_KelSupportSettings& m_Host = GetLetter()->m_Settings;

private:
    KelRurInfiniteEnvironment m_Environment;
};
