/*
 * Keeps four lists of raw pointers to objects that hold GPU resources and runs release, restore
 * and redraw over them. Additions, removals and walks all go through the templates Add, Remove and
 * ForEach, so the rules on null, duplicates and changes during a walk are set in one place.
 * vNELifeCycle creates the single instance before the modules start and destroys it after they
 * have ended, because vNEBaseLifeCycle still releases through it.
 */
#include "engine/vNEDriverRegistry.h"

#include <algorithm>
#include <new>

#include "textures/vNETextureIdWrapper.h"
#include "vPhysicalMaterial.h"
#include "views/vNESupport.h"
#include "views/vNEWindow.h"

namespace {

vNEDriverRegistry* s_Instance = nullptr;

template <class T>
bool Contains(const std::vector<T*>& objects, const T* object) {
    return std::find(objects.begin(), objects.end(), object) != objects.end();
}

template <class T>
bool Add(std::vector<T*>& objects, T* object) {
    if (object == nullptr || Contains(objects, object)) {
        return false;
    }
    objects.push_back(object);
    return true;
}

// Shifts nothing: taking A out of A, B, C leaves C, B. If the object is already the last one, it
// is copied onto itself and then popped.
template <class T>
bool Remove(std::vector<T*>& objects, const T* object) {
    const auto found = std::find(objects.begin(), objects.end(), object);
    if (found == objects.end()) {
        return false;
    }
    *found = objects.back();
    objects.pop_back();
    return true;
}

// The called objects reach host callbacks, which may create and destroy others: the walk goes over a copy and
// leaves out what has gone meanwhile.
template <class T, class Function>
void ForEach(const std::vector<T*>& objects, Function function) {
    // Objects added during the walk are not in the copy, so this pass does not visit them.
    const std::vector<T*> snapshot = objects;
    for (T* object : snapshot) {
        if (Contains(objects, object)) {
            function(*object);
        }
    }
}

}  // namespace

// A repeated call keeps the existing instance and returns true. False means that the allocation
// failed, which nothrow turns into null instead of an exception.
bool vNEDriverRegistry::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNEDriverRegistry;
    }
    return s_Instance != nullptr;
}

bool vNEDriverRegistry::DestroyInstance() {
    if (s_Instance == nullptr) {
        return false;
    }
    // Frees the lists and none of the listed objects. From here on GetInstance returns null, so
    // code that may run this late has to test it.
    delete s_Instance;
    s_Instance = nullptr;
    return true;
}

vNEDriverRegistry* vNEDriverRegistry::GetInstance() {
    return s_Instance;
}

bool vNEDriverRegistry::AddGraphicWindow(vNEWindow* window) {
    return Add(m_Windows, window);
}
bool vNEDriverRegistry::AddSupport(vNESupport* support) {
    return Add(m_Supports, support);
}
bool vNEDriverRegistry::AddVisuTexture(vNETextureIdWrapper* texture) {
    return Add(m_VisuTextures, texture);
}
bool vNEDriverRegistry::AddPhysicalMaterial(vPhysicalMaterial* material) {
    return Add(m_PhysicalMaterials, material);
}

bool vNEDriverRegistry::RemoveGraphicWindow(vNEWindow* window) {
    return Remove(m_Windows, window);
}
bool vNEDriverRegistry::RemoveSupport(vNESupport* support) {
    return Remove(m_Supports, support);
}
bool vNEDriverRegistry::DropVisuTexture(vNETextureIdWrapper* texture) {
    return Remove(m_VisuTextures, texture);
}
bool vNEDriverRegistry::RemovePhysicalMaterial(vPhysicalMaterial* material) {
    return Remove(m_PhysicalMaterials, material);
}

// The walks leave the lists themselves as they are, so RecreateGPUObjects can later find the same
// objects.
void vNEDriverRegistry::ReleaseGPUObjects() {
    ForEach(m_Windows, [](vNEWindow& window) { window.ReleaseGPUResources(); });
    ForEach(m_Supports, [](vNESupport& support) { support.ReleaseGPUResources(); });
    ForEach(m_VisuTextures, [](vNETextureIdWrapper& texture) { texture.ReleaseGPUResources(); });
    ForEach(m_PhysicalMaterials, [](vPhysicalMaterial& material) { material.ReleaseMaterial(); });
}

void vNEDriverRegistry::RecreateGPUObjects() {
    ForEach(m_Windows, [](vNEWindow& window) { window.RestoreGPUResources(); });
    ForEach(m_Supports, [](vNESupport& support) { support.RestoreGPUResources(); });
    ForEach(m_PhysicalMaterials, [](vPhysicalMaterial& material) { material.EnsureMaterial(); });
}

void vNEDriverRegistry::RedrawWindows() {
    ForEach(m_Windows, [](vNEWindow& window) { window.Draw(); });
}
