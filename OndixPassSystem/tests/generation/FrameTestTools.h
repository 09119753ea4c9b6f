#pragma once
#include <Kiln/vTextureResource.h>
#include <PassText.h>
#include <gtest/gtest.h>

#include <map>

#include "../model/PassSystemTestTools.h"
#include "factory/vNEPassSystemTexts.h"
#include "generation/vNEGenerator.h"
#include "model/vNEEngineTextures.h"

// A frame as a generator finds it: the back buffers to draw into, a camera, linear colours and an open
// group.
class vNEFrameTest : public testing::Test {
protected:
    vNEFrameTest() {
        m_Settings.m_ViewportSize = m_Settings.m_RenderResolution = {1000, 800};
        vNEPassSystemFBO fbo;
        fbo.AddRenderTarget(4, Acquire("BackBufferColor", {}, true), 0);
        fbo.SetDepthStencilTarget(Acquire("BackBufferZ", {.m_Format = vTextureFormat::D24_S8}, true), 0);
        m_Frame.m_FrameBuffers.m_Stack._PushFBO(fbo);
        m_Frame.m_Stacks._PushCamera(vNEPassSystemCamera::EType::Viewpoint).Keep();
        m_Frame.m_Stacks._PushColorMode(0).Keep();
        m_Frame.m_Passes._BeginPassGroup("Static");
        KelReports::Clear();
    }

    // RGBA8 unless the description says otherwise.
    std::string Acquire(const std::string& name, vNEPassSystemTextureDesc desc = {}, bool external = false) {
        if (desc.m_Format == vTextureFormat::None) {
            desc.m_Format = vTextureFormat::RGBA8;
        }
        return m_Frame.m_Resources._AcquireRenderTarget(name, desc, external);
    }

    // The passes of the last group since the last call.
    std::vector<std::unique_ptr<vNEPass>> TakePasses() {
        return std::exchange(m_Frame.m_Passes.m_Groups.back().m_Passes, {});
    }
    // The same as texts.
    std::vector<std::string> TakePassTexts() {
        std::vector<std::string> texts;
        for (const auto& pass : TakePasses()) {
            texts.push_back(Print(*pass));
        }
        return texts;
    }
    // The same as the reader of the texts finds them, clears included.
    PassText::Group TakeGroup() {
        m_Frame.m_Passes._FlushClears();
        const std::string textures = vNEPassSystemTexts::WriteTextures(m_Frame);
        const PassText frame(vNEPassSystemTexts::WritePasses(m_Frame).c_str(), textures.c_str());
        TakePasses();
        return frame.m_Groups.back();
    }
    // Whether everything that was pushed is gone again.
    bool IsBalanced() const {
        return m_Frame.m_FrameBuffers.m_Stack.GetFBOCount() == 1 &&
               m_Frame.m_Stacks._GetCurrentCamera() == 0 && m_Frame.m_Stacks._GetCurrentPassFilter() == 0 &&
               m_Frame.m_Stacks._GetCurrentColorMode() == 0 && m_Frame.m_Stacks.GetRequiredFilters().empty();
    }

    vNEFactorySettings m_Settings;
    vNEFrame m_Frame{m_Settings, nullptr, nullptr};
};

// A texture of the renderer for each one of the host.
class vTextures final : public vNEEngineTextures {
public:
    vTextures() { SetInstance(this); }
    ~vTextures() override { SetInstance(nullptr); }
    ONK::vSmartPtr<vTextureResource> GetResource(const IRurTexturePtr& texture) override {
        auto& resource = m_Resources[texture.Get()];
        if (!resource) {
            resource = vTextureResource::CreateInstance(
                {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 1, 1, 1, 1, false});
        }
        return resource;
    }
    ONK::vSmartPtr<vTextureResource> CreateTexture(const char*) override { return {}; }

private:
    std::map<const IRurTexture*, ONK::vSmartPtr<vTextureResource>> m_Resources;
};
