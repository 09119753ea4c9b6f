#pragma once

// Releases every GPU-side object without unloading anything: around a lost graphics context, or when the host
// wants the back end rebuilt. Refused when the context can't be lost.
void vNEStopRenderEngine();

// Makes again what the stop released, and asks every window to draw. Refused unless the engine was stopped.
void vNERestartRenderEngine();
