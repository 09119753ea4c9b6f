#pragma once
#include <Spindle/KelString.h>

#include <cstddef>
#include <cstdio>
#include <string>

// File access for texts that may use "/" and "\" alike. Texts keep their separators until a file is touched.

// The path as the file system wants it.
std::string KelNativePath(std::string path);
// The native path of a file that lies in the folder or below it; empty when the name is empty, absolute or
// has a ".." part. Every name from outside goes through here before a file is opened.
std::string KelJoinInside(const std::string& folder, const std::string& name);

// Null when there is no such file.
std::FILE* KelFOpen(const char* path, const char* mode);
size_t KelFSize(std::FILE* file);
void KelFClose(std::FILE* file);

// Parts the path at its last separator. Without one the directory is empty; the root keeps its separator.
void KelSplitPath(const KelString& path, KelString& directory, KelString& file);

// Looks for a file in the folders that an environment variable lists, separated by ";". The first that has it
// wins: then `result` is its native path and the answer 0. A path that doesn't fit counts as not found.
int KelGetFilePathFromOfficialVariable(const char* variable, const char* relativePath, char* result,
                                       size_t capacity = 260);
