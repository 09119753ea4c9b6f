/*
 * Builds camera records from a JSON text and keeps their matrices in step with the host's
 * viewpoint. ReadCameras fills the records; Update saves the last views, compares the present
 * state with that of the last computation and, on a difference or when m_Dirty is set, lets a
 * vNECameraComputer go through the records in order. ApplyJitter comes after that, as it starts
 * from the projections that Update left. Records name their fathers by index and only lower
 * indices are accepted, so a single forward pass is enough.
 */
#include "cameras/vNECameraSet.h"

#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelSupport.h>
#include <OndixKernel/vJSON.h>

#include <algorithm>

#include "cameras/vNECameraComputer.h"
#include "cameras/vNECameraFrustum.h"
#include "cameras/vNESharedViews.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using EType = vNECameraEntry::EType;

// An unknown name stands for a viewpoint camera without further keys.
EType FindType(std::string_view name) {
    const auto& names = vNEPassSystemCamera::s_TypeNames;
    // The position in the table is the value of the type, so both must keep the same order. The
    // search leaves out position 0, which is also the answer for an unknown name.
    const auto found = std::find(names.begin() + 1, names.end(), name);
    return found == names.end() ? EType::None : static_cast<EType>(found - names.begin());
}

// Reads the members of one camera object. What is missing or malformed keeps its default.
class vCameraReader {
public:
    vCameraReader(const ONK::vJSONParser& parser, uint32_t object) : m_Parser(parser), m_Object(object) {}

    EType ReadType() const {
        std::string_view name;
        m_Parser.Read(m_Parser.Find(m_Object, "Type"), name);
        return FindType(name);
    }
    void ReadIndex(std::string_view key, int32_t& index) const {
        m_Parser.Read(m_Parser.Find(m_Object, key), index);
    }
    // The writer prints unsigned numbers as signed ones.
    void ReadId(std::string_view key, uint32_t& id) const {
        // Goes through the signed type and back without loss: a text with -1 gives 4294967295, and
        // a missing key returns the default unchanged.
        auto number = static_cast<int32_t>(id);
        ReadIndex(key, number);
        id = static_cast<uint32_t>(number);
    }
    void ReadMatrix(std::string_view key, vNECameraSet::vMatrix& matrix) const {
        float values[16];
        // The values are used only after a successful read, since the array isn't initialised.
        if (m_Parser.Read(m_Parser.Find(m_Object, key), values, 16)) {
            matrix = vNECameraSet::vMatrix(values);
        }
    }

private:
    const ONK::vJSONParser& m_Parser;
    uint32_t m_Object;
};

void ReadCamera(const vCameraReader& reader, int32_t position, vNECameraEntry& entry) {
    const EType type = reader.ReadType();
    // The record becomes a viewpoint camera, but the switch below looks at the type as read, so an
    // unknown name doesn't get its CullingIndex read.
    entry.m_Type = type == EType::None ? EType::Viewpoint : type;
    reader.ReadIndex("LeftReplaceIndex", entry.m_LeftReplaceIndex);
    reader.ReadIndex("RightReplaceIndex", entry.m_RightReplaceIndex);
    reader.ReadId("SwapchainID", entry.m_SwapchainId);
    switch (type) {
        case EType::None:
            break;
        case EType::Manual: {
            vNECameraSet::vMatrix view;
            vNECameraSet::vMatrix projection;
            reader.ReadMatrix("ViewMatrix", view);
            reader.ReadMatrix("ProjMatrix", projection);
            // The only type whose camera exists before the first Update. _ComputeCameras keeps a
            // camera that is already there.
            entry.m_Camera = vCamera::CreateInstance();
            SetCameraFromViewProj(*entry.m_Camera, view, projection);
            break;
        }
        case EType::Viewpoint:
            reader.ReadIndex("CullingIndex", entry.m_CullingIndex);
            break;
        case EType::GroundMirror:
        case EType::StereoLeft:
        case EType::StereoRight:
        case EType::StereoInnerLeft:
        case EType::StereoInnerRight:
            reader.ReadIndex("FatherIndex", entry.m_FatherIndex);
            reader.ReadIndex("CullingIndex", entry.m_CullingIndex);
            break;
        case EType::MatrixModificator:
            reader.ReadIndex("FatherIndex", entry.m_FatherIndex);
            reader.ReadMatrix("Matrix", entry.m_Matrix);
            break;
        case EType::CustomPassCamera:
            reader.ReadId("CustomCameraID", entry.m_CustomCameraId);
            reader.ReadIndex("FatherIndex", entry.m_FatherIndex);
            break;
        case EType::WidenCulling:
        case EType::Background:
        case EType::Shadow:
        case EType::ViewpointInnerEye:
            reader.ReadIndex("FatherIndex", entry.m_FatherIndex);
            break;
        case EType::Voxel:
            entry.m_FatherIndex = -1;
            // Both eyes use the record itself, whatever the text said: at position 3 both indices
            // become 3.
            entry.m_LeftReplaceIndex = entry.m_RightReplaceIndex = position;
            break;
    }
}

}  // namespace

