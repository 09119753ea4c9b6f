/*
 * Keeps computed textures in the resource manager under a fixed type and their names, so that a
 * texture made once can be found again instead of being computed anew. Callers look for a name
 * first, add the texture if it isn't there, and then declare it to get the name that passes use.
 * Finding and adding both put a hold on the texture.
 */
#include "techniques/vNEComputedTextures.h"

#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <Spindle/KelString.h>

#include "model/vNEPassSystemUpdater.h"

namespace {

constexpr const char* s_Type = "Texture";

}  // namespace

void vNEComputedTextures::_Hold(vTextureResource* texture) {
    if (m_Frame.m_Updater) {
        m_Frame.m_Updater->HoldTexture(texture);
    } else {
        // No view follows the texts: the host may use them at any time.
        vResourceManager::GetInstance()->Hold(s_Type, texture->GetDeclaredName().c_str());
    }
}

bool vNEComputedTextures::_Find(const std::string& name) {
    vResourceManager* const manager = vResourceManager::GetInstance();
    auto* const texture =
        manager ? dynamic_cast<vTextureResource*>(manager->GetIfThere(s_Type, name.c_str())) : nullptr;
    // The manager may answer with the picture that stands for missing ones.
    if (!texture || texture == manager->Access(s_Type, "TextureNotFound")) {
        return false;
    }
    _Hold(texture);
    return true;
}

bool vNEComputedTextures::_Add(const std::string& name, const vTexture::ResourceDesc& desc,
                               const vDataBlob& texels, const std::string& path) {
    vResourceManager* const manager = vResourceManager::GetInstance();
    // Without a manager the texture stays null as well, so one test covers both failures.
    const ONK::vSmartPtr<vTextureResource> texture =
        manager ? vTextureResource::CreateInstance(desc, {.m_Data = texels}) : nullptr;
    if (!texture) {
        return false;
    }
    texture->SetResourceType(s_Type);
    texture->SetResourceName(name.c_str());
    texture->SetResourcePath(path.c_str());
    // Type and name must be the same as those that _Find asks for, or the texture would be made
    // again each time.
    manager->Declare(s_Type, name.c_str(), texture.Get());
    _Hold(texture.Get());
    return true;
}

std::string vNEComputedTextures::_Declare(const std::string& name) {
    return m_Resources._DeclareTextureFile(name, name, true);
}
