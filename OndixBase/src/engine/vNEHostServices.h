#pragma once

// What the host's classes need of a running engine: textures, material builders and the drawing of meshes.
// Whatever the host has installed itself is left alone.
void vNEHostServices_Install();
void vNEHostServices_Remove();
