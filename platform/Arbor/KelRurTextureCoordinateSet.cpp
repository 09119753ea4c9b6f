#include <Arbor/KelRurTextureCoordinateSet.h>

// Before all other load-time objects, which may use them.
[[gnu::init_priority(200)]] const KelUnicodeString KelRurTextureCoordinateSet::s_DefaultTCSet("DefaultTCSet");
[[gnu::init_priority(200)]] const KelUnicodeString KelRurTextureCoordinateSet::s_LegacyUVSet("LegacyUVSet");
