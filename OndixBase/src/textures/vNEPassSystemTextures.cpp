/*
 * Passes a texture lookup on to the host texture's own accessor and a creation by name to the
 * render engine.
 */
#include "textures/vNEPassSystemTextures.h"

#include <OndixBase/vNERenderEngine.h>

#include "textures/vNETexture.h"

ONK::vSmartPtr<vTextureResource> vNEPassSystemTextures::GetResource(const IRurTexturePtr& texture) {
    return vNETexture_GetResource(texture);
}

ONK::vSmartPtr<vTextureResource> vNEPassSystemTextures::CreateTexture(const char* name) {
    return m_Engine.CreateTexture(name);
}
