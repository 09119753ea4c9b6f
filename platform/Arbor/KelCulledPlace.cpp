/*
 * Works out what the host says of a rep at one place, by walking from the rep up through those
 * that hold it. Keep stores the answer once, and GetState returns that or asks anew. Both go
 * through _FindState, which gathers matrix, look, annotations, material, sections, decals and
 * lighting into one State. What the host may end meanwhile, such as material features and
 * projectors, is copied into it, so that the State can be read when the frame is drawn.
 */
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/RurMaterialApplication.h>

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

// Of the nearest feature with a material: before the copy is read, the host may end the feature and release
// its material.
std::shared_ptr<const RurSGMaterialFeature> CopyMaterial(const RurSGMaterialFeature* feature) {
    // A material id of 0 means that this feature names none, so the next in the chain is tried.
    while (feature != nullptr && feature->m_MaterialId == 0) {
        feature = feature->m_Next;
    }
    if (feature == nullptr) {
        return nullptr;
    }
    const auto copy = std::make_shared<RurSGMaterialFeature>(*feature);
    // The copy outlives the host's chain, so it must not point into it.
    copy->m_Next = nullptr;
    auto& materials = RurSGMaterialUpdateSubscriber::GetInstance();
    const KelReference application(materials.GetMaterialApplication(copy->m_MaterialId));
    const uint32_t id = materials.AddRefMat(nullptr, application.Get());
    // The deleter frees no memory itself. It gives back the reference that AddRefMat took; the
    // feature and the application are held by its captures and go after that, when the deleter is
    // destroyed.
    return {copy.get(), [&materials, copy, application, id](const RurSGMaterialFeature*) {
                materials.ReleaseMat(nullptr, id);
            }};
}

// Offsets are added to what a render has turned and scaled; those of a decal are turned and scaled, too.
std::array<float, 4> GetParameters(const KelDecalItem& item) {
    // Turns the offset by the decal's angle, then scales it. With a quarter turn, offset (1, 0),
    // implicit scales of 1 and a scale of 2, the turned offset is (0, 1) and the result (0, 2).
    const float sine = std::sin(item.m_Angle);
    const float cosine = std::cos(item.m_Angle);
    const float u = item.m_OffsetU * cosine - item.m_OffsetV * sine;
    const float v = item.m_OffsetU * sine + item.m_OffsetV * cosine;
    return {u * item.m_Projector->GetImplicitScaleU() * item.m_Scale,
            v * item.m_Projector->GetImplicitScaleV() * item.m_Scale, item.m_Angle, item.m_Scale};
}

}  // namespace

