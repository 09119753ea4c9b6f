/*
 * Chooses one installed font file for a family, weight and slant. The first successful scan reads
 * the fonts' properties through FreeType into a list that later calls share under a mutex, so
 * fonts installed afterwards aren't noticed. A scan that ran out of file handles yields no choice,
 * and the next call starts it afresh.
 */
#include <Arbor/KelFontFiles.h>
#include <OndixKernel/vLog.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_TRUETYPE_TABLES_H

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <system_error>
#include <tuple>
#include <vector>

namespace {

constexpr const char* kFolders[] = {"/usr/share/fonts", "/usr/local/share/fonts"};
constexpr const char* kStandIn = "DejaVu Sans";

struct FontFile {
    std::string m_Path;
    std::string m_Family;
    bool m_Italic;
    int m_Width;   // 5 is normal
    int m_Weight;  // 400 is regular
};

// For the process, or for the whole system.
bool AreTooManyFilesOpen(int error) {
    return error == EMFILE || error == ENFILE;
}

// False when fonts may be missing because no more files could be opened.
bool ListFonts(std::vector<FontFile>& fonts) {
    fonts.clear();
    bool isComplete = true;
    FT_Library library;
    if (FT_Init_FreeType(&library)) {
        return false;
    }
    for (const char* folder : kFolders) {
        std::error_code error;
        auto entry = std::filesystem::recursive_directory_iterator(
            folder, std::filesystem::directory_options::skip_permission_denied, error);
        for (; isComplete && !error && entry != std::filesystem::recursive_directory_iterator();
             entry.increment(error)) {
            const std::string extension = entry->path().extension();
            if (extension != ".ttf" && extension != ".otf") {
                continue;
            }
            FT_Face face;
            // FreeType returns its own error codes, so errno has to tell why opening failed. An
            // old EMFILE left in it would make a merely unreadable font end the scan.
            errno = 0;
            if (FT_New_Face(library, entry->path().c_str(), 0, &face)) {
                isComplete = !AreTooManyFilesOpen(errno);
                continue;
            }
            const auto* table = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
            fonts.push_back({entry->path(), face->family_name ? face->family_name : "",
                             (face->style_flags & FT_STYLE_FLAG_ITALIC) != 0, table ? table->usWidthClass : 5,
                             table ? table->usWeightClass : 400});
            FT_Done_Face(face);
        }
        // A folder that doesn't exist sets an error too, but not one of these, and is passed over.
        isComplete &= !AreTooManyFilesOpen(error.value());
    }
    FT_Done_FreeType(library);
    // The order of a folder's entries is up to the file system.
    std::sort(fonts.begin(), fonts.end(),
              [](const FontFile& a, const FontFile& b) { return a.m_Path < b.m_Path; });
    return isComplete;
}

}  // namespace

std::string KelFontFiles::Find(const std::string& family, int weight, bool italic) {
    static std::mutex s_Mutex;
    static std::vector<FontFile> s_Fonts;
    static bool s_IsComplete = false;
    const std::lock_guard lock(s_Mutex);
    if (!s_IsComplete && !(s_IsComplete = ListFonts(s_Fonts))) {
        return {};  // a choice stays
    }
    // Smaller is better.
    const auto rate = [&](const FontFile& font) {
        // Tuples compare from the left, and false is less than true. Asked for family A at 700,
        // A's regular file rates (0, 1, 0, 0, 300) and beats a bold DejaVu Sans with (1, 0, 0, 0,
        // 0). The second entry is equal for all files of the wanted family, so it decides only
        // without one.
        return std::tuple(font.m_Family != family, font.m_Family != kStandIn, font.m_Italic != italic,
                          std::abs(font.m_Width - 5), std::abs(font.m_Weight - weight));
    };
    // Of equals the first wins, which the sorting by path makes the same one in each run.
    const auto best =
        std::min_element(s_Fonts.begin(), s_Fonts.end(),
                         [&](const FontFile& a, const FontFile& b) { return rate(a) < rate(b); });
    if (best == s_Fonts.end()) {
        ONK::LogOnce(4, "There is no font below %s or %s: texts aren't drawn", kFolders[0], kFolders[1]);
        return {};
    }
    return best->m_Path;
}
