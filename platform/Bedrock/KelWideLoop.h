#pragma once

// Runs a loop of plain arithmetic over an array with the widest vectors that the processor has. Everything
// that the loop calls is compiled into it. It takes its arrays as arguments: what a lambda captures, the
// compiler doesn't keep in registers.
template <class Loop, class... Arguments>
[[gnu::target("avx2"), gnu::flatten]] void KelRunLoopAVX2(Loop loop, Arguments... arguments) {
    loop(arguments...);
}

template <class Loop, class... Arguments>
void KelRunWideLoop(Loop loop, Arguments... arguments) {
    if (__builtin_cpu_supports("avx2")) {
        KelRunLoopAVX2(loop, arguments...);
    } else {
        loop(arguments...);
    }
}
