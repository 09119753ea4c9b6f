#pragma once
#include <cstdint>

// What the GPU had of objects that have ended. Recorded packets may still name it, also those of a culling
// that is drawn one frame later: it goes two frames on. From any thread.
namespace vRetiredHandles {

// A mesh with its draw command; either may be 0.
void AddDraw(uint32_t mesh, uint32_t drawCommand);
void AddBuffer(uint32_t buffer);
// Deletes what no frame can name any more.
void EndFrame();

}  // namespace vRetiredHandles
