/*
 * Finds the drawing extension of a rep through its meta object and hands it out as a reference.
 */
#include "views/vNEDrawableExtension.h"

#include <Arbor/KelRep.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/vIDrawable.h>

KelReference<vIDrawable> RetrieveDrawableExtension(const KelRep& rep) {
    const KelVizStaticCodeExtension* const extension =
        KelVizStaticCodeExtensionDictionary::GetStaticCodeExtension(rep.GetMetaObject(),
                                                                    vIDrawable::MetaObject());
    // The lookup goes by class, not instance, so callers must be ready for an empty reference.
    return extension != nullptr
               ? KelReference<vIDrawable>::Adopt(static_cast<vIDrawable*>(extension->Retrieve()))
               : KelReference<vIDrawable>();
}
