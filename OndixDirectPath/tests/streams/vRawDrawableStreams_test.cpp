/*
 * Covers streams that draw straight from raw buffers, and the raw buffer itself when it has no
 * data. Filling such a stream uploads the buffers added to it, which is seen from their sizes on
 * the GPU; releasing and copying are refused.
 */
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelReports.h>
#include <gtest/gtest.h>

#include "streams/vImplDrawable_RawStreams.h"

namespace {

KelReference<l_RurRawBuffer> MakeBuffer(const std::vector<uint32_t>& values) {
    return KelReference<l_RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eIndexData, values));
}

// Slot 1 stays empty and is passed over. Slot 2 is given two buffers, and the earlier one is
// uploaded as well: 3 values make 12 bytes, 1 value makes 4.
TEST(vImplDrawable_RawStreams, FillsEverySlotThatHasABuffer) {
    const auto first = MakeBuffer({1, 2, 3});
    const auto second = MakeBuffer({4});
    const KelReference<vImplDrawable_RawVStream> stream(vImplDrawable_RawVStream::CreateInstance());
    stream->AddBufferToPrepare(0, first.Get());
    stream->AddBufferToPrepare(2, second.Get());
    stream->AddBufferToPrepare(2, first.Get());
    EXPECT_TRUE(stream->FillData());
    EXPECT_EQ(vGraphicsCore::GetBufferSize(first->GetStorageID()), 12u);
    EXPECT_EQ(vGraphicsCore::GetBufferSize(second->GetStorageID()), 4u);
}

TEST(l_RurRawBuffer, IsEmptyWithoutData) {
    const auto buffer =
        KelReference<l_RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eIndexData, nullptr, 3));
    // Byte 2 is the last of the 3; a buffer created from null has to read as zeros up to its end.
    void* last = nullptr;
    ASSERT_EQ(buffer->GetData(2, last), S_OK);
    EXPECT_EQ(*static_cast<uint8_t*>(last), 0);

    std::vector<uint32_t> none;
    none.reserve(1);  // has an address
    // Creating and dropping the buffer is the whole test: a size of 0 must be accepted although
    // the pointer isn't null.
    KelReference<l_RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eIndexData, none));
}

TEST(vImplDrawable_RawStreams, HasNothingToGiveBackOrCopy) {
    const KelReference<vImplDrawable_RawIStream> stream(vImplDrawable_RawIStream::CreateInstance());
    stream->Create(1, vIndexFormat::UInt32);
    EXPECT_TRUE(stream->FillData());
    // Drops earlier reports, so that the one counted next comes from ReleaseData.
    KelReports::Clear();
    EXPECT_FALSE(stream->ReleaseData());
    ASSERT_EQ(KelReports::GetAll().size(), 1u);
    EXPECT_EQ(KelReports::GetAll()[0].message, "Not implemented");
    // Any value will do that a copy would change; it has to be the same after the refused call.
    uint32_t memory = 77;
    EXPECT_FALSE(stream->FillBuffer(&memory, 0, 4, 0, 0));
    EXPECT_EQ(memory, 77u);
}

}  // namespace
