#pragma once
#include <array>
#include <cstdint>

class KelString;

// An identifier that nothing else has: each default-built one is fresh.
class KelUuid {
public:
    KelUuid();
    const std::array<uint8_t, 16>& GetBytes() const { return m_Bytes; }

private:
    std::array<uint8_t, 16> m_Bytes;
};

// Writes the usual text form, 8-4-4-4-12 hexadecimal digits.
void UUID_to_chaine(const KelUuid& uuid, KelString& out);
