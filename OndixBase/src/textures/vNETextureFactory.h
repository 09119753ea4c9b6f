#pragma once
#include <Arbor/RurTextureFactory.h>

// Makes the host's textures.
class vNETextureFactory : public RurTextureFactoryImpl {};
