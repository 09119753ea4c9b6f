/*
 * Copies profile textures into the slices of a map with compute programs. Prepare must have
 * succeeded first: it checks the host's managers, makes the surface that runs the jobs and loads
 * the single-slice program, which the copies then use without a check. The program for array
 * sources is loaded by CopySlices when it is first needed. Both copies bind the map once, and _Run
 * then sets the source and the slice and launches each job.
 */
#include "environment/vNELightProfileCopier.h"

#include <Plinth/RurComputeManager.h>
#include <Trowel/KelChecks.h>

#include "textures/vNETexture.h"

namespace {

// The programs' writable view of a map.
class vTarget {
public:
    // The view lasts as long as this object, so it must outlive the jobs that write through it.
    explicit vTarget(vTextureResource& map)
        : m_Manager(*RurComputeManager::GetInstance()),
          m_Image(m_Manager.GetImageView(vNETexture_WrapResource(&map))) {}
    ~vTarget() { m_Manager.ReleaseImageView(m_Image); }
    vTarget(const vTarget&) = delete;
    vTarget& operator=(const vTarget&) = delete;

    explicit operator bool() const { return m_Image != -1; }
    int32_t GetImage() const { return m_Image; }

private:
    RurComputeManager& m_Manager;
    const int32_t m_Image;
};

// The program is stored only after Create succeeded. A failed load leaves the pointer null, and
// the next call tries again.
bool Load(std::unique_ptr<RurComputeBaseProgram>& program, const char* resource) {
    if (program) {
        return true;
    }
    auto loaded = std::make_unique<RurComputeBaseProgram>();
    const HRESULT err = loaded->Create(resource);
    if (FAILED(err)) {
        Check_TRUE_Failed__("SUCCEEDED(err)");
        return false;
    }
    program = std::move(loaded);
    return true;
}

void Bind(RurComputeBaseProgram& program, const vTarget& target, const vTextureResource& map,
          uint32_t sliceCount) {
    constexpr uint32_t kGroupSide = 16;
    // Rounds up so that the texels at the edge are covered too: 256 texels need 16 groups, 257
    // need 17.
    const auto countGroups = [](uint32_t texels) { return (texels + kGroupSide - 1) / kGroupSide; };
    program.SetImage("profileMap", target.GetImage());
    program.SetWorkGroups(countGroups(map.GetDesc().m_Width), countGroups(map.GetDesc().m_Height),
                          sliceCount);
}

}  // namespace

bool vNELightProfileCopier::Prepare() {
    if (RurComputeManager::GetInstance() == nullptr) {
        Check_Pointer_Failed__("computeManager");
        return false;
    }
    if (RurGPGPUScheduler::GetInstance() == nullptr) {
        Check_Pointer_Failed__("gpgpuScheduler");
        return false;
    }
    // The member is set last, so a surface that couldn't be made leaves it null and is tried again
    // by the next call.
    if (!m_CSSupport) {
        const auto support = KelReference<KelSupport>::Adopt(new KelSupport(1, 1, nullptr));
        // Without a surface behind it the jobs would be taken and never reach the GPU.
        if (!support->createSupport()) {
            Check_Pointer_Failed__("m_CSSupport");
            return false;
        }
        m_CSViewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        m_CSViewpoint->SetMain3DViewpoint(1);
        support->SetCompute(0);
        support->Set3DViewpoint(m_CSViewpoint.Get());
        m_CSSupport = support;
    }
    return Load(m_CSSingleSlice, "LightProfileMapCopy.xml");
}

bool vNELightProfileCopier::CopySlices(vTextureResource& source, vTextureResource& map, uint32_t count) {
    const bool isArray = source.GetDesc().m_Depth > 1;
    if (isArray && !Load(m_CSMultiSlices, "LightProfileMapCopySlices.xml")) {
        return false;
    }
    const vTarget target(map);
    if (!target) {
        return false;
    }
    RurComputeBaseProgram& program = isArray ? *m_CSMultiSlices : *m_CSSingleSlice;
    // An array source is copied by one job that spans all the wanted slices; a plain texture has
    // just one slice to give.
    Bind(program, target, map, isArray ? count : 1);
    _Run(program, isArray ? "sourceMapArray" : "sourceMap", source, 0);
    return true;
}

bool vNELightProfileCopier::CopyTextures(std::span<const ONK::vSmartPtr<vTextureResource>> textures,
                                         vTextureResource& map, uint32_t firstSlice) {
    const vTarget target(map);
    if (!target) {
        return false;
    }
    // The groups cover the size of the map, not that of each texture, so one binding serves for
    // the whole loop.
    Bind(*m_CSSingleSlice, target, map, 1);
    for (const auto& texture : textures) {
        _Run(*m_CSSingleSlice, "sourceMap", *texture, firstSlice++);
    }
    return true;
}

void vNELightProfileCopier::_Run(RurComputeBaseProgram& program, const char* sourceName,
                                 vTextureResource& source, uint32_t firstSlice) {
    program.SetTexture(sourceName, vNETexture_WrapResource(&source));
    program.SetFloat("u_SliceStart", static_cast<float>(firstSlice));
    // One at a time: the program has one set of values.
    RurGPGPUScheduler::GetInstance()->SubmitComputeJob(&program, nullptr);
    m_CSSupport->LaunchJobCompute();
}
