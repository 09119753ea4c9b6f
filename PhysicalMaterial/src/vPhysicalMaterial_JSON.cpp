/*
 * Loads a physical material from JSON, either a file found by the resource manager or a text in
 * memory, and saves it to a text. Both loaders parse into a local parser and meet in Apply, which
 * runs the reader. A text that can't be found, read or parsed gives E_FAIL before the material is
 * touched.
 */
#include <Kiln/vResourceManager.h>
#include <OndixKernel/vJSON.h>
#include <Spindle/KelUnicodeString.h>

#include <string>
#include <string_view>

#include "vPhysicalMaterial.h"
#include "vPhysicalMaterialReader.h"
#include "vPhysicalMaterialWriter.h"

namespace {

// A dot in a folder's name begins no extension.
std::string WithoutExtension(std::string_view name) {
    // "a/b.json" becomes "a/b", while in "a.b/c" the dot at 1 lies before the separator at 3 and
    // the name stays whole.
    const size_t dot = name.rfind('.');
    const size_t separator = name.find_last_of("\\/");
    const bool hasExtension = dot != name.npos && (separator == name.npos || dot > separator);
    return std::string(hasExtension ? name.substr(0, dot) : name);
}

HRESULT Apply(vPhysicalMaterial& material, const ONK::vJSONParser& text, float* version) {
    // Entry 0 is the root; a text whose root is an array, for example, is refused.
    if (text.GetType(0) != ONK::vJSONParser::eObject) {
        return E_FAIL;
    }
    return vPhysicalMaterialReader(material, text).Read(version);
}

}  // namespace

HRESULT vPhysicalMaterial::LoadFromResource(const char* name, float* version) {
    const vResourceManager* const resources = vResourceManager::GetInstance();
    std::string path;
    if (!name || !resources ||
        FAILED(resources->FindResourceW("Config", WithoutExtension(name).c_str(), path))) {
        return E_FAIL;
    }
    ONK::vJSONParser text;
    return text.ReadFile(path.c_str()) ? Apply(*this, text, version) : E_FAIL;
}

HRESULT vPhysicalMaterial::LoadFromBuffer(const char* buffer, float* version) {
    ONK::vJSONParser text;
    return buffer && text.ReadBuffer(buffer) ? Apply(*this, text, version) : E_FAIL;
}

HRESULT vPhysicalMaterial::SaveToBuffer(KelUnicodeString& out) {
    ONK::vJSONObject root;
    const bool complete = vPhysicalMaterialWriter_Write(*this, root);
    std::string text;
    root.Serialize(text);
    // The text is handed over even when the result is E_FAIL, with neutral values for what
    // couldn't be expressed.
    out = text;
    return complete ? S_OK : E_FAIL;
}
