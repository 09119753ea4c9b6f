/*
 * Tests a controller that draws from a current buffer of vertices with the matrix, textures and
 * sampler set at that moment, and pushes a packet with a material for these states. Equal states
 * share a material, which is recycled after enough frames without use. Vertex buffers that were
 * drawn stay untouched until the next frame. A draw needs a current, filled buffer, so the fixture
 * creates and fills one, and the tests compare the materials and buffers of successive draws.
 */
#include "vid/vVidController.h"

#include <Arbor/KelTexturePixelImage.h>
#include <Bedrock/KelFatalError.h>
#include <OndixBase/vVolController.h>

#include <thread>

#include "VolatileFixture.h"

namespace {

class vVidControllerTest : public VolatileFixture {
protected:
    vVidControllerTest() {
        vVidController::CreateInstance();
        m_Controller = vVidController::GetInstance();
        m_Controller->SetCurrentBuffer(m_Controller->CreateBuffer());
        Fill();
    }
    void Fill(uint32_t count = 3) {
        // One zeroed array with 4 floats for each vertex serves as all three inputs.
        const std::vector<float> values(4 * count);
        m_Controller->FillBuffer(1, values.data(), values.data(), values.data(), count);
    }
    // The last row holds the translation. A different x is a simple way to get a state that no
    // earlier draw had.
    void Place(double x) {
        const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, 0, 0, 1};
        m_Controller->SetMatrix(matrix);
    }
    PushedDraw DrawTriangle() {
        m_Pass.m_List.Clear();
        m_Controller->Draw(&m_Pass.m_Context, vGeometryTopology::TriangleList, 0, 3, nullptr, 0);
        const auto draws = m_Pass.GetDraws();
        EXPECT_EQ(draws.size(), 1u);
        // EXPECT_EQ lets the test go on after a failure, so at() is used: it throws on an empty
        // list, where [] would be undefined.
        return draws.at(0);
    }
    const vMaterial* GetMaterial() { return DrawTriangle().m_Packet.m_Material; }
    static uint32_t GetVertexBuffer(const PushedDraw& draw) {
        return vGraphicsCore::GetMeshDesc(draw.m_Packet.m_Mesh)->m_VertexBuffers[0].m_Buffer;
    }

    vVidController* m_Controller;
};

TEST_F(vVidControllerTest, EqualStatesShareAMaterial) {
    m_Controller->SetTexturing(true, true);
    // BindTexture needs an active slot and is fatal without one.
    m_Controller->SetActiveTextureSlot(0);
    const vMaterial* const first = GetMaterial();
    EXPECT_EQ(GetMaterial(), first);
    m_Controller->BindTexture(0);
    const vMaterial* const second = GetMaterial();
    EXPECT_NE(second, first) << "the first draw keeps its textures";
    Place(1);
    EXPECT_NE(GetMaterial(), second);
}

TEST_F(vVidControllerTest, MaterialsOfForgottenStatesServeOthers) {
    Place(1);
    const vMaterial* const material = GetMaterial();
    // The ninth call begins frame 9, with frames 1 to 8 unused in between, and the material is not
    // free yet. One more call makes it 9 unused frames, so Place(3) gets it back. The material of
    // Place(2) was used too recently to be taken.
    for (int frame = 0; frame < 9; ++frame) {
        vVidController::NotifyNewFrame();
    }
    Place(2);
    EXPECT_NE(GetMaterial(), material) << "8 frames without use";
    vVidController::NotifyNewFrame();
    Place(3);
    EXPECT_EQ(GetMaterial(), material);
}

TEST_F(vVidControllerTest, BindsImages) {
    const auto image = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(8, 8, RGBA_8BIT));
    uint32_t id = 0;
    EXPECT_TRUE(m_Controller->AddImageTexture(image.Get(), false, id));
    EXPECT_EQ(id, 1u);
    m_Controller->SetTexturing(true, false);
    m_Controller->SetActiveTextureSlot(0);
    m_Controller->BindTexture(id);
    m_Controller->SetSampler({});
    const vMaterial* const material = GetMaterial();
    vTextureResource* texture = nullptr;
    material->GetParameterTexture("vidTexture", texture);
    EXPECT_EQ(texture, vNETextureManager::GetInstance()->GetTexture(image.Get(), false, false, nullptr));
    EXPECT_TRUE(material->GetParameterSampler("vidTextureSampler"));

    // The same material in the next frame, with another texture.
    m_Controller->BindTexture(4711);
    // Within one frame another texture means another material, because earlier draws still need
    // theirs. After a new frame the same material can take the new texture. No image was added
    // under 4711, so the default texture is used.
    vVidController::NotifyNewFrame();
    EXPECT_EQ(GetMaterial(), material);
    material->GetParameterTexture("vidTexture", texture);
    EXPECT_EQ(texture->GetDesc().m_Width, 4u) << "the default texture";
    EXPECT_FALSE(material->GetParameterSampler("vidTextureSampler"));
}

