/*
 * Loads the finished library and calls its exported driver functions by name, then checks their
 * answers before the engine's start, while it runs and after a stop. The tests also reach into the
 * layer that they share with the library: they set capabilities, memory records or a main record
 * on its singletons and see whether the exported functions follow. Several tests expect that no
 * engine runs yet, or that a setting hasn't been read, while others leave the engine running and
 * the library is never closed. So the tests count on a fresh process each.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGPUIDManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelCharacterFont.h>
#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurGPUIDManager.h>
#include <Plinth/IRurCPUBufferPool.h>
#include <Satchel/KelRecord.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>
#include <thread>
#include <unordered_set>
#include <vector>

#include "Library.h"
#include "Reports.h"

// A host's own function, which has the name of one that the library draws surfaces with.
int GetSurfaceProgram() {
    // It stands outside the unnamed namespace to keep its external linkage; inside, its name
    // couldn't meet the library's.
    return 0;
}

namespace {

using Void = void();
using Int = int32_t();
using Bool = bool();
using BoolOfText = bool(const char*);
using Sizes = void(uint32_t*, uint32_t*);

// Looks without starting anything: the tests rely on a null instance before the first start and
// after a stop.
bool IsEngineRunning() {
    return vRasterizerManager::GetInstance() != nullptr;
}

// The functions are called through types that name only a result, and none of these calls may
// start the engine, which the last line checks.
TEST(Driver, FixedAnswers) {
    const Library library;
    // There is no result to compare. The check is that each name is exported and its call returns,
    // as a missing name would be a call through null.
    for (const char* name :
         {"Driver_ApiMarker", "Driver_DeleteDLTexture", "Driver_DeleteFBO", "Driver_DeleteRenderAllData",
          "Driver_DeleteRenderBuffer", "Driver_RemoveRurMaterial", "Driver_UnmapBuffer"}) {
        library.Call<Void>(name);
    }
    // The name goes into the message because a failure in the loop would otherwise not tell which
    // function it was.
    for (const char* name :
         {"Driver_CreateGraphicWindowAux", "Driver_CreateHardOcclusionSupport", "Driver_CreateSupportDC",
          "Driver_GetOGLVendor", "Driver_LoadShaderTexture", "Driver_LoadShaderTextureFile",
          "Driver_MapBuffer", "Driver_UncompressDXTNPixelImage"}) {
        EXPECT_EQ(library.Call<void*()>(name), nullptr) << name;
    }
    for (const char* name :
         {"Driver_GetNonPowerOfTwoSupport", "Driver_GetPBufferSupport", "Driver_GetShadowMappingAbilityFlag",
          "Driver_GetTextureRectangleAbilityFlag", "Driver_IsOSMesaMode", "Driver_IsOpenGLExtensionPresent",
          "ORVALIS_Tarn2_INTERNAL_OndixBase"}) {
        EXPECT_EQ(library.Call<Int>(name), 1) << name;
    }
    EXPECT_FALSE(IsEngineRunning());
}

// Each question has an answer without an engine, and asking must not start one. Some of the
// answers change in CapabilitiesWhileRunning.
TEST(Driver, AnswersNeutrallyBeforeTheStart) {
    const Library library;
    EXPECT_FALSE(library.Call<BoolOfText>("Driver_IsFeatureSupported", "BindlessTextures"));
    EXPECT_FALSE(library.Call<BoolOfText>("Driver_IsAlgoSupported", "AnythingElse"));
    EXPECT_FALSE(library.Call<Bool>("Driver_IsClippingSectionsSupported"));
    EXPECT_FALSE(library.Call<Bool>("Driver_IsInitWithOSMesa"));
    EXPECT_EQ(library.Call<Int>("Driver_GetLinkedGPUState"), -1);
    EXPECT_EQ(library.Call<void*()>("Driver_GetGlobalCharacterFont"), nullptr);
    // The constant is too large for int32_t. The cast keeps its bits and gives the negative number
    // -2147467259 that the function returns.
    EXPECT_EQ(library.Call<Int>("Driver_GetSharedContext"), static_cast<int32_t>(0x80004005u));
    int32_t size[4]{};
    using Four = void(int32_t*, int32_t*, int32_t*, int32_t*);
    library.Call<Four>("Driver_GetRGBASize", &size[0], &size[1], &size[2], &size[3]);
    // Only the sum is fixed, so 8 + 8 + 8 + 8 would do. The zeros from above make a call that
    // writes nothing fail.
    EXPECT_EQ(size[0] + size[1] + size[2] + size[3], 32);
    // Both calls have to put up with null.
    library.Call<void(void*)>("Driver_NotifyNewFrame", nullptr);
    library.Call<void(void*)>("Driver_DeleteRenderData", nullptr);
    EXPECT_FALSE(IsEngineRunning());
}

TEST(Driver, DrawCodes) {
    // Has to come before the first call, which fixes the setting for the rest of the process.
    setenv("KEL_VBO_ALLOWED", "abc", 1);
    const Library library;
    const auto ask = [&](int32_t code) { return library.Call<int32_t(int32_t)>("Driver_DrawMenb", code); };
    // Pairs of a code and its expected answer. Negative codes and gaps such as 101 or 120 give 0.
    constexpr int32_t answers[][2] = {{0, 1},   {100, 1},        {101, 0},        {110, 0}, {111, 25},
                                      {120, 0}, {112, 25000000}, {122, 25000000}, {-1, 0}};
    for (const auto& [code, answer] : answers) {
        EXPECT_EQ(ask(code), answer) << code;
    }
    // None of the codes in the table may start the engine, whereas 200 below does.
    EXPECT_FALSE(IsEngineRunning());
    // Both settings were fixed by the first call.
    setenv("VolUseDrawInfo", "0", 1);
    // Still 1, although the variable has just been set to 0: the new value comes too late.
    EXPECT_EQ(ask(200), 1);
    EXPECT_TRUE(IsEngineRunning());
}

TEST(Driver, CapabilitiesWhileRunning) {
    const Library library;
    // An assertion, because the next line dereferences an instance that the start has to provide.
    ASSERT_EQ(library.Call<Int>("Driver_InitializeRenderEngine"), 0);
    auto& capabilities = *vCapabilitiesManager::GetInstance();

    // Pairs of the reported limit and the expected answer: a reported 0 gives 8192, 4096 passes
    // unchanged and 8193 is cut to 8192.
    constexpr uint32_t viewports[][2] = {{0, 8192}, {4096, 4096}, {8192, 8192}, {8193, 8192}};
    for (const auto& [reported, answer] : viewports) {
        capabilities.SetCapability(0, 20, reported);
        // 1 is none of the expected answers, so an output that isn't written shows up.
        uint32_t width = 1;
        uint32_t height = 1;
        library.Call<Sizes>("Driver_GetMaxViewportSize", &width, &height);
        EXPECT_EQ(width, answer);
        EXPECT_EQ(height, answer);
    }
    // Without an answer the caller's own values are held to the limit.
    capabilities.SetCapability(0, 20, std::nullopt);
    uint32_t width = 100;
    uint32_t height = 9000;
    library.Call<Sizes>("Driver_GetSoftMaxViewportSize", &width, &height);
    EXPECT_EQ(width, 8192u);

    // An unknown name is answered with true once the engine runs, but with false before.
    // "Raytracing" is known and follows its capability.
    EXPECT_TRUE(library.Call<BoolOfText>("Driver_IsAlgoSupported", "AnythingElse"));
    EXPECT_FALSE(library.Call<BoolOfText>("Driver_IsAlgoSupported", "Raytracing"));
    capabilities.SetAlgorithmSupported(vCapabilitiesManager::eRayTracing, true);
    EXPECT_TRUE(library.Call<BoolOfText>("Driver_IsAlgoSupported", "Raytracing"));
    capabilities.SetFeatureSupported(vCapabilitiesManager::eBindlessTexturesARB, true);
    capabilities.SetFeatureSupported(vCapabilitiesManager::eVariableRateShading, true);
    EXPECT_TRUE(library.Call<BoolOfText>("Driver_IsFeatureSupported", "BindlessTextures"));
    // The library knows the feature by this spelling. The correct one below finds nothing although
    // the feature is on, so neither string may be corrected.
    EXPECT_TRUE(library.Call<BoolOfText>("Driver_IsFeatureSupported", "VaribaleRateShading"));
    EXPECT_FALSE(library.Call<BoolOfText>("Driver_IsFeatureSupported", "VariableRateShading"));

    capabilities.SetGraphicCardVendor(10);
    EXPECT_EQ(library.Call<Int>("Driver_GetGraphicAcceleration"), 2);
    // The 7 must not come through: the answer stays the -1 that is also given before the start.
    capabilities.SetLinkedGPUState(7);
    EXPECT_EQ(library.Call<Int>("Driver_GetLinkedGPUState"), -1);

    // While a capturing record is the main one, the size has to be 1024 by 1024. The record lives
    // on this stack, so it is taken out again before it ends.
    KelRecord recording(KelRecord::Mode::Capture);
    KelRecord::SetMain(&recording);
    library.Call<Sizes>("Driver_GetMaxPBufferSize", &width, &height);
    KelRecord::SetMain(nullptr);
    EXPECT_EQ(width, 1024u);
    EXPECT_EQ(height, 1024u);
}

// As hosts declare it: three 64-bit and two 32-bit values a record.
struct VRAMRecord {
    uint64_t large[3];
    uint32_t small[2];
};
// The count lies behind the room for all eight records, at byte 8 * (3 * 8 + 2 * 4) = 256, however
// few are filled. A ninth record would be written over it.
struct VRAMStatus {
    VRAMRecord records[8];
    uint32_t count;
};

TEST(Driver, VideoMemoryIsHeldToEightRecords) {
    const Library library;
    VRAMStatus status;
    // This first call has to start the engine itself, as the manager's instance is used below
    // without any other start.
    ASSERT_EQ(library.Call<VRAMStatus*(VRAMStatus*)>("Driver_GetVRAMStatus", &status), &status);
    EXPECT_EQ(status.count, 1u);
    // One record more than the host's struct can hold. The five different values show where each
    // member ends up.
    vRasterizerManager::GetInstance()->SetMemoryRecords(std::vector<vGPUMemoryRecord>(9, {1, 2, 3, 4, 5}));
    library.Call<VRAMStatus*(VRAMStatus*)>("Driver_GetVRAMStatus", &status);
    EXPECT_EQ(status.count, 8u);
    // The order changes on the way: the third value, 3, becomes the last small one, and the fourth
    // and fifth move ahead of it.
    const VRAMRecord& last = status.records[7];
    EXPECT_EQ(last.large[0], 1u);
    EXPECT_EQ(last.large[1], 2u);
    EXPECT_EQ(last.large[2], 4u);
    EXPECT_EQ(last.small[0], 5u);
    EXPECT_EQ(last.small[1], 3u);
}

TEST(Driver, RendererNameStaysTheFirstOne) {
    const Library library;
    using Names = void(const char**, const char**);
    const char* vendor = nullptr;
    const char* renderer = nullptr;
    // A null output is reported by its name and ends the call before it starts an engine.
    library.Call<Names>("Driver_GetOpenGLVendorAndRenderer", &vendor, nullptr);
    EXPECT_TRUE(WasReported("oRenderer"));
    EXPECT_FALSE(IsEngineRunning());

    library.Call<Int>("Driver_InitializeRenderEngine");
    auto& capabilities = *vCapabilitiesManager::GetInstance();
    const vGPURecord first{"First"};
    const vGPURecord second{"Second"};
    // With a count of 0 there is no GPU to name. The empty answer must not be kept, or "First"
    // couldn't appear below.
    capabilities.SetAvailableGPU(&first, 0);
    library.Call<Names>("Driver_GetOpenGLVendorAndRenderer", &vendor, &renderer);
    EXPECT_STREQ(renderer, "");
    EXPECT_TRUE(WasReported("nbGPU > 0"));
    capabilities.SetAvailableGPU(&first, 1);
    library.Call<Names>("Driver_GetOpenGLVendorAndRenderer", &vendor, &renderer);
    // The name was fixed by the call before, so another GPU no longer changes it.
    capabilities.SetAvailableGPU(&second, 1);
    library.Call<Names>("Driver_GetOpenGLVendorAndRenderer", &vendor, &renderer);
    EXPECT_STREQ(renderer, "First");
}

TEST(Driver, SoftwareRasterizerByName) {
    // The record and the variable are in place before the library is loaded and asked.
    KelRecord replay(KelRecord::Mode::Replay);
    KelRecord::SetMain(&replay);
    setenv("RurSkipGPUCheckPCS", "1", 1);
    const Library library;
    EXPECT_FALSE(library.Call<Bool>("Driver_IsInitWithOSMesa"));
    // Case matters: "osx" and "SWos" pass with their small "os", while "SWOs" and "XOS" fail.
    // "SWO", a mere beginning of "SWOS", fails too.
    constexpr std::pair<const char*, bool> types[] = {{"SWOS", true},  {"osx", true}, {"SWos", true},
                                                      {"SWOs", false}, {"O", false},  {"SWO", false},
                                                      {"", false},     {"XOS", false}};
    for (const auto& [type, answer] : types) {
        // The variable is read anew by each call, unlike the settings in DrawCodes, so one process
        // can go through all types.
        setenv("RurRasterType", type, 1);
        EXPECT_EQ(library.Call<Bool>("Driver_IsInitWithOSMesa"), answer) << type;
    }
    // The variable still holds "XOS", which gives false, so the true below can only come from this
    // call.
    library.Call<Void>("Driver_UseOSMesaMode");
    EXPECT_TRUE(library.Call<Bool>("Driver_IsInitWithOSMesa"));
}

TEST(Driver, EightFirstCallsStartOneEngine) {
    const Library library;
    std::vector<std::thread> hosts;
    std::atomic<int> ready{0};
    for (int i = 0; i < 8; ++i) {
        hosts.emplace_back([&] {
            // Each thread counts itself and spins until all eight are there, so that their calls
            // meet. The 8 has to match the number of threads, or they would spin forever.
            for (++ready; ready < 8;) {
            }
            library.Call<Int>("Driver_InitializeRenderEngine");
            // Holds for the threads that came second as well: no call may return before the engine
            // is there.
            EXPECT_TRUE(IsEngineRunning());
        });
    }
    for (std::thread& host : hosts) {
        host.join();
    }
    // A start tells it to two logs.
    EXPECT_EQ(CountReports("Bindless Textures status: "), 2);
}

TEST(Driver, MeasuresTexts) {
    const Library library;
    // The call is given font 0, and this global choice has to be 3 again after each measurement.
    KelCharacterFont::_currentFont = 3;
    const int32_t font = 0;
    float size[4];
    const auto measure = [&](const char* text) {
        const KelUnicodeString string(text);
        // No size is negative, so a -1 that remains shows an output that wasn't written.
        std::fill_n(size, 4, -1.0f);
        using Measure =
            void(const KelUnicodeString*, int32_t, float*, float*, float*, float*, const int32_t*);
        library.Call<Measure>("Driver_GetTextPixelDimension", &string, 20, &size[0], &size[1], &size[2],
                              &size[3], &font);
        EXPECT_EQ(KelCharacterFont::_currentFont, 3);
    };
    measure("");
    EXPECT_EQ(std::count(size, size + 4, 0.0f), 4);
    // Only compares two letters with four, which holds without knowing the font's exact measures.
    measure("ii");
    const float width = size[0];
    EXPECT_GT(width, 0);
    EXPECT_GT(size[3], 0);
    measure("iiii");
    EXPECT_GT(size[0], width);
}

TEST(Driver, ReadsBackWhatThePictureShows) {
    const Library library;
    // What the create functions return belongs to the caller, hence the unique_ptr here and for
    // the pool.
    const std::unique_ptr<RurGPUIDManager> manager(
        library.Call<RurGPUIDManager*()>("Driver_CreateGPUIDManager"));
    int context = 0;
    std::unordered_set<uint32_t> ids;
    // The output is put into the shared singleton and read through the library's object. The
    // context is an int whose address serves as the key.
    vGPUIDManager::GetInstance()->SetReadbackOutput(&context, {7});
    EXPECT_TRUE(manager->GetReadbackOutput(&context, ids, 0, 0, 1, 1));
    EXPECT_TRUE(ids.contains(7));
    // Forgets the output of this context. The ids aren't emptied in between, so from here on only
    // the returned value counts.
    manager->CleanUp(&context);
    EXPECT_FALSE(manager->GetReadbackOutput(&context, ids, 0, 0, 1, 1));
    // The library's object outlives the singleton and has to answer false with a report instead of
    // using it.
    vGPUIDManager::DestroyInstance();
    EXPECT_FALSE(manager->GetReadbackOutput(&context, ids, 0, 0, 1, 1));
    EXPECT_TRUE(WasReported("mgr"));

    const std::unique_ptr<IRurCPUBufferPool> pool(
        library.Call<IRurCPUBufferPool*()>("Driver_CreateCPUBufferPool"));
    EXPECT_TRUE(pool->AllocateBuffer(10));
}

TEST(Driver, StopAndRestart) {
    const Library library;
    library.Call<Int>("Driver_InitializeRenderEngine");
    library.Call<Void>("Driver_RestartRenderEngine");
    EXPECT_TRUE(WasReported("Render engine cannot be restarted because it has not been stopped."));

    // With a context that can't be lost, a stop only reports and the engine keeps running.
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eContextNeverLost, true);
    library.Call<Void>("Driver_StopRenderEngine");
    EXPECT_TRUE(
        WasReported("Stop render engine unavailable (knowing that context cannot be lost, some objects were "
                    "freed on CPU side)"));
    EXPECT_TRUE(IsEngineRunning());

    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eContextNeverLost, false);
    library.Call<Void>("Driver_StopRenderEngine");
    // A second stop in a row must do no harm.
    library.Call<Void>("Driver_StopRenderEngine");
    EXPECT_FALSE(IsEngineRunning());
    EXPECT_EQ(library.Call<Int>("Driver_GetGraphicAcceleration"), 0);

    library.Call<Void>("Driver_RestartRenderEngine");
    EXPECT_TRUE(IsEngineRunning());
    EXPECT_EQ(library.Call<Int>("Driver_GetGraphicAcceleration"), 1);
}

// The host finds the engine's buffer factories through its extensions.
TEST(Library, RegistersItsBufferFactories) {
    // Asked before loading, to show that it is the library that registers the extension.
    EXPECT_EQ(KelVizBaseCodeExtensionID::Find("KelIBufferFactory"), nullptr);
    const Library library;
    const KelVizBaseCodeExtensionID* const id = KelVizBaseCodeExtensionID::Find("KelIBufferFactory");
    ASSERT_NE(id, nullptr);
    const auto extension = KelReference<KelVizBaseCodeExtension>::Adopt(id->Create());
    auto* const factories = KelSysDynamicCast<KelIBufferFactory>(extension.Get());
    ASSERT_NE(factories, nullptr);
    const auto rep = KelReference<KelRep>::Adopt(new Kel3DCuboidRep);
    // The factory is held by a temporary and is gone after this statement, before the rep that it
    // was made for.
    EXPECT_NE(std::unique_ptr<KelIBufferFactory::Factory>(factories->CreateBufferFactory(rep.Get())),
              nullptr);
}

// Views that weren't drawn since still know its part.
TEST(Library, DrawsOnWithoutAPluginThatMadeParts) {
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
    const Library library;
    const KelSupport model(8, 8, nullptr);
    using Create = KelSupport*(const KelSupport*, KelPixelImage*, uint64_t, uint32_t);
    const auto support =
        KelReference<KelSupport>::Adopt(library.Call<Create>("Driver_CreateSupport", &model, nullptr, 0, 0));
    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    viewpoint->SetMain3DViewpoint(1);
    // The eye is at z = 10 and looks along -z at the plugin's triangle, which lies at z = 0.
    viewpoint->Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
    viewpoint->AddRootRep(root.Get());
    support->AddViewpoint(viewpoint.Get());

    void* const plugin = dlopen(ONDIX_PLUGIN, RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(plugin, nullptr) << dlerror();
    auto part = KelReference<KelRep>::Adopt(reinterpret_cast<KelRep* (*)()>(dlsym(plugin, "MakePart"))());
    root->AddChild(part.Get());
    // Lets the view take up the part, so that it has something to remember when the plugin is
    // gone.
    support->Draw();
    // Both references, the root's and the one held here, have to go before dlclose, since
    // releasing the part may run code of the plugin.
    root->RemoveChild(part.Get());
    part = {};
    dlclose(plugin);
    // RTLD_NOLOAD gives a handle only if the plugin is still loaded. Without this proof of
    // unloading, the last draw would show nothing.
    ASSERT_EQ(dlopen(ONDIX_PLUGIN, RTLD_NOW | RTLD_NOLOAD), nullptr);
    // Anything in the view that still led into the plugin's code would crash here.
    support->Draw();
}

}  // namespace
