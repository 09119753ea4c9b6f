#pragma once
#include <vector>

class vNEWindow;
class vNESupport;
class vNETextureIdWrapper;
class vPhysicalMaterial;

// Every object that the host made through the driver interface and that holds GPU objects of its own. They
// enter themselves when they are built and leave when they are destroyed; the registry never owns them.
// Through it the engine can release and re-create its whole GPU side, and tell its own objects from others.
// Main thread only.
class vNEDriverRegistry {
public:
    static bool CreateInstance();
    static bool DestroyInstance();
    static vNEDriverRegistry* GetInstance();

    // False for null and for an object that is there already.
    bool AddGraphicWindow(vNEWindow* window);
    bool AddSupport(vNESupport* support);
    bool AddVisuTexture(vNETextureIdWrapper* texture);
    bool AddPhysicalMaterial(vPhysicalMaterial* material);

    // False for an absent object. The last one takes the freed place: the order means nothing.
    bool RemoveGraphicWindow(vNEWindow* window);
    bool RemoveSupport(vNESupport* support);
    bool DropVisuTexture(vNETextureIdWrapper* texture);
    bool RemovePhysicalMaterial(vPhysicalMaterial* material);

    const std::vector<vNEWindow*>& GetGraphicWindows() const { return m_Windows; }
    const std::vector<vNESupport*>& GetSupports() const { return m_Supports; }
    const std::vector<vNETextureIdWrapper*>& GetVisuTextures() const { return m_VisuTextures; }

    void ReleaseGPUObjects();
    // Visu textures are left out: they make their texture again when it is next used.
    void RecreateGPUObjects();
    // Asks every window to draw.
    void RedrawWindows();

private:
    std::vector<vNEWindow*> m_Windows;
    std::vector<vNESupport*> m_Supports;
    std::vector<vNETextureIdWrapper*> m_VisuTextures;
    std::vector<vPhysicalMaterial*> m_PhysicalMaterials;
};
