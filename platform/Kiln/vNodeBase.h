#pragma once
#include <Kiln/vRenderMatrix.h>
#include <Kiln/vRenderable.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vVolumes.h>

#include <cstdint>
#include <mutex>
#include <vector>

class vCullingSystem;
class vGeometry;

// Small numbers, given out again after their node's end, because arrays are sized by the highest one.
class vNodeIds {
public:
    uint32_t Take();
    void GiveBack(uint32_t id);

private:
    std::mutex m_Mutex;
    std::vector<uint32_t> m_Free;  // heap, the smallest first
    uint32_t m_Next = 0;
};

// The record of one node: what is drawn, where, and in which passes. It has no virtual function, so that a
// culling system can walk many of them. T is the class of what it draws.
template <class T>
class vNodeBaseTpl {
public:
    static constexpr uint32_t kNoIndex = 0xFFFFFFFF;

    vNodeBaseTpl() : m_Id(_GetIds().Take()) {}
    vNodeBaseTpl(const vNodeBaseTpl&) = delete;
    vNodeBaseTpl& operator=(const vNodeBaseTpl&) = delete;
    ~vNodeBaseTpl() { _GetIds().GiveBack(m_Id); }

    void SetRenderable(T* renderable) { m_Renderable = renderable; }

    // A matrix of the caller's, 0 for none.
    void SetWorldMatrix(uint32_t renderMatrix) { m_WorldMatrix = renderMatrix; }

    // The box around the bounding sphere; gives a code.
    int32_t _GetOSBB(ONK::vBoxVolume& box) const {
        const float* s = m_BoundingSphere;
        box = ONK::vBoxVolume({s[0], s[1], s[2]}, {s[3], s[3], s[3]});
        return 0;
    }

    uint32_t m_Flags = 0;
    uint32_t m_Id;
    uint32_t m_CullingIndex = kNoIndex;
    ONK::vRefPtr<T> m_Renderable;
    uint64_t m_FilterMask = 0;
    uint32_t m_WorldMatrix = 0;
    float m_BoundingSphere[4] = {};  // centre and radius

private:
    static vNodeIds& _GetIds();
};

// Base of the retained scene's nodes.
class vNodeBase : public vNodeBaseTpl<vGeometry> {};

// A node of a vNode3DCS.
class vNode3D : public vNodeBaseTpl<vRenderable>, public ONK::vRefPtrObject {
public:
    static vNode3D* CreateInstance() { return new vNode3D; }
    ~vNode3D() override { vRenderMatrix::Delete(m_OwnMatrix); }

    // A value, kept in a matrix of the node's own.
    void SetWorldTransform(const double* matrix) {
        if (m_OwnMatrix == 0) {
            m_OwnMatrix = vRenderMatrix::Create();
        }
        vRenderMatrix::Set(m_OwnMatrix, matrix);
        m_WorldMatrix = m_OwnMatrix;
    }

    // What rays hit in place of the renderable.
    void SetBVHRenderable(vRenderable* renderable) { m_BVHRenderable = renderable; }
    vRenderable* GetBVHRenderable() const { return m_BVHRenderable.Get(); }

    vCullingSystem* m_CullingSystem = nullptr;  // written by the system that holds the node

private:
    vNode3D() = default;

    uint32_t m_OwnMatrix = 0;
    ONK::vRefPtr<vRenderable> m_BVHRenderable;
};
