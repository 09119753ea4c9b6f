#pragma once
#include <Abacus/KelMathTypes.h>
#include <Arbor/IRurTexture.h>

#include <array>
#include <cstdint>
#include <vector>

// What a light of the host's visualization scene is.
struct KelRurLightSettings {
    enum EType : uint32_t { ePoint, eDirectional, eSpot, eProfile, eSphere, eDisk, eTube, eRectangle };
    enum EGeometryBits : uint32_t { ePosition = 1, eDirection = 2, eUp = 4 };

    uint32_t m_Type = ePoint;
    uint32_t m_State = 0;                                    // 1 on
    uint32_t m_GeometryBits = ePosition | eDirection | eUp;  // which of the next three the light has
    KelMathPoint m_Position;
    KelMathDirectionf m_Direction;  // away from what it lights, unlike a Kel3DLightSourceRep's
    KelMathDirectionf m_Up;
    std::array<float, 3> m_Color = {};
    float m_Power = 0.0f;
    std::array<float, 2> m_SpotAngles = {};
    float m_Radius = 0.0f;
    std::array<float, 2> m_Size = {};
    IRurTexturePtr m_ProfileTexture;

    bool operator==(const KelRurLightSettings&) const = default;
};

// A light of the host's visualization scene, which owns it.
class KelRurLight {
public:
    // Told of every change, on the thread that made it.
    class CallbackItf {
    public:
        enum ECode : uint32_t {
            eState = 1,      // nothing but m_State
            eDestroyed = 6,  // the light must not be touched afterwards
            eEverything = 255,
        };

        virtual ~CallbackItf() = default;
        virtual void OnLightChanged(KelRurLight* light, uint32_t code) = 0;
    };

    KelRurLight() = default;
    KelRurLight(const KelRurLight&) = delete;
    KelRurLight& operator=(const KelRurLight&) = delete;
    ~KelRurLight();

    const KelRurLightSettings& GetSettings() const { return m_Settings; }
    void SetSettings(const KelRurLightSettings& settings);
    uint32_t GetType() const { return m_Settings.m_Type; }
    uint32_t GetGeometryBits() const { return m_Settings.m_GeometryBits; }

    // Both may be called from inside a callback.
    void RegisterCallback(CallbackItf* callback) { m_Callbacks.push_back(callback); }
    void UnregisterCallback(CallbackItf* callback);

private:
    void _Notify(uint32_t code);

    KelRurLightSettings m_Settings;
    std::vector<CallbackItf*> m_Callbacks;
};
