/*
 * Imitates the font calls without drawing anything. CreateFontW stores what was asked for,
 * SelectObject remembers one font for each device context, and GetTextMetricsW derives its numbers
 * from that font's height. The two setters change what the metrics calls answer, for the whole
 * process. One mutex guards all of it.
 */
#include <Windows/WindowsFonts.h>

#include <algorithm>
#include <compare>
#include <limits>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>

// What a font was asked to be.
struct HostFont {
    int height, weight;
    bool italic;
    unsigned charSet;
    std::u16string faceName;

    // Gives std::set its order and its idea of equal fonts, so a new member takes part by itself.
    auto operator<=>(const HostFont&) const = default;
};

namespace {

constexpr int kDefaultHeight = 16;

struct State {
    std::mutex mutex;
    std::set<HostFont> fonts;
    std::map<HDC, HFONT> selected;
    char16_t lastChar = 0xFFFC;
    bool metricsAvailable = true;
};

// Never destroyed: fonts are released during exit too.
State& GetState() {
    static auto& s_State = *new State;
    return s_State;
}

// A negative height asks for the characters' own height, a positive one for the line's; here they are the
// same.
int GetSize(HFONT font) {
    if (font == nullptr || font->height == 0)
        return kDefaultHeight;
    // The lowest int has no positive counterpart, so it is raised by one before the sign is
    // turned. -20 gives 20.
    return font->height > 0 ? font->height : -std::max(font->height, -std::numeric_limits<int>::max());
}

}  // namespace

HFONT CreateFontW(int height, int, int, int, int weight, unsigned italic, unsigned, unsigned,
                  unsigned charSet, unsigned, unsigned, unsigned, unsigned, const char16_t* faceName) {
    HostFont font{height, weight, italic != 0, charSet, faceName != nullptr ? faceName : u""};
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    // An equal request gets the font that is already there, hence the same handle. Entries of a
    // std::set stay in place, so the pointer remains good while others are added.
    return &*state.fonts.insert(std::move(font)).first;
}

HFONT SelectObject(HDC context, HFONT font) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    // The first selection for a context creates its entry with null, so null is returned as the
    // former font.
    return std::exchange(state.selected[context], font);
}

int SetMapMode(HDC, int) {
    return 1;
}

bool GetTextMetricsW(HDC context, TEXTMETRICW* metrics) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    // Looked up with find, so that asking doesn't add an entry. A context without a font counts as
    // 16 high, which gives 16, 3 and 2 below.
    const auto selected = state.selected.find(context);
    const int size = GetSize(selected != state.selected.end() ? selected->second : nullptr);
    *metrics = {size, size / 5, size / 8, state.lastChar};
    return true;
}

bool SystemParametersInfoW(unsigned action, unsigned, NONCLIENTMETRICSW* metrics, unsigned) {
    constexpr unsigned kGetNonClientMetrics = 0x29;
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    // Other actions fail, and so does this one while the metrics are switched off; `metrics` is
    // left untouched then.
    if (action != kGetNonClientMetrics || !state.metricsAvailable)
        return false;
    constexpr LOGFONTW kFont{400, 0, 1};
    *metrics = {kFont, kFont};
    return true;
}

void SetLastChar(char16_t code) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    state.lastChar = code;
}

void SetSystemMetricsAvailable(bool available) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    state.metricsAvailable = available;
}