// Moves the linked place to the origin, undoes the world scale there and moves it back. With a
// world scale of 2 and a link at x = 10, a point at 13 becomes 11.5, which the world scale then
// takes to 23: the place has moved to 20, but the distance of 3 is kept.
Kel4x4Matrix KelCulledPlace::GetUnscaled(const RurSGMatrixFeature& linked, const Kel4x4Matrix& worldScale) {
    KelMathDirection x, y, z;
    KelMathPoint origin;
    if (linked.m_Linked != nullptr) {
        RurMatrixPool::GetInstance().GetMatrix(linked.m_Linked->m_MatrixId).GetComponents(x, y, z, origin);
    }
    const Kel4x4Matrix place({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, origin);
    return place * worldScale.GetInverse() * place.GetInverse();
}

// The nearest rep that has the feature wins, the rep itself first. The result still belongs to the
// host, so callers have to read or copy it before the host goes on.
template <class Feature>
const Feature* KelCulledPlace::_FindFeature() const {
    for (const KelCulledPlace* place = this; place != nullptr; place = place->m_Above.get()) {
        const RurSGOccurrenceHook* const hook = place->m_Rep->GetObserverHook();
        if (const auto* const feature = hook != nullptr ? hook->Get<Feature>() : nullptr) {
            return feature;
        }
    }
    return nullptr;
}

// The first call decides: later ones neither ask the host again nor look at their arguments.
void KelCulledPlace::Keep(const Kel4x4Matrix& worldScale, KelCulledSections& sections) const {
    if (!m_Kept) {
        m_Kept = _FindState(worldScale, sections);
    }
}

// A kept state is returned whatever the arguments are. Otherwise nothing is stored, so the next
// call asks the host again. The sections may end with this call, as the state shares ownership of
// its list.
std::shared_ptr<const KelCulledPlace::State> KelCulledPlace::GetState(const Kel4x4Matrix& worldScale,
                                                                      const KelSupport* support) const {
    if (m_Kept) {
        return m_Kept;
    }
    KelCulledSections sections(support);
    return _FindState(worldScale, sections);
}

std::shared_ptr<const KelCulledPlace::State> KelCulledPlace::_FindState(const Kel4x4Matrix& worldScale,
                                                                        KelCulledSections& sections) const {
    const RurSGAttributesFeature look = _FindLook();
    const auto* const material = _FindFeature<RurSGMaterialFeature>();
    const auto* const annotation = _FindFeature<RurSGAnnotationValueFeature>();
    const auto* const filters = _FindFeature<RurSGFilterFeature>();
    // Filters name their planes in a scene, which is known from the top rep. Without filters no
    // scene is needed.
    const RurSGOccurrenceHook* const top = filters != nullptr ? GetTop().GetObserverHook() : nullptr;
    // _FindDecals gets the host's own material feature and not the copy, as it has to follow
    // m_Next, which is null in the copy.
    return std::make_shared<const State>(
        State{_FindMatrix(worldScale), look, _FindAnnotations(look.m_AttributesA),
              material != nullptr ? material->m_Value : 0, CopyMaterial(material),
              annotation != nullptr ? std::make_shared<RurSGAnnotationValueFeature>(*annotation) : nullptr,
              sections.Get(top != nullptr ? top->GetScene() : nullptr, filters),
              m_Rep->GetInstances().m_Matrices, KelMeshDrawable::Share(const_cast<KelRep&>(*m_Rep)),
              _FindDecals(material, worldScale), _FindLighting()});
}

std::optional<KelCulledPlace::Lighting> KelCulledPlace::_FindLighting() const {
    const auto* const feature = _FindFeature<RurSGRenderPropBitfield>();
    // An override of -1 together with default properties says nothing, so it counts like a missing
    // feature.
    if (feature == nullptr || (feature->m_Override == -1 && feature->isDefault())) {
        return std::nullopt;
    }
    // Moves bits 5 to 10 of the state to bits 2 to 7 and sets bit 0. A state of 0x60 gives 3,
    // shifted 12, and with bit 0 set 13.
    return Lighting{feature->m_Override, 1 | (feature->m_State >> 5 & 0x3F) << 2};
}

Kel4x4Matrix KelCulledPlace::_FindMatrix(const Kel4x4Matrix& worldScale) const {
    Kel4x4Matrix matrix;
    for (const KelCulledPlace* place = this; place != nullptr; place = place->m_Above.get()) {
        if (const RurSGOccurrenceHook* const hook = place->m_Rep->GetObserverHook()) {
            // Going up, the matrix of a holder goes to the left of what is gathered so far, so
            // that it applies after those below.
            matrix = hook->GetMatrix() * matrix;
            const auto* const feature = hook->Get<RurSGMatrixFeature>();
            if (feature != nullptr && feature->IsLinked()) {
                // A linked rep ends the walk: its own matrix still counts, but those of the reps
                // above it do not.
                return worldScale.IsIdentity() ? matrix : GetUnscaled(*feature, worldScale) * matrix;
            }
        }
    }
    return matrix;
}

std::vector<KelCulledPlace::Decal> KelCulledPlace::_FindDecals(const RurSGMaterialFeature* feature,
                                                               const Kel4x4Matrix& worldScale) const {
    // This may stop at another feature of the chain than the material does, as it looks for a
    // mapping value and not for an id.
    while (feature != nullptr && feature->m_MappingValue == 0) {
        feature = feature->m_Next;
    }
    const RurSGOccurrenceHook* const top = feature != nullptr ? GetTop().GetObserverHook() : nullptr;
    if (top == nullptr || top->GetScene() == nullptr) {
        return {};
    }
    // All with the same mark lie on the rep.
    const std::list<RurSGSceneFeatures::Decal>& all = top->GetScene()->m_Decals;
    // The mapping value is the address of a decal's item. It is compared as a number and not
    // followed, so a value that fits no item in the list just finds nothing.
    const auto named = std::ranges::find_if(all, [&](const auto& decal) {
        return reinterpret_cast<uintptr_t>(&decal.m_Item) == feature->m_MappingValue;
    });
    std::vector<const RurSGSceneFeatures::Decal*> found;
    for (const RurSGSceneFeatures::Decal& decal : all) {
        // The check against the end has to come first, as named is read right after it. Decals
        // that lack a projector, a material or a rep are left out.
        if (named != all.end() && decal.m_Item.m_DecalId == named->m_Item.m_DecalId &&
            decal.m_Item.m_Projector != nullptr && decal.m_Item.rurMaterial != nullptr &&
            decal.m_Rep.Get() != nullptr) {
            found.push_back(&decal);
        }
    }
    // Sorted by rising index and reversed at the end: indices 2, 0, 1 become 0, 1, 2 and then 2,
    // 1, 0. Among equal indices the one later in the scene's list therefore comes first.
    std::ranges::stable_sort(found, {}, [](const auto* decal) { return decal->m_Item.m_DecalIndex; });
    std::vector<Decal> decals;
    for (const RurSGSceneFeatures::Decal* const decal : found) {
        const KelDecalItem& item = decal->m_Item;
        const KelRep& rep = *decal->m_Rep.Get();
        const auto projector = std::make_shared<KelDecalProjector>(*item.m_Projector);
        // A projector's rep may stand in several places and have instances in each. Two places
        // with three instances give six decals, which share one copy of the projector.
        for (const Kel4x4Matrix& place : _FindPlaces(rep, worldScale)) {
            for (const Kel4x4Matrix& instance : rep.GetInstances().GetPlaces()) {
                decals.push_back({projector, KelReference(item.rurMaterial->GetGraphicMaterial()),
                                  worldScale * place * instance, GetParameters(item)});
            }
        }
    }
    std::ranges::reverse(decals);
    return decals;
}

// One that this way down passes stands there alone, as far as this place can see. Others may be everywhere.
std::vector<Kel4x4Matrix> KelCulledPlace::_FindPlaces(const KelRep& rep,
                                                      const Kel4x4Matrix& worldScale) const {
    std::vector<Kel4x4Matrix> places;
    // Looks along this way first and takes the nearest match. That place knows its own holders, so
    // its matrix is complete.
    for (const KelCulledPlace* place = this; place != nullptr && places.empty();
         place = place->m_Above.get()) {
        if (place->m_Rep.Get() == &rep) {
            places.push_back(place->_FindMatrix(worldScale));
        }
    }
    // Not on this way: goes up through the parents until a rep on it is met, and adds a place for
    // each route that gets there. A rep without parents that is not on this way yields none, so
    // routes that end elsewhere drop out.
    if (places.empty()) {
        const RurSGOccurrenceHook* const hook = rep.GetObserverHook();
        const Kel4x4Matrix own = hook != nullptr ? hook->GetMatrix() : Kel4x4Matrix();
        rep.ForEachParent([&](const KelRep& parent) {
            for (const Kel4x4Matrix& above : _FindPlaces(parent, worldScale)) {
                places.push_back(above * own);
            }
        });
    }
    return places;
}

// The nearest look is copied as the base, and those further up are merged into the copy with
// InheritStates, from near to far. The order matters, as the base is what inherits. Without any
// look the result is a default one.
RurSGAttributesFeature KelCulledPlace::_FindLook() const {
    std::optional<RurSGAttributesFeature> look;
    for (const KelCulledPlace* place = this; place != nullptr; place = place->m_Above.get()) {
        const RurSGOccurrenceHook* const hook = place->m_Rep->GetObserverHook();
        if (const auto* const feature = hook != nullptr ? hook->Get<RurSGAttributesFeature>() : nullptr) {
            if (look) {
                look->InheritStates(*feature);
            } else {
                look = *feature;
            }
        }
    }
    return look.value_or(RurSGAttributesFeature());
}

KelAnnotationState KelCulledPlace::_FindAnnotations(uint32_t attributes) const {
    KelAnnotationState state(attributes);
    for (const KelCulledPlace* place = this; place != nullptr; place = place->m_Above.get()) {
        const RurSGOccurrenceHook* const hook = place->m_Rep->GetObserverHook();
        // Reps without a hook are passed on too, with null features. The walk ends as soon as Add
        // returns false.
        if (!state.Add(place->m_Rep.Get(),
                       hook != nullptr ? hook->Get<RurSGAnnotationValueFeature>() : nullptr,
                       hook != nullptr ? hook->Get<RurSGAnnotationFilterFeature>() : nullptr)) {
            break;
        }
    }
    return state;
}

const KelRep& KelCulledPlace::GetTop() const {
    const KelCulledPlace* top = this;
    while (top->m_Above) {
        top = top->m_Above.get();
    }
    return *top->m_Rep;
}
