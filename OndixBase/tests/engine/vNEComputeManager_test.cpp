/*
 * Exercises a compute manager that numbers buffers, images and programs and turns their use into
 * GPU commands. The fixture declares the effect Blur with its constant buffer and owns a push
 * context, whose render batch collects what the manager records. Tests either look at the recorded
 * commands or execute the batch and compare the bytes that come back. Refused calls are checked by
 * their result, by the value left in the output argument and by the text of the report.
 */
#include "engine/vNEComputeManager.h"

#include <Anvil/vCommandList.h>
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vExecutionContext.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vZEFXEffect.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <numeric>

#include "Reports.h"
#include "textures/vNETexture.h"

namespace {

using Bytes = std::vector<uint8_t>;

class ComputeManager : public testing::Test {
protected:
    ComputeManager() {
        KelReports::SetEcho(false);
        vResourceManager::CreateInstance();
        auto& resources = *vResourceManager::GetInstance();
        for (const char* type : {"PZEFX_0", "PZEFX_1"}) {
            resources.RegisterExtension(type, ".xml");
        }
        vEffect::Desc desc;
        desc.m_Textures = {"source", "target", "counts"};
        desc.m_ConstantBuffers = {"Settings"};
        desc.m_Options = {"fast"};
        // The effect only names its constant buffer. The layout with the float speed is a resource
        // of its own, declared under the same name.
        resources.Declare("ConstantBuffer", "Settings",
                          vConstantBufferDesc::CreateInstance(true, {{"speed", vEffectParameter::eFloat}}));
        resources.Declare("PZEFX_1", "Blur", vEffect::CreateInstance(desc));
        // The context belongs to m_PushContext, so m_Prepare and its copies are valid only as long
        // as the fixture lives.
        m_Prepare.m_ExecutionContext = &Execution();
    }

    vExecutionContext& Execution() { return m_PushContext.GetExecutionContext(); }
    const std::vector<vCommand>& GetCommands() const { return m_PushContext.m_RenderBatch.GetCommands(); }
    static IRurTexturePtr MakeTexture() {
        return vNETexture_WrapResource(vTextureResource::CreateInstance(
            {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 4, 4, 1, 0, false}));
    }

    // Queues a read and runs the batch at once, including everything recorded before it. The
    // result stays empty if the manager accepts the call but delivers no data.
    Bytes ReadBack(int32_t buffer, uint64_t offset, uint64_t size) {
        Bytes result;
        EXPECT_EQ(m_Manager.ReadBack(&Execution(), {static_cast<uint32_t>(buffer), offset, size},
                                     {[&](const void* data, uint64_t count) {
                                          const auto* bytes = static_cast<const uint8_t*>(data);
                                          result.assign(bytes, bytes + count);
                                      },
                                      nullptr}),
                  S_OK);
        // The callback writes into a local variable, so the batch has to run before this method
        // returns.
        m_PushContext.m_RenderBatch.Execute();
        return result;
    }

    vNEComputeManager m_Manager;
    vPushContext m_PushContext;
    vPrepareContext m_Prepare;
};

TEST_F(ComputeManager, BuffersKeepTheirBytesAndNumbers) {
    // Each byte equals its own offset, so three bytes read from offset 4 must be 4, 5 and 6.
    Bytes bytes(16);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    int32_t buffers[4] = {};
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(m_Manager.CreateBuffer(0, 16, i == 2 ? nullptr : bytes.data(), buffers[i]), S_OK);
        EXPECT_EQ(buffers[i], i);
    }
    EXPECT_EQ(ReadBack(0, 4, 3), (Bytes{4, 5, 6}));
    EXPECT_EQ(ReadBack(2, 0, 2), (Bytes{0, 0}));

    // Offset 14 plus 2 bytes ends exactly at the size of 16 and is accepted; 15 plus 2 would end
    // at 17.
    EXPECT_EQ(m_Manager.UpdateBuffer(&Execution(), 2, bytes.data(), 14, 2), S_OK);
    EXPECT_EQ(m_Manager.UpdateBuffer(&Execution(), 2, bytes.data(), 15, 2), E_FAIL);
    // An update needs an execution context, while mapping below works without one.
    EXPECT_EQ(m_Manager.UpdateBuffer(nullptr, 2, bytes.data(), 0, 2), E_FAIL);
    void* mapped = nullptr;
    ASSERT_EQ(m_Manager.MapBuffer(nullptr, 2, 7, 13, 3, mapped), S_OK);
    static_cast<uint8_t*>(mapped)[0] = 9;
    EXPECT_EQ(m_Manager.UnmapBuffer(nullptr, 2), S_OK);
    // Byte 12 was never written, 13 comes from the mapping, and 14 and 15 hold the first two
    // source bytes of the update, 0 and 1.
    EXPECT_EQ(ReadBack(2, 12, 4), (Bytes{0, 9, 0, 1}));
    // 13 plus 4 exceeds the 16 bytes. The failure also has to clear the pointer, which still holds
    // the earlier mapping.
    EXPECT_EQ(m_Manager.MapBuffer(nullptr, 2, 0, 13, 4, mapped), E_FAIL);
    EXPECT_EQ(mapped, nullptr);
    EXPECT_EQ(m_Manager.ReadBack(&Execution(), {2, 13, 4}, {}), E_FAIL);

