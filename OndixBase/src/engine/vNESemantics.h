#pragma once

// Makes the engine's named shader values known to the renderer, which asks for them while it fills constant
// buffers. Once, before the renderer module starts.
void RegisterEngineSemantics();
