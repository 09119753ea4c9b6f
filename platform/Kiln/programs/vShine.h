#pragma once
#include <Kiln/programs/vLighting.h>

#include <algorithm>
#include <cmath>

// What physical surfaces show besides their own colour. Nothing tells what lies around a part, so it mirrors
// a room that turns with the viewer: light behind him and above, dark on the far side, with windows on both
// sides and above. Inline, as its caller runs it with the widest registers.
class vShine {
public:
    template <class Value>
    using Each = vLighting::Each<Value>;
    using Each3 = vLighting::Each3;

    // Of a group of texels.
    struct Finish {
        const Each<float>* m_Reflectance;  // three arrays in a row, as vPhysicalLook::Paint has them
        Each<float> m_Blur;                // up to 1, where nothing in the room can be told apart
        Each<float> m_Presence;            // how much of the surface is there, however clear it is
        bool m_IsUpsideDown;               // seen in a ground that mirrors
    };

    // colors: the surfaces' own, with the alpha, and what they send to the eye
    static void Light(const vLighting& lighting, const vLighting::Surfaces& surfaces, const Finish& finish,
                      Each<float>* colors);

private:
    using Float3 = vProgramMath::Float3;

    struct Sight {
        float m_Brightness;  // of the room: 1 behind the viewer
        float m_Window;      // the share that a window has in it
    };
    // A soft rectangle of light, as a ball with a radius of 1 mirrors it.
    struct Panel {
        float Get(float x, float y, float sharpness) const {
            const float across = _GetSquare((x - m_X) * (1 / m_HalfWidth)) * sharpness;
            const float along = _GetSquare((y - m_Y) * (1 / m_HalfHeight)) * sharpness;
            return 1 / (1 + _GetSquare(across) + _GetSquare(along));
        }

        float m_X;
        float m_Y;
        float m_HalfWidth;
        float m_HalfHeight;
    };

    // Lays what the surfaces mirror over their colours, which are multiplied by their alpha then.
    static void _Mirror(const vLighting::Surfaces& surfaces, const Finish& finish, Each<float>* colors);
    static float _GetSquare(float value) { return value * value; }
    // way: that the sight takes from the surface
    static Sight _LookIntoRoom(const Float3& way, float blur);
};

inline vShine::Sight vShine::_LookIntoRoom(const Float3& way, float blur) {
    constexpr Panel kViewer = {-0.25f, 0.2f, 0.6f, 0.9f};  // to the left, so that the sides of a part differ
    // Windows come in pairs. The bright ones lie where no flat face of an upright part looks in the usual
    // views, as it would be washed out. The weaker ones are for upright tubes.
    constexpr Panel kWindowAbove = {0.25f, 0.56f, 0.25f, 0.11f};
    constexpr Panel kWindowAside = {0.52f, 0, 0.1f, 0.8f};
    constexpr float kLightAside = 0.4f;
    const float scale = 1 / std::sqrt(std::max(2 + 2 * way[2], 1e-4f));
    const float x = way[0] * scale;
    const float y = way[1] * scale;
    const float sharpness = 1 / (1 + 30 * blur * blur);
    const float window = std::max(kWindowAbove.Get(std::fabs(x), y, sharpness),
                                  kWindowAside.Get(std::fabs(x), y, sharpness) * kLightAside);
    // The room is large, so that also matt metals show it a little.
    const float darkness = (1 - kViewer.Get(x, y, 1 - blur / 2)) * 0.5f * (1 - blur);
    return {1 - darkness, window * _GetSquare(1 - blur)};
}

inline void vShine::_Mirror(const vLighting::Surfaces& surfaces, const Finish& finish, Each<float>* colors) {
    using namespace vProgramMath;
    constexpr float kLeastAlpha = 1e-3f;  // isn't seen, but keeps the colour
    const float up = finish.m_IsUpsideDown ? -1.0f : 1.0f;
    for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
        const Float3 normal = vLightMath::Get(surfaces.m_Normals.data(), i);
        const Float3 toEye = vLightMath::Get(surfaces.m_ToEye.data(), i);
        const float cosine = Dot(normal, toEye);
        const Float3 way = Subtract(Scale(normal, 2 * cosine), toEye);
        const Sight sight = _LookIntoRoom({way[0], way[1] * up, way[2]}, finish.m_Blur[i]);
        const float presence = finish.m_Presence[i];
        const float alpha = std::max(colors[3][i], kLeastAlpha);
        // Seen at a flat angle, whatever isn't matt is a mirror. But what clear plates mirror there lies
        // right behind them and is seen through them: only at the rims of round glass is it something else.
        // Backs may keep their normals.
        const float clear = std::max(presence - alpha, 0.0f);
        const float slant = 1 - std::fabs(cosine);
        const float flatness = _GetSquare(_GetSquare(slant));
        const float edge =
            flatness * slant * _GetSquare(1 - finish.m_Blur[i]) * (1 - clear * (1 - _GetSquare(flatness)));
        float mostCovered = 0;
        for (size_t c = 0; c < 3; ++c) {
            const float reflectance = finish.m_Reflectance[c][i];
            const float own = std::max(colors[c][i] - reflectance * (1 - sight.m_Brightness), 0.0f);
            // Windows are so bright that plastics and glass mirror them, too.
            const float window = sight.m_Window * std::min(9 * reflectance, 0.36f + 0.64f * reflectance);
            const float dim = edge * (1 - window);
            const float covered = window + dim;
            colors[c][i] =
                own * alpha * (1 - covered) + (window + dim * 0.8f * sight.m_Brightness) * presence;
            mostCovered = std::max(mostCovered, covered);
        }
        colors[3][i] = alpha + clear * mostCovered;
    }
}

inline void vShine::Light(const vLighting& lighting, const vLighting::Surfaces& surfaces,
                          const Finish& finish, Each<float>* colors) {
    _Mirror(surfaces, finish, colors);
    vLighting::Sums sums = lighting.AddUp(surfaces);
    Each<float> brightest = {};
    for (size_t c = 0; c < 3; ++c) {
        const float ambient = lighting.GetAmbient()[c];
        for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
            const float highlight = surfaces.m_Specular[c][i] * sums.m_Specular[c][i];
            brightest[i] = std::max(brightest[i], highlight);
            colors[c][i] = colors[c][i] * (ambient + sums.m_Diffuse[c][i]) + highlight * finish.m_Presence[i];
        }
    }
    // Highlights lie over what is seen through glass.
    for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
        const float missing = std::max(finish.m_Presence[i] - colors[3][i], 0.0f);
        colors[3][i] += missing * std::min(brightest[i], 1.0f);
        const float scale = 1 / colors[3][i];
        for (size_t c = 0; c < 3; ++c) {
            colors[c][i] *= scale;
        }
    }
}
