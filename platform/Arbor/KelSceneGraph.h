#pragma once

class KelRep;
class KelRurScene;

// The scene that a viewpoint looks at. Set by the host side, which owns all of it.
class KelSceneGraph {
public:
    KelRep* GetRootRep() const { return m_RootRep; }
    bool IsShowSpace() const { return m_ShowSpace; }
    KelRurScene* GetRurScene() const { return m_Scene; }

    KelRep* m_RootRep = nullptr;
    bool m_ShowSpace = true;  // whether the root shows the visible part of the scene or the hidden one
    KelRurScene* m_Scene = nullptr;
};
