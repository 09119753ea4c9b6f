#pragma once
#include "generation/vNEFrame.h"
#include "model/vNEPassMaterial.h"
#include "model/vNEPassScene.h"
#include "model/vNEPassTransfer.h"

// Base of everything that adds passes to the frame. How a generator is written:
//
//     // vNEBloom.h: one class per effect or stage. Its public functions are what others call.
//     class vNEBloom final : public vNEGenerator {
//     public:
//         using vNEGenerator::vNEGenerator;
//         void _GenerateBloom(KelSupport& support);
//     private:
//         void _Blur(const std::string& source, const std::string& target);  // the steps
//         std::vector<std::string> m_Levels;  // what the steps share during the call
//     };
//
//     void vNEBloom::_GenerateBloom(KelSupport& support) {
//         if (!m_Algo.Bloom) {
//             return;
//         }
//         auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA16F);
//         m_Targets.m_BloomMap = m_Resources._AcquireRenderTarget("BloomMap", desc);
//         const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_BloomMap, {}, 1);
//         vNEPassRenderFullscreen pass;
//         ...
//         m_Passes._AddPass(pass);
//     }
//
// An effect that only changes the picture needs neither a target nor a pass of its own:
//
//     vNEPostEffectDesc effect;
//     effect.m_MaterialName = "PostEffect_Grain";
//     effect.SetTexture("s_EyeMap", "EyeMap");  // the picture so far
//     vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
//
// Another generator is made where it is needed: vNEBloom(m_Frame)._GenerateBloom(support). It costs nothing
// and keeps nothing, so what others read later goes into m_Targets, and what holds for the calls below into
// m_State or m_Algo. Whatever is pushed gives a vNEScope, other changes take a vNESavedValue: a generator
// leaves the frame as it found it.
//
// Where to look:
//  - m_Algo: which algorithms the frame uses
//  - m_Settings: what the caller set
//  - m_Passes: adding passes, clears, barriers, shader options of all passes
//  - m_FrameBuffers: what passes draw into, its size, samples and formats
//  - m_Stacks: cameras, pass filters, required filters, colour mode
//  - m_Resources: declaring targets, textures and buffers, binding them to shader parameters
//  - m_Targets: the names of what other generators declared
//  - m_State: the eye and view in work, special passes
//  - m_Frame: the rest: shadows, quality, updater, _ForEachView
//  - vNEPostEffects: full-screen effects over the picture
//  - vNEMapDrawing, vNETargetCopies: drawing and copying maps
//  - vNEScenePassOptions, vNESceneDepthOptions: what passes over the scene have in common
//
// What a new post effect touches, shown by bloom. The host's settings for it are KelRurBloomBasicData
// (KelRurEffectData.h), which KelRurInfiniteEnvironment holds, and m_BloomAllowed in RurQualityData.
//  1. vNEAlgoProperties: the flag Bloom. vNEAlgorithmDecisions::_DecideColors raises it; _DecideRayTracing
//     and vNELargeAssembly::_DecideAlgorithms clear it for pictures that get no post effects.
//     What vNEColorProcessing reads must raise ColorProcessing, too.
//  2. vNEFrameTargets: m_BloomMap, the name of the result, if other generators read it.
//  3. techniques/vNEBloom: the generator, as above.
//  4. Its calls: vNEMainRendering::_MeasureAndGlow, and vNELargeAssembly::_ApplyEffects for frames that are
//     drawn in portions. Mobile frames have no post effects. vNEColorProcessing reads the result.
//     An effect that changes the finished picture comes behind _CorrectColors. One that reads the picture
//     stands in the condition by which _MeasureAndGlow resolves its samples.
//  5. vNEPassSystemEffectSets::FillBloomPreProcessParameters: names and fills the set of the values that can
//     change while the passes stay. The generator calls it for its pass, the updater to refresh the set.
//  6. vNEPassSystemEnvironmentChanges: the bit eBloom, and CompareBloom, which Compare calls. It raises the
//     bit when values of the set differ, and returns true when the passes would.
//  7. vNEPassSystemUpdater::_PushEffects: refreshes the set when the bit is up.
//  8. resources/graphic: the pass's material, materials/<name>.js, and the effect that it names;
//     Kiln/vResourceLoaders.h says what stands in them.
//  9. A test as tests/techniques/vNEBloom_test.cpp.
// An effect without a set of its own leaves out 5 and 7, and its comparison returns true for every
// difference: otherwise the picture keeps the old values.
class vNEGenerator {
public:
    explicit vNEGenerator(vNEFrame& frame)
        : m_Frame(frame),
          m_Settings(frame.m_Settings),
          m_Algo(frame.m_Algo),
          m_State(frame.m_State),
          m_Targets(frame.m_Targets),
          m_Resources(frame.m_Resources),
          m_Stacks(frame.m_Stacks),
          m_FrameBuffers(frame.m_FrameBuffers),
          m_Passes(frame.m_Passes) {}
    vNEGenerator(const vNEGenerator&) = delete;
    vNEGenerator& operator=(const vNEGenerator&) = delete;

protected:
    ~vNEGenerator() = default;

    vNEFrame& m_Frame;
    const vNEFactorySettings& m_Settings;
    vNEAlgoProperties& m_Algo;
    vNEFrameState& m_State;
    vNEFrameTargets& m_Targets;
    vNEFrameResources& m_Resources;
    vNEFrameStacks& m_Stacks;
    vNEFrameBuffers& m_FrameBuffers;
    vNEFramePasses& m_Passes;
};
