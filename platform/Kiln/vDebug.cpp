#include "Kiln/vDebug.h"

constinit std::int32_t vDebug::__Internal::s_GPUMakerActivation = 0;
