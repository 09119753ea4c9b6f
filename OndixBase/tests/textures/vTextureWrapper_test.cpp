/*
 * Makes a wrapper around a small image, scales it to power-of-two sides, and checks that copied
 * and assigned wrappers can still hand out the texels once the wrapper they came from is gone.
 */
#include <OndixBase/vImageConverter.h>
#include <gtest/gtest.h>

TEST(vTextureWrapper, CopiesKeepTheTexelsOfTheirImage) {
    const uint8_t pixels[] = {7, 7, 7};
    const auto image =
        KelReference<KelPixelImage>::Adopt(new KelPixelImage(3, 1, R_8BIT, pixels, KelPixelImage::COPY));
    ONK::vRefPtr<vTextureWrapper> source = vTextureWrapper::Create();
    ASSERT_EQ(vImageConverter::CreateTextureDesc(source, image.Get(), false), S_OK);
    // The zoomed image belongs to the wrapper alone.
    ONK::vRefPtr<vTextureWrapper> zoomed;
    ASSERT_EQ(vImageConverter::CreatePOTTextureDesc(zoomed, source, 0), S_OK);

    vTextureWrapper copy(*zoomed), assigned(*source);
    // This wrapper held the 3 texel source, so assignment has to replace both its description and
    // its image.
    assigned = copy;
    zoomed.Reset();
    for (const vTextureWrapper* wrapper : {&copy, &assigned}) {
        EXPECT_EQ(wrapper->GetDesc().m_Width, 4u);
        const vTexture::TransferDesc transfer = wrapper->GetTransferDesc();
        ASSERT_EQ(transfer.m_Data.GetSize(), 4u);
        // The width went from 3 to 4, the next power of two; the added texel is 7 like the rest.
        EXPECT_EQ(static_cast<const uint8_t*>(transfer.m_Data.GetData())[3], 7);
    }
}
