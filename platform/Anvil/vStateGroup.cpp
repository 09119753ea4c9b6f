#include "Anvil/vStateGroup.h"

#include <array>
#include <bit>
#include <map>
#include <memory>

#include "Anvil/vByteOrder.h"

namespace {

// Never destroyed: the tables' users may outlive the static objects.
template <class T>
T& GetTable() {
    static T& s_Table = *new T;
    return s_Table;
}

template <class Resource, class Desc>
using Resources = std::map<Desc, std::unique_ptr<Resource>, vByteOrder<Desc>>;
using Groups = std::map<vStateGroup::Desc, ONK::vRefPtr<vStateGroup>>;

std::array<uint64_t, 9> GetWords(const vStateGroup::Desc& desc) {
    return std::bit_cast<std::array<uint64_t, 9>>(desc);
}

}  // namespace

template <class Resource, class State>
Resource* vStateResource<Resource, State>::CreateInstance(const typename State::Desc& desc) {
    std::unique_ptr<Resource>& resource = GetTable<Resources<Resource, typename State::Desc>>()[desc];
    if (!resource) {
        resource.reset(new Resource(desc));
    }
    return resource.get();
}

template <class Resource, class State>
void vStateResource<Resource, State>::ClearMap() {
    GetTable<Resources<Resource, typename State::Desc>>().clear();
}

template class vStateResource<vBlendStateResource, vBlendState>;
template class vStateResource<vRasterizerStateResource, vRasterizerState>;
template class vStateResource<vDepthStencilStateResource, vDepthStencilState>;

bool vStateGroup::Desc::operator<(const Desc& other) const {
    return GetWords(*this) < GetWords(other);
}

bool vStateGroup::Desc::operator==(const Desc& other) const {
    return GetWords(*this) == GetWords(other);
}

vStateGroup* vStateGroup::CreateInstance(const Desc& desc) {
    static uint32_t s_LastId = 0;
    ONK::vRefPtr<vStateGroup>& group = GetTable<Groups>()[desc];
    if (!group.Get()) {
        group = ONK::vRefPtr<vStateGroup>(new vStateGroup(desc, ++s_LastId));
    }
    return group.Get();
}

void vStateGroup::ClearStateGroups() {
    GetTable<Groups>().clear();
}

vStateGroup* vStateGroup::Find(uint32_t id) {
    for (const auto& [desc, group] : GetTable<Groups>()) {
        if (group->GetId() == id) {
            return group.Get();
        }
    }
    return nullptr;
}
