/*
 * Generates whole frames from pseudo-random settings and checks that their passes read only what
 * has been written. vRandomFrame turns a seed into host, environment, shadow and factory settings,
 * runs the factory and hands the pass and texture text to vDataFlow. That one walks each group in
 * order, keeps track of the texture slices written so far, and returns faults as sentences. The
 * test gathers them over all seeds and reports each distinct fault once, with the first seed that
 * showed it.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurTexture.h>
#include <Kiln/vPassSystemDesc.h>
#include <PassText.h>
#include <TestSupport.h>

#include <iterator>
#include <random>
#include <set>
#include <sstream>

#include "../model/PassSystemTestTools.h"
#include "../techniques/TechniqueTestTools.h"
#include "factory/l_vNEPassSystemFactory.h"
#include "generation/vNEFrame.h"

using EType = vNEPassSystemFactory::EType;

namespace {

// Follows what a frame's passes write and read, and names whatever is read although nothing is there.
class vDataFlow {
public:
    // The text is parsed twice: PassText gives the passes by name and member, while m_Desc answers
    // what a resource is, how long it lives and what it is a view of.
    vDataFlow(const char* passes, const char* textures) : m_Frame(passes, textures) {
        EXPECT_TRUE(vPassSystemDesc::ReadLayersConfigFromBuffer(m_Desc, passes));
        EXPECT_TRUE(vPassSystemDesc::ReadResourceSetFromBuffer(m_Desc, textures));
    }

    // Works in two rounds. The first collects the persistent textures written anywhere in the
    // frame, since a pass may rightly read what a later pass wrote in the frame before. The second
    // follows the passes in order. A persistent texture that nothing writes is still a fault.
    std::set<std::string> FindFaults() {
        // What outlives a frame may come from an earlier one.
        for (const PassText::Group& group : m_Frame.m_Groups) {
            for (const PassText::Pass& pass : group.m_Passes) {
                _ForEachWritten(pass, [&](const std::string& name, int slice, const char*) {
                    if (_IsPersistent(name)) {
                        m_Kept.insert(_GetPart(name, slice));
                    }
                });
            }
        }
        for (const PassText::Group& group : m_Frame.m_Groups) {
            // Each group starts afresh, with only the persistent parts counted as written; a
            // temporary texture filled in one group is no excuse for reading it in another.
            m_Written = m_Kept;
            m_DrawnOver.clear();
            for (const PassText::Pass& pass : group.m_Passes) {
                _Follow(group, pass);
            }
        }
        return m_Faults;
    }

private:
    using vPart = std::pair<std::string, int>;  // a texture and its slice; -1 for any
    using vContext = vPassResourceDesc::Context;

    // Splits at white space. An empty text gives an empty list, which is what lets callers pass
    // members that a pass doesn't have.
    static std::vector<std::string> _Split(const std::string& names) {
        std::istringstream stream(names);
        return {std::istream_iterator<std::string>(stream), {}};
    }

    // Looks at the texture behind a view, as that is the one that holds the contents. Undeclared
    // names don't count as persistent.
    bool _IsPersistent(const std::string& name) const {
        const vPassResourceDesc* const resource = m_Desc.GetResource(_GetPart(name, -1).first);
        return resource != nullptr && resource->m_Context != vContext::SharedTemporary;
    }

    // Follows views down to the real texture, so that writing through one name and reading through
    // another meet in the same part. For a view of one slice starting at 2, slice -1 becomes 2.
    // For a view of four slices starting at 2, slice 1 becomes 3, while -1 stays -1, because no
    // single slice is meant. Undeclared names come back unchanged.
    vPart _GetPart(std::string name, int slice) const {
        const vPassResourceDesc* resource = m_Desc.GetResource(name);
        while (resource != nullptr && !resource->m_ViewOf.empty()) {
            slice = resource->m_ViewSliceCount == 1 || slice >= 0
                        ? std::max(slice, 0) + static_cast<int>(resource->m_ViewFirstSlice)
                        : -1;
            name = resource->m_ViewOf;
            resource = m_Desc.GetResource(name);
        }
        return {name, slice};
    }

    // A pass that draws several views at once writes a slice for each.
    template <class T>
    static void _ForEachSlice(const PassText::Pass& pass, const std::string& first, T&& action) {
        const std::string count = pass.m_Members["MultiviewSliceCount"];
        // No slice given, or AllSlices set, is treated as -1. Otherwise a first slice of "1" with
        // a MultiviewSliceCount of "2" visits 1 and 2; a missing count or one of 0 still visits
        // one slice.
        const int begin = first.empty() || pass.m_Members["AllSlices"] == "true" ? -1 : std::stoi(first);
        for (int slice = begin; slice < begin + (count.empty() ? 1 : std::max(std::stoi(count), 1));
             ++slice) {
            action(slice);
        }
    }

    template <class T>
    void _ForEachWritten(const PassText::Pass& pass, T&& action) const {
        // Calls the action with the name, the slice and the member that would hold a clear value
        // for this kind of target. _Follow uses that last one to tell a clearing pass from one
        // that draws over old contents.
        const auto& members = pass.m_Members;
        const bool isClear = members["Action"] == "Clear";
        const std::vector<std::string> slices = _Split(members["RenderTargetSlices"]);
        const std::vector<std::string> targets = _Split(members["RenderTargets"]);
        // Targets and slices are matched by position, so with targets "A B" and slices "0", A is
        // written at 0 and B at no particular slice. A Clear has a single Slice for all its
        // targets.
        for (size_t i = 0; i < targets.size(); ++i) {
            _ForEachSlice(pass,
                          isClear             ? members["Slice"]
                          : i < slices.size() ? slices[i]
                                              : "",
                          [&](int slice) { action(targets[i], slice, "ClearColor"); });
        }
        // Passes name their depth target under different keys, and a clear lists several at once.
        // Missing keys split into nothing.
        for (const char* const key : {"DepthStencilTarget", "DepthStencilTargets", "DepthTargets"}) {
            for (const std::string& target : _Split(members[key])) {
                _ForEachSlice(pass, members[isClear ? "Slice" : "DepthStencilTargetSlice"],
                              [&](int slice) { action(target, slice, "ClearZ"); });
            }
        }
        // These members hold one name each and no slice, so the whole texture counts as written.
        for (const char* const key : {"Dst", "OutputUpscaledMap", "RaytraceOutput", "BufferName"}) {
            if (const std::string target = members[key]; !target.empty()) {
                action(target, -1, "");
            }
        }
        // A resource that a shader may write is bound like an input, so it has to be picked out of
        // the inputs.
        for (const std::string& name : _ListInputs(pass)) {
            if (_IsOutput(name)) {
                action(name, -1, "");
            }
        }
    }

    // Shaders write what they are given to write.
    bool _IsOutput(const std::string& name) const {
        const vPassResourceDesc* const resource = m_Desc.GetResource(name);
        // Relies on the order of the enumeration: the kinds of access that allow writing come
        // after ReadOnly.
        return resource != nullptr && resource->m_Access > vPassResourceDesc::Access::ReadOnly;
    }

    static std::vector<std::string> _ListInputs(const PassText::Pass& pass) {
        std::vector<std::string> names = _Split(pass.m_Members["Inputs"]);
        for (const PassText::Values* const values : {&pass.m_Parameters, &pass.m_Bindings}) {
            for (const auto& [parameter, name] : *values) {
                // Parameters mix values with resource names. "0.5 0.5 0.5 1" holds only characters
                // of numbers and is skipped, as are true and false; what remains is taken for a
                // name. An empty value is not a number and stays in the list.
                const bool isNumber =
                    !name.empty() && name.find_first_not_of("0123456789.+-e ") == std::string::npos;
                if (!isNumber && name != "true" && name != "false") {
                    names.push_back(name);
                }
            }
        }
        return names;
    }

    // Reads are checked against the state before the pass, and only then are its writes recorded.
    // The other way round, a pass that reads its own target would hide the fault.
    void _Follow(const PassText::Group& group, const PassText::Pass& pass) {
        std::vector<std::string> names = _ListInputs(pass);
        // Writable resources are recorded as written further down, so they are not checked as
        // reads.
        std::erase_if(names, [this](const std::string& name) { return _IsOutput(name); });
        // Special passes name what they read in members of their own. One that is absent from this
        // list is not checked, so a new kind of input has to be added here.
        for (const char* const key :
             {"Src", "InputColorMap", "InputDepthMap", "InputExposureMap", "InputMotionVectorMap",
              "GPUPickingMap", "Left", "Right", "LeftHighRes", "RightHighRes", "ColorLeft", "DepthLeft",
              "DepthRight", "DepthLeftHighRes", "DepthRightHighRes", "SparseComputedMipmapData"}) {
            for (std::string& name : _Split(pass.m_Members[key])) {
                names.push_back(std::move(name));
            }
        }
        const std::string place = group.m_Name + ": " + pass.m_Name;
        for (const std::string& name : names) {
            // Inputs carry no slice of their own, so any written slice will do unless a view
            // narrows it down.
            const vPart part = _GetPart(name, -1);
            const vPassResourceDesc* const resource = m_Desc.GetResource(part.first);
            // The back buffers belong to the window and are not declared among the resources, so
            // only other unknown names are faults. Of the declared ones, only render targets must
            // have been written by a pass; a texture from a file has its contents already.
            if (resource == nullptr && !part.first.starts_with("BackBuffer")) {
                m_Faults.insert(place + " has no " + name);
            } else if (resource != nullptr && resource->m_Type == vPassResourceDesc::Type::RenderTarget &&
                       !_IsWritten(part)) {
                m_Faults.insert(place + " reads " + name + " before it is written");
            }
            // Being written is not enough: a texture that a scene pass began without a clear still
            // holds old contents wherever nothing was drawn.
            for (const auto& [over, drawn] : m_DrawnOver) {
                if (over.first == part.first && (part.second < 0 || over.second == part.second)) {
                    m_Faults.insert(place + " reads " + name + ", which " + drawn + " began without a clear");
                }
            }
        }
        _ForEachWritten(pass, [&](const std::string& name, int slice, const char* clear) {
            const vPart part = _GetPart(name, slice);
            // Scene elements may cover just a part of the target. Any other pass, or one with a
            // clear value, is taken to define the whole of it and removes the mark.
            const bool isScene =
                pass.m_Members["Action"] == "RenderSceneGraph" && !pass.m_Members["Filters"].empty();
            if (!isScene || pass.m_Members[clear] != "") {
                m_DrawnOver.erase(part);
            } else if (!_IsWritten(part) && !name.starts_with("BackBuffer")) {
                m_DrawnOver.emplace(part, pass.m_Name);
            }
            // Comes after the test above, which needs to know whether this is the first write.
            // Later scene passes on the same part then leave the mark with the pass that began it.
            m_Written.insert(part);
        });
    }

    bool _IsWritten(const vPart& part) const {
        // As -1 sorts before real slices, this finds the first entry of the texture. With only
        // slice 2 written, asking for -1 succeeds and asking for 1 fails; with -1 written, asking
        // for 1 succeeds.
        const auto first = m_Written.lower_bound({part.first, -1});
        if (part.second < 0) {
            return first != m_Written.end() && first->first == part.first;
        }
        return m_Written.contains(part) || (first != m_Written.end() && *first == vPart{part.first, -1});
    }

    PassText m_Frame;
    vPassSystemDesc m_Desc;
    // Filled before any group is followed and unchanged afterwards; each group starts from a copy.
    std::set<vPart> m_Kept;
    std::set<vPart> m_Written;
    std::map<vPart, std::string> m_DrawnOver;  // by the pass that did it
    // A set, so that a pass reading the same name twice gives one fault.
    std::set<std::string> m_Faults;
};

// Settings as a host may leave them, all at once.
class vRandomFrame {
public:
    // All choices come from one generator in a fixed order, so a seed stands for one frame.
    // Adding, removing or moving a draw changes what the seeds after it mean, and those noted from
    // an earlier run no longer apply.
    explicit vRandomFrame(uint32_t seed) : m_Random(seed) {
        vCapabilitiesManager::CreateInstance();
        for (uint32_t algorithm = 0; algorithm < 16; ++algorithm) {
            // The manager is shared by the whole process, so a frame has to be generated before
            // the next vRandomFrame is built. This also has to come before _FillFactory, which
            // asks for ray tracing support.
            vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(algorithm, _Is(3));
        }
        l_KelSupportSettings& host = m_Support.m_Host;
        m_Support.m_Settings.m_StereoMode = _Is(1) ? _Choose({1, 2, 3, 11, 12, 13, 1002}) : 0;
        static constexpr uint32_t s_ViewModes[] = {eKelViewShading | eKelViewMaterials,
                                                   eKelViewShading | eKelViewEdges | eKelViewMaterials,
                                                   eKelViewHiddenLines,
                                                   eKelViewWireframe,
                                                   eKelViewTransparent | eKelViewShading,
                                                   eKelViewTranslucent | eKelViewShading,
                                                   eKelViewWireframeOnMesh | eKelViewShading};
        m_Support.ViewMode(static_cast<int>(s_ViewModes[m_Random() % std::size(s_ViewModes)]));
        for (int& algo : host.m_Algos) {
            algo = _Is(1);
        }
        // Must follow the loop, which turned lighting on in only one of four cases; here it is
        // raised to three, as much else depends on it.
        host.m_Algos[KelRurAlgo::eLighting] = _Is(3);
        host.m_SinglePassStereoRequest = _Is(2);
        host.m_StayReadyForSprite = _Is(2);
        host.m_LargeAsmComposition = _Choose({1, 2});
        host.m_GPUPicking = _Is(1);
        host.m_RequestTranspInZMap = _Is(1);
        host.m_GPUSectionProfile = _Is(1);
        host.m_MultiColorCapping = _Is(1);
        host.m_Profiling = _Is(1);
        host.m_SensorMode = _Is(1) ? 1 : 0;
        host.m_OIT.m_LayerCount = _Is(1) ? 4 : 0;
        for (KelRurHighlightRenderingData& highlight : host.m_HighlightRendering) {
            highlight.m_Mode = _Is(1);
            highlight.m_OutlineOn = _Is(2);
            highlight.m_HaloOn = _Is(1);
            highlight.m_ScanOn = _Is(1);
            highlight.m_PoliteOn = _Is(1);
            highlight.m_AdvancedPoliteOn = _Is(1);
            highlight.m_MultiColor = _Is(1);
            highlight.m_PoliteData.m_Line = _Is(1);
        }
        // The two qualities are drawn independently, so static and dynamic settings may differ in
        // any field.
        _FillQuality(host.m_StaticQuality);
        _FillQuality(host.m_DynamicQuality);
        host.m_RayTracing = _Is(1);
        host.m_RayTracingProperties.m_Mode = _Choose({1, 2});
        host.m_RayTracingProperties.m_Static.m_Raster = _Is(2);
        host.m_RayTracingProperties.m_Ground = _Is(2);
        host.m_RayTracingProperties.m_PostProcessing = _Is(2);
        // In one of four frames UseEnvironment is never called, which covers hosts without an
        // environment.
        if (_Is(3)) {
            _FillEnvironment(m_Support.UseEnvironment());
        }
        _FillShadows();
        _FillFactory();
    }

    std::set<std::string> FindFaults(EType type) {
        // Drops reports from before, so that those taken below come from this generation or from
        // reading its text back.
        KelReports::Clear();
        m_Factory.Generate(m_Support, type, &m_Shadows, nullptr, nullptr);
        std::set<std::string> faults =
            vDataFlow(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer()).FindFaults();
        // Reports count as faults too, even where the data flow is in order.
        for (const std::string& report : TakeReports()) {
            faults.insert("report: " + report);
        }
        return faults;
    }

private:
    // In so many of four cases.
    bool _Is(uint32_t quarters) { return m_Random() % 4 < quarters; }
    template <class T>
    T _Choose(std::initializer_list<T> values) {
        // Each entry is equally likely, so repeating one gives it more weight. The list must not
        // be empty, as its size is the divisor.
        return values.begin()[m_Random() % values.size()];
    }

    void _FillQuality(RurQualityData& quality) {
        // The doubled 1 makes two of three frames go without multisampling.
        quality.m_MSAASampleCount = _Choose({1u, 1u, 4u});
        quality.m_PerSampleAO = _Is(1);
        quality.m_PostAntiAliasingMode = _Choose({0u, 1u, 2u});
        quality.m_AOAllowed = _Is(2);
        quality.m_ShadowMapsAllowed = _Is(2);
        quality.m_GroundShadowsAllowed = _Is(2);
        quality.m_TransparentShadows = _Is(1);
        quality.m_GroundReflectionLevel = _Choose({0u, 1u, 2u});
        quality.m_ObjectReflectionLevel = _Choose({0u, 2u});
        quality.m_DepthOfFieldAllowed = _Is(2);
        quality.m_BloomAllowed = _Is(2);
        quality.m_OcclusionCulling = _Is(2);
        quality.m_MulticolorCapping = _Is(2);
        quality.m_LogDepth = _Is(1);
        quality.m_FragmentDepthOffset = _Is(1);
        quality.m_ZFightRemoval = _Is(1);
    }

    void _FillEnvironment(KelRurInfiniteEnvironmentExtendedData& data) {
        // Only the first plane is varied.
        KelRurPlaneEnvExtendedData& plane = data.m_Planes[0];
        plane.m_Active = _Is(3);
        plane.m_Reflection = _Is(2);
        plane.m_MirrorCoefficient = 0.5f;
        plane.m_MirrorBlurIterations = _Choose({0u, 2u});
        plane.m_PrePassZ = _Is(1);
        plane.m_PrePassZKind = _Is(2);
        KelRurGlobalLightingEnvExtendedData& lighting = data.m_GlobalLighting;
        // These effects are optional values: without emplace the effect is absent, which is a
        // different case from one that is present with default values.
        if (_Is(2)) {
            lighting.m_SSAO.emplace();
            lighting.m_SSAO->m_Mode = m_Random() % 4;
            lighting.m_SSAO->m_InterleaveSize = _Choose({1u, 4u});
            lighting.m_SSAO->m_BlurMode = m_Random() % 3;
        }
        if (_Is(1)) {
            lighting.m_VoxelAO.emplace();
        }
        if (_Is(2)) {
            lighting.m_SSR.emplace();
            lighting.m_SSR->m_Enable = 1;
            lighting.m_SSR->m_Temporal = _Is(2);
        }
        if (_Is(2)) {
            KelRurProceduralIBLData sky;
            sky.m_SourceKind = m_Random() % 3;
            sky.m_DiffuseMapSize = 16;
            sky.m_SpecularMapSize = 64;
            sky.m_ImageName = "Sky.hdr";
            lighting.m_SkyLighting = sky;
        }
        KelRurEffectsEnvExtendedData& effects = data.m_Effects;
        if (_Is(1)) {
            effects.m_Bloom.emplace();
            effects.m_Bloom->m_LevelCount = 3;
        }
        if (_Is(1)) {
            effects.m_CameraMotion = 0.02f;
        }
        if (_Is(1)) {
            effects.m_DOF = KelRurDOFBokehData();
        }
        // The second draw is made only if the first fails: the histogram comes in 1/4 of the
        // cases, the basic exposure in 3/4 * 1/4 = 3/16, and none in the remaining 9/16.
        if (_Is(1)) {
            effects.m_Exposure = KelRurExposureAutomaticHistogramData();
        } else if (_Is(1)) {
            KelRurExposureAutomaticBasicData exposure;
            exposure.m_LuminanceMapExponent = 5;
            exposure.m_EyeAdaptation = _Is(2);
            effects.m_Exposure = exposure;
        }
        if (_Is(1)) {
            effects.m_ToneMapping = KelRurToneMappingReinhardData();
        }
        if (_Is(1)) {
            data.m_SkyScattering.emplace();
        }
        data.m_SunShadowMode = m_Random() % 3;
        data.m_HDRMode = _Choose({0u, 2u, 3u});
    }

    void _FillShadows() {
        if (_Is(2)) {
            m_Shadows.Add(vNEShadowLight::eDirectional, _Choose({1u, 3u}), _Is(2));
        }
        if (_Is(2)) {
            m_Shadows.Add(vNEShadowLight::eOmni, 1, _Is(2));
        }
        // Taken from the list after both draws, so it also fits the quarter of frames that end up
        // with no light.
        m_Shadows.m_MainViewLightCount = static_cast<uint32_t>(m_Shadows.m_Lights.size());
        m_Shadows.m_ShadowMapSize = m_Shadows.m_GroundShadowMapSize = 512;
    }

    void _FillFactory() {
        const int left = _Is(1) ? 100 : 0;
        RurDownsamplingInfo& downsampling = m_Support.m_Host.m_Downsampling;
        downsampling.m_Mode = _Is(1) ? m_Random() % 5 : 0;
        // Any downsampling mode halves the resolution. With left at 100 the render size is 900 / 2
        // = 450 by 800 / 2 = 400, while the viewport keeps its full size.
        const int resolution = downsampling.m_Mode == RurDownsamplingInfo::eNone ? 1 : 2;
        m_Factory.SetViewport(left, 0, 1000, 800, 1000, 800);
        m_Factory.SetRenderResolution((1000 - left) / resolution, 800 / resolution);
        m_Factory.SetRaytracingOutput(IRurTexturePtr(new RurTexture));
        m_Factory.SetDecalEnabled(_Is(1));
        m_Factory.ActivateDeferredDraw(_Is(1));
        m_Factory.SetProjectionType(_Is(3) ? eKelProjectionConic : KelProjectionType());
        m_Factory.SetWindowType(_Is(1) ? vNEPassSystemFactory::vWindow::eSlaveGraphicWindow
                                       : vNEPassSystemFactory::vWindow::eDefault);
        const auto fill = [this] {
            vNEPassSystemFactory::RTXAlgoProperties properties;
            // The flags are set only where ray tracing is supported. Otherwise the && stops before
            // _Is, so no number is drawn and the default properties are returned.
            if (vCapabilitiesManager::GetInstance()->IsAlgorithmSupported(
                    vCapabilitiesManager::eRayTracing) &&
                _Is(1)) {
                properties.m_ScreenSpaceReflections = _Is(2);
                properties.m_AmbientOcclusion = _Is(3);
                properties.m_HashGridAO = _Is(2);
                properties.m_HashGridShadows = _Is(2);
                properties.m_HashGridAOWithIBL = _Is(1);
                properties.m_Reflections = _Is(2);
                properties.m_TransparentScreenSpaceReflections = _Is(2);
            }
            return properties;
        };
        // Drawn in a statement of its own, because the order in which two fill() arguments run is
        // not fixed and the seed must decide which one is which.
        const auto whenStatic = fill();
        m_Factory.SetRTXAlgoProperties(whenStatic, fill());
    }

    std::mt19937 m_Random;
    TestSupport m_Support;
    vTestShadows m_Shadows;
    l_vNEPassSystemFactory m_Factory;
};

}  // namespace

// Every setting by itself has its tests; faults are left where they meet.
TEST(vNERandomFramesTest, ReadOnlyWhatWasWritten) {
    const vTextures textures;
    std::map<std::string, std::string> seeds;  // the first one of each fault
    for (uint32_t seed = 0; seed < 120; ++seed) {
        for (const EType type : {EType::eMain, EType::eLargeAssembly}) {
            // Both types get a frame built anew from the same seed and so the same settings. The
            // faults are returned by value, which lets the loop go on after the temporary frame is
            // gone.
            for (const std::string& fault : vRandomFrame(seed).FindFaults(type)) {
                // emplace keeps an existing entry, so the lowest seed stays with each fault.
                seeds.emplace(fault, std::to_string(seed) + (type == EType::eMain ? "" : ", large assembly"));
            }
        }
    }
    // Reported only after all 240 frames, so that one fault shared by many seeds gives one
    // failure. To replay it, build vRandomFrame with the seed shown and call FindFaults with the
    // same type.
    for (const auto& [fault, seed] : seeds) {
        ADD_FAILURE() << "seed " << seed << ": " << fault;
    }
}
