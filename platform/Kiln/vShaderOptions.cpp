/*
 * Turns sets of options into integer handles and back. An edit copies the set behind a handle,
 * changes the copy and interns it, so the set of a handle stays as it is and equal contents give
 * the same handle. Named options are first mapped to an index and then take the path of the
 * numbered ones. One registry holds sets and names behind a shared mutex; its methods lock for
 * themselves, and callers work on their own copies in between.
 */
#include <Kiln/vShaderOptions.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace {

struct Option {
    uint32_t m_Index;
    uint16_t m_Value;

    bool operator==(const Option&) const = default;
    // The map of handles compares whole sets with this, so sets that differ only in a value get
    // separate handles.
    bool operator<(const Option& other) const {
        return m_Index != other.m_Index ? m_Index < other.m_Index : m_Value < other.m_Value;
    }
};
using OptionSet = std::vector<Option>;  // ascending by index

// Gives the option of that index or, when it is absent, the place where inserting keeps the order:
// in a set with 2 and 7, a wanted 5 gives the place of 7.
OptionSet::iterator FindPlace(OptionSet& set, uint32_t index) {
    return std::lower_bound(set.begin(), set.end(), index,
                            [](const Option& option, uint32_t wanted) { return option.m_Index < wanted; });
}

// Never shrinks: handles stay in caches, and materials are released as late as process exit.
class Registry {
public:
    static Registry& Get() {
        static Registry& registry = *new Registry;
        return registry;
    }

    // Returns a copy, because callers edit it after the lock is released. A handle out of range
    // counts as the empty set.
    OptionSet GetSet(uint32_t handle) const {
        const std::shared_lock lock(m_Mutex);
        return handle < m_Sets.size() ? *m_Sets[handle] : OptionSet();
    }

    int32_t GetValue(uint32_t handle, uint32_t index) const {
        const std::shared_lock lock(m_Mutex);
        if (handle < m_Sets.size()) {
            for (const Option& option : *m_Sets[handle]) {
                if (option.m_Index == index) {
                    // 16-bit values widen to 0 to 65535, so none can be mistaken for the -1 of an
                    // absent option.
                    return option.m_Value;
                }
            }
        }
        return -1;
    }

    uint32_t Intern(const OptionSet& set) {
        {
            const std::shared_lock lock(m_Mutex);
            if (const auto found = m_Handles.find(set); found != m_Handles.end()) {
                return found->second;
            }
        }
        const std::unique_lock lock(m_Mutex);
        // Another thread may have added the set between the two locks; try_emplace then keeps that
        // entry and its handle. A new handle equals the size of m_Sets, which is where push_back
        // puts the set.
        const auto [place, added] = m_Handles.try_emplace(set, static_cast<uint32_t>(m_Sets.size()));
        if (added) {
            // Nodes of a std::map don't move, so the pointer holds as long as nothing is erased.
            m_Sets.push_back(&place->first);
        }
        return place->second;
    }

    // Numbers of named options follow those of the common ones. kUnknown when absent and not to be added.
    static constexpr uint32_t kUnknown = UINT32_MAX;
    uint32_t GetIndex(const char* name, bool add) {
        const std::string_view text = name ? name : "";
        {
            const std::shared_lock lock(m_Mutex);
            if (const auto found = m_Names.find(text); found != m_Names.end()) {
                return found->second;
            }
        }
        // A null name has become empty text here, and empty text never gets a number.
        if (!add || text.empty()) {
            return kUnknown;
        }
        const std::unique_lock lock(m_Mutex);
        // The first name gets 64, the second 65. The size must be read under the exclusive lock,
        // or two names could share a number.
        const uint32_t next =
            vShaderOptions::eCommonShaderOptionCount + static_cast<uint32_t>(m_Names.size());
        return m_Names.try_emplace(std::string(text), next).first->second;
    }

private:
    // Together with std::equal_to<> this lets m_Names be searched by string_view without building
    // a string.
    struct TextHash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    Registry() { Intern({}); }  // handle 0

    mutable std::shared_mutex m_Mutex;
    std::map<OptionSet, uint32_t> m_Handles;
    std::vector<const OptionSet*> m_Sets;  // keys of the map, by handle
    std::unordered_map<std::string, uint32_t, TextHash, std::equal_to<>> m_Names;
};

}  // namespace

vShaderOptions::Options vShaderOptions::EnableOption(Options options, uint32_t index, uint16_t value) {
    Registry& registry = Registry::Get();
    // An option that already has this value needs neither a copy nor the exclusive lock.
    if (index == Registry::kUnknown || registry.GetValue(static_cast<uint32_t>(options), index) == value) {
        return options;
    }
    OptionSet set = registry.GetSet(static_cast<uint32_t>(options));
    const auto place = FindPlace(set, index);
    if (place != set.end() && place->m_Index == index) {
        place->m_Value = value;
    } else {
        set.insert(place, {index, value});
    }
    return Options(registry.Intern(set));
}

vShaderOptions::Options vShaderOptions::EnableOption(Options options, const char* name, uint16_t value) {
    return EnableOption(options, Registry::Get().GetIndex(name, true), value);
}

vShaderOptions::Options vShaderOptions::DisableOption(Options options, uint32_t index) {
    Registry& registry = Registry::Get();
    OptionSet set = registry.GetSet(static_cast<uint32_t>(options));
    const auto place = FindPlace(set, index);
    // Also the way out for kUnknown, which EnableOption keeps out of the sets.
    if (place == set.end() || place->m_Index != index) {
        return options;
    }
    set.erase(place);
    return Options(registry.Intern(set));
}

vShaderOptions::Options vShaderOptions::DisableOption(Options options, const char* name) {
    // Nothing is added here, so removing an unknown name doesn't use up a number.
    return DisableOption(options, Registry::Get().GetIndex(name, false));
}

vShaderOptions::Options vShaderOptions::CombineOptions(Options first, Options second) {
    if (!second || first == second) {
        return first;
    }
    if (!first) {
        return second;
    }
    Registry& registry = Registry::Get();
    const OptionSet a = registry.GetSet(static_cast<uint32_t>(first));
    const OptionSet b = registry.GetSet(static_cast<uint32_t>(second));
    // Both inputs ascend by index and so does the result, as FindPlace needs. Options 2=1, 7=3
    // combined with 7=5, 9=1 give 2=1, 7=5, 9=1.
    OptionSet both;
    both.reserve(a.size() + b.size());
    // Of two equal options set_union takes the one of its first range.
    std::set_union(b.begin(), b.end(), a.begin(), a.end(), std::back_inserter(both),
                   [](const Option& left, const Option& right) { return left.m_Index < right.m_Index; });
    return Options(registry.Intern(both));
}

int32_t vShaderOptions::GetValue(Options options, uint32_t index) {
    return Registry::Get().GetValue(static_cast<uint32_t>(options), index);
}

int32_t vShaderOptions::GetValue(Options options, const char* name) {
    return GetValue(options, Registry::Get().GetIndex(name, false));
}
