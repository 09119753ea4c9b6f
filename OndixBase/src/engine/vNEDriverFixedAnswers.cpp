#include <OndixBase/Export.h>

// Entries of the driver table whose work is done elsewhere, or no longer needed. The host still looks each of them
// up by name, so each stays an entry of its own.
extern "C" {

ONDIXBASE_API void Driver_ApiMarker() {}
}
