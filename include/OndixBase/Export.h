#pragma once

// Marks what the host may call. Everything else stays inside the library.
#define ONDIXBASE_API __attribute__((visibility("default")))
