#include "Kiln/vGPUMemoryParameters.h"

constinit vGPUMemoryParameters vGPUMemoryParameters::s_instance;
