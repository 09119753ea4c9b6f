#pragma once
#include <Arbor/list.h>
#include <OndixBase/Export.h>

class KelCharacterFont;
class KelGraphicWindow;

// Per-frame conductor of the host's immediate drawing.
class ONDIXBASE_API vVolController {
public:
    static void CreateInstance();
    static void DestroyInstance();
    // Null before the volatile module started and after it ended.
    static vVolController* GetInstance();

    void NotifyNewFrame(const list<KelGraphicWindow>& windows);
    void PrepareNewFrame(const list<KelGraphicWindow>& windows);
    // Uploads what the host changed in its raw buffers at once.
    void UpdateBuffers();
    // Null while the engine has no character font of its own.
    KelCharacterFont* GetCharacterFont();
};