    // A number is not given out again: with 1 destroyed, the next buffer gets 3.
    EXPECT_EQ(m_Manager.DestroyBuffer(1), S_OK);
    EXPECT_EQ(m_Manager.CreateBuffer(0, 4, nullptr, buffers[3]), S_OK);
    EXPECT_EQ(buffers[3], 3);
    // A destroyed buffer is nothing to do.
    EXPECT_EQ(m_Manager.MapBuffer(nullptr, 1, 0, 0, 1, mapped), S_OK);
    EXPECT_EQ(mapped, nullptr);
    EXPECT_EQ(ReadBack(1, 0, 1), Bytes());

    // This buffer is made directly in the graphics core, and the manager only gives it a number.
    // Handle 0 stands for no buffer and leaves -1 in the output.
    uint32_t foreign = 0;
    vGraphicsCore::CreateBuffer(nullptr, {.m_Size = 3, .m_Data = "abc", .m_DataSize = 3}, foreign);
    int32_t registered = 0;
    EXPECT_EQ(m_Manager.RegisterBuffer(foreign, registered), S_OK);
    EXPECT_EQ(ReadBack(registered, 0, 3), (Bytes{'a', 'b', 'c'}));
    EXPECT_EQ(m_Manager.RegisterBuffer(0, registered), E_FAIL);
    EXPECT_EQ(registered, -1);

    // Numbers outside the table are reported on both sides of its range. The two calls check with
    // different expressions, so the expected texts differ.
    m_Manager.UnmapBuffer(nullptr, -5);
    EXPECT_TRUE(WasReported("idx >= 0 && idx < static_cast<int>(array.size())"));
    m_Manager.DestroyBuffer(99);
    EXPECT_TRUE(WasReported("handle >= 0 && handle < static_cast<int>(array.size())"));
}

// Sanitizers reserve more memory than any limit allows.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(ComputeManager, ABufferWithoutMemoryIsAFailure) {
    // The limit is 3 GiB of address space, and the request for 0xFFFFFFFF bytes is almost 4 GiB,
    // so it cannot be met.
    constexpr rlimit limit{.rlim_cur = 3u << 30, .rlim_max = 3u << 30};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &limit), 0);
    int32_t buffer = 0;
    EXPECT_EQ(m_Manager.CreateBuffer(0, 0xFFFFFFFF, nullptr, buffer), E_FAIL);
    EXPECT_EQ(buffer, -1);
    EXPECT_EQ(m_Manager.CreateBuffer(0, 4, nullptr, buffer), S_OK);
    // The failed attempt used up no number, so the first buffer that succeeds is still 0.
    EXPECT_EQ(buffer, 0);
}
#endif

TEST_F(ComputeManager, ImagesAndMipsComeFromTextures) {
    const IRurTexturePtr texture = MakeTexture();
    int32_t image = -1;
    ASSERT_EQ(m_Manager.CreateImage(texture, image), S_OK);
    EXPECT_EQ(image, 0);
    EXPECT_TRUE(vNETexture_GetResource(texture)->IsReadWriteAllowed());

    // With one value in all 64 bytes, filtering cannot change it, so each mip level must hold 200
    // as well. Level 2 is the last one of a 4 by 4 texture: 4, 2, 1.
    Bytes pixels(4 * 4 * 4, 200);
    EXPECT_EQ(m_Manager.UpdateTextureFromBuffer(texture, pixels.data(), IRurTextureFormat::eRGBA8, 4, 4, 0, 0,
                                                false, false),
              S_OK);
    EXPECT_EQ(m_Manager.GenerateMips(&Execution(), texture), S_OK);
    // Mips are generated through the execution context, so the batch has to run before the texels
    // are compared.
    m_PushContext.m_RenderBatch.Execute();
    const uint32_t handle = vNETexture_GetResource(texture)->GetHandle();
    EXPECT_EQ(vGraphicsCore::GetTextureData(handle, 0, 0)[0], 200);
    EXPECT_EQ(vGraphicsCore::GetTextureData(handle, 2, 0)[0], 200);

    // Nothing behind them.
    const IRurTexturePtr hollow = new vNETexture(ONK::vSmartPtr<vTextureResource>());
    // One pointer is null, the other is a valid wrapper around no resource; both must fail in the
    // same way.
    for (const IRurTexturePtr& none : {IRurTexturePtr(), hollow}) {
        EXPECT_EQ(m_Manager.CreateImage(none, image), E_FAIL);
        EXPECT_EQ(m_Manager.GenerateMips(&Execution(), none), E_FAIL);
    }
    EXPECT_EQ(image, -1);
    EXPECT_EQ(m_Manager.UpdateTextureFromImage({}, nullptr, 0, false, false), E_FAIL);
    EXPECT_EQ(m_Manager.UpdateTextureInContext(&Execution(), texture, {}), E_FAIL);
    EXPECT_TRUE(WasReported("iParams.m_data.get()"));
    EXPECT_EQ(m_Manager.GenerateMips(nullptr, texture), E_FAIL);
    EXPECT_TRUE(WasReported("exeCtx"));
    // A context alone is not enough: commands are recorded through its push context, which is
    // absent here.
    vExecutionContext withoutPushContext;
    EXPECT_EQ(m_Manager.MemoryBarrier(&withoutPushContext, 1), E_FAIL);
    EXPECT_TRUE(WasReported("pushContext"));
    // The executed commands have left the batch, and the refused calls added none.
    EXPECT_TRUE(GetCommands().empty());
}

