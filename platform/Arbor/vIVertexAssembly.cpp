/*
 * Gives each vertex assembly its process-wide identifier, copies its settings and switches its
 * shader options bit by bit.
 */
#include <Arbor/vIVertexAssembly.h>

namespace {

uint32_t NextIdentifier() {
    static std::atomic<uint32_t> s_Last{0};
    return ++s_Last;
}

}  // namespace

vIVertexAssembly::vIVertexAssembly() : m_Identifier(NextIdentifier()) {}

vIVertexAssembly::vIVertexAssembly(const vIVertexAssembly& other) : m_Identifier(NextIdentifier()) {
    *this = other;
}

vIVertexAssembly& vIVertexAssembly::operator=(const vIVertexAssembly& other) {
    // The identifier, the reference count and the in-use mark are left out: they belong to the
    // object, not to its content.
    m_ShaderOptions = other.m_ShaderOptions;
    m_Flags = other.m_Flags;
    m_Type = other.m_Type;
    m_LiesOnFaces = other.m_LiesOnFaces;
    return *this;
}

void vIVertexAssembly::SetShaderOption(uint32_t option, bool on) {
    // Shifting a 32-bit value by 32 or more is undefined, so larger options are dropped.
    if (option < 32) {
        const uint32_t bit = 1u << option;
        m_ShaderOptions = on ? m_ShaderOptions | bit : m_ShaderOptions & ~bit;
    }
}
