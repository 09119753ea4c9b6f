#pragma once
#include <cstdint>

// A number that nothing has had before. What takes one with each change is told apart from what it was, and
// from others that lived at its address.
uint64_t KelMakeVersion();