TEST_F(vVidControllerTest, DrawnVerticesStayUntilTheNextFrame) {
    const uint32_t first = GetVertexBuffer(DrawTriangle());
    // The first draw still refers to its buffer. Filling must take another one, or that draw would
    // show the new vertices.
    Fill();
    const uint32_t second = GetVertexBuffer(DrawTriangle());
    EXPECT_NE(second, first);
    vVolController::GetInstance()->NotifyNewFrame({});
    Fill();
    const PushedDraw third = DrawTriangle();
    const auto& buffers = vGraphicsCore::GetMeshDesc(third.m_Packet.m_Mesh)->m_VertexBuffers;
    // A fill uses three vertex buffers, one for each array, and a reused one may come back in any
    // of the three places.
    EXPECT_TRUE(std::any_of(buffers.begin(), buffers.begin() + 3, [&](const auto& buffer) {
        return buffer.m_Buffer == second;
    })) << "the buffers are used again";
}

TEST_F(vVidControllerTest, AStopForgetsAllVertices) {
    const uint32_t buffer = GetVertexBuffer(DrawTriangle());
    vVolModule::StopRenderEngine();
    EXPECT_EQ(vGraphicsCore::GetBufferSize(buffer), 0u);
    // The stop freed the vertices, so a draw before the next fill pushes nothing. The last
    // DrawTriangle checks by itself that there is one draw again.
    m_Pass.m_List.Clear();
    m_Controller->Draw(&m_Pass.m_Context, vGeometryTopology::TriangleList, 0, 3, nullptr, 0);
    EXPECT_TRUE(m_Pass.GetDraws().empty());
    Fill();
    DrawTriangle();
}

TEST_F(vVidControllerTest, StreamsOutliveTheirBuffer) {
    ONK::vRefPtr<vVidVertexStream> stream;
    {
        const float values[4] = {};
        vVidBuffer buffer;
        buffer.Fill(values, values, values, 1);
        // From the end of this block on, the stream's reference alone keeps the vertex data alive.
        stream = buffer.GetStream();
    }
    vCommandData_Layout layout;
    std::array<vCommandData_VertexBuffer, vVertexDeclaration::kMaxStreams> buffers;
    uint32_t count = 0;
    stream->Record(layout, buffers.data(), count);
    // One vertex with three floats takes 12 bytes.
    EXPECT_EQ(vGraphicsCore::GetBufferSize(buffers[0].m_Buffer), 12u);
    // The last reference may go on another thread. The join makes sure that it is gone before the
    // size is read again.
    std::thread([&] { stream.Reset(); }).join();
    EXPECT_EQ(vGraphicsCore::GetBufferSize(buffers[0].m_Buffer), 0u);
}

TEST_F(vVidControllerTest, WrongUseIsFatal) {
    // Throwing brings the fatal error back to the test and keeps the failed call from going on
    // with bad input.
    KelSetFatalErrorHandler([](const char* text) { throw std::string(text); });
    const float values[4] = {};
    // Each text is only the beginning of a message, so the check below asks for a match at
    // position 0 and not for equality. The first case claims 100001 vertices but has 4 floats, so
    // the count must be checked before the data is read.
    const struct {
        std::function<void()> m_Call;
        std::string m_Text;
    } cases[] = {
        {[&] { m_Controller->FillBuffer(1, values, values, values, 100001); },
         "iVerticesCount <= static_cast"},
        {[&] { m_Controller->FillBuffer(1, values, nullptr, values, 1); }, "iUVsPtr"},
        {[&] { m_Controller->FillBuffer(2, values, values, values, 1); }, "m_VidBuffers.size() >= iID"},
        {[&] { m_Controller->BindTexture(1); }, "m_ActivateTextureSlot > eNone"},
        {[&] {
             // An exception that leaves a thread's function ends the program. It is therefore
             // caught there, carried over and thrown again on the main thread after the join.
             std::exception_ptr error;
             std::thread([&] {
                 try {
                     m_Controller->Draw(&m_Pass.m_Context, vGeometryTopology::Points, 0, 1, nullptr, 0);
                 } catch (...) {
                     error = std::current_exception();
                 }
             }).join();
             std::rethrow_exception(error);
         },
         "std::this_thread::get_id() == sMainThreadId && \"ERROR: [line 247] we aren't"},
    };
    for (const auto& [call, text] : cases) {
        try {
            call();
            // Reached only if the call returned without a fatal error.
            ADD_FAILURE() << text;
        } catch (const std::string& error) {
            EXPECT_EQ(error.find("AssertionFailed:" + text), 0u) << error;
        }
    }
}

}  // namespace
