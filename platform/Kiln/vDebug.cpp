/*
 * Starts the switch at 0 before any dynamic initialiser can run.
 */
#include "Kiln/vDebug.h"

constinit int32_t vDebug::__Internal::s_GPUMakerActivation = 0;
