#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelTexturePixelImage.h>

#include <algorithm>
#include <array>
#include <cstdint>

// A light source, which shines once KelRurLightSourceManager::AddLight has it. Answers what the host side
// wrote into its public members. A change is seen after l_KelSupport::ClearUpToDateFlags.
class Kel3DLightSourceRep : public KelRep {
public:
    enum EType : uint32_t { eDirectional, eSpot, eArea, eProfile };  // area lights cast no shadows
    enum EAreaType : uint32_t { eSphere = 1, eTube, eDisk, eRectangle };

    uint32_t m_Type = eDirectional;
    uint32_t m_Mode = 1;             // 0: moves with the viewer
    uint32_t m_ApplicativeMode = 0;  // 1: casts the sun's shadows
    bool m_Physical = false;
    // Seen with RurShadowSettings::m_Technique and RurQualityData::m_ShadowMapsAllowed, of eight lamps at
    // most: those that shine all around come last. A map has 1,024 texels a side for the whole scene. Where
    // that is too coarse, as on a plot or in a hall, use a light of the environment's m_Lights, with an
    // m_ShadowMapSize of 4096 or with m_CascadedShadowMap.
    bool m_Shadow = false;
    std::array<float, 3> m_Ambient = {};  // changes nothing
    std::array<float, 3> m_Diffuse = {};
    std::array<float, 3> m_Specular = {};  // changes nothing: highlights have the diffuse colour
    std::array<float, 3> m_Position = {};
    // Towards what it lights. Its length multiplies the strength of lights that aren't physical.
    std::array<float, 3> m_Direction = {};
    std::array<float, 3> m_Up = {};
    std::array<float, 3> m_Right = {};
    float m_PhysicalPower = 1.0f;
    // Degrees. A cut-off of 180 shines all around.
    float m_SpotInnerAngle = 0.0f;
    float m_SpotExponent = 0.0f;  // changes nothing
    float m_SpotCutOff = 180.0f;
    KelReference<KelTexturePixelImage> m_Profile;
    uint32_t m_AreaType = 0;
    std::array<float, 2> m_AreaSize = {};  // radius, or two lengths

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    uint32_t GetType() const { return m_Type; }
    uint32_t GetMode() const { return m_Mode; }
    uint32_t GetApplicativeMode() const { return m_ApplicativeMode; }
    bool IsPhysical() const { return m_Physical; }
    bool GetShadowFlag() const { return m_Shadow; }
    float GetPhysicalPower() const { return m_PhysicalPower; }
    void GetColorParameters(float ambient[3], float diffuse[3], float specular[3]) const {
        std::copy(m_Ambient.begin(), m_Ambient.end(), ambient);
        std::copy(m_Diffuse.begin(), m_Diffuse.end(), diffuse);
        std::copy(m_Specular.begin(), m_Specular.end(), specular);
    }
    void GetLocationParameters(float position[3], float direction[3]) const {
        std::copy(m_Position.begin(), m_Position.end(), position);
        std::copy(m_Direction.begin(), m_Direction.end(), direction);
    }
    void GetUpAndRightParameters(float up[3], float right[3]) const {
        std::copy(m_Up.begin(), m_Up.end(), up);
        std::copy(m_Right.begin(), m_Right.end(), right);
    }
    void GetSpotLightInnerParameters(float& angle) const { angle = m_SpotInnerAngle; }
    void GetSpotLightParameters(float& exponent, float& cutOff) const {
        exponent = m_SpotExponent;
        cutOff = m_SpotCutOff;
    }
    // With a reference for the caller; null without one.
    KelTexturePixelImage* GetProfile() const {
        if (m_Profile) {
            m_Profile->AddRef();
        }
        return m_Profile.Get();
    }
    uint32_t GetAreaType() const { return m_AreaType; }
    void GetSphereAreaSize(float& radius) const { radius = m_AreaSize[0]; }
    void GetDiskAreaSize(float& radius) const { radius = m_AreaSize[0]; }
    void GetTubeAreaSize(float& first, float& second) const {
        first = m_AreaSize[0];
        second = m_AreaSize[1];
    }
    void GetRectangleAreaSize(float& width, float& height) const {
        width = m_AreaSize[0];
        height = m_AreaSize[1];
    }

protected:
    bool _MayDrawItself() const override { return false; }
};
