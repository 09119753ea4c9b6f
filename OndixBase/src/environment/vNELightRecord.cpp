/*
 * Keeps a light's placement and the renderer's light next to the host object they come from, which
 * is either a light source that may die first or a light of the visualization scene, followed by a
 * callback. Changes of the matrix only set the dirty flag; the renderer's light is left for a
 * later conversion.
 */
#include "environment/vNELightRecord.h"

#include <Arbor/Kel3DLightSourceRep.h>
#include <Arbor/KelRurLight.h>

#include "environment/vNELightCallback.h"
#include "environment/vNESceneLightSystem.h"

vNELightRecord::vNELightRecord() = default;

vNELightRecord::vNELightRecord(KelRurLight& light, vNELightProfileMap& profiles)
    : m_Light(new vLight),
      m_HostLight(&light),
      m_Callback(std::make_unique<vNELightCallback>(light, *this, profiles)) {
    // In the body, since the conversion works on this record and needs its members in place.
    vNESceneLightSystem::_ConvertRurLight(KelRurLight::CallbackItf::eEverything, light, profiles, *this);
}

vNELightRecord::vNELightRecord(const vNELightRecord& other)
    : m_IsDirty(other.m_IsDirty || other.m_Matrix),
      m_MovesWithViewer(other.m_MovesWithViewer),
      m_Light(other.m_Light),
      m_Position(other.m_Position),
      m_Direction(other.m_Direction),
      m_Up(other.m_Up),
      m_Matrix(other.m_Matrix),
      m_HostLight(other.m_HostLight),
      m_Rep(other.m_Rep) {}

vNELightRecord::~vNELightRecord() = default;

void vNELightRecord::SetRep(const Kel3DLightSourceRep& rep) {
    m_Rep.Set(&rep);
    m_HostLight = &rep;
}

const Kel3DLightSourceRep* vNELightRecord::GetRep() const {
    return static_cast<const Kel3DLightSourceRep*>(m_Rep.Get());
}

void vNELightRecord::SetMatrix(const Matrix& matrix) {
    // No matrix counts as the identity, so setting the identity on a new record stores nothing,
    // and setting the same matrix every frame doesn't make the record dirty.
    if (matrix != m_Matrix.value_or(Matrix::kIdentity)) {
        m_Matrix = matrix;
        m_IsDirty = true;
    }
}

void vNELightRecord::ClearMatrix() {
    m_Matrix.reset();
    m_IsDirty = true;
}

bool vNELightRecord::IsSunShadowCaster() const {
    const Kel3DLightSourceRep* const rep = GetRep();
    return rep != nullptr && rep->GetApplicativeMode() == 1;
}

// Demands a renderer's light, so callers may use that of a candidate without a check of their own.
bool vNELightRecord::IsMainLightCandidate() const {
    return m_Light && m_Light->m_Kind == vLight::eDirectional && !m_MovesWithViewer;
}

vLight& vNELightRecord::MakeLight() {
    if (!m_Light) {
        m_Light = new vLight;
    }
    return *m_Light;
}
