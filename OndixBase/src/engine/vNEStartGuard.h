#pragma once

// Starts the engine if it never ran. Concurrent first callers wait for the one start; when it throws, the
// next caller tries again.
void vNEEnsureStarted();
