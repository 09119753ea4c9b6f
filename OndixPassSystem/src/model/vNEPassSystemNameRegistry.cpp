/*
 * Numbers the distinct keys seen under each base name, so equal descriptions share a name and
 * different ones do not.
 */
#include "model/vNEPassSystemNameRegistry.h"

#include <OndixKernel/vHash.h>

#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

#include "model/vNEPassSystemJSONWriter.h"
#include "model/vNEPassSystemResource.h"

void vNEPassSystemNameRegistry::MakeUnique(vNEPassSystemResource& resource, std::string_view name) {
    // The keys seen under the hash of a name; a key's position is its number.
    static std::unordered_map<uint32_t, std::vector<std::string>> s_Keys;

    if (!name.empty()) {
        resource.m_BaseName = name;
    }
    // Starts again from the base name, so no earlier suffix enters the hash.
    resource.m_Name = resource.m_BaseName;

    std::vector<std::string>& keys =
        s_Keys[ONK::MurmurHash3_x86_32(resource.m_Name.data(), resource.m_Name.size(), 0)];
    std::string key = resource.BuildKey();
    // An unknown key yields the size of the list, its position once appended: the third key makes
    // "Name.2".
    const auto index = static_cast<uint32_t>(std::find(keys.begin(), keys.end(), key) - keys.begin());
    if (index == keys.size()) {
        keys.push_back(std::move(key));
    }
    if (index > 0) {
        resource.m_Name += '.';
        vNEPassSystemJSONWriter::AppendUInt(resource.m_Name, index);
    }
}
