#pragma once
#include <Arbor/KelIShader.h>
#include <OndixBase/Export.h>

// An effect of the engine's own format, as the host sees it.
class ONDIXBASE_API vZEFXEffect : public KelIShader {
public:
    int GetImplementation() override { return 3; }
};
