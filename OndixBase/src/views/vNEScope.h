#pragma once
#include <utility>

// Calls a function at its end, also when an exception of the host passes through.
template <class Function>
class vNEScope {
public:
    explicit vNEScope(Function function) : m_Function(std::move(function)) {}
    vNEScope(const vNEScope&) = delete;
    vNEScope& operator=(const vNEScope&) = delete;
    ~vNEScope() { m_Function(); }

private:
    const Function m_Function;
};
