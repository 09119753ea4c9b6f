#pragma once
#include <functional>
#include <utility>

// Ends something that was begun: every push of the frame's stacks gives one. It takes the stack back to
// where it was before the push, however the function is left and whatever was pushed since.
//
//     const vNEScope fbo = m_FrameBuffers._PushFBO(color, "Auto", 1);
//
// To end it early call End; to push only in some cases, assign to an empty one.
class [[nodiscard]] vNEScope {
public:
    vNEScope() = default;
    explicit vNEScope(std::function<void()> end) : m_End(std::move(end)) {}
    vNEScope(vNEScope&& other) noexcept : m_End(std::exchange(other.m_End, nullptr)) {}
    vNEScope& operator=(vNEScope&& other) noexcept {
        if (this != &other) {
            End();
            m_End = std::exchange(other.m_End, nullptr);
        }
        return *this;
    }
    ~vNEScope() { End(); }

    void End() {
        if (const auto end = std::exchange(m_End, nullptr)) {
            end();
        }
    }
    // What was pushed stays: a scope further out ends it.
    void Keep() { m_End = nullptr; }

private:
    std::function<void()> m_End;
};

// Gives a variable its present value back when the scope ends:
//
//     const vNESavedValue saved(m_Algo);
//     m_Algo.GroundMirror = false;
template <typename T>
class [[nodiscard]] vNESavedValue {
public:
    explicit vNESavedValue(T& variable) : m_Variable(variable), m_Value(variable) {}
    template <typename New = T>
    vNESavedValue(T& variable, New&& value)
        : m_Variable(variable), m_Value(std::exchange(variable, std::forward<New>(value))) {}
    vNESavedValue(const vNESavedValue&) = delete;
    vNESavedValue& operator=(const vNESavedValue&) = delete;
    ~vNESavedValue() { m_Variable = std::move(m_Value); }

private:
    T& m_Variable;
    T m_Value;
};
