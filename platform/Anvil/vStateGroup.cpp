/*
 * Keeps one object for each distinct description, both for single states and for the groups that
 * combine them. Each kind has its own table, made on first use. A group is owned by a counted
 * reference in one table and found by its id through a plain pointer in another, so both must
 * change together. Groups point to their state resources without owning them, so these have to
 * outlive any group that is still used.
 */
#include "Anvil/vStateGroup.h"

#include <array>
#include <bit>
#include <map>
#include <memory>
#include <unordered_map>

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
using GroupsById = std::unordered_map<uint32_t, vStateGroup*>;

// All 72 bytes count, reserved and padding ones included, and floats count by their bits: 0.0 and
// -0.0 make different groups.
std::array<uint64_t, 9> GetWords(const vStateGroup::Desc& desc) {
    return std::bit_cast<std::array<uint64_t, 9>>(desc);
}

}  // namespace

template <class Resource, class State>
Resource* vStateResource<Resource, State>::CreateInstance(const typename State::Desc& desc) {
    std::unique_ptr<Resource>& resource = GetTable<Resources<Resource, typename State::Desc>>()[desc];
    if (!resource) {
        // The constructor is protected, so std::make_unique couldn't call it.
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
    if (!group) {
        // Ids start at 1, and clearing the tables doesn't restart them, so an old id doesn't find
        // a newer group.
        group = new vStateGroup(desc, ++s_LastId);
        GetTable<GroupsById>().emplace(group->GetId(), group.Get());
    }
    return group.Get();
}

void vStateGroup::ReleaseUnused() {
    auto& groups = GetTable<Groups>();
    for (auto i = groups.begin(); i != groups.end();) {
        // The table's own reference is the one that always counts.
        if (i->second->GetReferenceCount() > 1) {
            ++i;
        } else {
            // The id has to be read before the next line, which may destroy the group.
            GetTable<GroupsById>().erase(i->second->GetId());
            i = groups.erase(i);
        }
    }
}

void vStateGroup::ClearStateGroups() {
    GetTable<GroupsById>().clear();
    GetTable<Groups>().clear();
}

vStateGroup* vStateGroup::Find(uint32_t id) {
    const auto found = GetTable<GroupsById>().find(id);
    return found != GetTable<GroupsById>().end() ? found->second : nullptr;
}
