/*
 * Keeps the one current font manager, a built-in default until Set puts another in place.
 */
#include <Arbor/KelFreeTypeFontManager.h>

namespace {

KelFreeTypeFontManager s_Default;
KelFreeTypeFontManager* s_Manager = &s_Default;

}  // namespace

KelFreeTypeFontManager* KelFreeTypeFontManager::Get() {
    return s_Manager;
}

void KelFreeTypeFontManager::Set(KelFreeTypeFontManager* manager) {
    s_Manager = manager;
}
