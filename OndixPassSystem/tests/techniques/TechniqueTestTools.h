#pragma once
#include <TestSupport.h>

#include "../generation/FrameTestTools.h"
#include "model/vNEPassSystemDataSources.h"
#include "viewdata/vNEShadows.h"

// Shadows of lights that a test adds by hand.
class vTestShadows : public vNEShadows {
public:
    // Point lights last, as everywhere.
    vNEShadowLight& Add(vNEShadowLight::EKind kind, uint32_t cascadeCount = 1, bool ground = false) {
        const bool isPoint = kind == vNEShadowLight::eOmni;
        const auto index = static_cast<uint32_t>(m_Lights.size());
        vNEShadowLight& light = m_Lights.emplace_back();
        light.m_Kind = kind;
        light.m_CascadeCount = cascadeCount;
        light.m_Ground = ground;
        m_NonPointLayerCount += isPoint ? 0 : cascadeCount;
        m_PointLightCount += isPoint;
        m_TotalLayerCount += light.GetLayerCount();
        if (cascadeCount > 1 && m_CascadedLightIndex < 0) {
            m_CascadedLightIndex = static_cast<int32_t>(index);
        }
        if (ground) {
            m_FirstGroundLightIndex = m_GroundShadowCount == 0 ? index : m_FirstGroundLightIndex;
            ++m_GroundShadowCount;
            m_GroundPointLightCount += isPoint;
        }
        return light;
    }
};

class vTechniqueTest : public vNEFrameTest {
protected:
    // What a technique added, after it ended everything that it began and met no fault.
    PassText::Group TakeSound() {
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }
    // One member of all passes of the name, a line each.
    static std::string ListMember(const PassText::Group& group, std::string_view pass, const char* member) {
        std::string lines;
        for (const PassText::Pass& candidate : group.m_Passes) {
            if (candidate.m_Name == pass) {
                lines += candidate.m_Members[member] + "\n";
            }
        }
        return lines;
    }
    // The texts of all passes, with the names of the data sources that live values come from.
    std::string TakeLiveTexts() {
        vNEPassSystemDataSources sources;
        vNEPassSystemJSONWriter writer(&sources);
        {
            const auto root = writer.BeginObject();
            for (const std::unique_ptr<vNEPass>& pass : TakePasses()) {
                const auto entry = writer.BeginObject("Pass");
                pass->Serialize(writer);
            }
        }
        return std::string(writer.GetText());
    }
    const vNEPassSystemTextureDesc& GetDesc(const std::string& target) const {
        const vNEPassSystemRenderTargetPool& pool = m_Frame.m_Resources.m_Pool;
        return pool.GetTarget(pool.FindIndex(target)).GetDesc();
    }

    TestSupport m_Support;
};
