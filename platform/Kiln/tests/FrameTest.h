/*
 * Lets tests describe render passes and resources as text, run a frame and look at its record or
 * at the bytes of a target. Read and Update turn the text into m_Desc and build or refresh
 * m_Runtime from it; Run renders a request made of that runtime, the scene and the back buffer;
 * Get reads what is in a texture afterwards. A text must therefore be read before a request is
 * made or a target looked up.
 */
#pragma once
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vCaptureDescription.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vPassSystemRuntime.h>
#include <Kiln/vPasses.h>
#include <Kiln/vRenderManager.h>
#include <Kiln/vRenderRequest.h>
#include <Kiln/vScene.h>
#include <gtest/gtest.h>

#include <array>
#include <random>
#include <string>

// Frames of a small back buffer, described by texts.
class FrameTest : public testing::Test {
protected:
    static constexpr uint32_t kWidth = 8;
    static constexpr uint32_t kHeight = 4;

    using Texel = std::array<uint8_t, 4>;
    using Outcome = vFrameRecord::Outcome;

    // gtest builds a new fixture for every test, so these registrations repeat within one process.
    FrameTest() : m_Scene(vScene::CreateInstance()) {
        vPass_RenderSceneGraph::Register();
        vPass_RenderFullscreen::Register();
        vPass_ComputeShader::Register();
        vPass_Clear::Register();
        vPass_ClearBuffer::Register();
        vPass_Blit::Register();
        vPass_EvalDLSS::Register();
        vPass_Resolve::Register();
        vPass_GenerateMips::Register();
        vPass_GPGPU::Register();
        vRenderBuffer::Desc desc;
        desc.m_Width = kWidth;
        desc.m_Height = kHeight;
        vPassResourceManager::CreateRenderBuffer(desc, m_RenderBuffer);
    }

    // Passes are those of one group.
    void Read(const std::string& passes, const std::string& resources = "") {
        // The strings go between the brackets as they are: several entries need commas between
        // them, and an empty string gives an empty list.
        Update(R"({"Static": [)" + passes + "]}",
               R"({"Resources": [)" + resources + R"(], "PassSlots": []})");
    }
    // A failed ASSERT leaves just this function, so the caller goes on with the runtime it had
    // before, or with none.
    void Update(const std::string& passText, const std::string& resourceText) {
        ASSERT_TRUE(vPassSystemDesc::ReadLayersConfigFromBuffer(m_Desc, passText.c_str()));
        ASSERT_TRUE(vPassSystemDesc::ReadResourceSetFromBuffer(m_Desc, resourceText.c_str()));
        ASSERT_TRUE(
            vPassSystemDesc::ReadFiltersFromBuffer(m_Desc, R"({"Filters": ["Opaque", "Edge", "Skin"]})"));
        // The first text creates the runtime, later ones change that same one, so a test can
        // switch descriptions between frames.
        if (m_Runtime) {
            m_Runtime->Update(m_Desc, m_RenderBuffer);
        } else {
            m_Runtime = vPassSystemRuntime::CreateInstance(m_Desc, m_RenderBuffer);
        }
    }

    vRenderRequest MakeRequest(uint32_t cameras = 1) const {
        vRenderRequest request;
        request.m_Scene = m_Scene;
        request.m_Runtime = m_Runtime;
        request.m_FrameBuffer = vPassResourceManager::GetFramebuffer(m_RenderBuffer);
        for (uint32_t i = 0; i < cameras; ++i) {
            request.m_Cameras.emplace_back(vCamera::CreateInstance());
        }
        return request;
    }

    // Executes one frame and gives its record.
    const vFrameRecord::Request& Run() { return Run(MakeRequest()); }
    static const vFrameRecord::Request& Run(const vRenderRequest& request) {
        vRenderManager::Render(request);
        vRenderManager::ExecuteRequests(nullptr, nullptr);
        return vRenderManager::GetFrameRecord().GetRequests().front();
    }

    // Expects four bytes a texel and rows without padding, and doesn't check x and y. In a level 8
    // texels wide, x = 3 and y = 2 lead to byte 4 * (2 * 8 + 3) = 76. A missing texture fails the
    // test but still returns zeros.
    Texel Get(const char* target, uint32_t x = 0, uint32_t y = 0, uint32_t layer = 0, uint32_t level = 0) {
        const uint32_t texture = m_Runtime->GetTexture(target);
        const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(texture);
        const uint8_t* const texels = vGraphicsCore::GetTextureData(texture, level, layer);
        if (desc == nullptr || texels == nullptr) {
            ADD_FAILURE() << "no texture " << target;
            return {};
        }
        const uint8_t* const texel = texels + 4 * (y * vTexture::GetLevelExtent(*desc, level).m_Width + x);
        return {texel[0], texel[1], texel[2], texel[3]};
    }

    // A text that somebody cut off, or edited without care.
    static void Damage(std::string& text, std::mt19937& random) {
        // The text must not be empty here, as its size is a divisor. About a fifth of the calls
        // neither cut nor edit, and leave the text as it was.
        if (random() % 5 == 0) {
            text.resize(random() % text.size());
        }
        // An erase may leave nothing, so emptiness is checked before each edit divides by the
        // size.
        for (uint32_t change = random() % 4; change > 0 && !text.empty(); --change) {
            const size_t at = random() % text.size();
            static constexpr char kBytes[] = "0123456789-.e\"\\{}[],: tfn\x01\xFF";
            switch (random() % 3) {
                case 0:
                    text[at] = kBytes[random() % (sizeof(kBytes) - 1)];
                    break;
                case 1:
                    text.erase(at, random() % 20);
                    break;
                default:
                    text.insert(at, text.substr(random() % text.size(), random() % 40));
            }
        }
    }

    static size_t CountLogs() { return KelReports::GetAll().size(); }

    ONK::vRefPtr<vScene> m_Scene;
    vPassSystemDesc m_Desc;
    uint32_t m_RenderBuffer = 0;
    ONK::vSmartPtr<vPassSystemRuntime> m_Runtime;
};
