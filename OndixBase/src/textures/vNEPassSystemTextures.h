#pragma once
#include "model/vNEEngineTextures.h"

class vNERenderEngine;

// Finds the engine's textures for the pass system, as long as it lives. The render engine owns the one.
class vNEPassSystemTextures final : public vNEEngineTextures {
public:
    explicit vNEPassSystemTextures(vNERenderEngine& engine) : m_Engine(engine) { SetInstance(this); }
    ~vNEPassSystemTextures() override { SetInstance(nullptr); }

    ONK::vSmartPtr<vTextureResource> GetResource(const IRurTexturePtr& texture) override;
    ONK::vSmartPtr<vTextureResource> CreateTexture(const char* name) override;

private:
    vNERenderEngine& m_Engine;
};
