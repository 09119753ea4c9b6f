#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include "Anvil/vRenderStates.h"

// One state as the GPU takes it. Equal descriptions give the same object, so its address can stand for the
// state in keys; it lives until ClearMap. Thread that draws only.
template <class Resource, class State>
class vStateResource {
public:
    static Resource* CreateInstance(const typename State::Desc& desc);
    static void ClearMap();

    const typename State::Desc& GetDesc() const { return m_Desc; }

protected:
    explicit vStateResource(const typename State::Desc& desc) : m_Desc(desc) {}

private:
    typename State::Desc m_Desc;
};

class vBlendStateResource : public vStateResource<vBlendStateResource, vBlendState> {
    using vStateResource::vStateResource;
    friend vStateResource;
};

class vRasterizerStateResource : public vStateResource<vRasterizerStateResource, vRasterizerState> {
    using vStateResource::vStateResource;
    friend vStateResource;
};

class vDepthStencilStateResource : public vStateResource<vDepthStencilStateResource, vDepthStencilState> {
    using vStateResource::vStateResource;
    friend vStateResource;
};

// All states of a draw. Packets name it by its id, which stays unique for the life of the process. The table
// here holds the groups of a frame, and for longer those that somebody else holds, until ClearStateGroups.
// Thread that draws only.
class vStateGroup : public ONK::vRefPtrObject {
public:
    struct Desc {
        const vBlendStateResource* m_Blend = nullptr;
        const vRasterizerStateResource* m_Rasterizer = nullptr;
        const vDepthStencilStateResource* m_DepthStencil = nullptr;
        // Left, top, right, bottom as parts of the pass's viewport, which passes draw at different sizes.
        float m_Scissor[4] = {};
        uint64_t m_Reserved[3] = {};
        uint8_t m_Byte0 = 0;
        uint8_t m_ScissorEnabled = 0;
        uint8_t m_Padding[6] = {};

        // As nine 64-bit values in order.
        bool operator<(const Desc& other) const;
        bool operator==(const Desc& other) const;
    };

    // Equal descriptions give the same group.
    static vStateGroup* CreateInstance(const Desc& desc);
    // For a new frame: lets go of the groups that nobody else holds. They would pile up, as each place of a
    // scissor needs others.
    static void ReleaseUnused();
    static void ClearStateGroups();
    // The group of a packet; null for an id that the table doesn't hold.
    static vStateGroup* Find(uint32_t id);

    uint32_t GetId() const { return m_Id; }
    const Desc& GetDesc() const { return m_Desc; }

private:
    vStateGroup(const Desc& desc, uint32_t id) : m_Desc(desc), m_Id(id) {}

    Desc m_Desc;
    uint32_t m_Id;
};

static_assert(sizeof(vStateGroup::Desc) == 9 * sizeof(uint64_t));
