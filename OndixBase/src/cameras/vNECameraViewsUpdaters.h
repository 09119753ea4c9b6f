#pragma once
#include <memory>

class CustomPassManager;

// Tells the renderer how the cameras of each type follow the views of a headset, a wall or a sensor, which
// move on after the camera set was computed. Once, when the render engine starts.
void RegisterCameraViewsUpdaters();

// The manager is asked about the moved views of the host's own cameras, of those cameras that are set up
// from now on, as long as the host keeps it. Null and known managers are ignored. Main thread.
void RegisterCustomPassManager(const std::shared_ptr<CustomPassManager>& manager);
