#include "render/vVolRender.h"

void vVolRender::Push(const vVolCameraViewpoints*, vPushContext*) {}
