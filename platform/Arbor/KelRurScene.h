#pragma once
#include <Abacus/KelMathTypes.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelRurLight.h>

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

// How the engine is to follow an actor.
class KelRurActorProperties {
public:
    uint32_t m_GeometryMode = 0;  // 0: the actor's transform is taken once

    uint32_t GetGeometryMode() const { return m_GeometryMode; }
};

// Something that moves in the visualization scene.
class KelRurActor : public KelRep {
public:
    std::array<double, 16> m_GlobalTransform = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    const std::array<double, 16>& GetGlobalTransform() const { return m_GlobalTransform; }
    KelRurActorProperties& GetProperties() { return m_Properties; }

private:
    KelRurActorProperties m_Properties;
};

// A camera of the visualization scene, which lights can be attached to.
class KelRurCamera {
public:
    KelMathDirectionf m_Sight;
    KelMathDirectionf m_Up;
    KelMathPoint m_Position;

    const KelMathDirectionf& GetSightDirection() const { return m_Sight; }
    const KelMathDirectionf& GetUpDirection() const { return m_Up; }
    const KelMathPoint& GetPosition() const { return m_Position; }
};

// The lights, actors and cameras of a visualization scene by their numbers, and which light is attached to
// what. Owns them. Changes call the callbacks, on the thread that made them. Observers share the ownership,
// so that they may outlive the scene that they are registered with.
class KelRurSceneImpl : public std::enable_shared_from_this<KelRurSceneImpl> {
public:
    // Called on the main thread, between frames.
    class CallbackItf {
    public:
        virtual ~CallbackItf() = default;
        // Everything is gone.
        virtual void Reset() = 0;
        // Changes that concern no light. Nobody sends them; they keep the places of the others.
        virtual void _Reserved1() {}
        virtual void _Reserved2() {}
        virtual void _Reserved3() {}
        virtual void _Reserved4() {}
        virtual void _Reserved5() {}
        virtual void _Reserved6() {}
        virtual void _Reserved7() {}
        virtual void _Reserved8() {}
        virtual void OnLightAdded(uint32_t light) = 0;
        // The light still exists.
        virtual void OnLightRemoved(uint32_t light) = 0;
        virtual void OnLightAttachedToCamera(uint32_t light, uint32_t camera) = 0;
        virtual void OnLightAttachedToActor(uint32_t light, uint32_t actor) = 0;
        virtual void OnLightDetached(uint32_t light) = 0;
        virtual void _Reserved9() {}
    };

    enum EAttachment : uint32_t { eNone, eActor, eCamera };

    KelRurSceneImpl() = default;
    KelRurSceneImpl(const KelRurSceneImpl&) = delete;
    KelRurSceneImpl& operator=(const KelRurSceneImpl&) = delete;

    // The present one when the number is taken.
    KelRurLight& AddLight(uint32_t id, const KelRurLightSettings& settings = {});
    void RemoveLight(uint32_t id);
    KelRurActor& AddActor(uint32_t id);
    KelRurCamera& AddCamera(uint32_t id);
    void SetActiveCamera(uint32_t id) { m_ActiveCamera = id; }
    // Attaching to nothing detaches. An unknown light is ignored.
    void AttachLight(uint32_t light, EAttachment attachment, uint32_t id = 0);
    void Clear();

    std::vector<uint32_t> GetLightIDs() const;
    // What the light is attached to, and the number of that.
    uint32_t GetLightAttachment(uint32_t light, uint32_t& id) const;
    // Null for an unknown number.
    KelRurLight* GetLightFromID(uint32_t id) const;
    KelRurActor* GetActorFromID(uint32_t id) const;
    KelRurCamera* GetCameraFromID(uint32_t id) const;
    KelRurCamera* GetActiveCamera() const { return GetCameraFromID(m_ActiveCamera); }

    void RegisterCallback(CallbackItf* callback) { m_Callbacks.push_back(callback); }
    void UnregisterCallback(CallbackItf* callback) { std::erase(m_Callbacks, callback); }

private:
    struct Light {
        std::unique_ptr<KelRurLight> m_Light;
        EAttachment m_Attachment = eNone;
        uint32_t m_AttachedTo = 0;
    };

    template <class... Parameters, class... Arguments>
    void _Notify(void (CallbackItf::*operation)(Parameters...), Arguments... arguments) const;

    std::map<uint32_t, Light> m_Lights;
    std::map<uint32_t, KelReference<KelRurActor>> m_Actors;
    std::map<uint32_t, std::unique_ptr<KelRurCamera>> m_Cameras;
    uint32_t m_ActiveCamera = 0;
    std::vector<CallbackItf*> m_Callbacks;
};

// The visualization scene that belongs to a scene graph.
class KelRurScene {
public:
    KelRurSceneImpl* GetImpl() { return m_Impl.get(); }

private:
    std::shared_ptr<KelRurSceneImpl> m_Impl = std::make_shared<KelRurSceneImpl>();
};
