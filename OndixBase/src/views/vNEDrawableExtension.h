#pragma once
#include <Arbor/KelReference.h>

class KelRep;
class vIDrawable;

// The road to what there is to draw of a rep; empty when its class has none.
KelReference<vIDrawable> RetrieveDrawableExtension(const KelRep& rep);
