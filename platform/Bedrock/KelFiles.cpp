/*
 * Converts separators and checks names before the file system sees them. KelJoinInside answers a
 * refused name with an empty text, which the search through a variable's folders treats like a
 * missing file. That search ends at the first hit, even one too long for the buffer.
 */
#include <Bedrock/KelFiles.h>
#include <Bedrock/KelSystem.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

// The first part of `rest`, which then holds what follows the separator.
std::string_view TakePart(std::string_view& rest, char separator) {
    // At the last part `end` is npos: substr takes all that is left and `rest` turns empty, which
    // ends the callers' loops.
    const size_t end = rest.find(separator);
    const std::string_view part = rest.substr(0, end);
    rest = end == std::string_view::npos ? std::string_view() : rest.substr(end + 1);
    return part;
}

// A drive needs a test of its own: "c:/b.png" doesn't begin with a slash.
bool HasDrive(std::string_view path) {
    return path.size() > 1 && path[1] == ':';
}

bool IsFile(const char* nativePath) {
    struct stat status;
    return stat(nativePath, &status) == 0 && S_ISREG(status.st_mode);
}

}  // namespace

std::string KelNativePath(std::string path) {
    std::replace(path.begin(), path.end(), '\\', '/');
    return path;
}

std::string KelJoinInside(const std::string& folder, const std::string& name) {
    const std::string inner = KelNativePath(name);
    // The file system stops at a zero, and might see ".." where the parts below don't end.
    if (inner.empty() || inner.front() == '/' || HasDrive(inner) || inner.find('\0') != std::string::npos)
        return {};
    // Whole parts are compared, so "a..b" passes, while "a/../b" is refused although it would end
    // up inside.
    for (std::string_view rest = inner; !rest.empty();)
        if (TakePart(rest, '/') == "..")
            return {};
    std::string path = KelNativePath(folder);
    // An empty folder gets no slash, which would turn "b.png" into a path at the root.
    if (!path.empty() && path.back() != '/')
        path += '/';
    return path + inner;
}

std::FILE* KelFOpen(const char* path, const char* mode) {
    return path != nullptr ? std::fopen(KelNativePath(path).c_str(), mode) : nullptr;
}

size_t KelFSize(std::FILE* file) {
    // A folder can be opened for reading too, and has no size worth the name.
    struct stat status;
    const bool known = file != nullptr && fstat(fileno(file), &status) == 0 && S_ISREG(status.st_mode);
    return known ? static_cast<size_t>(status.st_size) : 0;
}

void KelFClose(std::FILE* file) {
    if (file != nullptr)
        std::fclose(file);
}

void KelSplitPath(const KelString& path, KelString& directory, KelString& file) {
    // A copy, because either result may be the path itself.
    const std::string text = path;
    const size_t separator = text.find_last_of("/\\");
    if (separator == std::string::npos) {
        directory = KelString();
        file = text;
        return;
    }
    // For "/c" the separator is at 0, and the 1 keeps "/" as the directory; "a/b" gives "a".
    directory = text.substr(0, std::max<size_t>(separator, 1));
    file = text.substr(separator + 1);
}

int KelGetFilePathFromOfficialVariable(const char* variable, const char* relativePath, char* result,
                                       size_t capacity) {
    const char* const folders = KelGetEnv(variable);
    for (std::string_view rest = folders != nullptr ? folders : ""; !rest.empty();) {
        const std::string_view folder = TakePart(rest, ';');
        if (folder.empty())
            continue;
        const std::string path = KelJoinInside(std::string(folder), relativePath);
        if (path.empty() || !IsFile(path.c_str()))
            continue;
        // The closing zero needs a place too: 10 characters fit a capacity of 11, not of 10.
        if (path.size() >= capacity)
            return -1;
        std::memcpy(result, path.c_str(), path.size() + 1);
        return 0;
    }
    return -1;
}