TEST_F(ComputeManager, ProgramsRunWithTheirValues) {
    int32_t program = -1;
    ASSERT_EQ(m_Manager.CreateProgram("Blur.xml", program), S_OK);
    int32_t buffer = -1;
    int32_t image = -1;
    m_Manager.CreateBuffer(0, 16, nullptr, buffer);
    m_Manager.CreateImage(MakeTexture(), image);
    const IRurTexturePtr source = MakeTexture();
    // The copy differs from the working context only in its identifier, so the report must come
    // from that check alone.
    vPrepareContext foreign = m_Prepare;
    foreign.m_Identifier = 12567;
    m_Manager.SetParameterFloat(&foreign, program, "speed", 3);
    EXPECT_TRUE(WasReported("iPrepareContext.id == 12568"));
    m_Manager.SetParameterTexture(&m_Prepare, program, "source", source);
    m_Manager.SetParameterImage(&m_Prepare, program, "target", image);
    m_Manager.SetParameterUnorderedBuffer(&m_Prepare, program, "counts", buffer);
    // No buffer has the number -1, yet preparing and dispatching afterwards must still succeed.
    m_Manager.SetParameterUnorderedBuffer(&m_Prepare, program, "counts", -1);

    const auto options = vShaderOptions::EnableOption({}, "fast", 2);
    // Preparing records nothing, however often it is done; the list is still empty further down.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(m_Manager.PrepareProgram(&m_Prepare, program, options), S_OK);
    }
    // A group count of zero is refused, and so is 0x80000000, which is one more than the signed 32
    // bit counts of the command can hold.
    EXPECT_EQ(m_Manager.Dispatch(&Execution(), program, 4, 5, 0), E_FAIL);
    EXPECT_EQ(m_Manager.Dispatch(&Execution(), program, 4, 5, 0x80000000), E_FAIL);
    EXPECT_TRUE(GetCommands().empty());
    EXPECT_EQ(m_Manager.Dispatch(&Execution(), program, 4, 5, 6), S_OK);
    EXPECT_EQ(m_Manager.MemoryBarrier(&Execution(), 7), S_OK);

    // A dispatch leaves three commands: bind the material, dispatch, and bind descriptor set 0 to
    // release it. The barrier is the fourth.
    ASSERT_EQ(GetCommands().size(), 4u);
    const auto& bound = std::get<vBindMaterialCommand>(GetCommands()[0].m_Values);
    EXPECT_NE(bound.m_DescriptorSet, 0u);
    EXPECT_EQ(std::get<vDispatchCommand>(GetCommands()[1].m_Values).m_Groups,
              (std::array<int32_t, 3>{4, 5, 6}));
    EXPECT_EQ(std::get<vBindMaterialCommand>(GetCommands()[2].m_Values).m_DescriptorSet, 0u);
    EXPECT_EQ(std::get<vMemoryBarrierCommand>(GetCommands()[3].m_Values).m_Flags, 7u);
    EXPECT_TRUE(GetCommands()[2].m_Number < GetCommands()[3].m_Number);

    EXPECT_EQ(m_Manager.DestroyProgram(program), S_OK);
    // Dispatching a destroyed program succeeds but records nothing, so the count stays at 4.
    EXPECT_EQ(m_Manager.Dispatch(&Execution(), program, 1, 1, 1), S_OK);
    EXPECT_EQ(GetCommands().size(), 4u);
}

TEST_F(ComputeManager, AProgramWithoutItsFileDoesNothing) {
    int32_t program = -1;
    // No effect of this name is declared, yet the program gets a number. Setting values, preparing
    // and destroying must then return S_OK, so callers need no special case.
    ASSERT_EQ(m_Manager.CreateProgram("Missing", program), S_OK);
    int32_t buffer = -1;
    m_Manager.CreateBuffer(0, 16, nullptr, buffer);
    EXPECT_EQ(m_Manager.SetParameterFloat(&m_Prepare, program, "speed", 1), S_OK);
    EXPECT_EQ(m_Manager.SetParameterUnorderedBuffer(&m_Prepare, program, "counts", buffer), S_OK);
    EXPECT_EQ(m_Manager.PrepareProgram(&m_Prepare, program, {}), S_OK);
    EXPECT_EQ(m_Manager.DestroyProgram(program), S_OK);
}

}  // namespace
