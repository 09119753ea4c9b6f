/*
 * Fills the 16 bytes with four random words, then overwrites the six bits that mark a random
 * identifier; the text form follows the byte order.
 */
#include <Bedrock/KelUuid.h>
#include <Spindle/KelString.h>

#include <cstring>
#include <random>

KelUuid::KelUuid() {
    std::random_device random;
    for (size_t i = 0; i < m_Bytes.size(); i += 4) {
        const uint32_t word = random();
        std::memcpy(&m_Bytes[i], &word, 4);
    }
    // Marks it as a random one.
    m_Bytes[6] = static_cast<uint8_t>((m_Bytes[6] & 0x0F) | 0x40);
    m_Bytes[8] = static_cast<uint8_t>((m_Bytes[8] & 0x3F) | 0x80);
}

void UUID_to_chaine(const KelUuid& uuid, KelString& out) {
    static constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : uuid.GetBytes()) {
        // Sizes include the dashes already written: 8, then 8 + 1 + 4 = 13, then 18 and 23.
        if (text.size() == 8 || text.size() == 13 || text.size() == 18 || text.size() == 23)
            text += '-';
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    out = text;
}
