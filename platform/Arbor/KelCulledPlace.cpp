#include <Arbor/KelCulledPlace.h>

Kel4x4Matrix KelCulledPlace::GetMatrix() const {
    Kel4x4Matrix matrix;
    for (const KelCulledPlace* place = this; place != nullptr; place = place->m_Above.get()) {
        if (const RurSGOccurrenceHook* const hook = place->m_Rep->GetObserverHook()) {
            matrix = hook->GetMatrix() * matrix;
            const auto* const feature = hook->Get<RurSGMatrixFeature>();
            if (feature != nullptr && feature->IsLinked()) {
                break;
            }
        }
    }
    return matrix;
}