vNECameraSet::vNECameraSet() : m_MainCamera(vCamera::CreateInstance()) {}

vNECameraSet::~vNECameraSet() {
    Reset();
}

void vNECameraSet::Reset() {
    // The main camera outlives the records, so it must not keep pointing into one. A null pointer
    // also lets a new record attach its build data later.
    m_MainCamera->m_BuildData = nullptr;
    m_MainCamera->m_FatherIndex = -1;
    m_MainCamera->m_CullingIndex = -1;
    m_MainCamera->m_RightReplaceIndex = -1;
    m_Entries.clear();
    m_Dirty = true;
}

void vNECameraSet::ReadCameras(std::string_view text) {
    Reset();
    ONK::vJSONParser parser;
    parser.ReadBuffer(text);
    const uint32_t cameras = parser.GetChild(0, 0);
    // Only the first member of the root object is looked at; a "Cameras" array behind another key
    // leaves the set empty.
    if (parser.GetType(0) != ONK::vJSONParser::eObject || parser.GetKey(cameras) != "Cameras" ||
        parser.GetType(cameras) != ONK::vJSONParser::eArray) {
        return;
    }
    for (uint32_t i = 0; i < parser.GetCount(cameras); ++i) {
        ReadCamera({parser, parser.GetChild(cameras, i)}, static_cast<int32_t>(i), m_Entries.emplace_back());
    }
}

vCamera* vNECameraSet::GetCamera(int32_t index) const {
    // A negative index becomes a huge position, so -1 fails the same test as one past the end.
    const auto position = static_cast<size_t>(index);
    return position < m_Entries.size() ? m_Entries[position].m_Camera.Get() : nullptr;
}

vNECameraEntry* vNECameraSet::_GetFather(size_t index) {
    const int32_t father = m_Entries[index].m_FatherIndex;
    // An index that names the record itself or a later one counts as no father. The default 0
    // therefore makes the first record a root and the father of later records that name none.
    return father >= 0 && static_cast<size_t>(father) < index ? &m_Entries[static_cast<size_t>(father)]
                                                              : nullptr;
}

bool vNECameraSet::Update(const KelSupport& support, vNEViewpointRenderData& data, KelViewpoint* viewpoint) {
    if (viewpoint == nullptr) {
        return false;
    }
    // Done before the early return below, so that a view which stands still has equal previous and
    // current matrices and shows no motion.
    for (const vNECameraEntry& entry : m_Entries) {
        if (entry.m_Camera) {
            entry.m_Camera->SetPreviousViewMatrix(entry.m_Camera->m_View);
        }
    }

    const vNECameraViewInfo lastInfo = m_ViewInfo;
    m_ViewInfo.ReadSupport(support);
    m_Dirty |= m_ViewInfo != lastInfo;

    Kel3DBoundingSphere bounds;
    int32_t clippingMode = 0;
    std::array<float, 8> key = {};
    if (auto* const spatial = KelSysDynamicCast<Kel3DViewpoint>(viewpoint)) {
        bounds = _ComputeSceneBounds(*spatial);
        const KelMathPointf center(bounds.GetCenter());
        const auto width = static_cast<float>(m_ViewInfo.m_ViewportRect.m_Width);
        const auto height = static_cast<float>(m_ViewInfo.m_ViewportRect.m_Height);
        spatial->SetDepthsOfOthers(vNESharedViews::GetDepthsOfOthers(support, *spatial, width, height));
        // A part can come closer to the eye while the bounds stay.
        spatial->SetNearFar(width, height, m_ViewInfo.m_MMPerUnit, data.m_GroundBounds, bounds);
        // Center and radius fill places 0 to 3, near and far plane 4 and 5, the clipping values 6
        // and 7. The planes are read back after SetNearFar; before it they would be those of the
        // last frame.
        key = {center.x, center.y, center.z, bounds.GetRadius()};
        key[4] = spatial->GetNearPlane();
        key[5] = spatial->GetFarPlane();
        clippingMode = spatial->GetClippingMode();
        spatial->GetClippingValue(key[6], key[7]);
    } else if (const auto* const flat = KelSysDynamicCast<Kel2DViewpoint>(viewpoint)) {
        const Kel2DBoundingBox box = flat->GetBoundingBox();
        box.GetParameter(key[0], key[1], key[2], key[3]);
        key[4] = box.GetSizeMM();
    }
    if (key != m_LastViewpointKey || clippingMode != m_LastClippingMode ||
        data.m_GroundWorldMatrix != m_LastGroundMatrix) {
        m_LastViewpointKey = key;
        m_LastClippingMode = clippingMode;
        m_LastGroundMatrix = data.m_GroundWorldMatrix;
        m_Dirty = true;
    }
    if (!m_Dirty) {
        return false;
    }
    m_Dirty = false;
    // The computer works on m_ViewInfo itself, not on a copy, and the cameras' build data points
    // at the same object.
    _ComputeCameras({support, data, *viewpoint, bounds, m_ViewInfo});
    return true;
}

