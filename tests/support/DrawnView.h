#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReference.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vPass.h>
#include <Kiln/vPassDesc.h>
#include <Kiln/vRenderManager.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

// What happens in a test, in order.
inline std::vector<std::string>& GetEvents() {
    static std::vector<std::string> s_Events;
    return s_Events;
}
inline std::string TakeEvents() {
    std::string line;
    for (const std::string& event : GetEvents()) {
        line += (line.empty() ? "" : ", ") + event;
    }
    GetEvents().clear();
    return line;
}

// Tells its name when it is executed, and clears its target.
class DrawnViewPass : public vPass {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override {
        GetEvents().emplace_back(desc.GetName());
        return _PrepareTargets(context, desc);
    }
};

// A viewpoint of the host with passes of its own: a single one, called by the view's name, that fills the
// picture with a shade of red.
class DrawnView {
public:
    explicit DrawnView(const std::string& name, float red = 1) {
        vPassRegistry::Register("DrawnView", new DrawnViewPass);
        const std::string pass = R"({"Default":[{"Action":"DrawnView","Name":")" + name +
                                 R"(","Slice":0,"RenderTargets":["BackBuffer"],"ClearColor":[)" +
                                 std::to_string(red) + ",0,0,1]}]}";
        m_Viewpoint->SetAlgo(KelViewpoint::eAlgoPass, pass.c_str());
        m_Viewpoint->SetAlgo(KelViewpoint::eAlgoTextures, R"({"Resources":[],"PassSlots":[]})");
        m_Viewpoint->SetAlgo(KelViewpoint::eAlgoCameras, R"({"Cameras":[{"Type":"Viewpoint"}]})");
    }

    Kel3DViewpoint* operator->() const { return m_Viewpoint.Get(); }
    operator Kel3DViewpoint*() const { return m_Viewpoint.Get(); }

private:
    KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
};

// The requests of the last execution by the name of their first pass.
inline std::string GetExecutedRequests() {
    std::string line;
    for (const vFrameRecord::Request& request : vRenderManager::GetFrameRecord().GetRequests()) {
        line += line.empty() ? "" : ", ";
        line += request.m_Passes.empty() ? "-" : request.m_Passes.front().m_Name;
    }
    return line;
}
