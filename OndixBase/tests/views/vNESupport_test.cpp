#include "views/vNESupport.h"

#include <Arbor/l_KelSupport.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include "DrawnView.h"

namespace {

TEST(vNESupportTest, DrawsAViewpointAtOnce) {
    Driver_InitializeRenderEngine();
    const auto support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(nullptr, nullptr, 0, 0));
    support->SetWidthAndHeight(20, 10);
    const DrawnView view("view");
    support->AddViewpoint(view);
    support->Draw();
    EXPECT_EQ(GetExecutedRequests(), "ClearQuad : Depth Stencil, view");
}

}  // namespace