Kel3DBoundingSphere vNECameraSet::_ComputeSceneBounds(Kel3DViewpoint& viewpoint) {
    Kel3DBoundingSphere bounds = viewpoint.GetBoundingSphere();
    if (const KelRep* const scene = viewpoint.GetRootRep()) {
        bounds += scene->GetPlacedBoundingSphere();
    }
    for (const KelRep* const rep : viewpoint.GetHighlightRepList()) {
        // Highlighted reps are added one by one beside the root; invalid ones are left out.
        if (rep->IsValid()) {
            bounds += rep->GetSceneBoundingSphere();
        }
    }
    return bounds;
}

Kel3DBoundingSphere vNECameraSet::_ComputeViewpointBounds(Kel3DViewpoint& viewpoint,
                                                          const vNEViewpointRenderData& data) {
    Kel3DBoundingSphere bounds = _ComputeSceneBounds(viewpoint);
    for (const KelFlatBounds& ground : data.m_GroundBounds) {
        // The grounds lie in the scaled world while the sum is kept before the scale, hence the
        // inverse: with a scale of 2, a center at x = 8 counts as x = 4.
        bounds += ground.m_Sphere.GetMoved(viewpoint.GetWorldScaleMatrix().GetInverse());
    }
    return bounds;
}

void vNECameraSet::_ComputeCameras(vNECameraComputer computer) {
    for (size_t i = 0; i < m_Entries.size(); ++i) {
        vNECameraEntry& entry = m_Entries[i];
        if (!entry.m_Camera) {
            // Viewpoint records all share the main camera; each record of another type owns one,
            // which stays with it over later updates.
            entry.m_Camera =
                entry.m_Type == EType::Viewpoint ? m_MainCamera.Get() : vCamera::CreateInstance();
        }
        // Renewed in place at each computation. The address stays the same, so a camera attached
        // earlier sees the new values.
        entry.m_BuildData = {static_cast<uint32_t>(entry.m_Type), &m_ViewInfo, &computer.GetRenderData(),
                             &entry, _GetFather(i)};
        vCamera& camera = *entry.m_Camera;
        // With several viewpoint records the first one stays attached to the shared camera, and
        // the later ones don't replace it.
        if (camera.m_BuildData == nullptr) {
            camera.m_BuildData = &entry.m_BuildData;
        }
        camera.m_FatherIndex = entry.m_FatherIndex;
        camera.m_CullingIndex = entry.m_CullingIndex;
        camera.m_LeftReplaceIndex = entry.m_LeftReplaceIndex;
        camera.m_RightReplaceIndex = entry.m_RightReplaceIndex;
        computer.Compute(entry);
        // Only the low eight bits get through: 257 becomes 1.
        camera.SetSwapchainId(static_cast<uint8_t>(entry.m_SwapchainId));
    }
}

void vNECameraSet::ApplyJitter(double x, double y) {
    vMatrix shift;
    // Elements 12 and 13 are multiplied by w, so the shift is the same at every depth after the
    // division. With x = 0.01 and w = 5, clip x grows by 0.05, which is 0.01 on the screen, or one
    // pixel of 200.
    shift[12] = x;
    shift[13] = y;
    // Only what descends from a viewpoint's camera shows the picture that gets the jitter.
    std::vector<bool> isJittered(m_Entries.size());
    for (size_t i = 0; i < m_Entries.size(); ++i) {
        const vNECameraEntry& entry = m_Entries[i];
        // A father's flag is already known here because its index is lower. A record without a
        // father decides by its own type.
        isJittered[i] = _GetFather(i) ? isJittered[static_cast<size_t>(entry.m_FatherIndex)]
                                      : entry.m_Type == EType::Viewpoint;
        if (isJittered[i] && entry.m_Camera) {
            vMatrix projection;
            // Starts from the unjittered projection, so a further call replaces the last shift
            // instead of adding to it, also where records share a camera.
            vMatrix::MultiplyAB(projection, shift, entry.m_Camera->m_UnjitteredProjection);
            entry.m_Camera->SetProjMatrix(projection);
        }
    }
}
